#include "transfer/clipboard/sync.h"

#include <fmt/ranges.h>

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
constexpr Clock::duration soon = 5ms, later = 40ms;  // while there is much to do, or not
constexpr std::size_t longest_in_parts = 8000;       // bytes of text
constexpr std::size_t longest_paths = 1'048'576;     // bytes, all together

std::uint64_t hash_of(ByteView bytes) { return std::hash<std::string_view>()(as_text(bytes)); }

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

// The same for the same files in any order.
std::string file_sig(std::vector<std::string> paths) {
    std::ranges::sort(paths);
    return fmt::format("{}", fmt::join(paths, "\n"));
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
    if (found_ && !holds(found_->session, &Sync::reads)) found_.reset();
    if (found_ && !holds(found_->session, &Sync::reads_files)) found_->content.files.reset();
    if (in_flight_ && !holds(in_flight_->session, in_flight_->may)) in_flight_->grant.cancel->set();
}

// The next person's clipboard is none of the sessions' that began before.
void Sync::follow_screen(Peers peers) {
    const auto console = platform::console_session();
    if (!console || !console->user || std::exchange(at_screen_, console->logon) == console->logon) return;
    for (const auto& peer : peers) peer.exchange.since.reset();
    pending_.reset();
    found_.reset();
}

// False while the worker works, and when it has just written.
bool Sync::take_output(Peers peers) {
    auto output = worker_.take_output();
    if (!output) return false;
    const auto done = *std::exchange(in_flight_, {});
    if (auto* written = std::get_if<Value>(&*output)) {
        // Also when it took too long: what lies on the clipboard now is the peer's.
        for (const auto& peer : peers) {
            auto& known = peer.exchange.known;
            if (const auto* text = std::get_if<Text>(written))
                known.text = platform::with_plain_lines(trim(text->text));
            if (const auto* files = std::get_if<Files>(written)) known.files = file_sig(files->paths);
            if (const auto* image = std::get_if<Image>(written)) known.image = hash_of(image->dib);
        }
        return false;
    }
    if (auto* found = std::get_if<Found>(&*output); found && done.grant.valid())
        take_found(std::move(*found), done);
    else if (!std::holds_alternative<NoNews>(*output))
        for (const auto& peer : peers)
            if (peer.exchange.since == looks_) peer.exchange.since.reset();  // it still has to be seen
    return true;
}

