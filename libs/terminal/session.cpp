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
        if (id_ == cancel->id && active_ && active_->run == cancel->run) finish(answers, cancelled);
    }
    return answers;
}

// `ended` when the command runs: its status follows later.
Session::Status Session::run(const msg::Run& message, Instant now) {
    if (!msg::bounded(message) || message.run <= highest_run_) return rejected;
    if (id_ != message.id || !consent_) return not_allowed;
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
    if (active_ && now >= active_->deadline) finish(answers, timed_out);
    if (active_) pass_output(answers, room);
    return answers;
}

void Session::pass_output(Messages& answers, std::size_t room) {
    for (std::size_t sent = 0; sent < room; ++sent) {
        // Asked before the read: after an end, a read that finds nothing has seen all.
        const auto exit_code = active_->command->exit_code();
        const auto data = active_->command->read(std::min<std::uint64_t>(active_->budget + 1, msg::output_piece));
        if (!exit_code || !data) return finish(answers, failed);
        if (data->size() > active_->budget) return finish(answers, output_limit);
        if (data->empty()) {
            if (*exit_code && !sent) finish(answers, ended, **exit_code);
            return;
        }
        active_->budget -= data->size();
        answers.push_back(msg::Output{active_->run, active_->piece++, *data});
    }
}

void Session::finish(Messages& answers, Status status, std::optional<int> exit_code) {
    answers.push_back(msg::Status{active_->run, status, exit_code});
    active_.reset();
}

}  // namespace qz::terminal
