#include "platform/service_manager.h"

#include <errno.h>

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/read_until.hpp>
#include <boost/asio/write.hpp>
#include <thread>

#include "platform/errors.h"
#include "platform/linux/service_records.h"

namespace qz::platform {

NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE_WITH_DEFAULT(ServiceConfig, type, automatic, command, account, display_name,
                                                restart_after)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE_WITH_DEFAULT(ServiceRecord, config, doomed)

namespace {

constexpr std::size_t longest_line = 65536;
// A service answers its orders at once; the manager waits for it.
constexpr auto answer_limit = 35s;

Path records_file() { return records() / "services.json"; }

std::unexpected<Error> refused(std::string_view name, int code) {
    return fail("служба " + std::string(name) + ": код " + std::to_string(code), code);
}

// The record itself, where there is a sound one.
template <class Records>
auto find(Records& records, std::string_view name) -> Result<decltype(&records.begin()->second)> {
    const auto found = records.find(std::string(name));
    if (found == records.end()) return refused(name, service_missing);
    if (found->second.doomed) return refused(name, service_doomed);
    return &found->second;
}

Result<Json> ask_manager(std::string_view what, std::string_view name) {
    Loop loop;
    auto pipe = connect_pipe(loop, manager_pipe);
    if (!pipe) return fail(pipe.error());
    std::optional<Json> answer;
    asio::co_spawn(
        loop,
        [&]() -> Task<> {
            std::string rest;
            if (co_await write_line(*pipe, {{"do", what}, {"service", name}}))
                answer = co_await within(answer_limit, read_line(*pipe, rest));
        },
        asio::detached);
    loop.run();
    if (!answer) return refused(name, service_silent);
    if (const int code = answer->value("error", 0)) return refused(name, code);
    return std::move(*answer);
}

Result<ServiceStatus> ask_status(std::string_view name) {
    const auto answer = ask_manager("status", name);
    if (answer) return answer->get<ServiceStatus>();
    // Services end with their manager.
    if (answer.error().code == missing) return ServiceStatus();
    return fail(answer.error());
}

class Link final : public ServiceLink {
public:
    explicit Link(Pipe pipe) : pipe_(std::move(pipe)) {}

    void on_control(std::function<std::uint32_t(std::uint32_t)> handler) override {
        std::lock_guard hold(gate_);
        handler_ = std::move(handler);
    }
    void report(const ServiceReport& report) override { send({{"report", ServiceStatus{report}}}); }

