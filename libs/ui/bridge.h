// Lets a test drive the window over a loopback port, as a person would: a command a line, one of them in each frame.
//
//     state                          answered with a line of JSON: what `describe` says, the buttons ("!off" behind
//                                    the name of a disabled one), the fields, and how the last press went
//     press NAME, focus NAME         a button or a field by its name; waits some frames for it to appear
//     text TEXT, key Escape, ctrl V  to what has the keyboard
//     click X Y, dclick, mclick, move, scroll X Y DX DY, drag X Y DX DY: in pixels
//     drop PATH                      a file, as if dragged here from elsewhere
#pragma once
#include <functional>
#include <string>
#include <string_view>

namespace qz::ui {

class Window;

// QZ_QA_MODE is "1", QZ_UI_BRIDGE is set, or the program runs with "--qa-bridge": hints and file dialogs stay away.
bool qa_mode();

// Serves the port that QZ_UI_BRIDGE names; nothing happens without one. `describe` gives the first pairs of the answer
// to "state" as JSON: "\"screen\":\"main\",\"online\":true".
void open_bridge(Window& window, std::function<std::string()> describe);

std::string json_text(std::string_view text);  // with its quotes

}  // namespace qz::ui
