/*
 * Loads PipeWire's library at run time and checks whether its server can be reached. pipewire()
 * loads it at the first call and gives the same table of functions from then on, or null, even if
 * the library turns up later.
 */
#include "display/linux/gnome/pipewire.h"

#include <dlfcn.h>

#include <optional>

namespace qz::platform::gnome {
namespace {

std::optional<PipeWire> load() {
    void* library = dlopen("libpipewire-0.3.so.0", RTLD_NOW | RTLD_LOCAL);
    if (!library) return {};
    PipeWire all{};
    bool complete = true;
    const auto find = [&]<class F>(F*& function, const char* name) {
        function = reinterpret_cast<F*>(dlsym(library, name));
        complete &= function != nullptr;
    };
// Joins the member's name to "pw_", so a member has to be called exactly like its function.
#define QZ_FIND(name) find(all.name, "pw_" #name)
    QZ_FIND(init);
    QZ_FIND(thread_loop_new);
    QZ_FIND(thread_loop_destroy);
    QZ_FIND(thread_loop_get_loop);
    QZ_FIND(thread_loop_start);
    QZ_FIND(thread_loop_stop);
    QZ_FIND(thread_loop_lock);
    QZ_FIND(thread_loop_unlock);
    QZ_FIND(context_new);
    QZ_FIND(context_connect);
    QZ_FIND(context_destroy);
    QZ_FIND(core_disconnect);
    QZ_FIND(properties_new);
    QZ_FIND(stream_new);
    QZ_FIND(stream_destroy);
    QZ_FIND(stream_add_listener);
    QZ_FIND(stream_connect);
    QZ_FIND(stream_update_params);
    QZ_FIND(stream_dequeue_buffer);
    QZ_FIND(stream_queue_buffer);
#undef QZ_FIND
    // All or nothing: callers use any member of the table without checking it.
    if (!complete) return {};
    // The library wants this before its other calls, so it is done before anyone gets the table.
    all.init(nullptr, nullptr);
    return all;
}

}  // namespace

const PipeWire* pipewire() {
    static const auto loaded = load();
    return loaded ? &*loaded : nullptr;
}

bool pipewire_runs() {
    const auto* pw = pipewire();
    auto* loop = pw ? pw->thread_loop_new("screen", nullptr) : nullptr;
    if (!loop) return false;
    auto* context = pw->context_new(pw->thread_loop_get_loop(loop), nullptr, 0);
    auto* core = context ? pw->context_connect(context, nullptr, 0) : nullptr;
    // Taken down in the reverse order of making. The loop was never started, so no thread has to
    // be stopped.
    if (core) pw->core_disconnect(core);
    if (context) pw->context_destroy(context);
    pw->thread_loop_destroy(loop);
    // Already disconnected; it serves merely as a yes or no.
    return core;
}

}  // namespace qz::platform::gnome
