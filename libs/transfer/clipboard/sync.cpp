#include "transfer/clipboard/sync.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "platform/sessions.h"

namespace qz::clip {
namespace {

using proto::policy::Action;
using proto::policy::allows;

constexpr auto write_within = 7s;  // after it came; later nobody expects it
constexpr auto kept_within = 3s;   // programs that keep copies copy everything again
constexpr auto look_every = 100ms;
constexpr Clock::duration soon = 3ms, later = 40ms;  // while there is much to do, or not
constexpr std::size_t longest_in_parts = 8000;       // bytes of text

// Tells copies apart.
std::uint64_t mark_of(const Text& value) { return std::hash<std::string>()(value.text); }
std::uint64_t mark_of(const Files& value) { return value.state; }
std::uint64_t mark_of(const Image& value) { return std::hash<std::string_view>()(as_text(value.dib)); }
std::uint64_t mark_of(const std::optional<Value>& value) {
    return value ? std::visit([](const auto& what) { return mark_of(what); }, *value) : 0;
}

// They count over all runs of the host, as sessions do that come back.
std::uint64_t next_number() {
    static std::uint64_t last = 0;
    return ++last;
}

void note_refusal(const Peer& peer, Action action) {
    if (!std::exchange(peer.exchange.refusal_noted, true))
        peer.note(fmt::format("Отказ по политике: {}", proto::policy::refusal(action)));
}

void note_text(const Peer& peer, bool sent) {
    if (peer.incoming)
        peer.note(sent ? "Буфер обмена: текст отправлен специалисту" : "Буфер обмена: текст не ушёл в канал");
}
void note_image(const Peer& peer, bool sent) {
    if (peer.incoming)
        peer.note(sent ? "Буфер обмена: изображение отправлено специалисту"
                       : "Буфер обмена: изображение не ушло в канал");
}

void tell(const Peer& peer, const proto::ImageHeld& news) {
    peer.send_surely(proto::Channel::clipboard, proto::image_held(news));
}

void tell_cut(const Peer& peer) { peer.tell("Буфер: передано только начало текста"); }

bool send_text_parts(const Peer& peer, std::uint32_t id, std::string_view text) {
    if (text.size() > longest_in_parts) tell_cut(peer);
    bool sent = true;
    for (const auto& part : proto::text_parts(id, text))
        sent = peer.send_surely(proto::Channel::clipboard, part) && sent;
    return sent;
}

bool is_secret(const Value& value) {
    const auto* text = std::get_if<Text>(&value);
    return text && text->secret;
}

bool is_files(const Value& value) { return std::holds_alternative<Files>(value); }

// Something newer was copied: what is still on its way would replace it there. Files go on, for whoever waits for them.
void give_way(const Peer& peer) {
    if (auto& files = peer.exchange.files_out) files->overtake();
    peer.exchange.text_out.reset();
    if (std::exchange(peer.exchange.image_out, {})) note_image(peer, false);
}

}  // namespace

Sync::Sync(Setup setup) : setup_(std::move(setup)), worker_(std::move(setup_.clipboard)) {}

Sync::~Sync() {
    if (in_flight_) in_flight_->grant.cancel->set();
}

Clock::duration Sync::step(Peers peers) {
    const auto now = Clock::now();
    auto output = in_flight_ ? worker_.take_output() : std::nullopt;
    if (output || now >= next_look_) follow_screen(peers);
    forget_lost(peers, now);
    if (output) take_output(std::move(*output), peers);
    if (!in_flight_) start_next(peers, now);
    const auto since = now - std::exchange(stepped_, now);
    bool sending = false;
    for (const auto& peer : peers) {
        if (peer.away) {  // what is on its way goes on afterwards
            if (auto& image = peer.exchange.image_out) image->excuse(since);
            if (auto& files = peer.exchange.files_out) files->excuse(since);
            continue;
        }
        sending = send_on(peer) || sending;
        sending = send_files(peer) || sending;
    }
    return sending ? soon : later;
}

bool Sync::shares(const Peer& peer) const { return peer.ready() && (peer.incoming || to_viewed); }
bool Sync::in_step(const Peer& peer) const { return shares(peer) && (peer.incoming || peer.viewed); }

bool Sync::may_write(Peer peer, bool files) const {
    peer.connected |= peer.away;  // what is whole needs no road any more
    return in_step(peer) &&
           (!files || (setup_.files_allowed() &&
                       allows(peer.rights, peer.incoming ? Action::clipboard_files_in : Action::clipboard_files_out)));
}

Sync::Turn Sync::turn_of(const Peer& peer) const {
    const auto* value = here_.content.get();
    if (!value || (here_.from && here_.from != peer.session)) return Turn::never;
    const bool files = is_files(*value), secret = is_secret(*value);
    if (peer.incoming) {
        // What the person who is helped keeps secret never leaves this PC.
        if (secret || (files && peer.beside) || !allows(peer.rights, Action::view)) return Turn::never;
        const auto action = files ? Action::clipboard_files_out : Action::clipboard;
        if (!allows(peer.rights, action)) {
            note_refusal(peer, action);
            return Turn::never;
        }
    } else {
        if (!allows(peer.rights, files ? Action::clipboard_files_in : Action::clipboard)) return Turn::never;
        // The specialist's secrets go only where he works when he copies them.
        if (!peer.viewed || !to_viewed) return secret ? Turn::never : Turn::later;
    }
    return peer.ready() && !(files && (peer.gets_file || peer.exchange.files_out)) ? Turn::now : Turn::later;
}

// Between this clipboard and the sync

void Sync::forget_lost(Peers peers, Instant now) {
    const auto lasts = [&](const Brought& copy) {
        return std::ranges::any_of(
            peers, [&](const Peer& peer) { return peer.session == copy.from && may_write(peer, copy.files); });
    };
    if (pending_ && (elapsed(pending_->copy.since, now) >= write_within || !lasts(pending_->copy))) pending_.reset();
    if (in_flight_ && in_flight_->written && !lasts(*in_flight_->written)) in_flight_->grant.cancel->set();
}

// A person's clipboard is none of the sessions' that began before he came to the screen, or came back to it.
void Sync::follow_screen(Peers peers) {
    const auto console = platform::console_session();
    const auto logon = console && console->user ? std::optional(console->logon) : std::nullopt;
    if (std::exchange(at_screen_, logon) == logon) return;
    for (const auto& peer : peers) peer.exchange.copies.skips.reset();
    drop_coming();
    here_ = {};
}

void Sync::drop_coming() {
    if (in_flight_) in_flight_->grant.cancel->set();
    pending_.reset();
}

void Sync::take_output(Output output, Peers peers) {
    const auto done = *std::exchange(in_flight_, {});
    auto* found = std::get_if<Found>(&output);
    if (const auto& written = done.written) {
        // Also when it took too long: what lies on the clipboard now is the peer's.
        if (found)
            here_ = {written->number, mark_of(found->content),
                     std::make_shared<const Value>(std::move(*found->content)), written->from, Clock::now()};
        return;
    }
    // What was found in time is never found again.
    if (std::holds_alternative<std::monostate>(output) || done.grant.cancel->is_set()) return;
    if (found)
        take_found(std::move(*found), peers);
    else if (!here_.number)
        here_.number = next_number();  // it is as we once left it
    for (const auto& peer : peers) {
        auto& [knows, skips] = peer.exchange.copies;
        if (std::ranges::find(done.first_for, peer.session) != done.first_for.end()) {
            skips = here_.number;
            if (!knows) knows = next_number();  // a new one, who needn't hear of it
        }
        publish(peer);
    }
}

void Sync::take_found(Found found, Peers peers) {
    const auto mark = mark_of(found.content);
    auto content = found.content ? std::make_shared<const Value>(std::move(*found.content)) : nullptr;
    const auto last = here_.number;
    const bool again = last && here_.mark == mark;
    if (again && (!found.copied || (here_.from && elapsed(here_.since) < kept_within))) return;
    // What lay there at the very first look is nobody's.
    here_ = {next_number(), mark, last ? std::move(content) : nullptr, 0, Clock::now()};
    if (!last) return;
    for (const auto& peer : peers) {
        auto& knows = peer.exchange.copies.knows;
        const bool has_last = knows == last;
        if (!here_.content) {
            if (!has_last) knows = here_.number;  // only those who had the last copy hear that it is gone
        } else if (again) {
            // It goes to those who don't have it any more. A secret may have been cleared there.
            if (has_last && !is_secret(*here_.content)) knows = here_.number;
        } else if (const auto turn = turn_of(peer); turn != Turn::never) {
            // Files take the place of those that are on their way.
            if (auto& files = peer.exchange.files_out; files && is_files(*here_.content) && in_step(peer))
                files->stop();
            // The peer has to know that the last copy is gone here: it sends it again only then.
            if (has_last && turn == Turn::later && shares(peer)) tell(peer, proto::copy_gone);
        }
    }
}

void Sync::start_next(Peers peers, Instant now) {
    if (!pending_ && now < next_look_) return;
    next_look_ = now + look_every;
    const auto grant = Grant::make(write_within - (pending_ ? elapsed(pending_->copy.since, now) : 0s));
    if (!grant) return;
    if (pending_) {
        auto [copy, value] = *std::exchange(pending_, {});
        in_flight_ = {*grant, copy, {}};
        return worker_.start(Apply{std::move(value)}, *grant);
    }
    // Also while nobody may have anything: what is copied then would else be found later, and go.
    if (std::ranges::none_of(peers, [](const Peer& peer) {
            return peer.begun && allows(peer.rights, Action::clipboard) &&
                   (!peer.incoming || allows(peer.rights, Action::view));
        }))
        return;
    in_flight_ = {*grant, {}, {}};
    for (const auto& peer : peers)
        if (peer.begun && !peer.exchange.copies.skips) in_flight_->first_for.push_back(peer.session);
    worker_.start(Read{}, *grant);
}

// What a peer copied

bool Sync::take(const Peer& peer, ByteView payload) {
    if (const auto held = proto::parse_image_held(payload)) {
        // Something newer lies there, and what lies here doesn't go. A specialist says so also of what he copied for
        // another PC: then what was copied here since still goes.
        auto& knows = peer.exchange.copies.knows;
        if (held->id == proto::copy_gone.id && (!peer.incoming || knows == here_.number)) knows = next_number();
        if (auto& files = peer.exchange.files_out; files && held->id == proto::files_kept_off.id) files->kept_off();
        if (auto& out = peer.exchange.image_out) out->take(*held);
        return false;
    }
    auto& parts = peer.exchange.image_parts;
    const auto last = parts.id();
    auto image = parts.push(payload);
    if (parts.id() != last) begins(peer);
    if (const auto answer = parts.answer()) peer.send(proto::Channel::clipboard, proto::image_held(*answer));
    if (image) {
        // Older peers send the picture of copied cells after their text.
        if (parts.id() < (peer.exchange.text_parts.id() & ~proto::secret_text)) return false;
        if (!accept(peer, Image{std::move(*image)}, peer.exchange.coming)) peer.tell("Буфер: изображение не принято");
        return true;
    }
    const auto frame = proto::parse_clip_text2(payload);
    auto text = frame ? take(peer, *frame) : peer.exchange.text_parts.push(payload);
    if (!text) return false;
    const auto id = frame ? peer.exchange.text->id() : peer.exchange.text_parts.id();
    if (!frame && id && (id & ~proto::secret_text) < parts.id()) return false;  // an image was copied since
    const bool secret = id & proto::secret_text;
    if (!frame) {
        begins(peer);
        peer.exchange.text_delivered = true;  // a long one was copied before: its last pieces come too late
    }
    if (!accept(peer, Text{std::move(*text), secret}, peer.exchange.coming)) peer.tell("Буфер: текст не принят");
    return true;
}

// Answers what has come of a long text, and returns it once, when it is whole.
std::optional<std::string> Sync::take(const Peer& peer, const proto::ClipText2& message) {
    using namespace proto::clip_text;
    auto& text = peer.exchange.text;
    if (const auto* start = std::get_if<Start>(&message)) {
        if (!text || text->id() != start->id) {
            text = proto::ClipText2Assembly::open(*start);
            peer.exchange.text_delivered = false;
            begins(peer);
        }
        if (!text) return {};
    } else if (const auto* piece = std::get_if<Piece>(&message)) {
        if (!text || !text->piece(*piece)) return {};
    } else {
        if (auto& out = peer.exchange.text_out) out->take(std::get<Received>(message));
        return {};
    }
    peer.send(proto::Channel::clipboard, proto::clip_text2_frame(Received{text->id(), text->bitmap()}));
    if (!text->whole() || std::exchange(peer.exchange.text_delivered, true)) return {};
    return text->finish();
}

std::uint64_t Sync::begins(const Peer& peer) {
    give_way(peer);
    return peer.exchange.coming = peer.exchange.copies.knows = next_number();
}

bool Sync::accept(const Peer& peer, Value value, std::uint64_t number) {
    const Brought copy{number, peer.session, is_files(value), Clock::now()};
    const auto newest = pending_                            ? pending_->copy.number
                        : in_flight_ && in_flight_->written ? in_flight_->written->number
                        : here_.content                     ? here_.number
                                                            : 0;
    if (number < newest) {
        if (copy.files) tell(peer, proto::files_kept_off);
        return !copy.files;
    }
    if (!keeps_limits(value)) {
        if (!std::holds_alternative<Image>(value)) drop_coming();  // nobody wants what was copied before
        return false;
    }
    peer.exchange.copies.lost();                           // until it lies here
    if (!may_write(peer, copy.files)) return !copy.files;  // the person here may look at another PC
    drop_coming();
    pending_ = {copy, std::move(value)};
    return true;
}

// What lies here

void Sync::publish(const Peer& peer) {
    auto& [knows, skips] = peer.exchange.copies;
    if (here_.from == peer.session) knows = std::max(knows, here_.number);  // it came from there
    if (!peer.begun || !skips || knows >= here_.number) return;
    if (*skips < here_.number) {
        const auto turn = turn_of(peer);
        if (turn == Turn::later) return;
        if (turn == Turn::now && send(peer, here_.content)) {
            knows = here_.number;
            return;
        }
        skips = here_.number;
    }
    // He hears that something newer lies here, which isn't for him.
    if (!shares(peer)) return;
    tell(peer, proto::copy_gone);
    knows = next_number();
}

// False when nothing goes.
bool Sync::send(const Peer& peer, const SharedValue& content) {
    give_way(peer);
    if (const auto* text = std::get_if<Text>(&*content)) return send(peer, *text);
    if (const auto* image = std::get_if<Image>(&*content)) {
        if (image->dib.empty()) {
            peer.tell("Буфер: изображение слишком большое и не отправлено");
            return false;
        }
        peer.exchange.image_out.emplace(parts_id_++, std::shared_ptr<const Bytes>(content, &image->dib));
        return true;
    }
    // They go at the pace of each one's own road.
    auto [paths, state, folders] = std::get<Files>(*content);
    if (folders) peer.tell("Буфер: папки не передаются, скопируйте файлы из них");
    if (paths.empty()) return false;
    if (paths.size() > max_files) {
        paths.resize(max_files);
        peer.tell(fmt::format("Буфер: отправляются только первые {} файлов", max_files));
    }
    peer.exchange.files_out.emplace(setup_.threads(), std::move(paths), setup_.next_file);
    return true;
}

bool Sync::send(const Peer& peer, const Text& value) {
    const auto& text = value.text;
    const auto mark = value.secret ? proto::secret_text : 0;
    if (text.size() <= longest_in_parts || peer.exchange.only_text_parts) {
        const bool sent = send_text_parts(peer, parts_id_++ | mark, text);
        note_text(peer, sent);
        return sent;
    }
    const auto whole = std::make_shared<const std::string>(first_bytes(text, proto::clip_text::max_size));
    if (whole->size() < text.size()) tell_cut(peer);
    peer.exchange.text_out.emplace(++text_id_ | mark, whole);
    note_text(peer, true);
    return true;
}

// The next pieces of a long text or an image; false when there are no more.
bool Sync::send_on(const Peer& peer) {
    auto& text = peer.exchange.text_out;
    auto& image = peer.exchange.image_out;
    const auto by = [](const auto& way) {
        return [&way](ByteView payload) { return way(proto::Channel::clipboard, payload); };
    };
    if (!text && !image) return false;
    if (!shares(peer)) {  // it goes once it may again
        give_way(peer);
        peer.exchange.copies.knows = 0;
    } else if (text) {
        const auto state = text->step(peer.blind_room, peer.heard, by(peer.send_blindly));
        if (state == ClipText2Out::State::unanswered) {
            peer.exchange.only_text_parts = true;
            send_text_parts(peer, 0, text->text());
        }
        if (state != ClipText2Out::State::going) text.reset();
    } else {
        const auto state = image->step({.room = peer.blind_room,
                                        .loss = peer.loss,
                                        .heard = peer.heard,
                                        .send = by(peer.send_blindly),
                                        .send_surely = by(peer.send_surely)});
        if (state != ImageOut::State::going) {
            note_image(peer, state == ImageOut::State::done);
            if (state == ImageOut::State::failed) peer.exchange.copies.lost();
            image.reset();
        }
    }
    return text || image;
}

// The same for files.
bool Sync::send_files(const Peer& peer) {
    auto& files = peer.exchange.files_out;
    if (!files) return false;
    // Over a road that is gone for a moment they wait a while.
    const bool may = peer.incoming ? allows(peer.rights, Action::clipboard_files_out)
                                   : to_viewed && allows(peer.rights, Action::clipboard_files_in);
    const FilesOut::Road road{
        .send = [&](ByteView payload) { return peer.send(proto::Channel::legacy_files, payload); },
        .send_surely = [&](ByteView payload) { return peer.send_surely(proto::Channel::legacy_files, payload); },
        .room = may && peer.ready() ? peer.room : 0,
        .heard = peer.heard,
        .cancel = [&](ByteView payload) { peer.send_surely(proto::Channel::disk, payload); },
        .ended =
            [&](const std::string& name, std::uint64_t size, bool ok) {
                if (peer.incoming)
                    peer.note(fmt::format("Буфер обмена: файл {}, {} байт {} специалисту", name, size,
                                          ok ? "отправлен" : "не отправлен"));
                if (ok) return;
                peer.tell(fmt::format("Буфер: файл {} не отправлен", name));
                if (!files->overtaken()) peer.exchange.copies.lost();
            },
        .left_out =
            [&](const std::string& name, const std::string& why) {
                peer.tell(fmt::format("Буфер: файл {} не отправлен: {}", name, why));
            }};
    if (files->step(road)) return true;
    const bool came = files->any_offered(), overtaken = files->overtaken();
    files.reset();
    auto& copies = peer.exchange.copies;
    if (!came && !overtaken) copies.lost();
    // An older peer has put them in the place of what overtook them: that goes once more.
    if (came && overtaken && copies.knows == here_.number) copies.knows = 0;
    return false;
}

}  // namespace qz::clip
