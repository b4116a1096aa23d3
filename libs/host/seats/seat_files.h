// Files that go over sessions: those of one in `SeatFiles`, and all in turn (sessions/seat_files.cpp).
#pragma once
#include <deque>
#include <optional>
#include <string>

#include "proto/cipher.h"
#include "transfer/checked/receive.h"
#include "transfer/checked/send.h"
#include "transfer/older/receive.h"
#include "transfer/pull_job.h"
#include "transfer/remote_disk.h"

namespace qz::host {

struct Host;
struct Seat;

class SeatFiles {
public:
    SeatFiles(Host& host, Seat& seat);

    // From the peer, with what the owner's rights allow only.
    void on_message(proto::DiskMsg message);
    void on_message(const proto::FileMsg& message);

    // For the programs of this PC. How it went is told to them.
    void send(const std::string& name, const transfer::Path& path, const transfer::FileRights& rights);
    void send(const std::string& name, Bytes content);
    void put(const transfer::PutFile& file);  // viewer side
    void cancel(const std::string& name);     // whatever is sent under this name
    // Asks the peer for something of its disk. On a direct road the question or the answer may get lost: then `again`
    // is asked, which does no harm when the question was heard. Both are about the folder that the answer lists.
    void ask_disk(Bytes question, Bytes again);
    void fetch(std::string path);  // from the peer's disk, in its turn

    bool may_send() const;  // to this peer
    bool sending() const { return send_.has_value(); }
    bool sending_content() const { return content_.has_value(); }
    // One file at a time goes over the old ways. A fetched one whose last word is awaited no longer counts.
    bool streaming() const { return content_ || put_ || (pull_ && !pull_->all_sent()); }

    // Moves everything on, `since` after the last time; false when nothing is left to do.
    bool step(Instant now, Clock::duration since);
    void revoke();  // the owner changed the largest size
    void end();     // the session is over: tells which files stay behind

private:
    void on(proto::disk::Page& message);
    void on(const proto::disk::Pull& message);
    void start_pull();
    void refuse(std::string_view text);
    void on(const proto::disk::Deny& message);
    void on(const proto::disk::Fail& message);
    void on(const proto::disk::File2& message);
    void on(const proto::disk::Have& message) { on_confirmed(message); }
    void on(const proto::disk::Ack& message) { on_confirmed(message); }
    void on(const proto::disk::Ahead& message) { on_confirmed(message); }
    void on_confirmed(const auto& message);
    void on(const proto::file::Deny& message);
    void on(const auto& message);  // whoever receives it

    transfer::Report report(bool receiving);
    transfer::Terms terms() const;
    transfer::FileRights rights_of_receiver();
    bool receiving() const;
    transfer::CheckedSend::Peer checked_peer();
    transfer::OlderSend::Peer older_peer(proto::Channel channel);
    transfer::OlderFileReceiver::Shelf new_shelf();
    void ask_again(Instant now);
    void fetching_begins();
    void fetch_next(Instant now);
    void excuse(Clock::duration away);
    std::optional<event::DiskList> list_for_upload(const std::string& folder);

    Host& host_;
    Seat& seat_;

    std::optional<std::uint32_t> receiver_;  // host side: who was at the screen when the last file began to come
    transfer::Intake intake_;
    transfer::CheckedReceiver checked_;
    transfer::OlderFileReceiver older_;
    transfer::OlderOfferReceiver offers_;
    transfer::DiskServer disk_;
    transfer::OlderUploadReceiver uploads_;
    transfer::Listing listing_;

    std::optional<transfer::CheckedSend> send_;
    std::optional<transfer::OlderSend> content_;
    transfer::Place sent_;                   // the peer takes one checked file at a time
    std::optional<transfer::PullJob> pull_;  // host side
    std::string pulled_;                     // its path
    std::deque<std::string> next_pulls_;     // older peers ask for several at once
    std::optional<transfer::OlderSend> put_;
    std::string content_name_, put_name_;

    struct Question {
        Bytes text, again;
        bool for_upload = false;       // the specialist has not asked it
        std::string fetches = {};      // the name of that file
        Instant asked = Clock::now();  // or since when nothing more of the answer came
        int times = 1;
    };
    void ask(Question question);
    std::optional<Question> answered();
    std::deque<Question> questions_;                // about the peer's disk, not answered yet
    std::deque<std::string> wishes_;                // files that are still to be fetched
    std::string announced_;                         // one that the peer has found, and may still be reading
    std::optional<event::DiskList> upload_folder_;  // the answer for an upload
};

// Goes on with the files of all sessions until nothing is left to do; to be called whenever there is something new.
void move_files(Host& host);
// Reads the owner's largest size again. When it has changed, what is being received ends.
void refresh_file_limit(Host& host);

}  // namespace qz::host
