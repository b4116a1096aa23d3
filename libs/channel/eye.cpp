#include "channel/eye.h"

#include <fmt/format.h>

namespace qz {

namespace {

void fanout_to(Eyes& eyes, const PackedEvent& event, auto is_meant) {
    std::erase_if(eyes, [&](const auto& eye) { return is_meant(*eye) && !eye->send(event); });
}

bool is_admin(const Eye& eye) { return eye.role == Role::Admin; }

}  // namespace

bool Eye::send(const PackedEvent& event) {
    const bool meant = !event.component() || *event.component() == std::uint8_t(role);
    return meant && event.frame() ? outbox->push(event.frame()) : !outbox->closed();
}

void fanout(Eyes& eyes, const PackedEvent& event) {
    fanout_to(eyes, event, [](const Eye&) { return true; });
}

void fanout_client(Eyes& eyes, const PackedEvent& event) {
    fanout_to(eyes, event, [](const Eye& eye) { return !is_admin(eye); });
}

void fanout_admin(Eyes& eyes, const PackedEvent& event) { fanout_to(eyes, event, is_admin); }

void fanout_admin_seat(Eyes& eyes, std::string_view session, const PackedEvent& event) {
    fanout_to(eyes, event, [&](const Eye& eye) { return is_admin(eye) && eye.follows(session); });
}

void fanout_admin_scoped(Eyes& eyes, std::string_view session, const PackedEvent& event) {
    fanout_admin(eyes, event.about(session));
}

PictureWants wanted_pictures(const Eyes& eyes) {
    PictureWants wants;
    for (const auto& eye : eyes)
        if (is_admin(*eye) && !eye->pictures_off && !eye->outbox->closed())
            (eye->pictures_alt ? wants.alt : wants.frame) = true;
    return wants;
}

void fanout_picture(Eyes& eyes, std::string_view session, const PictureForms& picture) {
    std::erase_if(eyes, [&](const auto& eye) {
        if (!is_admin(*eye)) return false;
        if (eye->outbox->closed()) return true;
        if (eye->pictures_off || !eye->follows(session)) return false;
        const bool has_base = eye->last_picture == picture.before && !eye->outbox->picture_waits();
        if (eye->pictures_alt && picture.alt)
            eye->outbox->show(*picture.alt);
        else if (!eye->pictures_alt && eye->pictures_regions && has_base && picture.regions)
            eye->outbox->show(*picture.regions);
        else if (picture.frame)
            eye->outbox->show(*picture.frame);
        else
            return false;
        eye->last_picture = picture.number;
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
