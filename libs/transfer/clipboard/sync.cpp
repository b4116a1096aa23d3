#include "transfer/clipboard/sync.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "display/clipboard.h"
#include "platform/sessions.h"
#include "transfer/clipboard/dib.h"

namespace qz::clip {
namespace {

using proto::policy::Action;
using proto::policy::allows;

constexpr auto write_within = 7s;  // after it came; later nobody expects it
constexpr auto read_every = 100ms, publish_every = 100ms;
constexpr Clock::duration soon = 3ms, later = 40ms;  // while there is much to do, or not
constexpr std::size_t longest_in_parts = 8000;       // bytes of text
constexpr std::size_t longest_paths = 1'048'576;     // bytes, all together

// Tells copies apart.
std::uint64_t mark_of(const Text& value) {
    return std::hash<std::string>()(platform::with_plain_lines(trim(value.text)));
}
std::uint64_t mark_of(const Files& value) { return value.state; }
std::uint64_t mark_of(const Image& value) { return std::hash<std::string_view>()(as_text(value.dib)); }
std::uint64_t mark_of(const Value& value) {
    return std::visit([](const auto& what) { return mark_of(what); }, value);
}

bool may_come(const Text& value) {
    return !value.text.empty() && value.text.size() <= max_text && !value.text.contains('\0');
}
bool may_come(const Image& value) { return value.dib.size() >= min_dib && value.dib.size() <= max_dib; }
bool may_come(const Files& value) {
    std::size_t size = 0;
    for (const auto& path : value.paths) size += path.size();
    return !value.paths.empty() && value.paths.size() <= max_files && size <= longest_paths;
}

bool sees_this_pc(const Peer& peer) { return peer.incoming && allows(peer.rights, Action::view); }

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

// Whether it never leaves this PC: what the person who is helped keeps secret. The specialist's own goes where he
// works.
bool stays(const Peer& peer, const Value& value) { return is_secret(value) && peer.incoming; }

void tell_gone(const Peer& peer) {
    if (peer.ready()) peer.send_surely(proto::Channel::clipboard, proto::image_held(proto::copy_gone));
}

// Something newer was copied: what is still on its way would replace it there. Files go on, for whoever waits for them.
void give_way(const Peer& peer, const SharedValue& newer) {
    auto& exchange = peer.exchange;
    exchange.text_out.reset();
    if (exchange.image_out) note_image(peer, false);
    exchange.image_out.reset();
    exchange.later = exchange.files_out && newer && !std::holds_alternative<Files>(*newer) ? newer : nullptr;
}

}  // namespace

Sync::Sync(Setup setup) : setup_(std::move(setup)), worker_(std::move(setup_.clipboard)) {}

Sync::~Sync() {
    if (in_flight_) in_flight_->grant.cancel->set();
}

Clock::duration Sync::step(Peers peers) {
    const auto now = Clock::now();
    if (now >= next_publication_) follow_screen(peers);
    forget_lost(peers, now);
    if (!in_flight_ || take_output(peers)) start_next(peers, now);
    if (now >= next_publication_) {
        next_publication_ = now + publish_every;
        publish(peers);
    }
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
        send_later(peer);
    }
    return sending ? soon : later;
}

bool Sync::in_step(const Peer& peer) const { return peer.ready() && (peer.incoming || (peer.viewed && to_viewed)); }

bool Sync::reads(const Peer& peer) const { return in_step(peer) && (!peer.incoming || sees_this_pc(peer)); }

bool Sync::reads_files(const Peer& peer) const {
    return reads(peer) && allows(peer.rights, peer.incoming ? Action::clipboard_files_out : Action::clipboard_files_in);
}

bool Sync::takes_files(const Peer& peer) const {
    return setup_.files_allowed() && in_step(peer) &&
           allows(peer.rights, peer.incoming ? Action::clipboard_files_in : Action::clipboard_files_out);
}

