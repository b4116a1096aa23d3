#include "channel/service/packed_event.h"

#include "channel/frame_stream.h"
#include "diag/log.h"

namespace qz {

void PackedEvent::finish(Bytes frame) {
    const std::size_t body = frame.size() - 4;
    if (body > max_frame_body) {
        diag("событие для окон не отправлено: слишком большое сообщение");
        return;
    }
    store_le(frame.data(), std::uint32_t(body));
    frame_ = std::make_shared<const Bytes>(std::move(frame));
}

PackedEvent PackedEvent::about(std::string_view session) const {
    PackedEvent scoped;
    if (!frame_) return scoped;
    Bytes frame(4);
    proto::compact::put_varint(frame, proto::IndexIn<event::Scoped, ServiceEvent::Variant>::value);
    proto::compact::put_bytes(frame, as_bytes(session));
    append(frame, ByteView(*frame_).subspan(4));
    scoped.finish(std::move(frame));
    return scoped;
}

}  // namespace qz
