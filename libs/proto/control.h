// What the two ends of an open session tell each other about the session itself (channel 1): access, screens,
// power, input, quality, terminal. The host end is the supported PC, the viewer end the specialist's.
#pragma once
#include <string>
#include <variant>
#include <vector>

#include "base/secret.h"
#include "proto/host_facts.h"
#include "proto/one_of.h"
#include "proto/pack.h"
#include "proto/terminal.h"

namespace qz::proto {

namespace control {

struct ControlOpen {};  // the first message over a new path

// Access. Before the path is up these travel through the control server.
struct AccessPassword {
    SecretText password;
};
struct CodeNeeded {};  // the password was right, a second-factor code is wanted too
struct AccessCode {
    SecretText code;
};
struct AccessRefused {
    bool code;  // the code was wrong, not the password
};
struct DropOnly {};  // this session only hands over files
struct LinkedKey {
    Key32 key;
};
struct ResumeKey {
    Key32 key;
};
struct SpecialistName {
    std::string name;
};
struct WakeAddress {
    ByteArray<6> mac;
};

// The picture
struct KeyFrameRequest {};
struct Monitors {
    std::vector<MonitorCard> cards;  // at most 8
};
struct PickScreen {
    std::uint8_t index;
};
struct PinMonitor {
    std::uint8_t index;  // below 8
};
struct QualityMode {
    std::uint8_t mode;  // 0 automatic, 1 to 3 fixed; others mean 0
};
struct QualityProbe {
    std::uint64_t stamp;
};
struct QualityReply {
    std::uint64_t stamp;
    std::uint64_t received;  // video bytes on this seat, in all
};
// What the viewer understands
struct TakesMoveHints {
    bool on;
};
struct TakesFullChroma {
    bool on;
};
struct TakesWindowFrame {
    bool on;
};
struct TakesRows {  // pictures up to this height, not just 2160; a peer that doesn't know it drops it
    std::uint32_t most;
};
struct PictureTime {  // that the viewer needs for each, when they come faster; 0: it keeps up. Dropped likewise
    std::uint32_t ms;
};

struct WindowFrame {  // of the window that the person at the PC works in
    std::uint16_t x;
    std::uint16_t y;
    std::uint16_t width;
    std::uint16_t height;
    bool dragging;
};
struct SoundWanted {
    bool on;
};

// The supported PC
struct ScreenBlank {
    bool on;
};
struct InputLock {
    bool on;
};
struct RecordingNotice {
    bool on;
};
struct Reboot {};
struct LockScreen {};
struct SignOut {};
struct PowerOff {};
struct SafeModeReboot {};
struct KillProcess {
    std::uint32_t pid;
};
struct DiagnosticsAsk {};
struct Diagnostics {
    DiagnosticsCard card;
};
struct Terminal {
    terminal::Message message;
};

struct Echo {  // the host end sends it back unchanged
    std::uint64_t stamp;
};
struct HangUp {};
struct Closing {};  // no effect

// Read and dropped without effect; never sent.
struct Retired27 {
    std::uint32_t a;
    std::uint8_t b;
    std::string c;
    std::uint32_t d;
    std::uint32_t e;
};
struct Retired29 {
    std::uint32_t a;
    std::uint64_t b;
    std::string c;
};
struct Retired30 {
    std::uint32_t a;
    Bytes b;
};
struct Retired32 {
    bool a;
    std::uint16_t b;
    std::uint16_t c;
};

}  // namespace control

// In index order.
struct ControlSet {
    using Variant = std::variant<                                                                    //
        control::ControlOpen, control::AccessPassword, control::KeyFrameRequest, control::Monitors,  // 0
        control::PickScreen, control::ScreenBlank, control::Reboot, control::CodeNeeded,             // 4
        control::AccessCode, control::WakeAddress, control::DropOnly, control::SoundWanted,          // 8
        control::LockScreen, control::SignOut, control::PowerOff, control::SafeModeReboot,           // 12
        control::DiagnosticsAsk, control::Diagnostics, control::HangUp, control::Closing,            // 16
        control::InputLock, control::RecordingNotice, control::KillProcess, control::QualityMode,    // 20
        control::AccessRefused, control::QualityProbe, control::QualityReply, control::Retired27,    // 24
        control::PictureTime, control::Retired29, control::Retired30, control::TakesRows,            // 28
        control::Retired32, control::Terminal, control::Echo, control::TakesMoveHints,               // 32
        control::PinMonitor, control::LinkedKey, control::ResumeKey, control::TakesFullChroma,       // 36
        control::WindowFrame, control::TakesWindowFrame, control::SpecialistName>;                   // 40
};
using ControlMessage = OneOf<ControlSet>;

extern template class OneOf<ControlSet>;
extern template void pack_to(Bytes&, const ControlMessage&);
extern template std::optional<ControlMessage> unpack(ByteView, const char**);

}  // namespace qz::proto
