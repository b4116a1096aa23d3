/*
 * Records a monitor through the compositor's screen cast interface and a PipeWire stream, and
 * gives out pictures, the stripes that changed, and the pointer. Opening first starts a session on
 * the bus, which yields the number of a node, then connects the stream to that node and hands the
 * bus to the loop's thread. From then on callbacks in that thread fill State, and callers read it
 * under the loop's lock, woken by an event descriptor. changes() compares the newest buffer with
 * the last picture given, and picture() copies what differs. A cast that is over stays so; another
 * has to be opened.
 */
#include "display/linux/gnome/screen_cast.h"

#include <poll.h>
#include <spa/param/video/format-utils.h>
#include <sys/eventfd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <mutex>
#include <utility>

#include "display/linux/gnome/compositor.h"
#include "display/linux/gnome/pipewire.h"
#include "display/linux/sheet.h"
#include "platform/files.h"

namespace qz::platform::gnome {
namespace {

constexpr auto service = "org.gnome.Mutter.ScreenCast", of_session = "org.gnome.Mutter.ScreenCast.Session",
               of_stream = "org.gnome.Mutter.ScreenCast.Stream", monitors = "org.gnome.Mutter.DisplayConfig";
constexpr auto patience = std::chrono::seconds(3);  // with a compositor that doesn't start
constexpr std::uint32_t pointer_painted = 1, pointer_beside = 2;
constexpr int largest_pointer = 384;  // pixels a side; a larger one is not told
// One of them stays with us as `newest`, which leaves three to the compositor.
constexpr int buffers = 4;

// The result lies in the builder's memory, which has to last until the stream has taken it.
const spa_pod* meta(spa_pod_builder& builder, spa_meta_type type, std::size_t size) {
    return static_cast<const spa_pod*>(spa_pod_builder_add_object(&builder, SPA_TYPE_OBJECT_ParamMeta, SPA_PARAM_Meta,
                                                                  SPA_PARAM_META_type, SPA_POD_Id(type),
                                                                  SPA_PARAM_META_size, SPA_POD_Int(int(size))));
}

class Locked {
public:
    // The loop's thread holds this lock while it runs callbacks, so the callbacks of State don't
    // take it themselves.
    explicit Locked(pw_thread_loop* loop) : loop_(loop) { pipewire()->thread_loop_lock(loop_); }
    ~Locked() { pipewire()->thread_loop_unlock(loop_); }
    Locked(const Locked&) = delete;

private:
    pw_thread_loop* loop_;
};

}  // namespace

struct ScreenCast::State {
    // Taken as not null: a State may be made only where pipewire() found the library.
    const PipeWire& pw = *pipewire();
    Bus bus;
    pw_thread_loop* loop = nullptr;
    pw_context* context = nullptr;
    pw_core* core = nullptr;
    pw_stream* stream = nullptr;
    spa_hook hook{};
    spa_source* bus_source = nullptr;
    const Handle news{eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)};

    // All that follows is used under the loop's lock.
    bool over = false;
    // 0 until the compositor has told it.
    std::uint32_t node = 0;
    int width = 0, height = 0;
    pw_buffer* newest = nullptr;  // the one that we keep
    std::optional<CursorWatch::Pointer> pointer;
    CursorShape shape;
    std::uint32_t shape_number = 0;
    std::uint64_t pictures = 0;

    // Copies of pictures, some of which callers may still hold.
    std::vector<Sheet> sheets;
    // Points into `sheets`, so it has to be renewed or cleared whenever that vector moves or
    // empties.
    Sheet* last = nullptr;      // the last picture given
    std::vector<bool> differs;  // the stripes in which `compared` is unlike it
    // Both are values of `pictures`: the one that `differs` was worked out for, and the one that
    // changes() last told. Pictures count from 1, so 0 matches none.
    std::uint64_t compared = 0, reported = 0;

    ~State() {
        // The thread stops first, so that no callback runs beside what follows; the rest goes in
        // the reverse order of making. Any of them is null if opening failed halfway. The bus and
        // `news` are members and go after this body, so a callback from stream_destroy still finds
        // them.
        if (loop) pw.thread_loop_stop(loop);
        if (stream) pw.stream_destroy(stream);
        if (core) pw.core_disconnect(core);
        if (context) pw.context_destroy(context);
        if (loop) pw.thread_loop_destroy(loop);
    }

