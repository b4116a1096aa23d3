// Sends a file or a folder that the peer checks and confirms (version 2 of file transfer).
//
// The peer is asked whether it knows this version while the source is read for its digest. Then come the offer, the
// content, and the question whether it was published. Each message is repeated until it is answered.
#pragma once
#include <functional>
#include <optional>
#include <string>

#include "proto/files.h"
#include "transfer/outflow.h"
#include "transfer/report.h"
#include "transfer/work.h"

namespace qz::transfer {

using proto::File2Msg;

class CheckedSend {
public:
    struct Peer {
        std::function<bool(const File2Msg&)> send;  // false: not sent
        std::function<std::size_t()> room;          // how many messages would be taken now
        // The peer takes one file at a time: null while that is another one.
        std::function<std::shared_ptr<const void>()> place = [] { return std::make_shared<const char>(); };
    };
    struct Content {
        Source source;
        proto::file2::Digest sha256;
        std::optional<std::uint32_t> files = {};  // of a folder, which is sent as its archive
    };
    // May block.
    using Prepare = std::move_only_function<Result<Content>(const Stop&)>;

    static Result<CheckedSend> create(const Worker& worker, Peer peer, Report report, std::string name, Prepare prepare,
                                      Instant now = Clock::now());

    void on_reply(const File2Msg& message, Instant now = Clock::now());
    // The next part; false once the job has ended and told how. To be called every 3 ms.
    bool step(Instant now = Clock::now());
    // So long the peer could not be reached: that time does not count.
    void excuse(Clock::duration away);
    // Ends the job, and tells the peer and the people here.
    void cancel();

    const std::string& name() const { return name_; }
    bool peer_ready() const { return answers_.ready; }  // the peer knows this way
    bool offered() const { return offered_; }
    bool all_sent() const { return confirmed_.has_value(); }
    const std::string& failure() const { return failure_; }  // that the peer has not told of

private:
    CheckedSend(const Worker& worker, Peer peer, Report report, std::string name, const proto::file2::Id& id,
                Prepare prepare, Instant now);

    enum class Step { go_on, done };
    Result<Step> advance(Instant now);
    Result<> take_answers(Instant now);
    void confirm(std::uint64_t bytes, Instant now);
    Result<Step> ask_for_publication(Instant now);
    Result<> take_source(Instant now);
    void offer(Instant now);
    bool due(Instant now);
    void end(bool ok);

    Worker worker_;
    Peer peer_;
    Report report_;
    std::string name_;
    proto::file2::Id id_;

    Pending<Result<Content>> preparing_;
    std::optional<Content> content_;
    std::optional<Progress> progress_;  // from then on
    std::optional<Outflow> flow_;

    std::shared_ptr<const void> place_;  // while the peer deals with this file

    // Since the last step
    struct {
        bool ready = false;
        std::optional<std::uint64_t> have;
        std::optional<File2Msg> final;
    } answers_;
    bool offered_ = false, accepted_ = false, committed_ = false;

    Instant started_, progressed_;
    std::optional<Instant> asked_;      // when the message that is being repeated went out
    std::optional<Instant> confirmed_;  // when the last byte was
    std::string failure_;
    bool peer_told_ = false;
};

// Reads a file, or packs a folder, that a local program named. An archive lies in `staging`, where nobody sees it.
CheckedSend::Prepare prepare_path(Path path, FileRights rights, Path staging);

}  // namespace qz::transfer
