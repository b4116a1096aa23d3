// A local program of the service, driven by hand or by a script: "qz-window client" is the program of the person at
// this PC, "qz-window admin" the specialist's. One command a line:
//
//   ConnectWithMode 192.168.1.20 0     any command of a local program, its fields in order (parse_message.h)
//   wait SeatStatus 5                  waits for an event, at most so many seconds (20)
//   picture seen.png 5                 waits for a picture and saves it
//   pause 0.5
//   quit                               the end of the input does the same
//
// "@" stands for the session that was told of last: Access @ "open sesame".
//
// Every event is printed as a line, except for pictures, sound, and what was the last news already; what commands on
// the other PC put out comes as it is. A line that fails
// ends a script, with 1; whoever types goes on.
#include <unistd.h>

#include <iostream>
#include <mutex>

#include "channel/service/local_server.h"
#include "support/parse_message.h"
#include "support/soon.h"
#include "support/window.h"

using namespace qz;

namespace {

std::mutex seat_mutex;
event::SeatStatus seat{};  // the newest

void print(const ServiceEvent& event) {
    if (const auto* terminal = std::get_if<event::TerminalOutput>(&event))
        if (const auto* output = std::get_if<proto::terminal::Output>(&terminal->message)) {
            std::cout << as_text(output->data) << std::flush;
            return;
        }
    if (const auto* status = std::get_if<event::SeatStatus>(&event)) {
        const std::lock_guard lock(seat_mutex);
        seat = *status;
    }
    const bool stream = std::holds_alternative<event::Frame>(event) || std::holds_alternative<event::FrameAlt>(event) ||
                        std::holds_alternative<event::FrameDelta>(event) || std::holds_alternative<event::Sound>(event);
    static std::string last;
    if (auto line = stream ? last : proto::describe_briefly(event); line != last)
        std::cout << (last = std::move(line)) + "\n" << std::flush;
}

void forget_seat() {
    const std::lock_guard lock(seat_mutex);
    seat = {};
}

std::string with_session(std::string line) {
    const auto at = line.find(" @");
    if (at >= line.find('"') || line.find_first_not_of(' ', at + 2) == at + 2) return line;
    // Lines may be pasted: the other PC hasn't answered yet.
    test::soon(
        [&] {
            const std::lock_guard lock(seat_mutex);
            return seat.needs_password || (!seat.session.empty() && !line.starts_with("Access"));
        },
        10s);
    const std::lock_guard lock(seat_mutex);
    return line.replace(at + 1, 1, seat.session);
}

double seconds(test::Words& words, double otherwise) {
    const auto word = words.next();
    return word ? std::strtod(word->c_str(), nullptr) : otherwise;
}

// Nothing when the line was carried out.
std::optional<std::string> obey(test::Window& window, const std::string& line) {
    test::Words words(line);
    if (words.skip("pause")) {
        std::this_thread::sleep_for(std::chrono::duration<double>(seconds(words, 1)));
    } else if (words.skip("wait")) {
        const std::string name = words.next().value_or("");
        const auto named = [&](const ServiceEvent& event) {
            return std::visit([&]<class E>(const E&) { return proto::names::type_name<E>() == name; }, event);
        };
        if (!window.wait(named, std::chrono::duration<double>(seconds(words, 20)))) return "no event " + name;
    } else if (words.skip("picture")) {
        const std::string file = words.next().value_or("");
        const auto picture = window.wait_picture(std::chrono::duration<double>(seconds(words, 20)));
        if (!picture) return "no picture";
        if (!test::save_png(*picture, file)) return "can't write " + file;
    } else if (ClientCommand command; test::read_message(words, command) && !words.next()) {
        if (line.starts_with("Connect")) forget_seat();
        window.send(std::move(command));
    } else {
        return "not understood: " + line;
    }
    return {};
}

}  // namespace

int main(int count, char** arguments) {
    const auto self = platform::own_image();
    const auto role = role_of_program(self.filename().string());
    if (!role) {
        // The service knows a program by the name of its file: the build has copied this one under both names.
        const std::string name = count > 1 ? arguments[1] : "";
        const auto copy = self.parent_path() / "window" / platform::program_file_name("q-zandrel-" + name);
        execl(copy.c_str(), copy.c_str(), nullptr);
        std::cerr << "usage: qz-window client|admin\n";
        return 2;
    }
    auto endpoint = resolve_endpoint();
    if (!endpoint) {
        std::cerr << endpoint.error().text << "\n";
        return 1;
    }
    endpoint->admin = role == Role::Admin;
    test::Window window(std::move(*endpoint), print);
    for (std::string line; std::getline(std::cin, line) && line != "quit";) {
        if (line.empty() || line.starts_with('#')) continue;
        const auto problem = obey(window, with_session(line));
        const auto ended = window.ended();
        if (!problem && !ended) continue;
        std::cerr << problem.value_or("") << (problem && ended ? ": " : "") << ended.value_or("") << "\n";
        if (ended || !isatty(STDIN_FILENO)) return 1;
    }
}