Sync::May Sync::may_read(const SharedValue& content) const {
    return content && std::holds_alternative<Files>(*content) ? &Sync::reads_files : &Sync::reads;
}
Sync::May Sync::may_write(const Value& value) const {
    return std::holds_alternative<Files>(value) ? &Sync::takes_files : &Sync::in_step;
}

// Between this clipboard and the sync

void Sync::forget_lost(Peers peers, Instant now) {
    const auto holds = [&](std::uint64_t session, May may) {
        return std::ranges::any_of(peers,
                                   [&](const Peer& peer) { return peer.session == session && (this->*may)(peer); });
    };
    if (pending_ &&
        (elapsed(pending_->received, now) >= write_within || !holds(pending_->from, may_write(pending_->value))))
        pending_.reset();
    if (in_flight_ && !holds(in_flight_->session, in_flight_->may)) in_flight_->grant.cancel->set();
}

// A person's clipboard is none of the sessions' that began before he came to the screen, or came back to it.
void Sync::follow_screen(Peers peers) {
    const auto console = platform::console_session();
    const auto logon = console && console->user ? std::optional(console->logon) : std::nullopt;
    if (std::exchange(at_screen_, logon) == logon) return;
    for (const auto& peer : peers) peer.exchange.since.reset();
    pending_.reset();
    found_.reset();
}

// False while the worker works, and when it was to write.
bool Sync::take_output(Peers peers) {
    auto output = worker_.take_output();
    if (!output) return false;
    const auto done = *std::exchange(in_flight_, {});
    auto* found = std::get_if<Found>(&*output);
    if (done.write) {
        // Also when it took too long: what lies on the clipboard now is the peer's, and isn't sent on to others.
        if (found) lies_ = mark_of(*found->content);
        for (const auto& peer : peers) {
            if (found) peer.exchange.known = lies_;
            // What others had put here is gone now, or what this one wanted to.
            if (!pending_ && (peer.session == done.session) != bool(found)) tell_gone(peer);
        }
        return false;
    }
    if (found && done.grant.valid())
        take_found(std::move(*found));
    else if (!std::holds_alternative<NoNews>(*output))
        for (const auto& peer : peers)
            if (peer.exchange.since == looks_) peer.exchange.since.reset();  // it still has to be seen
    return true;
}

void Sync::take_found(Found found) {
    auto content = found.content ? std::make_shared<const Value>(std::move(*found.content)) : nullptr;
    const auto mark = content ? mark_of(*content) : 0;
    const bool same = std::exchange(lies_, mark) == mark;
    if (found.copied || !same) found_ = {std::move(content), looks_};
}

void Sync::start_next(Peers peers, Instant now) {
    if (pending_) {
        auto [value, from, received] = std::move(*std::exchange(pending_, {}));
        const auto may = may_write(value);
        return start(Apply{std::move(value)}, from, may, write_within - elapsed(received, now));
    }
    if (now < next_read_) return;
    const Peer* reader = nullptr;
    for (const auto& peer : peers)
        if (reads(peer) && (!reader || reads_files(peer) >= reads_files(*reader))) reader = &peer;
    if (!reader) return;
    const bool files = reads_files(*reader);
    ++looks_;
    for (const auto& peer : peers)
        if (peer.ready() && !peer.exchange.since) peer.exchange.since = looks_;
    start(Read{files}, reader->session, files ? &Sync::reads_files : &Sync::reads, write_within);
}

void Sync::start(Command command, std::uint64_t session, May may, Clock::duration time) {
    next_read_ = Clock::now() + read_every;
    auto grant = Grant::make(time);
    if (!grant) return;
    in_flight_ = {*grant, session, may, std::holds_alternative<Apply>(command)};
    worker_.start(std::move(command), std::move(*grant));
}

// What a peer copied

