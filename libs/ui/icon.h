// The pictures that the program carries: line icons, which take any colour, and drawings.
#pragma once
#include <QIcon>
#include <QPainter>

namespace qz::ui {

// icons/<name>.svg
#define QZ_ICONS                                                                                                      \
    copy, gear, theme, close, minimize, maximize, restore, eye, eye_off, monitor, search, star, star_filled, plus,    \
        trash, back, shield, folder, file, send, sound, sound_off, record, pen, eraser, scale, grid, more, hangup,    \
        lock, power, disk, chat, user, globe, info, check, chevron_right, chevron_down, clock, book, bolt, pointer,   \
        upload, key, sparkle, arrow, logout, pulse, hidden, camera, refresh, terminal, keyboard, download, paperclip, \
        sun, moon, rotate_ccw, external_link
enum class Icon { QZ_ICONS, none };

enum class Picture { logo, mascot };  // pictures/<name>.svg

// Fits into `place`, in its middle.
void draw_icon(QPainter& painter, const QRectF& place, Icon icon, const QColor& colour);
void draw_picture(QPainter& painter, const QRectF& place, Picture picture);

QIcon app_icon();  // for the taskbar and the menu of programs

}  // namespace qz::ui
