// Everything that a peer sends besides the large message sets.
#include <cstdlib>

#include "pieces.h"
#include "proto/chat.h"
#include "proto/cipher.h"
#include "proto/clipboard.h"
#include "proto/cursor.h"
#include "proto/directory.h"
#include "proto/files.h"
#include "proto/sound.h"
#include "proto/tunnel.h"

using namespace qz;
using namespace qz::proto;

static void check(bool holds) {
    if (!holds) std::abort();
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    TextAssembly texts;
    ImageAssembly images;
    std::optional<ClipText2Assembly> clip;
    fuzz::for_each_piece({data, size}, [&](std::uint8_t kind, ByteView payload) {
        switch (kind) {
            case 0:
                texts.push(payload);
                break;
            case 1:
                images.push(payload);
                break;
            case 2:
                if (const auto frame = parse_clip_text2(payload)) {
                    if (const auto* start = std::get_if<clip_text::Start>(&*frame))
                        clip = ClipText2Assembly::open(*start);
                    else if (const auto* piece = std::get_if<clip_text::Piece>(&*frame); piece && clip)
                        if (clip->piece(*piece)) clip->finish();
                }
                break;
            case 3:
                unpack_chat2(payload);
                if (const auto line = unpack_chat(payload)) check(bounded_chars(*line) == *line);
                break;
            case 4:
                if (const auto message = unpack_tunnel(payload)) check(pack_tunnel(*message).has_value());
                break;
            case 5:
                if (const auto message = unpack_file2(payload)) check(pack_file2(*message).has_value());
                break;
            case 6: {
                const std::string name = file_name(as_text(payload));
                check(!name.empty() && name != "." && name != ".." && file_name(name) == name);
                break;
            }
            case 7:
                unpack_audio(payload);
                unpack<CursorPiece>(payload);
                open_directory({}, payload, 0);
                break;
        }
    });
    return 0;
}
