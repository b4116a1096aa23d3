#include "transfer/clipboard/sync.h"

#include <fmt/ranges.h>

#include <algorithm>

#include "base/text.h"
#include "display/clipboard.h"
#include "transfer/clipboard/dib.h"

namespace qz::clip {
namespace {

using proto::policy::Action;
using proto::policy::allows;

constexpr auto write_within = 7s;  // after it came; later nobody expects it
constexpr auto read_every = 100ms, publish_every = 500ms;
constexpr Clock::duration soon = 5ms, later = 40ms, idle = 500ms;  // while there is much to send, some peer, or none
constexpr std::size_t image_parts_at_once = 32;
constexpr std::size_t image_rounds = 3;  // over a road that loses some: nobody asks for them again
constexpr std::size_t last_part_every = 16;
constexpr std::size_t longest_in_parts = 8000;    // bytes of text
constexpr std::size_t longest_paths = 1'048'576;  // bytes, all together

std::uint64_t fnv1a(ByteView bytes) {
    std::uint64_t hash = 0xcbf29ce484222325;
    for (const auto byte : bytes) hash = (hash ^ byte) * 0x100000001b3;
    return hash;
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

}  // namespace

std::string file_sig(std::vector<std::string> paths) {
    std::ranges::sort(paths);
    return fmt::format("{}", fmt::join(paths, "\n"));
}

Sync::Sync(Setup setup) : setup_(std::move(setup)), worker_(std::move(setup_.clipboard)) {}

Sync::~Sync() {
    if (in_flight_) in_flight_->grant.cancel->set();
}

Clock::duration Sync::step(Peers peers) {
    const auto now = Clock::now();
    forget_lost(peers, now);
    if (!in_flight_ || take_output()) start_next(peers, now);
    if (now >= next_publication_) {
        next_publication_ = now + publish_every;
        publish(peers);
    }
    bool sending = false;
    for (const auto& peer : peers) {
        sending = send_on(peer) || sending;
        sending = send_files(peer) || sending;
    }
    return sending ? soon : std::ranges::any_of(peers, &Peer::ready) ? later : idle;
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

// False while the worker works, and when it has just written.
bool Sync::take_output() {
    auto output = worker_.take_output();
    if (!output) return false;
    const auto done = *std::exchange(in_flight_, {});
    if (auto* found = std::get_if<Snapshot>(&*output)) {
        if (done.grant.valid()) found_ = {std::move(*found), done.session};
        return true;
    }
    const auto* written = std::get_if<Value>(&*output);
    if (!written) return true;
    // Also when it took too long: what lies on the clipboard now is the peer's.
    if (const auto* text = std::get_if<Text>(written)) known_.text = platform::with_plain_lines(trim(text->text));
    if (const auto* files = std::get_if<Files>(written)) known_.files = file_sig(files->paths);
    if (const auto* image = std::get_if<Image>(written)) known_.image = fnv1a(image->dib);
    return false;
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
    start(Read{reader->session, files}, reader->session, files ? &Sync::reads_files : &Sync::reads, write_within);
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
    if (auto image = peer.exchange.image_parts.push(payload)) {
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
    // Whoever comes next gets what is there.
    if (std::ranges::none_of(
            peers, [](const Peer& peer) { return peer.ready() && (peer.incoming ? sees_this_pc(peer) : peer.viewed); }))
        known_ = {};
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

// Who gets what was copied now. The others' logs tell once why they don't.
std::vector<const Peer*> Sync::readers(Peers peers) const {
    std::vector<const Peer*> all;
    for (const auto& peer : peers) {
        if (reads(peer))
            all.push_back(&peer);
        else if (peer.connected && sees_this_pc(peer))
            note_refusal(peer, Action::clipboard);
    }
    return all;
}

void Sync::publish(Peers peers, Bytes image) {
    const auto hash = fnv1a(image);
    if (std::exchange(known_.image, hash) == hash) return;
    if (image.empty()) {
        for (const auto* peer : readers(peers)) peer->tell("Буфер: изображение слишком большое и не отправлено");
        return;
    }
    const auto shared = std::make_shared<const Bytes>(std::move(image));
    const auto id = parts_id_++;
    for (const auto* peer : readers(peers)) {
        if (peer->exchange.image_out) note_image(*peer, false);
        peer->exchange.image_out = {id, shared};
    }
}

void Sync::publish(Peers peers, const std::string& text) {
    if (auto plain = platform::with_plain_lines(text); std::exchange(known_.text, plain) == plain) return;
    std::shared_ptr<const std::string> whole;
    if (text.size() > longest_in_parts) {
        ++text_id_;
        whole = std::make_shared<const std::string>(trim(first_bytes(text, proto::clip_text::max_size)));
    }
    const auto id = parts_id_++;
    for (const auto* peer : readers(peers)) {
        peer->exchange.text_out.reset();
        const bool long_way = whole && !peer->exchange.only_text_parts;
        if (long_way) peer->exchange.text_out.emplace(text_id_, whole);
        if (long_way && whole->size() < text.size()) tell_cut(*peer);
        note_text(*peer, long_way || send_text_parts(*peer, id, text));
    }
}

// Each gets them at the pace of his own road. Who comes later does not.
void Sync::publish(Peers peers, std::vector<std::string> files) {
    if (auto sig = file_sig(files); std::exchange(known_.files, sig) == sig) return;
    const bool too_many = files.size() > max_files;
    if (too_many) files.resize(max_files);
    for (const auto& peer : peers) {
        if (reads_files(peer)) {
            peer.exchange.files_out.emplace(setup_.worker, files, setup_.next_file);
            if (too_many) peer.tell(fmt::format("Буфер: отправляются только первые {} файлов", max_files));
        } else if (peer.connected && sees_this_pc(peer)) {
            note_refusal(peer, Action::clipboard_files_out);
        }
    }
}

// The next pieces of a long text or an image; false when there are no more.
bool Sync::send_on(const Peer& peer) {
    auto& text = peer.exchange.text_out;
    auto& image = peer.exchange.image_out;
    const auto send = [&](ByteView payload) { return peer.send(proto::Channel::clipboard, payload); };
    if (!peer.ready()) text.reset();
    if (text) {
        const auto state = text->step(peer.room, send);
        if (state == ClipText2Out::State::unanswered) {
            peer.exchange.only_text_parts = true;
            send_text_parts(peer, 0, text->text());
        }
        if (state != ClipText2Out::State::going) text.reset();
    } else if (image) {
        const auto count = proto::image_part_count(image->image->size());
        const auto end = peer.loses ? image_rounds * count : count;
        const auto send_part = [&](const auto& way, std::size_t index) {
            return way(proto::Channel::clipboard, proto::image_part(image->id, index, *image->image));
        };
        bool sent = peer.ready();
        for (auto room = std::min(peer.blind_room, image_parts_at_once); sent && room && image->next < end; --room) {
            const bool first_round = image->next < count;
            const auto index = image->next++ % count, last = count - 1;
            // The last part only comes before others of the first round. Otherwise a second image would get whole
            // there, and replace what was copied since.
            if (peer.loses && first_round && index % last_part_every == 0 && (index < last || !last))
                sent = send_part(index ? peer.send_blindly : peer.send_surely, last);
            if (!peer.loses || index < last) sent = send_part(peer.send_blindly, index) && sent;
        }
        if (!sent || image->next == end) {
            note_image(peer, sent);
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
