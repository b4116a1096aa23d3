#include "channel/service/program.h"

#include <fmt/format.h>

#include "channel/frame_stream.h"

namespace qz {

namespace {

void fanout_to(Programs& programs, const PackedEvent& event, auto is_meant) {
    std::erase_if(programs, [&](const auto& program) { return is_meant(*program) && !program->send(event); });
}

bool is_admin(const Program& program) { return program.role == Role::Admin; }

}  // namespace

bool Program::send(const PackedEvent& event) {
    const bool meant = !event.component() || *event.component() == std::uint8_t(role);
    return meant && event.frame() ? outbox->push(event.frame()) : !outbox->closed();
}

void Program::tell_outcome(std::uint32_t command, const Result<>& outcome) {
    send(event::Outcome{command, outcome ? std::nullopt : std::optional(outcome.error().text)});
}

void Program::refuse(std::uint32_t command, std::string_view why) {
    send(event::Notice{std::string(why)});
    tell_outcome(command, fail(std::string(why)));
}

bool Program::speaks_for_this_pc() const {
    const auto session = platform::is_our_equal(user) ? std::nullopt : platform::console_session();
    return platform::is_our_equal(user) || (session && session->user == user);
}

void fanout(Programs& programs, const PackedEvent& event) {
    fanout_to(programs, event, [](const Program&) { return true; });
}

void fanout_here(Programs& programs, const PackedEvent& event) {
    fanout_to(programs, event, [](const Program& program) { return program.at_screen; });
}

void fanout_client(Programs& programs, const PackedEvent& event) {
    fanout_to(programs, event, [](const Program& program) { return !is_admin(program) && program.at_screen; });
}

void fanout_client_of(Programs& programs, std::uint32_t user, const PackedEvent& event) {
    fanout_to(programs, event, [&](const Program& program) {
        return !is_admin(program) && (program.user == user || platform::is_our_equal(program.user));
    });
}

void fanout_admin(Programs& programs, std::optional<std::uint32_t> user, const PackedEvent& event) {
    fanout_to(programs, event, [&](const Program& program) { return is_admin(program) && program.may_see(user); });
}

void fanout_admin_scoped(Programs& programs, const About& about, const PackedEvent& event) {
    fanout_admin(programs, about.user, event.about(about.session));
}

void fanout_admin_seat(Programs& programs, const About& about, const PackedEvent& event) {
    fanout_to(programs, event, [&](const Program& program) { return is_admin(program) && program.follows(about); });
}

PictureWants wanted_pictures(const Programs& programs) {
    PictureWants wants;
    for (const auto& program : programs)
        if (is_admin(*program) && !program->pictures_off && !program->outbox->closed())
            (program->pictures_alt ? wants.alt : wants.frame) = true;
    return wants;
}

void fanout_picture(Programs& programs, const About& about, const PictureForms& picture) {
    // A larger one may have reached the program as a smaller one, which the regions don't fit.
    const bool whole = picture.frame && picture.frame->picture.pixels->size() <= max_pixels;
    std::erase_if(programs, [&](const auto& program) {
        if (!is_admin(*program)) return false;
        if (program->outbox->closed()) return true;
        if (program->pictures_off || !program->follows(about)) return false;
        const bool follows = program->last_picture == picture.before;
        const bool has_base = whole && follows && !program->outbox->picture_waits();
        const auto changed = follows ? picture.changed : all_rows;
        if (program->pictures_alt && picture.alt)
            program->outbox->show(*picture.alt, changed);
        else if (!program->pictures_alt && program->pictures_regions && has_base && picture.regions)
            program->outbox->show(*picture.regions, changed);
        else if (picture.frame)
            program->outbox->show(*picture.frame, changed);
        else
            return false;
        program->last_picture = picture.number;
        return false;
    });
}

event::Ready ready_event(std::string number, bool password_set, Role role) {
    std::string summary = fmt::format(
        "{} {}\nНомер: {}\n{}", role == Role::Admin ? "Q-Zandrel Admin" : "Q-Zandrel Client",
        product::program_of(role).version, number, password_set ? "Пароль доступа задан" : "Пароль доступа не задан");
    return {std::move(number), password_set, std::move(summary)};
}

}  // namespace qz
