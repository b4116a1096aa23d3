#include "host/seats/seat_files.h"

#include "base/one_of.h"
#include "base/text.h"
#include "channel/sentences.h"
#include "host/host.h"
#include "host/sessions/access.h"
#include "host/sessions/clipboard.h"
#include "host/sessions/notices.h"
#include "platform/random.h"

namespace qz::host {

using namespace transfer;
using proto::Channel;
using proto::policy::Action;

namespace {

constexpr auto pump_period = 3ms;         // with what the road takes in that time
constexpr auto limit_period = 500ms;      // how often the owner's largest size is read again
constexpr auto answer_limit = 2s;         // for a question about the peer's disk
constexpr int most_questions = 4;         // until the peer counts as silent
constexpr std::size_t most_waiting = 64;  // questions, and files to be fetched
constexpr std::size_t file_threads = 8;   // of a session: more than it ever needs at once, as a dead drive keeps some
constexpr auto long_pause = 1s;           // between two steps: this PC slept; or of the peer: the road may be gone

constexpr std::string_view other_file = "Уже идёт передача файла";

// What comes together is confirmed together, as long as nothing is missing: a fast road brings a hundred pieces in a
// millisecond.
template <typename Message, typename Have, typename Ack, typename Ahead>
class Confirmations : public std::enable_shared_from_this<Confirmations<Message, Have, Ack, Ahead>> {
public:
    using Send = std::function<void(const Message&)>;
    static Send through(Loop& loop, Send send) {
        return [answers = std::make_shared<Confirmations>(loop, std::move(send))](const Message& message) {
            answers->answer(message);
        };
    }
    Confirmations(Loop& loop, Send send) : loop_(loop), send_(std::move(send)) {}

private:
    void answer(const Message& message) {
        const auto* ack = std::get_if<Ack>(&message);
        if (std::holds_alternative<Have>(message)) told_ = 0;
        if (!ack || ack->bytes == last_.bytes) {
            flush();
            return send_(message);
        }
        last_ = *ack;
        if (!pieces_++)
            asio::post(loop_, [weak = this->weak_from_this()] {
                if (const auto self = weak.lock()) self->flush();
            });
    }
    void flush() {
        const auto pieces = std::exchange(pieces_, 0);
        if (pieces) send_(last_);
        // Else some would take the other pieces' confirmations for lost.
        const auto& [file, bytes] = last_;
        if (pieces > 1 && told_ < most_told && ++told_) send_(Ahead{file, {}});
    }

