#include "channel/eye.h"

#include <fmt/format.h>

#include "channel/frame_stream.h"
#include "diag/log.h"

namespace qz {

namespace {

constexpr std::string_view admin_version = "0.74a16";

// An event that is encoded once, when the first program takes it.
struct Parcel {
    const ServiceEvent& event;
    SharedFrame frame;
};

bool deliver(Eye& eye, Parcel& parcel) {
    const auto show = [&](bool wanted) {
        if (wanted && !eye.pictures_off) eye.outbox->show(parcel.event);
        return true;
    };
    if (std::holds_alternative<event::Frame>(parcel.event)) return show(true);
    if (std::holds_alternative<event::FrameAlt>(parcel.event)) return show(eye.pictures_alt);
    if (std::holds_alternative<event::FrameDelta>(parcel.event)) return show(eye.pictures_regions);
    if (const auto* notice = std::get_if<event::UpdateNotice>(&parcel.event))
        if (notice->component != std::uint8_t(eye.role) + 1) return true;
    if (!parcel.frame) {
        auto frame = pack_frame(parcel.event);
        if (!frame) {
            diag("событие для окон не отправлено: {}", frame.error().text);
            return !eye.outbox->closed();
        }
        parcel.frame = std::make_shared<const Bytes>(std::move(*frame));
    }
    return eye.outbox->push(parcel.frame);
}

void fanout_to(Eyes& eyes, const ServiceEvent& event, auto is_meant) {
    Parcel parcel{event, {}};
    std::erase_if(eyes, [&](const auto& eye) { return is_meant(*eye) && !deliver(*eye, parcel); });
}

bool is_admin(const Eye& eye) { return eye.role == WindowRole::Admin; }

}  // namespace

bool Eye::send(const ServiceEvent& event) {
    Parcel parcel{event, {}};
    return deliver(*this, parcel);
}

void fanout(Eyes& eyes, const ServiceEvent& event) {
    fanout_to(eyes, event, [](const Eye&) { return true; });
}

void fanout_client(Eyes& eyes, const ServiceEvent& event) {
    fanout_to(eyes, event, [](const Eye& eye) { return !is_admin(eye); });
}

void fanout_admin(Eyes& eyes, const ServiceEvent& event) { fanout_to(eyes, event, is_admin); }

void fanout_admin_seat(Eyes& eyes, std::string_view session, const ServiceEvent& event) {
    fanout_to(eyes, event, [&](const Eye& eye) { return is_admin(eye) && eye.follows(session); });
}

void fanout_admin_scoped(Eyes& eyes, std::string session, ServiceEvent event) {
    fanout_admin(eyes, event::Scoped{std::move(session), std::make_shared<const ServiceEvent>(std::move(event))});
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
        const auto& preferred = eye->pictures_alt                   ? picture.alt
                                : eye->pictures_regions && has_base ? picture.regions
                                                                    : picture.frame;
        const auto& form = preferred ? preferred : picture.frame;
        if (!form) return false;
        eye->send(*form);
        eye->last_picture = picture.number;
        return false;
    });
}

ServiceEvent ready_event(std::string number, bool password_set, WindowRole role) {
    const bool admin = role == WindowRole::Admin;
    std::string summary = fmt::format("{} {}\nНомер: {}\n{}", admin ? "Q-Zandrel Admin" : "Q-Zandrel Client",
                                      admin ? admin_version : build_version, number,
                                      password_set ? "Пароль доступа задан" : "Пароль доступа не задан");
    return event::Ready{std::move(number), password_set, std::move(summary)};
}

}  // namespace qz
