// What all ways to receive files in one session share: who allows it, where the files go, and how much has come.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>

#include "transfer/incoming_file.h"
#include "transfer/report.h"

namespace qz::transfer {

// What the peer may hand to this PC at the moment.
struct Terms {
    bool files = false;      // any file at all, as the owner settled it
    bool checked = false;    // by version 2 of file transfer, which also asks for the state of the session
    std::uint64_t size = 0;  // of each file at most; 0: none
};

inline constexpr char size_refused[] = "размер файла запрещён политикой принимающего ПК";

// Only one file at a time holds it, here and with the peer.
class Place {
public:
    std::shared_ptr<const void> take();  // null while another one does

private:
    std::weak_ptr<const void> taken_;
};

struct Intake {
    static constexpr std::uint64_t most_in_session = 8'589'934'592;  // bytes

    Worker worker;
    Report report;
    std::function<Terms()> terms;
    Path folder;                                                       // where files go
    std::function<FileRights()> rights = [] { return FileRights(); };  // whose they are

    std::uint64_t received = 0;  // bytes, in the whole session
    bool limit_told = false;

    bool has_room(std::uint64_t size) const { return received + size <= most_in_session; }
    void tell_limit();  // once in a session

    // With `below` in a folder of that name there, which is its owner's alone where people share this one.
    IncomingFile new_file(const std::string& below = {}) const;
    Place place = {};  // only one file at a time comes over the disk channel
};

}  // namespace qz::transfer
