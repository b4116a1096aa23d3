// What went wrong while this process received video, as gauges of the timings report.
#pragma once

namespace qz::picture {

enum class Trouble { freeze, decode_error, decode_drop };

void count_trouble(Trouble trouble);
void set_receive_gauges();

}  // namespace qz::picture
