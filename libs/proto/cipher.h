// Sealed datagrams: everything the two ends of a session say to each other, whatever road it takes.
//
//   "qz-sess-1" | channel | direction | counter (8 bytes) | ciphertext | tag (16 bytes)
#pragma once
#include <bitset>
#include <map>
#include <memory>
#include <optional>

#include "base/bytes.h"
#include "base/secret.h"

struct evp_cipher_ctx_st;
struct evp_mac_ctx_st;

namespace qz::proto {

// What a sealed datagram holds, and who makes up for one that gets lost. The byte comes from the peer: other values
// occur.
enum class Channel : std::uint8_t {
    control = 1,       // control.h: sent several times, unless a later one of its kind makes up for it
    input = 2,         // input.h: keys and buttons are sent several times; the next move makes up for a move
    video = 3,         // pieces of encoded pictures (video.h): parity, else the receiver asks for a key frame
    cursor = 4,        // the pointer (cursor.h): the next place makes up for one, shapes are sent several times
    clipboard = 5,     // clipboard.h: texts are sent several times or acknowledged, images go out in rounds
    chat = 6,          // chat.h: repeated until it is acknowledged
    legacy_files = 7,  // files.h: receivers that confirm get a lost piece again
    sound = 8,         // 30 ms each (sound.h): nobody
    disk = 9,          // the disk of the PC, and files (disk.h): asked again, or sent until confirmed
    tunnel = 10,       // tunnel.h: repeated until it is acknowledged
    parity = 11,       // of the video: nobody
};

inline constexpr std::string_view session_magic = "qz-sess-1";
inline constexpr std::size_t session_header_size = 19;
inline constexpr std::size_t seal_overhead = session_header_size + 16;

// Seals and opens the datagrams of one session. Belongs to one thread.
class SessionCipher {
public:
    SessionCipher(const Key32& key, ByteView context);

    struct Header {
        Channel channel;
        std::uint8_t direction;  // 1 from the initiator, 0 from the target
        std::uint64_t counter;
    };
    // Puts one sealed datagram into `out`, whose memory is used again. False for the counter 0.
    bool seal_into(const Header& header, ByteView payload, Bytes& out);
    // Puts the payload into `plain`. Whether direction and counter are right is for the caller to judge.
    std::optional<Header> open_into(ByteView datagram, Bytes& plain);

private:
    struct Free {
        void operator()(evp_cipher_ctx_st* context) const;
        void operator()(evp_mac_ctx_st* context) const;
    };
    // Encrypts or decrypts `text` into work_, behind the block that gives the key of the tag.
    bool crypt(const Header& header, ByteView text);
    // The tag over this datagram's header, the session's context and `sealed`.
    bool authenticate(ByteView datagram_header, ByteView sealed, ByteArray<16>& tag);

    std::unique_ptr<evp_cipher_ctx_st, Free> stream_;
    std::unique_ptr<evp_mac_ctx_st, Free> mac_;
    Bytes associated_;  // header of the datagram in hand, then length and bytes of the session's context, padded
    std::size_t associated_size_;
    SecretBytes work_;
};

// One end's sending side: numbers its datagrams, so that no number is used twice. Each channel counts for itself, with
// its own number in the highest byte: what other channels send takes none of the places in the peer's window, so that
// a message that got lost can still be sent again.
struct Sealer {
    SessionCipher cipher;
    std::uint8_t direction;
    std::map<Channel, std::uint64_t> sent = {};

    bool seal(Channel channel, ByteView payload, Bytes& out) {
        const auto counter = std::uint64_t(channel) << 56 | ++sent[channel];
        return cipher.seal_into({channel, direction, counter}, payload, out);
    }
};

// Which counters of one channel have arrived: each of the last 128 is taken once, older ones never.
class ReplayWindow {
public:
    bool accept(std::uint64_t counter);

private:
    std::uint64_t highest_ = 0;
    std::bitset<128> seen_;  // bit i: highest - i
};

}  // namespace qz::proto
