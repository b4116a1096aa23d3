#include "host/sessions/files.h"

#include "base/one_of.h"
#include "host/sessions/access.h"

namespace qz::host {

namespace {

using proto::policy::Action;

// What a message needs of the owner's rights. Single pieces of a file are refused silently; at its end the peer hears
// it again, since the first answer may have got lost and silence means success.
struct Needs {
    Action action;
    Refuse refuse;
    bool answered = refuse == Refuse::aloud;
};
constexpr Needs files_in{Action::files_in, Refuse::aloud}, files_out{Action::files_out, Refuse::aloud},
    more_in{Action::files_in, Refuse::silently}, more_out{Action::files_out, Refuse::silently},
    end_in{Action::files_in, Refuse::silently, true};

std::optional<Needs> needs_of(const proto::DiskMsg& message) {
    using namespace proto::disk;
    return std::visit(
        []<class M>(const M&) -> std::optional<Needs> {
            if constexpr (one_of<M, Ask, Pull>) return files_out;
            if constexpr (one_of<M, Aim, Remove, Rename, FileStart>) return files_in;
            if constexpr (one_of<M, Data, Cancel, FileData, FileEnd>) return more_in;
            if constexpr (one_of<M, Done>) return end_in;
            if constexpr (one_of<M, Have, Ack, Ahead>) return more_out;
            return std::nullopt;
        },
        message);
}

std::optional<Needs> needs_of(const proto::FileMsg& message) {
    using namespace proto::file;
    return std::visit(
        []<class M>(const M&) -> std::optional<Needs> {
            if constexpr (one_of<M, Offer>) return files_in;
            if constexpr (one_of<M, Chunk>) return more_in;
            if constexpr (one_of<M, End>) return end_in;
            if constexpr (one_of<M, ShelfOffer>) return Needs{Action::clipboard_files_in, Refuse::aloud};
            if constexpr (one_of<M, ShelfDone>) return Needs{Action::clipboard_files_in, Refuse::silently};
            return std::nullopt;
        },
        message);
}

// What follows from everything but the pieces of a file is told to people, and needs threads.
void charge(Seat& seat, const auto& message) {
    using namespace proto;
    std::visit(
        [&]<class M>(const M&) {
            if (!one_of<M, disk::Data, disk::FileData, disk::Have, disk::Ack, disk::Ahead, disk::File2, disk::Page,
                        file::Chunk>)
                seat.charge(5ms);
        },
        message);
}

// Requests go to the supported PC, their answers to the specialist; transfers run both ways.
bool for_this_side(const Seat& seat, const proto::DiskMsg& message) {
    using namespace proto::disk;
    return std::visit(
        [&]<class M>(const M&) {
            if constexpr (one_of<M, Page, Deny, Fail>) return seat.viewer();
            if constexpr (one_of<M, Ask, Pull, Aim, Data, Done, Cancel, Remove, Rename>)
                return !seat.viewer() && !seat.guest.restricted;
            return true;
        },
        message);
}

// Refuses what the owner does not allow, and tells the peer where it waits for an answer.
bool allowed(Host& host, Seat& seat, const std::optional<Needs>& needs, proto::Channel channel) {
    if (!needs || policy_gate(host, seat, needs->action, needs->refuse)) return true;
    if (needs->answered)
        seat.path.send_channel(channel, channel == proto::Channel::disk
                                            ? proto::disk_fail(proto::policy::refusal(needs->action))
                                            : proto::pack<proto::FileMsg>(proto::file::Deny{}));
    return false;
}

}  // namespace

void on_files(Host& host, Seat& seat, proto::Channel channel, ByteView payload) {
    if (channel == proto::Channel::disk) {
        if (payload.size() > proto::disk::max_payload) return;
        auto message = proto::unpack<proto::DiskMsg>(payload);
        if (message) charge(seat, *message);
        if (message && for_this_side(seat, *message) && allowed(host, seat, needs_of(*message), channel))
            seat.files.on_message(std::move(*message));
    } else if (auto message = proto::unpack<proto::FileMsg>(payload)) {
        charge(seat, *message);
        if (allowed(host, seat, needs_of(*message), channel)) seat.files.on_message(*message);
    }
}

}  // namespace qz::host
