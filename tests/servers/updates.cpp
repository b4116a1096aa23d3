/*
 * Answers update requests from the files of a folder, opened anew for each request, so what is put
 * there while the servers run is handed out from then on. answer() tries the three kinds of
 * request in turn; the directory alone is made and signed on the spot.
 */
#include "servers/updates.h"

#include <fstream>

#include "base/clock.h"
#include "proto/compact.h"
#include "support/scratch.h"
#include "support/sign.h"

namespace qz::servers {

namespace wire = proto::wire;

namespace {

constexpr std::uint64_t directory_life = 3 * 24 * 3600;

std::string stem(std::uint8_t component) { return component == 2 ? "admin" : "client"; }

}  // namespace

std::optional<proto::Wire> Updates::answer(const proto::Wire& request) const {
    if (std::holds_alternative<wire::UpdateDirectory>(request)) {
        const auto now = std::uint64_t(unix_seconds());
        const auto list = proto::pack(proto::UpdateDirectory{now, now + directory_life, nodes});
        return wire::UpdateDirectoryOffer{test::server_signer().pack(list, proto::update_directory_label)};
    }
    if (const auto* latest = std::get_if<wire::UpdateLatest>(&request)) {
        const auto manifest = test::read_text(folder / (stem(latest->component) + ".manifest"));
        if (manifest.empty()) return wire::Failure{std::string(wire::no_release)};
        return wire::UpdateOffer{{manifest.begin(), manifest.end()}};
    }
    if (const auto* wanted = std::get_if<wire::UpdateChunkReq>(&request)) {
        std::ifstream file(folder / (stem(wanted->component) + ".release"), std::ios::binary);
        wire::UpdateChunk chunk{wanted->offset, Bytes(wanted->len)};
        file.seekg(std::streamoff(wanted->offset));
        file.read(reinterpret_cast<char*>(chunk.body.data()), wanted->len);
        // Cut to what was really read: 100 bytes wanted at 950 of a file of 1000 give 50, and past
        // the end or without a file the body is empty.
        chunk.body.resize(std::size_t(file.gcount()));
        return chunk;
    }
    return std::nullopt;
}

}  // namespace qz::servers
