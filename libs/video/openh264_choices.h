// What OpenH264 decides by itself for screens, decided by us. The library calls some of its own functions through the
// symbol table, so ours take their place; a version that no longer does only codes a little worse.
#pragma once
#include <cstdint>
#include <mutex>

namespace qz::picture {

// For the pictures that this thread gives to the library from now on: what to look for in the last one. The first two
// pay for scrolled text only, whatever changed.
struct Search {
    bool scrolled = false;    // where most of the picture went; takes a processor 4 ms
    bool everywhere = false;  // each block, at any place; 8 ms
    bool moving = false;      // all of it, even where no pixel stayed; else that is a new scene, and a key frame
};
void search_for(Search search);

// While it exists, the library also codes those of these blocks that look the same as on the last picture but were
// coded coarser, and leaves out nothing that can be seen. It holds for all encoders of the process; those that don't
// need it lose a little time, and who wants it for other blocks waits.
class Thorough {
public:
    explicit Thorough(std::uint32_t first, std::uint32_t end);  // none when they are the same
    ~Thorough();
    Thorough(const Thorough&) = delete;

private:
    std::unique_lock<std::mutex> turn_;
};

unsigned searches_decided();  // by us so far, on all threads; for tests

}  // namespace qz::picture
