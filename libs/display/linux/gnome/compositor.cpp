/*
 * Asks the compositor over the bus which monitors it shows and where, and tells whether the X11
 * display is a guest of such a compositor. A full check by draws_the_screen() may open a bus and a
 * PipeWire connection, so its answer is kept for the whole process behind a lock. outputs() reads
 * one GetCurrentState answer from front to back: the size of each monitor, then the places on the
 * desktop, then the properties that say how those places count. The reading functions share the
 * message's position, so each has to consume its part in full, wanted or not.
 */
#include "display/linux/gnome/compositor.h"

#include <cmath>
#include <map>
#include <mutex>
#include <optional>

#include "base/clock.h"
#include "display/linux/gnome/pipewire.h"
#include "display/linux/x11.h"

namespace qz::platform::gnome {
namespace {

constexpr auto ask_again = 1s;  // a desktop that is starting

// The calls below read one answer with places within places: enters a container, and leaves it when this goes.
class Inside {
public:
    // Entering gives 0 at the end of an array and a negative number on failure. Both count as not
    // entered, which ends the while loops below.
    Inside(sd_bus_message* message, char kind, const char* types)
        : message_(message), entered_(sd_bus_message_enter_container(message, kind, types) > 0) {}
    ~Inside() {
        // Leaving what was not entered would leave the container around it instead.
        if (entered_) sd_bus_message_exit_container(message_);
    }
    Inside(const Inside&) = delete;
    explicit operator bool() const { return entered_; }

private:
    sd_bus_message* message_;
    bool entered_;
};

struct Size {
    int width = 0, height = 0;  // none of a monitor that is switched off
};

// One of a monitor's modes; nothing unless it is the one that it shows.
std::optional<Size> read_mode(sd_bus_message* message) {
    const char* name;
    Size size;
    bool current = false;
    sd_bus_message_read(message, "sii", &name, &size.width, &size.height);
    sd_bus_message_skip(message, "ddad");
    const Inside properties(message, 'a', "{sv}");
    while (const Inside entry{message, 'e', "sv"}) {
        const char* key = "";
        sd_bus_message_read(message, "s", &key);
        // The presence of the key counts; its value is skipped. The loop goes on after a match,
        // because a container can be left only once it is read to its end.
        current |= std::string_view(key) == "is-current";
        sd_bus_message_skip(message, "v");
    }
    return current ? std::optional(size) : std::nullopt;
}

std::map<std::string, Size> read_sizes(sd_bus_message* message) {
    std::map<std::string, Size> sizes;
    const Inside all(message, 'a', "((ssss)a(siiddada{sv})a{sv})");
    while (const Inside monitor{message, 'r', "(ssss)a(siiddada{sv})a{sv}"}) {
        const char *connector = "", *vendor, *product, *serial;
        sd_bus_message_read(message, "(ssss)", &connector, &vendor, &product, &serial);
        // This makes an entry even for a monitor without a current mode. It stays 0 by 0, but
        // counts in sizes.size().
        auto& shown = sizes[connector];
        {
            const Inside modes(message, 'a', "(siiddada{sv})");
            while (const Inside mode{message, 'r', "siiddada{sv}"})
                if (const auto size = read_mode(message)) shown = *size;
        }
        sd_bus_message_skip(message, "a{sv}");
    }
    return sizes;
}

bool places_are_scaled(sd_bus_message* message) {
    constexpr std::uint32_t scaled = 1;
    // Without the property this stays 0, and the places count as not scaled.
    std::uint32_t mode = 0;
    const Inside properties(message, 'a', "{sv}");
    while (const Inside entry{message, 'e', "sv"}) {
        const char* key = "";
        sd_bus_message_read(message, "s", &key);
        if (std::string_view(key) == "layout-mode")
            sd_bus_message_read(message, "v", "u", &mode);
        else
            sd_bus_message_skip(message, "v");
    }
    return mode == scaled;
}

}  // namespace

Bus connect() { return logind::connect(sd_bus_open_user); }

bool has_compositor(sd_bus* bus) {
    int version = 0;
    // That the property can be read is the answer; its value is not looked at.
    return sd_bus_get_property_trivial(bus, "org.gnome.Mutter.ScreenCast", "/org/gnome/Mutter/ScreenCast",
                                       "org.gnome.Mutter.ScreenCast", "Version", nullptr, 'i', &version) >= 0;
}

bool draws_the_screen() {
    struct Known {
        std::mutex lock;
        // Weak, so that the note doesn't keep a connection open that nobody else uses.
        std::weak_ptr<const x11::Connection> display;
        bool answer = false;
        Instant asked;
    };
    static Known& known = *new Known;  // threads may still ask while the process ends
    const auto display = x11::shared();
    if (!display) return false;
    const std::lock_guard guard(known.lock);
    const bool same = known.display.lock() == display;
    // A yes stands for as long as the display is the same one. A no stands for a second, then
    // everything is asked again.
    if (same && (known.answer || elapsed(known.asked) < ask_again)) return known.answer;
    known.display = display;
    known.asked = Clock::now();
    // For a display that is no guest, no bus is opened and the later checks don't run.
    const auto bus = x11::is_guest(*display) ? connect() : nullptr;
    return known.answer = bus && has_compositor(bus.get()) && pipewire_runs();
}

std::vector<Output> outputs(sd_bus* bus) {
    constexpr auto service = "org.gnome.Mutter.DisplayConfig";
    const auto state = call(bus, service, "/org/gnome/Mutter/DisplayConfig", service, "GetCurrentState");
    if (!state) return {};
    auto* message = state->get();
    sd_bus_message_skip(message, "u");
    const auto sizes = read_sizes(message);
    std::vector<Output> found;
    std::vector<double> scales;
    {
        const Inside all(message, 'a', "(iiduba(ssss)a{sv})");
        while (const Inside one{message, 'r', "iiduba(ssss)a{sv}"}) {
            // Monitors that are switched off are in `sizes` too, so they make this false.
            Output output{.only = sizes.size() == 1};
            double scale = 1;
            std::uint32_t transform = 0;
            // sd-bus writes a "b" as an int; a bool would be too small for it.
            int primary;
            sd_bus_message_read(message, "iidub", &output.area.x, &output.area.y, &scale, &transform, &primary);
            {
                const Inside monitors(message, 'a', "(ssss)");
                const char *connector, *vendor, *product, *serial;
                while (sd_bus_message_read(message, "(ssss)", &connector, &vendor, &product, &serial) > 0)
                    if (output.connector.empty()) output.connector = connector;  // the others show the same
            }
            sd_bus_message_skip(message, "a{sv}");
            const auto size = sizes.find(output.connector);
            // Skipped before either list grows, so that found[i] and scales[i] stay a pair.
            if (size == sizes.end()) continue;
            output.area.width = size->second.width, output.area.height = size->second.height;
            // Odd transforms are the quarter turns, mirrored or not: 1920 by 1080 with transform 1
            // takes up 1080 by 1920.
            if (transform & 1) std::swap(output.area.width, output.area.height);
            found.push_back(std::move(output));
            scales.push_back(scale);
        }
    }
    // Known only now, since the layout mode comes after the places in the answer; hence the scales
    // set aside. At a scale of 1.5, 2560 by 1440 pixels become 1707 by 960 with a density of 1.5.
    // Where places are not scaled, the sizes stay in pixels and the density stays 1.
    if (places_are_scaled(message))
        for (std::size_t i = 0; i < found.size(); ++i) {
            auto& [connector, area, density, only] = found[i];
            density = scales[i];
            area.width = int(std::lround(area.width / density)), area.height = int(std::lround(area.height / density));
        }
    return found;
}
std::vector<Output> outputs() {
    const auto bus = connect();
    return bus ? outputs(bus.get()) : std::vector<Output>{};
}

}  // namespace qz::platform::gnome
