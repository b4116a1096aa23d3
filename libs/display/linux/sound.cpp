#include "display/sound.h"

#include <pulse/pulseaudio.h>

#include <algorithm>
#include <optional>

#include "base/clock.h"
#include "display/linux/x11.h"
#include "platform/errors.h"

namespace qz::platform {
namespace {

constexpr auto answer_within = 5s;                                          // a server that hangs counts as none
constexpr std::uint32_t step = SoundTap::rate / 50 * sizeof(std::int16_t);  // 20 ms at a time

template <auto release>
struct Release {
    void operator()(auto* object) const { release(object); }
};
template <class T, auto release>
using Owned = std::unique_ptr<T, Release<release>>;

}  // namespace

struct SoundTap::State {
    Owned<pa_mainloop, pa_mainloop_free> loop;
    Owned<pa_context, pa_context_unref> context;
    Owned<pa_stream, pa_stream_unref> stream;

    static Result<std::unique_ptr<State>> connect();
    std::string default_output();
    ~State() {
        if (stream) pa_stream_disconnect(stream.get());
        if (context) pa_context_disconnect(context.get());
    }

    // Lets the library work until `done`, for at most `limit`; false when the connection is gone.
    bool work(Clock::duration limit, auto done) {
        for (auto until = Clock::now() + limit; !done();) {
            auto left = std::chrono::ceil<std::chrono::microseconds>(until - Clock::now());
            if (left.count() <= 0) break;
            if (pa_mainloop_prepare(loop.get(), int(left.count())) < 0 || pa_mainloop_poll(loop.get()) < 0 ||
                pa_mainloop_dispatch(loop.get()) < 0)
                return false;
            if (!PA_CONTEXT_IS_GOOD(pa_context_get_state(context.get()))) return false;
            if (stream && !PA_STREAM_IS_GOOD(pa_stream_get_state(stream.get()))) return false;
        }
        return true;
    }
};

Result<std::unique_ptr<SoundTap::State>> SoundTap::State::connect() {
    auto state = std::make_unique<State>();
    state->loop.reset(pa_mainloop_new());
    {
        std::lock_guard guard(x11::connecting());  // the display may know another server
        state->context.reset(pa_context_new(pa_mainloop_get_api(state->loop.get()), "Q-Zandrel"));
    }
    auto* context = state->context.get();
    if (pa_context_connect(context, nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr) < 0 ||
        !state->work(answer_within, [&] { return pa_context_get_state(context) == PA_CONTEXT_READY; }))
        return fail("нет связи с сервером звука");
    return state;
}

// Empty: none. PipeWire's "@DEFAULT_MONITOR@" takes no stream that is to stay where it is.
std::string SoundTap::State::default_output() {
    std::optional<std::string> name;
    const auto note = [](pa_context*, const pa_server_info* server, void* name) {
        *static_cast<std::optional<std::string>*>(name) =
            server && server->default_sink_name ? server->default_sink_name : "";
    };
    const Owned<pa_operation, pa_operation_unref> asked(pa_context_get_server_info(context.get(), note, &name));
    if (asked) (void)work(answer_within, [&] { return name.has_value(); });
    return name.value_or("");
}

std::vector<SoundTap::Output> SoundTap::outputs() {
    std::vector<Output> outputs;
    const auto server = State::connect();
    if (!server) return outputs;
    struct Answer {
        std::vector<Output>& outputs;
        bool whole = false;
    } answer{outputs};
    const auto note = [](pa_context*, const pa_sink_info* sink, int end, void* data) {
        auto& answer = *static_cast<Answer*>(data);
        if (end)
            answer.whole = true;
        else
            answer.outputs.push_back({sink->name, sink->description ? sink->description : sink->name});
    };
    const Owned<pa_operation, pa_operation_unref> asked(
        pa_context_get_sink_info_list((*server)->context.get(), note, &answer));
    if (asked) (void)(*server)->work(answer_within, [&] { return answer.whole; });
    return outputs;
}

Result<std::unique_ptr<SoundTap>> SoundTap::open(const std::string& device) {
    auto refused = [&] {
        return fail(device.empty() ? "нет устройства вывода" : "выбранное устройство звука недоступно");
    };
    auto connected = State::connect();
    if (!connected) return refused();
    auto state = std::move(*connected);
    const auto output = device.empty() ? state->default_output() : device;
    if (output.empty()) return refused();
    const auto source = output + ".monitor";

    // The server mixes and converts.
    const pa_sample_spec format{PA_SAMPLE_S16LE, rate, 1};
    const pa_buffer_attr buffers{std::uint32_t(-1), std::uint32_t(-1), std::uint32_t(-1), std::uint32_t(-1), step};
    state->stream.reset(pa_stream_new(state->context.get(), "Q-Zandrel", &format, nullptr));
    auto* stream = state->stream.get();
    // Left to itself, the server would go on with a microphone that was just plugged in.
    const auto flags = PA_STREAM_ADJUST_LATENCY | PA_STREAM_DONT_MOVE;
    if (!stream || pa_stream_connect_record(stream, source.c_str(), &buffers, pa_stream_flags_t(flags)) < 0)
        return refused();
    if (!state->work(answer_within, [&] { return pa_stream_get_state(stream) == PA_STREAM_READY; }) ||
        pa_stream_get_state(stream) != PA_STREAM_READY)
        return refused();
    return std::unique_ptr<SoundTap>(new SoundTap(std::move(state)));
}

SoundTap::SoundTap(std::unique_ptr<State> state) : state_(std::move(state)) {}
SoundTap::~SoundTap() = default;

Result<std::vector<std::int16_t>> SoundTap::read(std::chrono::milliseconds limit) {
    auto* stream = state_->stream.get();
    if (!state_->work(limit, [&] { return pa_stream_readable_size(stream) > 0; }))
        return fail("сервер звука закрыл соединение", gone);
    std::vector<std::int16_t> samples;
    const void* data = nullptr;
    std::size_t size = 0;
    while (pa_stream_peek(stream, &data, &size) == 0 && size) {
        auto* first = static_cast<const std::int16_t*>(data);
        auto* end = first + (data ? size / sizeof *first : 0);  // no data: a hole
        if (std::any_of(first, end, [](auto sample) { return sample != 0; })) samples.insert(samples.end(), first, end);
        pa_stream_drop(stream);
    }
    return samples;
}

}  // namespace qz::platform
