# Every library from outside that the project uses, as one target each.
find_package(PkgConfig REQUIRED)
find_package(GTest REQUIRED)
find_package(Threads REQUIRED)

function(qz_package name)
  pkg_check_modules(${name} REQUIRED IMPORTED_TARGET GLOBAL ${ARGN})
  add_library(pkg_${name} ALIAS PkgConfig::${name})
endfunction()

qz_package(fmt fmt)
qz_package(openssl libcrypto)
qz_package(argon2 libargon2)
qz_package(sodium libsodium)
qz_package(quic libngtcp2 libngtcp2_crypto_gnutls gnutls)
qz_package(openh264 openh264)
qz_package(png libpng)
qz_package(utf8proc libutf8proc)
qz_package(xcb xcb xcb-shm xcb-damage xcb-xfixes xcb-composite xcb-randr xcb-render xcb-shape xcb-screensaver)
qz_package(xlib x11 x11-xcb xext xtst xi xft)
qz_package(pulse libpulse)
qz_package(systemd libsystemd)

# Only their headers: these libraries are loaded while running, where a PC has them.
pkg_check_modules(pipewire REQUIRED libpipewire-0.3)
add_library(pkg_pipewire INTERFACE)
target_include_directories(pkg_pipewire SYSTEM INTERFACE ${pipewire_INCLUDE_DIRS})
pkg_check_modules(gio REQUIRED gio-2.0)

find_package(Qt6 6.4 REQUIRED COMPONENTS Widgets Svg DBus Network Test)
add_library(pkg_qt INTERFACE)
target_link_libraries(pkg_qt INTERFACE Qt6::Widgets Qt6::Svg Qt6::DBus Qt6::Network)