    void end() {
        over = true;
        // Wakes a waiting changes(), which then sees `over` and fails.
        eventfd_write(news.get(), 1);
    }

    static int on_end(sd_bus_message*, void* self, sd_bus_error*) {
        static_cast<State*>(self)->end();
        return 0;
    }
    static int on_added(sd_bus_message* message, void* self, sd_bus_error*) {
        // Setting the node is what ends the wait in start_session().
        return sd_bus_message_read(message, "u", &static_cast<State*>(self)->node);
    }
    static void on_bus(void* self, int, std::uint32_t) {
        auto& state = *static_cast<State*>(self);
        // One call handles one message at most. Messages that sd-bus has already read don't make
        // the descriptor readable again, so all are handled now.
        int done;
        while ((done = sd_bus_process(state.bus.get(), nullptr)) > 0) continue;
        if (done >= 0) return;
        // A closed connection would keep the descriptor ready and call this again without end.
        pw_loop_destroy_source(state.pw.thread_loop_get_loop(state.loop), state.bus_source);
        state.end();
    }

    static void on_state(void* self, pw_stream_state, pw_stream_state now, const char*) {
        if (now == PW_STREAM_STATE_ERROR || now == PW_STREAM_STATE_UNCONNECTED) static_cast<State*>(self)->end();
    }
    static void on_param(void* self, std::uint32_t id, const spa_pod* param) {
        // A null param means that the format was taken away, not that there is a new one.
        if (param && id == SPA_PARAM_Format) static_cast<State*>(self)->take_format(param);
    }
    static void on_remove(void* self, pw_buffer* buffer) {
        auto& state = *static_cast<State*>(self);
        // The stream is about to free this buffer. Until another comes, compare() finds nothing
        // new and picture() gives the last copy.
        if (state.newest == buffer) state.newest = nullptr;
    }
    static void on_process(void* self) { static_cast<State*>(self)->take_buffers(); }

    void take_format(const spa_pod* param) {
        spa_video_info_raw format{};
        if (spa_format_video_raw_parse(param, &format) < 0) return end();
        width = int(format.size.width), height = int(format.size.height);
        if (newest) pw.stream_queue_buffer(stream, std::exchange(newest, nullptr));
        // The copies have the old size. A picture already given out keeps its own memory, as the
        // holder shares it.
        sheets.clear();
        last = nullptr;

        std::uint8_t memory[1024];
        spa_pod_builder builder = SPA_POD_BUILDER_INIT(memory, sizeof memory);
        // Asks for shared memory, which memcmp and memcpy can read once it is mapped, and for room
        // beside each picture for the pointer's: 384 * 384 * 4 = 589,824 bytes and two headers.
        const spa_pod* params[] = {
            static_cast<const spa_pod*>(
                spa_pod_builder_add_object(&builder, SPA_TYPE_OBJECT_ParamBuffers, SPA_PARAM_Buffers,
                                           SPA_PARAM_BUFFERS_buffers, SPA_POD_CHOICE_RANGE_Int(buffers, 3, 16),
                                           SPA_PARAM_BUFFERS_dataType, SPA_POD_CHOICE_FLAGS_Int(1 << SPA_DATA_MemFd))),
            meta(builder, SPA_META_Cursor,
                 sizeof(spa_meta_cursor) + sizeof(spa_meta_bitmap) + largest_pointer * largest_pointer * 4)};
        pw.stream_update_params(stream, params, std::size(params));
    }

    // Keeps one buffer at most: a compositor that has none left drops what it draws, even if nothing follows.
    void take_buffers() {
        while (auto* buffer = pw.stream_dequeue_buffer(stream)) {
            // Done for each buffer, since one without a picture can still bring the pointer.
            take_pointer(*buffer->buffer);
            const bool drawn = buffer->buffer->datas[0].chunk->size;  // else only the pointer has moved
            // A drawn buffer takes the place of the one kept, which goes back; the first time
            // there is none to return. A buffer without a picture goes straight back, and `newest`
            // stays.
            if (auto* spare = drawn ? std::exchange(newest, buffer) : buffer) pw.stream_queue_buffer(stream, spare);
            if (!drawn) continue;
            ++pictures;
            eventfd_write(news.get(), 1);
        }
    }

