#include "base/local_time.h"

namespace qz {

std::tm local_time(WallTime time) {
    const std::time_t seconds = unix_seconds(time);
    std::tm local{};
    tzset();  // localtime_r goes on with the zone that it found first
    localtime_r(&seconds, &local);
    return local;
}

}  // namespace qz
