#include "terminal/session.h"

namespace qz::terminal {

namespace msg = proto::terminal;

namespace {
constexpr auto ask_limit = 30s;      // for the person at the PC to answer
constexpr auto consent_life = 300s;  // then it ends, and with it what still runs
}  // namespace

Messages Session::receive(const Message& message, Instant now) {
    Messages answers = tick(0, now);
    if (const auto* open = std::get_if<msg::Open>(&message)) {
        if (open->version != msg::version || open->id == Id{} || (id_ && id_ != open->id)) return answers;
        if (!id_) {
            id_ = open->id;
            open_until_ = now + ask_limit;
        }
        answers.push_back(msg::Opened{msg::version, *id_});
    } else if (const auto* wanted = std::get_if<msg::Run>(&message)) {
        const Status refusal = run(*wanted, now);
        highest_run_ = std::max(highest_run_, wanted->run);
        if (refusal != ended) answers.push_back(msg::Status{wanted->run, refusal, {}});
    } else if (const auto* cancel = std::get_if<msg::Cancel>(&message)) {
        if (id_ != cancel->id) return answers;
        if (active_ && active_->run == cancel->run)
            finish(answers, cancelled);
        else
            cancelled_early_ = cancel->run;
    }
    return answers;
}

// `ended` when the command runs: its status follows later.
Session::Status Session::run(const msg::Run& message, Instant now) {
    if (!msg::bounded(message) || message.run <= highest_run_) return rejected;
    if (id_ != message.id || !consent_) return not_allowed;
    if (message.run == cancelled_early_) return cancelled;
    if (active_) return busy;
    auto command = start_(message, consent_->who);
    if (!command) return failed;
    active_ = {std::move(*command), message.run, now + std::chrono::milliseconds(message.timeout_ms),
               message.output_cap};
    return ended;
}

Messages Session::consent(const Id& id, platform::WindowIdentity who, Instant now) {
    if (id_ != id || !open_until_ || now >= *open_until_) return {};
    open_until_.reset();
    consent_ = {std::move(who), now + consent_life};
    return {msg::Consent{id, std::chrono::seconds(consent_life).count()}};
}

Messages Session::revoke() {
    Messages answers;
    open_until_.reset();
    consent_.reset();
    if (active_) finish(answers, revoked);
    if (id_) answers.push_back(msg::Consent{*id_, 0});
    return answers;
}

Messages Session::tick(std::size_t room, Instant now) {
    if ((consent_ && now >= consent_->until) || (open_until_ && now >= *open_until_)) return revoke();
    Messages answers;
    if (active_) {
        read_output(now);
        pass_output(answers, room);
    }
    return answers;
}

void Session::read_output(Instant now) {
    auto& [command, run, deadline, budget, piece, output, end] = *active_;
    while (!end) {
        // Asked before the read: after an end, a read that finds nothing has seen all.
        const auto exit_code = command->exit_code();
        const auto data = command->read(std::min<std::uint64_t>(budget + 1, msg::output_piece));
        if (!exit_code || !data)
            end = {run, failed, {}};
        else if (data->size() > budget)
            end = {run, output_limit, {}};
        else if (data->empty() && *exit_code)
            end = {run, ended, **exit_code};
        else if (data->empty() && now >= deadline)
            end = {run, timed_out, {}};
        else if (data->empty())
            return;
        else
            append(output, *data);
        budget -= end ? 0 : data->size();
    }
    command.reset();
}

void Session::pass_output(Messages& answers, std::size_t room) {
    auto& [command, run, deadline, budget, piece, output, end] = *active_;
    const auto size = std::min(output.size(), room * msg::output_piece);
    for (ByteView rest(output.data(), size); !rest.empty();) {
        const auto part = rest.first(std::min(rest.size(), msg::output_piece));
        answers.push_back(msg::Output{run, piece++, {part.begin(), part.end()}});
        rest = rest.subspan(part.size());
    }
    output.erase(output.begin(), output.begin() + std::ptrdiff_t(size));
    if (!end || size || !output.empty() || !room) return;
    answers.push_back(*end);
    active_.reset();
}

void Session::finish(Messages& answers, Status status) {
    answers.push_back(msg::Status{active_->run, status, {}});
    active_.reset();
}

}  // namespace qz::terminal