    void send(const Json& json) {
        std::lock_guard hold(gate_);
        boost::system::error_code ignored;  // without a manager there is nobody to tell
        asio::write(pipe_, asio::buffer(json.dump() + "\n"), ignored);
    }
    void answer_controls() {
        std::string line;
        boost::system::error_code error;
        while (const auto size = asio::read_until(pipe_, asio::dynamic_buffer(line, longest_line), '\n', error)) {
            const auto json = Json::parse(line.begin(), line.begin() + size, nullptr, false);
            line.erase(0, size);
            std::unique_lock hold(gate_);
            const auto handler = handler_;
            hold.unlock();
            if (!json.contains("control")) continue;
            const std::uint32_t control = json.at("control"), answer = handler ? handler(control) : service_silent;
            if (control != question) send({{"answer", answer}});
        }
    }
    void finish() { ::shutdown(pipe_.native_handle(), SHUT_RD); }

private:
    std::mutex gate_;
    std::function<std::uint32_t(std::uint32_t)> handler_;
    Pipe pipe_;
};

}  // namespace

void to_json(Json& json, const ServiceStatus& s) {
    json = {{"type", s.type},
            {"state", s.state},
            {"controls", s.controls},
            {"exit_code", s.exit_code},
            {"specific_exit_code", s.specific_exit_code},
            {"checkpoint", s.checkpoint},
            {"wait_hint", s.wait_hint},
            {"process", s.process}};
}
void from_json(const Json& json, ServiceStatus& s) {
    json.at("type").get_to(s.type);
    json.at("state").get_to(s.state);
    json.at("controls").get_to(s.controls);
    json.at("exit_code").get_to(s.exit_code);
    json.at("specific_exit_code").get_to(s.specific_exit_code);
    json.at("checkpoint").get_to(s.checkpoint);
    json.at("wait_hint").get_to(s.wait_hint);
    json.at("process").get_to(s.process);
}

Task<Result<>> write_line(Pipe& pipe, const Json& json) {
    const auto line = json.dump() + "\n";
    const auto [error, size] = co_await asio::async_write(pipe, asio::buffer(line), as_value);
    if (error) co_return os_failure("service manager", error.value());
    co_return Result<>();
}

Task<std::optional<Json>> read_line(Pipe& pipe, std::string& rest) {
    const auto [error, size] =
        co_await asio::async_read_until(pipe, asio::dynamic_buffer(rest, longest_line), '\n', as_value);
    if (error) co_return std::nullopt;
    auto json = Json::parse(rest.begin(), rest.begin() + size, nullptr, false);
    rest.erase(0, size);
    co_return json.is_object() ? std::optional(std::move(json)) : std::nullopt;
}

Result<ServiceRecords> service_records() try {
    const auto json = load_json(records_file());
    if (!json) return fail(json.error());
    return json->get<ServiceRecords>();
} catch (const Json::exception&) {
    return ServiceRecords();
}

Result<> change_service_records(const std::function<Result<>(ServiceRecords&)>& change) {
    return change_json(records_file(), [&](Json& json) -> Result<> {
        ServiceRecords all;
        try {
            json.get_to(all);
        } catch (const Json::exception& error) {
            return fail(error.what());
        }
        auto changed = change(all);
        json = all;
        return changed;
    });
}

Result<> create_service(std::string_view name, const ServiceConfig& config) {
    return change_service_records([&](ServiceRecords& all) -> Result<> {
        if (auto old = find(all, name); old || old.error().code == service_doomed)
            return refused(name, old ? service_exists : service_doomed);
        all[std::string(name)].config = config;
        return {};
    });
}

Result<> configure_service(std::string_view name, const ServiceConfig& config) {
    return change_service_records([&](ServiceRecords& all) -> Result<> {
        auto record = find(all, name);
        if (!record) return fail(record.error());
        (*record)->config = config;
        return {};
    });
}

Result<ServiceConfig> service_config(std::string_view name) {
    const auto all = service_records();
    if (!all) return fail(all.error());
    const auto record = find(*all, name);
    if (!record) return fail(record.error());
    return (*record)->config;
}

Result<ServiceStatus> service_status(std::string_view name) {
    const auto all = service_records();
    if (!all) return fail(all.error());
    if (const auto record = find(*all, name); !record) return fail(record.error());
    return ask_status(name);
}

Result<> remove_service(std::string_view name) {
    const auto status = ask_status(name);
    if (!status) return fail(status.error());
    return change_service_records([&](ServiceRecords& all) -> Result<> {
        const auto record = find(all, name);
        // One that was running when it was removed outlives a manager that crashed.
        const bool is_done = !record && record.error().code == service_doomed && !status->process;
        if (!record && !is_done) return fail(record.error());
        if (status->process)
            (*record)->doomed = true;
        else
            all.erase(std::string(name));
        return {};
    });
}

Result<> start_service(std::string_view name) {
    const auto answer = ask_manager("start", name);
    return answer ? Result<>() : fail(answer.error());
}
Result<> stop_service(std::string_view name) {
    const auto answer = ask_manager("stop", name);
    return answer ? Result<>() : fail(answer.error());
}

Result<> run_service(std::function<void(ServiceLink&)> service) {
    const auto manager = variable("QZ_SERVICE_CONTROL");
    if (!manager) return fail("программа запущена не им", missing);
    Loop loop;
    auto pipe = connect_pipe(loop, *manager);
    if (!pipe) return fail(pipe.error());
    Link link(std::move(*pipe));
    link.send({{"do", "serve"}});
    std::jthread main([&] {
        service(link);
        link.finish();
    });
    link.answer_controls();
    return {};
}

}  // namespace qz::platform
