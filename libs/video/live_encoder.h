// The H.264 encoder of one desktop feed: BGRA pictures in, access units out.
//
// It chooses the encoder for the feed's settings, rebuilds it when they ask for another one, goes on in software
// when the hardware fails, and in the automatic mode sends no more than the bit rate earns. One thread owns it.
#pragma once
#include <chrono>
#include <memory>
#include <optional>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/result.h"
#include "video/settings.h"

namespace qz::picture {

class EncoderInner;
class HardwareEncoders;
class OutputBudget;
class AuxEncoder;
struct EncoderConfig;

enum class Backend { none, software, openh264, hardware };

struct EncodedFrame {
    Size size;  // smaller than the picture when the output budget reduced it
    bool key = false;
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
    // full chroma, the second stream. Nothing when the output budget holds this picture back. `changed` is false for
    // a picture that was given before. After a failure the next picture starts anew, with a key frame.
    Result<std::optional<EncodedFrame>> admitted_frame_into(ByteView bgra, Size size, bool force_key, bool changed,
                                                            Instant captured, Bytes& output);

    // The next frame is a key frame whatever the caller asks for.
    bool key_due() const;
    // Ends the running encoder; the next picture starts a new one with a key frame.
    void drop_backend();

    Backend backend() const;
    std::optional<int> quantiser() const;  // of the OpenH264 backend
    bool coarse() const;                   // the same picture once more would be sharper
    std::optional<Instant> last_output() const { return last_output_; }
    bool holding_back() const;               // the output budget is waiting to refill
    std::chrono::milliseconds pace() const;  // from one picture to the next
    Size largest_picture() const;            // as the settings say, less what the budget took

private:
    bool wants_hardware() const;
    bool fits(const EncoderConfig& config) const;  // the running encoder goes on
    Result<> build(const EncoderConfig& config);
    // Whether a key frame came out.
    Result<bool> push_frame_into(ByteView bgra, Size size, bool force_key, bool changed, Instant captured,
                                 Bytes& output);
    Result<std::optional<EncodedFrame>> push_as_it_is(ByteView bgra, Size size, bool force_key, bool changed,
                                                      Instant captured, Bytes& output);
    Result<std::optional<EncodedFrame>> push_within_budget(ByteView bgra, Size size, bool force_key, bool changed,
                                                           Instant captured, Bytes& output);

    Settings settings_;
    HardwareEncoders* hardware_;
    std::unique_ptr<EncoderInner> inner_;  // the running encoder
    std::unique_ptr<AuxEncoder> auxiliary_;
    std::unique_ptr<OutputBudget> budget_;  // of the automatic mode
    std::optional<std::size_t> room_;       // that it has for this picture
    Bytes scaled_;
    std::optional<Instant> first_capture_, last_output_;
    std::uint32_t frames_since_key_ = 0;
    bool hardware_failed_ = false;  // software from then on
};

}  // namespace qz::picture
