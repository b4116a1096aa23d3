#include "transfer/clipboard/helper.h"

#include <boost/asio/use_future.hpp>

#include "diag/log.h"
#include "diag/tasks.h"
#include "helpers/link.h"
#include "platform/sessions.h"
#include "proto/compact.h"
#include "transfer/clipboard/helper_messages.h"

namespace qz::clip {
namespace {

using namespace helper;
using helpers::HelperLink;

constexpr auto start_limit = 5s, answer_limit = 5s;
constexpr auto pause_after_failure = 5s;
constexpr auto look_every = 20ms;       // whether the grant still holds
constexpr auto last_answer = 300ms;     // after it ended: we must know whether something was written
constexpr auto stay_after_switch = 2s;  // of a helper whose session has left the screen

Task<> until_ended(const Grant& grant) {
    while (grant.valid()) co_await pause_for(look_every);
    co_await pause_for(last_answer);
}

class HelperAccess : public Access {
public:
    explicit HelperAccess(StartHelper start) : start_(std::move(start)) {}
    ~HelperAccess() override { rest(); }

    std::optional<std::uint32_t> change(const Grant& grant) override {
        const auto answer = ask<ChangeIs>(Change{}, grant);
        return answer ? std::optional(answer->number) : std::nullopt;
    }

    std::optional<Snapshot> read(const Grant& grant) override {
        auto text = ask<TextIs>(GetText{}, grant);
        if (!text) return {};
        if (text->text) return Snapshot{std::move(text->text)};
        auto files = ask<FilesAre>(GetFiles{}, grant);
        if (!files) return {};
        if (files->files) return Snapshot{std::move(files->files)};
        auto image = ask<ImageIs>(GetImage{}, grant);
        if (!image) return {};
        return Snapshot{std::move(image->image)};
    }

    std::optional<Applied> apply(const Value& value, std::uint32_t change, const Grant& grant) override {
        const auto console = platform::console_session();
        if (!console || !console->user) return {};
        const std::shared_ptr<const Value> borrowed(std::shared_ptr<void>(), &value);
        const auto done =
            ask<PutDone>(Put{borrowed, change, grant.cancel->share(*console->user), to_millis(grant.deadline)}, grant);
        if (done) return done->outcome;
        rest();
        return {};
    }

    void rest() override {
        if (!running_) return;
        running_->link.close();
        (void)running_->process.kill();
        running_.reset();
    }

private:
    struct Running {
        HelperLink link;
        platform::Child process;
        std::uint32_t session;
    };

    template <class Answer>
    std::optional<Answer> ask(const Request& request, const Grant& grant) {
        if (running_ && (running_->session != grant.session || !grant.valid())) rest();
        if (!grant.valid() || (!running_ && !start(grant))) return {};
        auto reply = run(exchange(running_->link, request), answer_limit, grant);
        if (!reply) {
            if (grant.valid()) {
                diag("буфер: канал помощника закрыт");
                retry_after_ = Clock::now() + pause_after_failure;
            }
            rest();
            return {};
        }
        auto* answer = std::get_if<Answer>(&*reply);
        return answer ? std::optional(std::move(*answer)) : std::nullopt;
    }

    static Task<std::optional<Reply>> exchange(HelperLink& link, const Request& request) {
        const auto message = proto::pack(request);
        if (message.size() > longest || !co_await link.write(message)) co_return std::nullopt;
        const auto answer = co_await link.read(longest);
        co_return answer ? proto::unpack<Reply>(*answer) : std::nullopt;
    }

    bool start(const Grant& grant) {
        if (Clock::now() < retry_after_) return false;
        std::optional<platform::Child> process;
        const auto begin = [&](const auto& address, std::string_view pass) -> Result<const platform::Process*> {
            auto started = start_(address, pass);
            if (!started) return fail(started.error());
            return &process.emplace(std::move(*started));
        };
        auto link = run(helpers::call_helper(loop_, begin, start_limit), start_limit, grant);
        if (link && *link) {
            running_.emplace(std::move(**link), std::move(*process), grant.session);
            return true;
        }
        if (process) (void)process->kill();
        // Work that was only taken back says nothing against the next try.
        if (grant.valid()) retry_after_ = Clock::now() + pause_after_failure;
        return false;
    }

    // Runs `work` to its end on this thread; nothing when the time is up or the grant has ended.
    template <class T>
    Maybe<T> run(Task<T> work, Clock::duration limit, const Grant& grant) {
        auto result =
            asio::co_spawn(loop_, unless(until_ended(grant), within(limit, std::move(work))), asio::use_future);
        loop_.restart();
        loop_.run();
        return result.get();
    }

    StartHelper start_;
    Loop loop_;
    std::optional<Running> running_;
    Instant retry_after_;
};

// What the helper does for a request.
struct Answer {
    platform::Clipboard& clipboard;

    Reply operator()(const Change&) const { return ChangeIs{clipboard.change()}; }
    Reply operator()(const GetText&) const { return TextIs{read_text(clipboard)}; }
    Reply operator()(const GetFiles&) const { return FilesAre{read_files(clipboard)}; }
    Reply operator()(const GetImage&) const { return ImageIs{read_image(clipboard)}; }
    Reply operator()(const Put& put) const {
        const SharedGrant grant(put.cancel, put.deadline);
        return PutDone{apply(clipboard, *put.value, put.change, [&] { return grant.valid(); })};
    }
};

Task<> serve(HelperLink link) {
    platform::Clipboard clipboard;
    std::optional<Instant> left;  // when our session was first seen not to be at the screen
    while (const auto message = co_await link.read(longest)) {
        const auto request = proto::unpack<Request>(*message);
        if (!request) co_return;
        const auto console = platform::console_session();
        if (console && console->id == platform::own_session())
            left.reset();
        else if (!left)
            left = Clock::now();
        if (left && elapsed(*left) > stay_after_switch) {
            diag("буфер/helper: сеанс изменился, выход");
            co_return;
        }
        const auto reply = proto::pack(std::visit(Answer{clipboard}, *request));
        if (reply.size() > longest || !co_await link.write(reply)) co_return;
    }
}

}  // namespace

std::unique_ptr<Access> helper_access(StartHelper start) { return std::make_unique<HelperAccess>(std::move(start)); }

void helper_main(const std::string& address) {
    if (!platform::own_session()) return;
    Loop loop;
    auto link = helpers::call_back(loop, address);
    if (!link) return;
    spawn(loop, "буфер/helper", serve(std::move(*link)));
    loop.run();
}

}  // namespace qz::clip