bool Sync::take(const Peer& peer, ByteView payload) {
    if (const auto held = proto::parse_image_held(payload)) {
        if (held->id == proto::copy_gone.id) peer.exchange.known = 0;
        if (auto& out = peer.exchange.image_out) out->take(*held);
        return false;
    }
    auto& parts = peer.exchange.image_parts;
    auto image = parts.push(payload);
    if (const auto answer = parts.answer()) peer.send(proto::Channel::clipboard, proto::image_held(*answer));
    if (image) {
        // Older peers send the picture of copied cells after their text.
        if (parts.id() < (peer.exchange.text_parts.id() & ~proto::secret_text)) return false;
        if (!accept(peer, Image{std::move(*image)})) peer.tell("Буфер: изображение не принято");
        return true;
    }
    const auto frame = proto::parse_clip_text2(payload);
    auto text = frame ? take(peer, *frame) : peer.exchange.text_parts.push(payload);
    if (!text) return false;
    const auto id = frame ? peer.exchange.text->id() : peer.exchange.text_parts.id();
    if (!frame && id && (id & ~proto::secret_text) < parts.id()) return false;  // an image was copied since
    const bool secret = id & proto::secret_text;
    if (!accept(peer, Text{std::move(*text), secret})) peer.tell("Буфер: текст не принят");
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

bool Sync::accept(const Peer& peer, Value value) {
    const bool fits = std::visit([](const auto& what) { return may_come(what); }, value);
    if (fits) give_way(peer, peer.exchange.files_out ? std::make_shared<const Value>(value) : nullptr);
    if (fits && !(this->*may_write(value))(peer)) {  // the person here looks at another PC
        tell_gone(peer);
        return true;
    }
    // Something else was copied there, so what came before is no longer wanted. A refused image changes nothing.
    if (fits || !std::holds_alternative<Image>(value)) {
        if (in_flight_) in_flight_->grant.cancel->set();
        pending_.reset();
        found_.reset();
    }
    if (fits) pending_ = {std::move(value), peer.session, Clock::now()};
    return fits;
}

// What was copied here

void Sync::publish(Peers peers) {
    if (!found_ || pending_ || (in_flight_ && in_flight_->write)) return;
    const auto content = found_->content;
    const auto mark = content ? mark_of(*content) : 0;
    for (const auto& peer : peers)
        if (const auto since = peer.exchange.since; peer.gets_later && since && *since < found_->look) {
            give_way(peer, nullptr);
            peer.exchange.later = content;
        }
    for (const auto* peer : readers(peers)) {
        auto& exchange = peer->exchange;
        // Programs that keep copies copy everything again: two of them would never stop. They leave out secrets, which
        // lie at the peer for a while only.
        if (content && std::exchange(exchange.known, mark) == mark && !is_secret(*content)) continue;
        if (peer->beside && content && std::holds_alternative<Files>(*content)) {
            give_way(*peer, nullptr);
            continue;
        }
        if (content && !stays(*peer, *content)) {
            give_way(*peer, content);
            if (std::holds_alternative<Files>(*content) && (peer->gets_file || exchange.files_out))
                exchange.later = content;
            else
                send(*peer, content);
        } else {
            exchange.later = nullptr;
            tell_gone(*peer);
        }
    }
    found_.reset();
}

// Who gets what was found now. The others' logs tell once why they don't.
std::vector<const Peer*> Sync::readers(Peers peers) const {
    const auto may = may_read(found_->content);
    const auto action = may == &Sync::reads_files ? Action::clipboard_files_out : Action::clipboard;
    std::vector<const Peer*> all;
    for (const auto& peer : peers) {
        if (peer.gets_later) continue;
        if (const auto since = peer.exchange.since; peer.ready() && (!since || *since >= found_->look)) continue;
        if ((this->*may)(peer))
            all.push_back(&peer);
        else {
            if (found_->content && peer.connected && sees_this_pc(peer)) note_refusal(peer, action);
            tell_gone(peer);
        }
    }
    return all;
}

void Sync::send(const Peer& peer, const SharedValue& content) {
    if (const auto* text = std::get_if<Text>(&*content)) return send(peer, *text);
    if (const auto* image = std::get_if<Image>(&*content)) {
        if (image->dib.empty()) {
            peer.tell("Буфер: изображение слишком большое и не отправлено");
            return tell_gone(peer);
        }
        peer.exchange.image_out.emplace(parts_id_++, std::shared_ptr<const Bytes>(content, &image->dib));
        return;
    }
    // They go at the pace of each one's own road. Who comes later doesn't get them.
    auto [paths, state, folders] = std::get<Files>(*content);
    if (folders) peer.tell("Буфер: папки не передаются, скопируйте файлы из них");
    if (paths.empty()) return tell_gone(peer);
    if (paths.size() > max_files) {
        paths.resize(max_files);
        peer.tell(fmt::format("Буфер: отправляются только первые {} файлов", max_files));
    }
    peer.exchange.files_out.emplace(setup_.threads(), std::move(paths), setup_.next_file);
}

void Sync::send(const Peer& peer, const Text& value) {
    const auto& text = value.text;
    const auto mark = value.secret ? proto::secret_text : 0;
    if (text.size() <= longest_in_parts || peer.exchange.only_text_parts) {
        const bool sent = send_text_parts(peer, parts_id_++ | mark, text);
        if (!sent) peer.exchange.known = 0;
        return note_text(peer, sent);
    }
    const auto whole = std::make_shared<const std::string>(trim(first_bytes(text, proto::clip_text::max_size)));
    if (whole->size() < text.size()) tell_cut(peer);
    peer.exchange.text_out.emplace(++text_id_ | mark, whole);
    note_text(peer, true);
}

// The next pieces of a long text or an image; false when there are no more.
bool Sync::send_on(const Peer& peer) {
    auto& text = peer.exchange.text_out;
    auto& image = peer.exchange.image_out;
    const auto by = [](const auto& way) {
        return [&way](ByteView payload) { return way(proto::Channel::clipboard, payload); };
    };
    const bool may = peer.ready() && (peer.incoming || to_viewed);
    if (!may) text.reset();
    if (text) {
        const auto state = text->step(peer.blind_room, peer.heard, by(peer.send_blindly));
        if (state == ClipText2Out::State::unanswered) {
            peer.exchange.only_text_parts = true;
            send_text_parts(peer, 0, text->text());
        }
        if (state != ClipText2Out::State::going) text.reset();
    } else if (image) {
        const auto state = may ? image->step({.room = peer.blind_room,
                                              .loss = peer.loss,
                                              .heard = peer.heard,
                                              .send = by(peer.send_blindly),
                                              .send_surely = by(peer.send_surely)})
                               : ImageOut::State::failed;
        if (state != ImageOut::State::going) {
            note_image(peer, state == ImageOut::State::done);
            if (state == ImageOut::State::failed) peer.exchange.known = 0;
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
        .cancel = [&](ByteView payload) { peer.send(proto::Channel::disk, payload); },
        .ended =
            [&](const std::string& name, std::uint64_t size, bool ok) {
                if (peer.incoming)
                    peer.note(fmt::format("Буфер обмена: файл {}, {} байт {} специалисту", name, size,
                                          ok ? "отправлен" : "не отправлен"));
                if (ok) return;
                peer.tell(fmt::format("Буфер: файл {} не отправлен", name));
                peer.exchange.known = 0;
            }};
    if (files->step(road)) return true;
    files.reset();
    return false;
}

void Sync::send_later(const Peer& peer) {
    const auto& later = peer.exchange.later;
    if (!later || peer.exchange.files_out || !peer.ready() || peer.gets_later) return;
    if (peer.gets_file && std::holds_alternative<Files>(*later)) return;
    const auto content = std::exchange(peer.exchange.later, {});
    if (!(this->*may_read(content))(peer) || stays(peer, *content)) return tell_gone(peer);
    peer.exchange.known = mark_of(*content);
    send(peer, content);
}

}  // namespace qz::clip
