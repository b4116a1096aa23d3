#include "host/sessions/traffic.h"

#include "channel/sentences.h"
#include "diag/log.h"

namespace qz::host {

void log_traffic(Host& host) {
    auto& now = host.counters;
    const auto& paths = link::receive_counters();
    const auto& relay = link::relay_counters();
    const auto keep = [](std::string& last, std::string line) {
        const auto before = std::exchange(last, line);
        if (!before.empty() && before != line) write_log(line);
    };
    const auto* watched = host.seats.outgoing.first();
    const auto arrived = watched ? watched->video_in.losses : proto::AuLossObserver();
    keep(now.video_line,
         fmt::format("{}отправка ok {} / сбой {}; ввод (кнопок {}, клавиш {}, отклонено {}); приём "
                     "пакетов {} (без допуска {}), кадров {}, запросов кадра {}; AU собрано {}, потеряно {}, "
                     "повторов {}",
                     sentence::log_video, now.pictures_sent, now.pictures_refused, now.buttons, now.keys,
                     now.input_dropped, now.video_packets, now.video_unwanted, now.frames, now.key_requests,
                     arrived.complete, arrived.lost, arrived.duplicates));
    keep(now.relay_line,
         fmt::format("{}пакетов {}, байт {}, не расшифровано {}, отброшено как эхо/повтор {}; насос "
                     "срочная/видео/объёмная {}/{}/{}, выдач демультиплексора {}, обрывов насоса {}",
                     sentence::log_relay, paths.relay_bodies, paths.relay_bytes, paths.unreadable, paths.repeated,
                     relay.frames[0], relay.frames[1], relay.frames[2], relay.delivered, relay.broken));
}

}  // namespace qz::host
