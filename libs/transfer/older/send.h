// Sends a file in the ways that know no digest: a start, pieces, an end.
//
// Most receivers confirm what has come, and in the end that the file lies in its place. Older ones say something at
// most when they refuse or drop it: they get the pieces once and in order, and the file counts as sent when no such
// answer came for a while after the end, and it lies there if that can be asked. If not, all is sent again.
#pragma once
#include <functional>
#include <optional>
#include <string>

#include "proto/disk.h"
#include "transfer/outflow.h"
#include "transfer/report.h"
#include "transfer/work.h"

namespace qz::transfer {

// The messages of one way to send.
struct OlderForm {
    bool numbered = false;  // the end says which file it means
    std::size_t piece_size;
    std::optional<Bytes> start;  // nothing: the file can't be announced
    std::function<Bytes(std::uint32_t offset, ByteView piece)> piece;
    Bytes end;
    std::optional<Bytes> cancel;  // goes over the disk channel
    // The files of this size that the peer has where it goes. Asks the peer; nothing until it has answered.
    struct Found {
        std::size_t files;
        bool all;  // else there may be more
    };
    std::function<std::optional<Found>()> count = {};
};
OlderForm file_form(std::uint32_t number, const Source& source);                // for the old file channel
OlderForm upload_form(const std::string& remote_folder, const Source& source);  // for the remote disk

class OlderSend {
public:
    struct Peer {
        std::function<bool(ByteView)> send;  // false: not sent
        std::function<std::size_t()> room;   // how many messages would be taken now
        std::function<void(ByteView)> cancel = {};
        std::function<Instant()> heard = [] { return Instant::max(); };  // its last sign of life
    };
    using Open = std::function<Result<Source>()>;  // may block
    using Form = std::function<OlderForm(const Source&)>;
    enum class State { sending, sent, failed };

    OlderSend(const Worker& worker, Peer peer, const Report& report, Open open, Form form);

    // The next part; to be called every 3 ms. A file that can't be opened is told.
    State step(Instant now = Clock::now());
    void refused(std::string reason) {  // by the peer, which may say it twice, but why only once
        if (!refusal_) refusal_ = std::move(reason);
    }
    void confirmed(const proto::disk::Have& answer, Instant now = Clock::now());
    void confirmed(const proto::disk::Ack& answer, Instant now = Clock::now());
    void confirmed(const proto::disk::Ahead& answer, Instant now = Clock::now());
    void expect_silence() { silent_ = true; }  // of an older receiver: don't wait for its answers
    // So long the peer could not be reached: that time does not count.
    void excuse(Clock::duration away);
    void cancel();

    bool is_confirmed() const { return flow_.has_value(); }
    std::string name() const { return source_ ? source_->name : ""; }  // once it is open
    const std::string& failure() const { return failure_; }
    bool all_sent() const { return ended_.has_value(); }  // a refusal may still come

private:
    Result<State> advance(Instant now);
    Result<State> send_confirmed(Instant now);
    bool may_confirm(Instant now);
    void on_bytes(std::uint64_t bytes, Instant now);
    Result<> send_pieces(Instant now);
    void read_on();
    Result<State> finish(Instant now);
    Result<State> look_for_it(Instant now);

    Worker worker_;
    Peer peer_;
    Report report_;
    Form make_form_;
    Pending<Result<Source>> opening_;
    std::optional<Source> source_;
    OlderForm form_;

    std::optional<Progress> progress_;  // since the start was sent
    Instant started_, start_sent_;      // when that was first sent, and last
    std::optional<Instant> heard_;      // when the peer was, since the first time
    std::optional<Instant> turn_;       // the last one

    Instant moved_;  // when the road last took something new, or the receiver confirmed it

    // To a receiver that confirms
    std::optional<Outflow> flow_;
    bool laid_down_ = false;
    bool silent_ = false;

    // To one that does not
    std::uint64_t sent_ = 0;
    Pending<Result<Bytes>> reading_;
    Bytes block_;  // read and not sent yet, from block_done_ on
    std::size_t block_done_ = 0;
    std::optional<Instant> ended_;  // when the end was first sent
    Instant end_sent_;              // when it was last sent
    std::optional<OlderForm::Found> before_;
    int tries_ = 1;
    std::optional<std::string> refusal_;
    std::string failure_;
};

// An upload into the folder that the specialist has open on the peer's disk.
struct PutFile {
    std::string remote_folder;  // as the peer writes it
    Path local_file;
    FileRights rights;  // with which it is opened
};
// Asks the peer for the listing of that folder; nothing until it has answered.
using ListFolder = std::function<std::optional<event::DiskList>()>;
OlderSend put_job(const Worker& worker, OlderSend::Peer peer, const Report& report, const PutFile& file,
                  ListFolder list);

}  // namespace qz::transfer
