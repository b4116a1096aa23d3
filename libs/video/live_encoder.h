// The H.264 encoder of one desktop feed: BGRA pictures in, access units out.
//
// It chooses the encoder for the feed's settings, rebuilds it when they ask for another one, goes on in software
// when the hardware fails, and sends a smaller picture while it moves too much for the road or this PC. One thread owns
// it.
#pragma once
#include <memory>
#include <optional>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/result.h"
#include "video/settings.h"

namespace qz::picture {

class EncoderInner;
class HardwareEncoders;
class AuxEncoder;
struct EncoderConfig;

enum class Backend { none, software, hardware };

struct EncodedFrame {
    Size size;  // that of the picture, or smaller
    bool key = false;
    bool unfinished = false;  // shows a part of what changed: the same picture has to follow at once
};

class LiveEncoder {
public:
    LiveEncoder();
    explicit LiveEncoder(HardwareEncoders& hardware);  // must outlive this
    LiveEncoder(LiveEncoder&&) noexcept;
    LiveEncoder& operator=(LiveEncoder&&) noexcept;
    ~LiveEncoder();

    // Cheap when nothing changed: call it before every picture.
    void configure(const Settings& settings);
    const Settings& settings() const { return settings_; }

    // Encodes one picture into `output`, which then holds what goes into one video frame: the access unit and, with
    // full chroma, the second stream. Outside of `changed` the picture is that of the last call. After a failure the
    // next one starts anew, with a key frame.
    Result<EncodedFrame> encode_into(ByteView bgra, Size size, bool force_key, Rows changed, Instant captured,
                                     Bytes& output);

    // Ends the running encoder; the next picture starts a new one with a key frame.
    void drop_backend();

    Backend backend() const;
    std::optional<int> quantiser() const;  // of the software
    // When the road has room for the same picture once more, if that would be sharper.
    std::optional<Instant> refine_at() const;
    std::optional<Instant> last_output() const { return last_output_; }

private:
    bool wants_hardware() const;
    bool fits(const EncoderConfig& config) const;  // the running encoder goes on
    Result<> build(const EncoderConfig& config);
    // Whether a key frame came out.
    Result<bool> encode_picture(ByteView bgra, const EncoderConfig& config, bool force_key, Rows changed,
                                Instant captured, Bytes& output);
    void note_hurry(Clock::duration took);

    Settings settings_;
    HardwareEncoders* hardware_;
    std::unique_ptr<EncoderInner> inner_;  // the running encoder
    std::unique_ptr<AuxEncoder> auxiliary_;
    Bytes scaled_;
    std::optional<Instant> first_capture_, last_output_;
    Instant last_capture_;
    std::uint32_t frames_since_key_ = 0;
    int hurried_ = 0;               // pictures in a row that came late or blurred
    bool hardware_failed_ = false;  // software from then on
};

}  // namespace qz::picture
