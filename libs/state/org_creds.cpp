#include "state/org_creds.h"

#include "base/text.h"
#include "diag/log.h"
#include "platform/sealing.h"
#include "records/settings.h"
#include "records/state_files.h"
#include "records/trusted_files.h"

namespace qz::org_creds {
namespace {

// The file: tag, sealed record. The record: length of the login (2), login, password.
constexpr std::string_view tag = "QZC1", name = "org-creds.bin";
constexpr std::size_t longest_login = 65535, longest_password = 8192;
constexpr std::size_t largest_file = longest_login + longest_password + 1024;

}  // namespace

std::optional<Credentials> load(const platform::Path& state_dir) {
    const auto content = setup::read_trusted_service_file(state_dir / name, largest_file);
    if (!content || !*content || !as_text(**content).starts_with(tag)) return std::nullopt;
    const auto record = platform::unseal(ByteView(**content).subspan(tag.size()));
    if (!record || record->reveal().size() < 2) return std::nullopt;

    const ByteView texts = ByteView(record->reveal()).subspan(2);
    const std::size_t login_size = load_le<std::uint16_t>(record->reveal().data());
    if (!login_size || login_size >= texts.size()) return std::nullopt;
    const auto login = texts.first(login_size), password = texts.subspan(login_size);
    if (!is_utf8(as_text(login)) || !is_utf8(as_text(password))) return std::nullopt;
    return Credentials{std::string(as_text(login)), SecretText(std::string(as_text(password))),
                       to_number<std::uint32_t>(settings::read(state_dir, settings::account_user))};
}

void save(const platform::Path& state_dir, const Credentials& credentials) {
    const auto& [login, password, user] = credentials;
    if (login.empty() || login.size() > longest_login || password.reveal().size() > longest_password)
        return diag("креды организации не проходят формат");

    SecretBytes record;
    record.reveal().reserve(2 + login.size() + password.reveal().size());
    append_le(record.reveal(), std::uint16_t(login.size()));
    append(record.reveal(), as_bytes(login));
    append(record.reveal(), as_bytes(password.reveal()));
    const auto sealed = platform::seal(record.reveal(), platform::SealedFor::user);
    if (!sealed) return diag("DPAPI не защитил креды организации; открытая запись запрещена");

    Bytes content(tag.begin(), tag.end());
    append(content, *sealed);
    auto written = settings::write(state_dir, settings::account_user, user ? std::to_string(*user) : "");
    if (written) written = secure_state::write(state_dir / name, content);
    if (!written) diag("креды организации не записаны: {}", written.error().text);
}

Result<> clear(const platform::Path& state_dir) {
    auto cleared = secure_state::write(state_dir / name, ByteView());
    if (!cleared) return fail("не удалось отозвать сохранённый вход: " + cleared.error().text, cleared.error().code);
    return {};
}

}  // namespace qz::org_creds