    static constexpr int most_told = 8;  // of which one arrives
    Loop& loop_;
    Send send_;
    Ack last_{};
    int pieces_ = 0, told_ = 0;
};
namespace checked = proto::file2;
using CheckedAnswers = Confirmations<File2Msg, checked::Have, checked::Ack, checked::Ahead>;
using OlderAnswers = Confirmations<proto::DiskMsg, proto::disk::Have, proto::disk::Ack, proto::disk::Ahead>;

void answer(Seat& seat, const proto::DiskMsg& message) { seat.path.send_channel(Channel::disk, proto::pack(message)); }
void answer(Seat& seat, const proto::FileMsg& message) {
    seat.path.send_channel(Channel::legacy_files, proto::pack(message));
}

void cancel_job(auto& job) {
    if (job) job->cancel();
    job.reset();
}

}  // namespace

SeatFiles::SeatFiles(Host& host, Seat& seat)
    : host_(host),
      seat_(seat),
      intake_{own_threads(file_threads), report(true), [this] { return terms(); }, host.cfg.state_dir / "incoming",
              [this] { return rights_of_receiver(); }},
      checked_(intake_,
               CheckedAnswers::through(host.loop, [this](const File2Msg& message) { checked_peer().send(message); }),
               [this] { return seat_.viewer() || policy_gate(host_, seat_, Action::files_in, Refuse::aloud); }),
      older_(
          intake_, [this](const proto::FileMsg& message) { answer(seat_, message); },
          OlderAnswers::through(host.loop, [this](const proto::DiskMsg& message) { answer(seat_, message); }),
          [this] { return new_shelf(); }),
      offers_(intake_, older_peer(Channel::disk).send),
      disk_(intake_, older_peer(Channel::disk), [this] { return uploads_.busy(); }),
      uploads_(intake_, older_peer(Channel::disk).send,
               [this](std::string folder) { return disk_.upload_place(std::move(folder)); }) {}

// The person here learns of files while the peer works on this PC, else the specialist. One that comes is the business
// of whom it came for, also when somebody else is at the screen by now.
Report SeatFiles::report(bool receiving) {
    const auto tell = [this, receiving](const PackedEvent& event) {
        if (seat_.viewer())
            fanout_admin_scoped(host_.programs, seat_.about(), event);
        else if (receiving && receiver_)
            fanout_client_of(host_.programs, *receiver_, event);
        else
            fanout_client(host_.programs, event);
    };
    // A file's name may have lines of its own.
    const auto say = [tell](const std::string& text) { tell(event::StatusLine{without_controls(text, " ")}); };
    return {tell, say, [this, receiving, say](const std::string& name, std::uint64_t size, bool ok) {
                ensure_seat_log(host_, seat_);
                log_transfer(seat_, actions::file_line(!seat_.viewer(), receiving, name, size, ok));
                if (!receiving || !ok || seat_.viewer()) return;
                std::string who = seat_.quoted_name();
                if (who.empty()) who = "специалиста";
                say(fmt::format("{}{}: {}", sentence::file_came, who, name));
            }};
}

// While nobody is at the screen, what comes is the service's.
FileRights SeatFiles::rights_of_receiver() {
    const auto session = platform::console_session();
    receiver_ = session ? session->user : std::nullopt;
    if (!host_.cfg.harden_state) return {};  // one person's own folder
    return {.of_user = seat_.viewer() ? seat_.user : receiver_};
}

bool SeatFiles::receiving() const { return checked_.busy() || older_.busy() || offers_.busy() || uploads_.busy(); }

Terms SeatFiles::terms() const {
    const bool served = seat_.serves_peer();
    const bool allowed = !served || host_.files_allowed;
    return {.files = allowed,
            .checked = allowed && seat_.under_way() && !seat_.outside() && !seat_.guest.restricted &&
                       (!served || proto::policy::allows(seat_.guest.rights, Action::files_in)),
            .size = host_.file_limit};
}

bool SeatFiles::may_send() const {
    return seat_.open() && seat_.under_way() && !seat_.guest.restricted &&
           (seat_.viewer() || proto::policy::allows(seat_.guest.rights, Action::files_out));
}

CheckedSend::Peer SeatFiles::checked_peer() {
    return {[this](const File2Msg& message) {
                const auto payload = proto::disk_file2(message);
                const bool once = std::holds_alternative<proto::file2::Cancel>(message);
                return payload && (once ? seat_.path.send_surely(Channel::disk, *payload)
                                        : seat_.path.send_channel(Channel::disk, *payload));
            },
            [this] { return seat_.path.bulk_room(); }, [this] { return sent_.take(); }};
}

OlderSend::Peer SeatFiles::older_peer(Channel channel) {
    return {[this, channel](ByteView payload) { return seat_.path.send_channel(channel, payload); },
            [this] { return seat_.path.bulk_room(); },
            [this](ByteView payload) { seat_.path.send_surely(Channel::disk, payload); },
            [this] { return seat_.path.heard(); }};
}

// From the peer

void SeatFiles::on_message(proto::DiskMsg message) {
    if (!receiving()) receiver_.reset();
    std::visit([this](auto& any) { on(any); }, message);
    move_files(host_);
}

void SeatFiles::on_message(const proto::FileMsg& message) {
    if (!receiving()) receiver_.reset();
    if (std::holds_alternative<proto::file::Offer>(message)) {
        fetching_begins();
        announced_.clear();
    }
    std::visit([this](const auto& any) { on(any); }, message);
    move_files(host_);
}

void SeatFiles::on(const auto& message) {
    const auto offer = [&](auto&... receivers) {
        (([&] {
             if constexpr (requires { receivers.on(message); }) receivers.on(message);
         }()),
         ...);
    };
    offer(older_, offers_, disk_, uploads_);
}

void SeatFiles::on(const proto::disk::File2& message) {
    const auto packet = proto::unpack_file2(message.packet);
    if (!packet) return;
    std::visit(
        [&]<class M>(const M&) {
            if (!one_of<M, proto::file2::Chunk, proto::file2::Ack, proto::file2::Ahead>) seat_.charge(5ms);
        },
        *packet);
    if (std::holds_alternative<proto::file2::Probe>(*packet)) fetching_begins();
    if (std::holds_alternative<proto::file2::Offer>(*packet)) announced_.clear();
    if (send_) send_->on_reply(*packet);
    if (pull_) pull_->on_reply(*packet);
    checked_.on_message(*packet);
}

// What this PC sends in the older ways.
void SeatFiles::on_confirmed(const auto& message) {
    if (put_) put_->confirmed(message);
    if (content_) content_->confirmed(message);
    if (pull_) pull_->confirmed(message);
    if (auto& copied = seat_.clipboard.files_out) copied->confirmed(message);
}

void SeatFiles::on(proto::disk::Page& message) {
    for (auto& question : questions_) question.asked = Clock::now();
    auto list = listing_.add(std::move(message));
    if (!list) return;
    seat_.charge(5ms);
    // Older peers may write the folder in another way than it was asked for.
    auto question = std::ranges::find(questions_, proto::disk_ask(list->path), &Question::again);
    if (question == questions_.end()) question = std::ranges::find(questions_, "", &Question::fetches);
    const bool for_upload = question != questions_.end() && question->for_upload;
    if (question != questions_.end()) questions_.erase(question);
    if (for_upload) {
        upload_folder_ = std::move(*list);
        return;
    }
    fanout_admin_scoped(host_.programs, seat_.about(), std::move(*list));
}

void SeatFiles::on(const proto::disk::Deny&) {
    constexpr auto text = "Файлы запрещены";
    answered();
    if (put_) put_->refused(text);
    tell_about(host_, seat_.about(), text);
}

void SeatFiles::on(const proto::disk::Fail& message) {
    // It does not say what failed. A question gets one answer; a failed upload is told of again at its end.
    if (!message.text.starts_with(only_so_many)) {
        const auto question = answered();
        if (!question) {
            checked_.announced_in_vain();
            announced_.clear();
        }
        if (put_ && (!question || question->for_upload)) put_->refused(without_controls(message.text, " "));
    }
    tell_about(host_, seat_.about(), disk_status_line(message.text));
}

void SeatFiles::on(const proto::file::Deny&) {
    constexpr auto text = "Файлы запрещены";
    if (auto& copied = seat_.clipboard.files_out)
        copied->refused(text);
    else if (content_)
        content_->refused(text);
    if (pull_ && pull_->goes_older()) pull_->refused(text);
    report(false).notice(text);
}

void SeatFiles::on(const proto::disk::Pull& message) {
    // He asks again until he hears something.
    const bool known = (pull_ && !pull_->offered() && pulled_ == message.path) ||
                       std::ranges::find(next_pulls_, message.path) != next_pulls_.end();
    if (!intake_.terms().files) return answer(seat_, proto::disk::Deny{});
    if (!known && next_pulls_.size() == most_waiting) return refuse(other_file);
    if (!known) next_pulls_.push_back(message.path);
    // It has to wait, but was heard: that is how he takes a probe.
    const auto id = platform::random_bytes<16>();
    if (id && pull_ && !next_pulls_.empty()) checked_peer().send(proto::file2::Probe{*id});
}

void SeatFiles::start_pull() {
    pulled_ = std::move(next_pulls_.front());
    next_pulls_.pop_front();
    pull_.emplace(intake_.worker,
                  PullJob::Peer{checked_peer(), older_peer(Channel::legacy_files),
                                [this](std::string_view text) { refuse(text); }},
                  report(false), pulled_, ++host_.last_file);
}

// What the specialist asked for can't be had.
void SeatFiles::refuse(std::string_view text) { seat_.path.send_surely(Channel::disk, proto::disk_fail(text)); }

OlderFileReceiver::Shelf SeatFiles::new_shelf() {
    return [this, accept = expect_shelf(host_, seat_)](std::vector<Path> files) {
        report(true).notice(accept(std::move(files)) ? "Файлы сохранены, вставка в буфер поставлена в очередь"
                                                     : "Файлы сохранены, в буфер не попали");
    };
}

// For the programs of this PC

void SeatFiles::send(const std::string& name, const Path& path, const FileRights& rights) {
    auto job = CheckedSend::create(intake_.worker, checked_peer(), report(false), name,
                                   prepare_path(path, rights, host_.cfg.state_dir));
    if (!job) return report(false).notice(job.error().text);
    send_.emplace(std::move(*job));
    move_files(host_);
}

void SeatFiles::send(const std::string& name, Bytes content) {
    content_name_ = proto::sent_name(name);
    const auto source = memory_source(content_name_, std::move(content));
    content_.emplace(
        intake_.worker, older_peer(Channel::legacy_files), report(false),
        [source]() -> Result<Source> { return source; },
        [number = ++host_.last_file](const Source& source) { return file_form(number, source); });
    move_files(host_);
}

void SeatFiles::put(const PutFile& file) {
    if (seat_.clipboard.files_out || streaming()) return report(false).notice(std::string(other_file));
    put_name_ = proto::sent_name(file.local_file.native());
    upload_folder_.reset();
    put_.emplace(put_job(intake_.worker, older_peer(Channel::disk), report(false), file,
                         [this, folder = file.remote_folder] { return list_for_upload(folder); }));
    move_files(host_);
}

void SeatFiles::cancel(const std::string& name) {
    if (send_ && send_->name() == name) cancel_job(send_);
    if (put_ && put_name_ == name) cancel_job(put_);
}

void SeatFiles::ask_disk(Bytes question, Bytes again) { ask({std::move(question), std::move(again)}); }

void SeatFiles::ask(Question question) {
    if (questions_.size() == most_waiting) return;
    seat_.path.send_channel(Channel::disk, question.text);
    questions_.push_back(std::move(question));
    move_files(host_);
}

// The first one, where the answer doesn't say which it is for.
std::optional<SeatFiles::Question> SeatFiles::answered() {
    if (questions_.empty()) return {};
    auto question = std::move(questions_.front());
    questions_.pop_front();
    return question;
}

void SeatFiles::fetch(std::string path) {
    if (wishes_.size() == most_waiting) return report(false).notice(std::string(other_file));
    wishes_.push_back(std::move(path));
    move_files(host_);
}

void SeatFiles::fetching_begins() {
    std::erase_if(questions_, [this](const Question& question) {
        if (question.fetches.empty()) return false;
        announced_ = question.fetches;
        return true;
    });
}

// Older peers take one wish at a time, and drop the others without a word.
void SeatFiles::fetch_next(Instant now) {
    const bool asked = std::ranges::any_of(questions_, [](const auto& known) { return !known.fetches.empty(); });
    if (wishes_.empty() || asked || put_ || checked_.expects_one(now) || older_.fetches() || offers_.busy()) return;
    const auto path = std::move(wishes_.front());
    wishes_.pop_front();
    const auto question = *proto::disk_pull(path);
    ask({.text = question, .again = question, .fetches = proto::sent_name(path)});
}

std::optional<event::DiskList> SeatFiles::list_for_upload(const std::string& folder) {
    if (!upload_folder_ && std::ranges::none_of(questions_, &Question::for_upload)) {
        const auto question = *proto::disk_ask(folder);
        ask({.text = question, .again = question, .for_upload = true});
    }
    return std::exchange(upload_folder_, {});
}

void SeatFiles::ask_again(Instant now) {
    std::erase_if(questions_, [&](Question& question) {
        if (now - question.asked < answer_limit) return false;
        // Older peers drop it while they send copied files.
        if (!question.fetches.empty() && older_.busy()) question.times = 1;
        if (question.times++ == most_questions) {
            constexpr auto silent = "нет ответа";
            if (question.for_upload && put_) put_->refused(silent);
            tell_about(host_, seat_.about(), disk_status_line(silent));
            return true;
        }
        seat_.path.send_channel(Channel::disk, question.again);
        question.asked = now;
        return false;
    });
}

// A file goes on where it stopped once the session has a road again.
void SeatFiles::excuse(Clock::duration away) {
    for (auto& question : questions_) question.asked += away;
    checked_.excuse(away);
    if (send_) send_->excuse(away);
    if (content_) content_->excuse(away);
    if (pull_) pull_->excuse(away);
    if (put_) put_->excuse(away);
}

bool SeatFiles::step(Instant now, Clock::duration since) {
    if (seat_.over) end();
    if (seat_.away() || since >= long_pause)
        excuse(since);
    else if (pull_ && elapsed(seat_.path.heard(), now) >= long_pause)
        pull_->excuse_silence(since);
    ask_again(now);
    fetch_next(now);
    checked_.step(now);
    if (!terms().files) revoke();  // the older ways ask the owner only when a file begins
    older_.step();
    offers_.step();
    disk_.step();
    uploads_.step();

    if (!may_send()) {
        cancel_job(send_);
        cancel_job(content_);
        cancel_job(pull_);
        cancel_job(put_);
        if (!std::exchange(next_pulls_, {}).empty()) refuse("передача отменена");
    }
    if (send_ && !send_->step(now)) send_.reset();
    const bool copies = seat_.clipboard.files_out.has_value();
    if (!pull_ && !next_pulls_.empty()) start_pull();
    if (pull_ && !pull_->step(now, !content_ && !copies)) pull_.reset();
    const auto stream = [&](std::optional<OlderSend>& job, std::string_view done) {
        const auto state = job ? job->step(now) : OlderSend::State::sending;
        if (state == OlderSend::State::sent) report(false).notice(std::string(done) + job->name());
        if (state != OlderSend::State::sending) job.reset();
    };
    // The peer takes one file at a time over the old channel.
    if (!copies && !(pull_ && pull_->goes_older())) stream(content_, "Файл ушёл: ");
    stream(put_, "Положен: ");
    return !questions_.empty() || !wishes_.empty() || !next_pulls_.empty() || send_ || content_ || pull_ || put_ ||
           receiving() || disk_.busy();
}

void SeatFiles::end() {
    const auto stays = [this](const std::string& name) {
        report(false).notice(fmt::format("Файл {}: {}", name, session_closed));
    };
    if (send_) stays(send_->name());
    if (content_) stays(content_name_);
    if (put_) stays(put_name_);
    cancel_job(send_);
    cancel_job(content_);
    cancel_job(put_);
    fetching_begins();
    if (!announced_.empty()) stays(std::exchange(announced_, {}));
    questions_.clear();
    for (const auto& path : std::exchange(wishes_, {})) stays(proto::sent_name(path));
    checked_.end();
}

void SeatFiles::revoke() {
    checked_.revoke();
    offers_.revoke();
    // The others would send on to the end.
    const auto ends = [](auto& receiver) {
        const bool busy = receiver.busy();
        receiver.revoke();
        return busy && !receiver.busy();
    };
    if (ends(older_)) answer(seat_, proto::file::Deny{});
    if (ends(uploads_)) answer(seat_, proto::disk::Fail{"приём файлов отозван"});
}

void refresh_file_limit(Host& host) {
    const auto limit = file_limit(host.cfg.state_dir);
    if (std::exchange(host.file_limit, limit) != limit) host.seats.each([](Seat& seat) { seat.files.revoke(); });
}

namespace {

Task<> pump(Host& host) {
    Instant refreshed;
    auto now = Clock::now(), due = now;
    for (bool busy = true; busy;) {
        due = std::max(due + pump_period, now);  // a late turn does not put off the next ones
        co_await pause_for(due - Clock::now());
        const auto before = std::exchange(now, Clock::now());
        if (now - refreshed >= limit_period) {
            refresh_file_limit(host);
            refreshed = now;
        }
        busy = false;
        host.seats.each(
            [&](Seat& seat) { contain("files", [&] { busy = seat.files.step(now, now - before) || busy; }); });
    }
    host.files_move = false;
}

}  // namespace

void move_files(Host& host) {
    if (!std::exchange(host.files_move, true)) host.tasks.spawn("files", pump(host));
}

}  // namespace qz::host