    // Red, green, blue, multiplied by the opacity that follows.
    void take_shape(const spa_meta_cursor& told, const spa_meta_bitmap& bitmap) {
        // Without a size it comes for a moment when the pointer enters another window.
        if (!bitmap.size.width || !bitmap.size.height) return;
        shape = {int(bitmap.size.width), int(bitmap.size.height), told.hotspot.x, told.hotspot.y, {}};
        for (int y = 0; y < shape.height; ++y) {
            // Rows lie `stride` bytes apart, which may be more than the pixels need, and the
            // offset counts from the start of the bitmap's header.
            const auto* pixel = SPA_PTROFF(&bitmap, bitmap.offset + y * bitmap.stride, std::uint8_t);
            for (int x = 0; x < shape.width; ++x, pixel += 4) {
                const int alpha = pixel[3];
                // Turns the order into blue, green, red and undoes the multiplication, rounding to
                // the nearest: 64 at an opacity of 128 gives (64 * 255 + 64) / 128 = 128. A colour
                // above its opacity would pass 255, hence the limit; at opacity 0 there is nothing
                // to divide by.
                for (int colour : {2, 1, 0})
                    shape.pixels.push_back(alpha ? std::min((pixel[colour] * 255 + alpha / 2) / alpha, 255) : 0);
                shape.pixels.push_back(alpha);
            }
        }
        // Shared, so that a new cast doesn't repeat the number of an earlier one's shape; atomic,
        // since each stream has a thread of its own.
        static std::atomic<std::uint32_t> last_number = 0;  // of all streams
        shape_number = ++last_number;
    }

    void take_pointer(spa_buffer& buffer) {
        auto* told =
            static_cast<spa_meta_cursor*>(spa_buffer_find_meta_data(&buffer, SPA_META_Cursor, sizeof(spa_meta_cursor)));
        // No word about the pointer leaves it as it was. An invalid entry means that it is not on
        // this monitor.
        if (!told) return;
        if (!spa_meta_cursor_is_valid(told)) return pointer.reset();
        // Before the pointer is set, so that it carries the new shape's number. Without a bitmap
        // the shape and its number stay.
        if (told->bitmap_offset) take_shape(*told, *SPA_PTROFF(told, told->bitmap_offset, spa_meta_bitmap));
        pointer = CursorWatch::Pointer{told->position.x, told->position.y, shape_number};
    }