void Sync::take_found(Found found, const InFlight& done) {
    Exchange::Known lies;
    if (const auto& text = found.content.text) lies.text = platform::with_plain_lines(*text);
    if (const auto& files = found.content.files) lies.files = file_sig(*files);
    if (const auto& image = found.content.image) lies.image = hash_of(*image);
    const bool same = std::exchange(lies_, lies) == lies;
    if (found.copied || !same) found_ = {std::move(found.content), done.session, looks_};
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

void Sync::take(const Peer& peer, ByteView payload) {
    if (const auto held = proto::parse_image_held(payload)) {
        if (auto& out = peer.exchange.image_out) out->take(*held);
        return;
    }
    auto& parts = peer.exchange.image_parts;
    auto image = parts.push(payload);
    if (const auto answer = parts.answer()) peer.send(proto::Channel::clipboard, proto::image_held(*answer));
    if (image) {
        if (!accept(peer, Image{std::move(*image)})) peer.tell("Буфер: изображение не принято");
        return;
    }
    const auto frame = proto::parse_clip_text2(payload);
    auto text = frame ? take(peer, *frame) : peer.exchange.text_parts.push(payload);
    if (text && !accept(peer, Text{std::move(*text)})) peer.tell("Буфер: текст не принят");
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
    auto& content = found_->content;
    // Tables come with a picture of themselves, which nobody misses.
    const bool only_image = !content.text;
    if (auto image = std::exchange(content.image, {}); image && (only_image || !image->empty()))
        publish(peers, std::move(*image));
    if (auto text = std::exchange(content.text, {})) publish(peers, *text);
    if (!content.files || setup_.files_wait()) return;
    publish(peers, std::move(*std::exchange(content.files, {})));
}

// Who gets what was found now. The others' logs tell once why they don't.
std::vector<const Peer*> Sync::readers(Peers peers, May may, Action action) const {
    std::vector<const Peer*> all;
    for (const auto& peer : peers) {
        if (const auto since = peer.exchange.since; peer.ready() && (!since || *since >= found_->look)) continue;
        if ((this->*may)(peer))
            all.push_back(&peer);
        else if (peer.connected && sees_this_pc(peer))
            note_refusal(peer, action);
    }
    return all;
}

void Sync::publish(Peers peers, Bytes image) {
    const auto hash = hash_of(image);
    auto readers = this->readers(peers, &Sync::reads, Action::clipboard);
    std::erase_if(readers, [&](const auto* peer) { return std::exchange(peer->exchange.known.image, hash) == hash; });
    if (readers.empty()) return;
    if (image.empty()) {
        for (const auto* peer : readers) peer->tell("Буфер: изображение слишком большое и не отправлено");
        return;
    }
    const auto shared = std::make_shared<const Bytes>(std::move(image));
    const auto id = parts_id_++;
    for (const auto* peer : readers) {
        if (peer->exchange.image_out) note_image(*peer, false);
        peer->exchange.image_out.emplace(id, shared);
    }
}

void Sync::publish(Peers peers, const std::string& text) {
    const auto plain = platform::with_plain_lines(text);
    auto readers = this->readers(peers, &Sync::reads, Action::clipboard);
    std::erase_if(readers, [&](const auto* peer) { return std::exchange(peer->exchange.known.text, plain) == plain; });
    if (readers.empty()) return;
    std::shared_ptr<const std::string> whole;
    if (text.size() > longest_in_parts) {
        ++text_id_;
        whole = std::make_shared<const std::string>(trim(first_bytes(text, proto::clip_text::max_size)));
    }
    const auto id = parts_id_++;
    for (const auto* peer : readers) {
        peer->exchange.text_out.reset();
        const bool long_way = whole && !peer->exchange.only_text_parts;
        if (long_way) peer->exchange.text_out.emplace(text_id_, whole);
        if (long_way && whole->size() < text.size()) tell_cut(*peer);
        note_text(*peer, long_way || send_text_parts(*peer, id, text));
    }
}

// Each gets them at the pace of his own road. Who comes later does not.
void Sync::publish(Peers peers, std::vector<std::string> files) {
    const auto sig = file_sig(files);
    const bool too_many = files.size() > max_files;
    if (too_many) files.resize(max_files);
    for (const auto* peer : readers(peers, &Sync::reads_files, Action::clipboard_files_out)) {
        if (std::exchange(peer->exchange.known.files, sig) == sig) continue;
        peer->exchange.files_out.emplace(setup_.worker, files, setup_.next_file);
        if (too_many) peer->tell(fmt::format("Буфер: отправляются только первые {} файлов", max_files));
    }
}

// The next pieces of a long text or an image; false when there are no more.
bool Sync::send_on(const Peer& peer) {
    auto& text = peer.exchange.text_out;
    auto& image = peer.exchange.image_out;
    const auto by = [](const auto& way) {
        return [&way](ByteView payload) { return way(proto::Channel::clipboard, payload); };
    };
    if (!peer.ready()) text.reset();
    if (text) {
        const auto state = text->step(peer.blind_room, by(peer.send_blindly));
        if (state == ClipText2Out::State::unanswered) {
            peer.exchange.only_text_parts = true;
            send_text_parts(peer, 0, text->text());
        }
        if (state != ClipText2Out::State::going) text.reset();
    } else if (image) {
        const auto state = peer.ready() ? image->step({.room = peer.blind_room,
                                                       .loss = peer.loss,
                                                       .send = by(peer.send_blindly),
                                                       .send_surely = by(peer.send_surely)})
                                        : ImageOut::State::failed;
        if (state != ImageOut::State::going) {
            note_image(peer, state == ImageOut::State::done);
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
        .room = may && peer.ready() ? peer.room : 0,
        .cancel = [&](ByteView payload) { peer.send(proto::Channel::disk, payload); },
        .ended =
            [&](const std::string& name, std::uint64_t size, bool ok) {
                if (peer.incoming)
                    peer.note(fmt::format("Буфер обмена: файл {}, {} байт {} специалисту", name, size,
                                          ok ? "отправлен" : "не отправлен"));
                if (!ok) peer.tell(fmt::format("Буфер: файл {} не отправлен", name));
            }};
    if (!files->step(road)) files.reset();
    return files.has_value();
}

}  // namespace qz::clip
