// What OpenH264 decides by itself for screens, decided by us. The library calls some of its own functions through the
// symbol table, so ours take their place; a version that no longer does only codes a little worse.
#pragma once

namespace qz::picture {

// For the pictures that this thread gives to the library from now on: whether to look everywhere in the last one for
// what a picture shows. It pays for scrolled text, and takes a processor 8 ms whatever changed.
void search_everywhere(bool on);

// While it exists, the library also codes what looks the same as on the last picture but was coded coarser, and leaves
// out nothing that can be seen. It holds for all encoders of the process; those that don't need it lose a little time.
class Thorough {
public:
    explicit Thorough(bool on);
    ~Thorough();
    Thorough(const Thorough&) = delete;

private:
    const bool on_;
};

unsigned searches_decided();  // by us so far, on all threads; for tests

}  // namespace qz::picture