    // The compositor ends the session with our connection to the bus.
    Result<> start_session(const std::string& connector, Pointer where) {
        bus = connect();
        if (!bus) return no_picture();
        const auto owner =
            std::string("type='signal',sender='org.freedesktop.DBus',member='NameOwnerChanged',arg0='") + service + "'";
        sd_bus_add_match(bus.get(), nullptr, owner.c_str(), on_end, this);  // its end closes no session
        // Any change of the monitors ends the cast, whichever monitor it concerns.
        sd_bus_match_signal(bus.get(), nullptr, monitors, nullptr, monitors, "MonitorsChanged", on_end, this);
        auto session = call(bus.get(), service, "/org/gnome/Mutter/ScreenCast", service, "CreateSession", "a{sv}", 0);
        if (!session) return std::unexpected(session.error());
        const char* path = "";
        sd_bus_message_read(session->get(), "o", &path);
        // Every program hears the signals of every session.
        sd_bus_match_signal(bus.get(), nullptr, service, path, of_session, "Closed", on_end, this);
        auto added = call(bus.get(), service, path, of_session, "RecordMonitor", "sa{sv}", connector.c_str(), 1,
                          "cursor-mode", "u", where == Pointer::beside ? pointer_beside : pointer_painted);
        if (!added) return std::unexpected(added.error());
        const char* added_path = "";
        sd_bus_message_read(added->get(), "o", &added_path);
        // Has to be in place before Start, which makes the compositor announce the stream; a
        // signal missed here would leave `node` at 0.
        sd_bus_match_signal(bus.get(), nullptr, service, added_path, of_stream, "PipeWireStreamAdded", on_added, this);
        if (auto started = call(bus.get(), service, path, of_session, "Start"); !started)
            return std::unexpected(started.error());
        // Signals reach their handlers only through sd_bus_process. With nothing to handle, it
        // waits for at most 100 ms, so that the time limit is looked at again.
        for (const auto end = std::chrono::steady_clock::now() + patience;
             !node && !over && std::chrono::steady_clock::now() < end;)
            if (sd_bus_process(bus.get(), nullptr) == 0) sd_bus_wait(bus.get(), 100'000);
        return node ? Result<>{} : no_picture();
    }

    bool connect_stream() {
        // Each step needs the one before, so a null runs through to `stream`; the destructor
        // clears up what was made.
        loop = pw.thread_loop_new("screen", nullptr);
        context = loop ? pw.context_new(pw.thread_loop_get_loop(loop), nullptr, 0) : nullptr;
        core = context ? pw.context_connect(context, nullptr, 0) : nullptr;
        stream = core ? pw.stream_new(core, "screen", pw.properties_new(PW_KEY_MEDIA_TYPE, "Video", nullptr)) : nullptr;
        if (!stream) return false;
        // Static, because the listener keeps a pointer to it rather than a copy.
        static constexpr auto events = [] {
            pw_stream_events calls{};
            calls.version = PW_VERSION_STREAM_EVENTS;
            calls.state_changed = on_state;
            calls.param_changed = on_param;
            calls.remove_buffer = on_remove;
            calls.process = on_process;
            return calls;
        }();
        pw.stream_add_listener(stream, &hook, &events, this);

        std::uint8_t memory[1024];
        spa_pod_builder builder = SPA_POD_BUILDER_INIT(memory, sizeof memory);
        const spa_rectangle usual{1920, 1080}, smallest{1, 1}, largest{32768, 32768};
        // A rate of 0/1 asks for pictures when something changes, and the highest rate keeps them
        // to 60 a second. The ranges below list the usual value, the smallest and the largest.
        const spa_fraction on_change{0, 1}, slowest{1, 1}, fastest{60, 1};
        // The one format on offer has four bytes a pixel, which row() counts on.
        const auto* format = static_cast<const spa_pod*>(spa_pod_builder_add_object(
            &builder, SPA_TYPE_OBJECT_Format, SPA_PARAM_EnumFormat, SPA_FORMAT_mediaType,
            SPA_POD_Id(SPA_MEDIA_TYPE_video), SPA_FORMAT_mediaSubtype, SPA_POD_Id(SPA_MEDIA_SUBTYPE_raw),
            SPA_FORMAT_VIDEO_format, SPA_POD_Id(SPA_VIDEO_FORMAT_BGRx), SPA_FORMAT_VIDEO_size,
            SPA_POD_CHOICE_RANGE_Rectangle(&usual, &smallest, &largest), SPA_FORMAT_VIDEO_framerate,
            SPA_POD_Fraction(&on_change), SPA_FORMAT_VIDEO_maxFramerate,
            SPA_POD_CHOICE_RANGE_Fraction(&fastest, &slowest, &fastest)));
        // The stream must not move to another node when its own goes. Mapping gives the buffers
        // the address that stripe() reads. As real-time processing isn't asked for, on_process
        // runs in the loop's thread under its lock.
        constexpr auto flags =
            pw_stream_flags(PW_STREAM_FLAG_AUTOCONNECT | PW_STREAM_FLAG_DONT_RECONNECT | PW_STREAM_FLAG_MAP_BUFFERS);
        if (pw.stream_connect(stream, PW_DIRECTION_INPUT, node, flags, &format, 1) < 0) return false;
        // From the start of the thread on, the bus belongs to it, as sd-bus must not be used by
        // two threads at once. The `false` leaves closing the descriptor to the bus.
        bus_source = pw_loop_add_io(pw.thread_loop_get_loop(loop), sd_bus_get_fd(bus.get()), SPA_IO_IN | SPA_IO_HUP,
                                    false, on_bus, this);
        return bus_source && pw.thread_loop_start(loop) >= 0;
    }

    // Rounded up, so the last stripe may be shorter: if a stripe had 64 rows, 1080 rows would make
    // 17, the last with 56.
    int stripes() const { return (height + stripe_rows - 1) / stripe_rows; }
    // Not an int, because sizes in bytes can exceed one: the largest picture asked for has 32768 *
    // 4 * 32768 bytes, or 4 GiB.
    std::size_t row() const { return std::size_t(width) * 4; }
    // Where a stripe of the newest picture and of a copy begin, and its bytes.
    struct Stripe {
        const std::uint8_t* drawn;
        std::uint8_t* copy;
        std::size_t size;
    };
    // Needs a `newest`, and a sheet of the present size.
    Stripe stripe(int at, const Sheet& sheet) const {
        const int top = at * stripe_rows, rows = std::min(stripe_rows, height - top);
        const auto* drawn = static_cast<const std::uint8_t*>(newest->buffer->datas[0].data);
        return {drawn + top * row(), sheet.memory.get() + top * row(), rows * row()};
    }

    // Whether the newest picture is unlike the last one given.
    bool compare() {
        if (!newest) return false;
        // Each picture is compared once; after that `differs` stands until another comes or copy()
        // clears it. Without a last picture all stripes count as different.
        if (compared != pictures || !last) {
            compared = pictures;
            differs.assign(stripes(), true);
            for (int i = 0; last && i < stripes(); ++i) {
                const auto [drawn, copy, size] = stripe(i, *last);
                differs[i] = std::memcmp(drawn, copy, size) != 0;
            }
        }
        return std::ranges::find(differs, true) != differs.end();
    }

    Sheet& free_sheet() {
        if (auto found = std::ranges::find_if(sheets, &Sheet::free); found != sheets.end()) return *found;
        // Adding a sheet can move the others, so `last` is kept as an index and pointed anew.
        const std::size_t at = last ? last - sheets.data() : 0;
        const auto pixels = std::make_shared<Bytes>(row() * height);
        // All stale, so that copy() fills it whole.
        sheets.push_back({{pixels, pixels->data()}, std::vector(stripes(), true)});
        if (last) last = &sheets[at];
        return sheets.back();
    }

    // Comes after a compare() that said yes, which ensures a newest buffer and a `differs` of the
    // right length.
    void copy() {
        // Sheets not written now miss these stripes too, and remember it until their turn. If
        // stripe 2 changes and goes into sheet A, and then stripe 5 changes while A is held, sheet
        // B gets both 2 and 5.
        for (auto& sheet : sheets)
            for (int i = 0; i < stripes(); ++i)
                if (differs[i]) sheet.stale[i] = true;
        auto& sheet = free_sheet();
        for (int i = 0; i < stripes(); ++i) {
            if (!sheet.stale[i]) continue;
            const auto [drawn, copy, size] = stripe(i, sheet);
            std::memcpy(copy, drawn, size);
        }
        sheet.stale.assign(stripes(), false);
        // The last picture now equals the newest, so compare() says no without looking at the
        // bytes again.
        differs.assign(stripes(), false);
        last = &sheet;
    }
};

// The session comes first, since the stream needs its node. On failure the State goes, and with it
// all that was opened.
Result<std::unique_ptr<ScreenCast>> ScreenCast::open(const std::string& connector, Pointer pointer) {
    auto state = std::make_unique<State>();
    if (auto started = state->start_session(connector, pointer); !started) return std::unexpected(started.error());
    if (!state->connect_stream()) return no_picture();
    return std::unique_ptr<ScreenCast>(new ScreenCast(std::move(state)));
}

namespace {
struct Shared {
    std::mutex lock;
    std::weak_ptr<ScreenCast> cast;
    // One taker at a time, because `last` and `reported` in a cast follow a single reader.
    bool taken = false;  // its pictures
};
Shared& shared() {
    static Shared& only = *new Shared;  // threads may still ask while the process ends
    return only;
}
}  // namespace

Result<std::shared_ptr<ScreenCast>> ScreenCast::of_only_monitor(const std::string& connector, bool for_pictures) {
    auto& [lock, known, taken] = shared();
    // Held while opening as well, so that two threads don't open a cast each; the second waits and
    // shares the first's.
    const std::lock_guard guard(lock);
    auto cast = known.lock();
    // A second taker of pictures gets a new cast, which later callers then share; the earlier one
    // lives on with its holders. For a cast that is reused, the connector isn't looked at.
    if (!cast || cast->over() || (for_pictures && taken)) {
        auto opened = open(connector, Pointer::beside);
        if (!opened) return std::unexpected(opened.error());
        known = cast = std::move(*opened);
        taken = false;
    }
    taken |= for_pictures;
    return cast;
}
void ScreenCast::give_back(const std::shared_ptr<ScreenCast>& cast) {
    auto& [lock, known, taken] = shared();
    const std::lock_guard guard(lock);
    // Whoever returns an older cast must not release the pictures of the one now shared. The cast
    // itself goes on while someone holds it.
    if (known.lock() == cast) taken = false;
}

ScreenCast::ScreenCast(std::unique_ptr<State> state) : state_(std::move(state)) {}
// Here, because State is complete only in this file and its unique_ptr has to delete it.
ScreenCast::~ScreenCast() = default;

bool ScreenCast::over() const {
    const Locked lock(state_->loop);
    return state_->over;
}

// Becomes readable on a new picture, at the end and after start_over(), but not when the pointer
// alone moves. changes() empties it.
int ScreenCast::handle() const { return state_->news.get(); }

Result<std::vector<Rect>> ScreenCast::changes(std::chrono::milliseconds limit) {
    using Steady = std::chrono::steady_clock;
    auto& state = *state_;
    for (const auto until = Steady::now() + limit;;) {
        eventfd_t ignored;
        // Emptied before looking: news that comes after the look then still wakes the poll below.
        eventfd_read(handle(), &ignored);
        {
            const Locked lock(state.loop);
            if (state.over) return no_picture();
            // A picture is told once. If picture 7 differs and 5 was told last, the stripes are
            // given and 7 is noted; the next call waits for another. Stripes that picture() hasn't
            // fetched by then are told again with it.
            if (state.compare() && std::exchange(state.reported, state.compared) != state.compared) {
                std::vector<Rect> changed;
                for (int i = 0; i < state.stripes(); ++i) {
                    const int top = i * stripe_rows;
                    if (state.differs[i])
                        changed.push_back({0, top, state.width, std::min(stripe_rows, state.height - top)});
                }
                return changed;
            }
        }
        // Rounded up, as a rest of 0.4 ms would otherwise count as 0 and end the wait early. An
        // empty list means that the time ran out; an error, that the cast is over.
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(until - Steady::now());
        if (left.count() <= 0) return std::vector<Rect>{};
        pollfd news{handle(), POLLIN, 0};
        poll(&news, 1, int(left.count()));
    }
}

Result<Picture> ScreenCast::picture() {
    auto& state = *state_;
    const Locked lock(state.loop);
    // With nothing new, the last picture is given again. Its memory is shared with the caller, and
    // a sheet still held isn't written to.
    if (state.compare()) state.copy();
    if (state.over || !state.last) return no_picture();
    return Picture{state.last->memory, std::uint32_t(state.width), std::uint32_t(state.height)};
}

void ScreenCast::start_over() {
    const Locked lock(state_->loop);
    // With no last picture every stripe differs, and with `reported` at 0 even a picture already
    // told is told again, so a new reader begins with a whole one. The write wakes a changes()
    // that is waiting.
    state_->last = nullptr;
    state_->reported = 0;
    eventfd_write(handle(), 1);
}

std::optional<CursorWatch::Pointer> ScreenCast::pointer() const {
    // Copied under the lock, as take_pointer() may replace it at any moment; the place is in the
    // monitor's own pixels.
    const Locked lock(state_->loop);
    return state_->pointer;
}
CursorShape ScreenCast::shape() const {
    const Locked lock(state_->loop);
    return state_->shape;
}

}  // namespace qz::platform::gnome
