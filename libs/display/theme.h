// The theme that the person chose for the programs of this desktop. Many desktops tell by its name alone whether it is
// a dark one.
#pragma once
#include <memory>
#include <string>

namespace qz::platform {

class DesktopTheme {
public:
    DesktopTheme();
    ~DesktopTheme();
    std::string name();  // empty when the desktop names none
    int news() const;    // a socket: once it can be read, the name may be another one. -1 without a display

private:
    struct Link;
    std::unique_ptr<Link> link_;
};

}  // namespace qz::platform
