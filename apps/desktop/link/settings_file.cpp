#include "desktop/link/settings_file.h"

#include <fmt/ranges.h>

#include <algorithm>

#include "base/text.h"
#include "lan/allow.h"
#include "platform/files.h"
#include "records/json.h"
#include "state/file_limits.h"
#include "state/policies.h"
#include "text/text.h"

namespace qz::desktop {
namespace {

constexpr std::string_view format = "q-zandrel-client-config";
constexpr std::uint64_t version = 2;
constexpr std::size_t largest_file = 65536, longest_list = 256;

constexpr auto& keys = records::json::keys<FileSettings>;

// ---- Reading

template <class E>
std::vector<std::string_view> names_of() {
    std::vector<std::string_view> names;
    for (const auto name : records::json::enumerators<E>)
        if (!name.empty()) names.push_back(name);
    return names;
}

struct Number {
    std::string_view key, problem;
    bool (*fits)(std::uint64_t);
};
constexpr Number numbers[]{
    {"file_limit_mb", "поле «file_limit_mb»: 0 (запрет), 1, 10, 50, 100 или 2048 (прежний предел)",
     [](std::uint64_t number) { return std::ranges::count(file_limits, number) > 0; }},
    {"idle_minutes", "поле «idle_minutes»: целое число минут от 0 до 240",
     [](std::uint64_t number) { return number <= 240; }},
    {"lan_port", "поле «lan_port»: целое число от 1 до 65535",
     [](std::uint64_t number) { return number >= 1 && number <= 65535; }},
};

bool looks_secret(std::string_view key) {
    const auto lower = lower_case(key);
    constexpr std::string_view parts[]{"password", "pass",   "secret", "hash", "key",
                                       "token",    "factor", "master", "code"};
    return lower != "password_rights" && std::ranges::any_of(parts, [&](auto part) { return lower.contains(part); });
}

class Reader {
public:
    Reader(const std::string& key, const nlohmann::json& value, Problems& problems)
        : key_(key), value_(value), problems_(problems) {}

    void operator()(std::optional<bool>& setting) {
        if (!value_.is_boolean()) return complain("поле «{}»: true или false", key_);
        setting = value_.get<bool>();
    }

    template <class E>
        requires std::is_enum_v<E>
    void operator()(std::optional<E>& setting) {
        const auto names = names_of<E>();
        const auto found =
            value_.is_string() ? std::ranges::find(names, value_.get_ref<const std::string&>()) : names.end();
        if (found == names.end())
            return complain("поле «{}»: одно из {}", key_, fmt::format("{}", fmt::join(names, ", ")));
        setting = E(found - names.begin());
    }

    template <std::unsigned_integral T>
    void operator()(std::optional<T>& setting) {
        const auto& number = *std::ranges::find(numbers, key_, &Number::key);
        if (!value_.is_number_unsigned() || !number.fits(value_.get<std::uint64_t>())) return complain(number.problem);
        setting = value_.get<T>();
    }

    void operator()(std::optional<FileSettings::Rights>& setting) {
        if (!value_.is_object()) return complain("поле «{}»: объект {\"view\": true, \"input\": true}", key_);
        const auto before = problems_.size();
        for (const auto& [name, right] : value_.items())
            if ((name != "view" && name != "input") || !right.is_boolean())
                complain("поле «{}.{}»: известны только view и input со значением true или false", key_, name);
        if (!value_.contains("view") || !value_.contains("input"))
            complain("поле «{}»: нужны оба значения — view и input", key_);
        if (problems_.size() == before) setting = {value_["view"].get<bool>(), value_["input"].get<bool>()};
    }

    void operator()(std::optional<std::vector<std::string>>& setting) {
        if (!value_.is_array()) return complain("поле «{}»: список строк", key_);
        if (value_.size() > longest_list) return complain("поле «{}»: не больше 256 строк", key_);
        if (!std::ranges::all_of(value_, [](const auto& entry) { return entry.is_string(); }))
            return complain("поле «{}»: каждая запись — строка", key_);
        const auto entries = value_.get<std::vector<std::string>>();
        key_ == "allowed" ? read_devices(entries, setting) : read_subnets(entries, setting);
    }

private:
    void complain(std::string_view russian, const auto&... values) {
        problems_.push_back(text::format(russian, values...));
    }

    void read_devices(const std::vector<std::string>& entries, std::optional<std::vector<std::string>>& setting) {
        std::vector<std::string> devices;
        const auto before = problems_.size();
        for (const auto& written : entries) {
            const auto entry = trim(written);
            if (entry.empty() || entry.starts_with('#')) continue;
            const auto key = device_key(entry);
            if (!key)
                complain("поле «allowed»: «{}» — не номер из 9 цифр и не отпечаток локальной сети из 16 знаков", entry);
            else if (!std::ranges::count(devices, *key))
                devices.push_back(*key);
        }
        if (problems_.size() == before) setting = std::move(devices);
    }

    void read_subnets(const std::vector<std::string>& entries, std::optional<std::vector<std::string>>& setting) {
        const auto subnets = lan_allow::parse_lines(entries);
        if (!subnets)
            return complain("поле «lan_allow»: подсеть не разобрана: {}", text::tr_message(subnets.error().text));
        setting.emplace();
        for (const auto& subnet : *subnets)
            setting->push_back(fmt::format("{}/{}", subnet.address.to_string(), subnet.prefix));
    }

    const std::string& key_;
    const nlohmann::json& value_;
    Problems& problems_;
};

std::unexpected<Problems> refuse(std::string_view problem) {
    return std::unexpected(Problems{std::string(text::tr(problem))});
}

std::expected<nlohmann::json, Problems> parse(std::string_view text) try {
    return nlohmann::json::parse(text);
} catch (const nlohmann::json::parse_error& error) {
    const auto before = text.substr(0, error.byte ? error.byte - 1 : 0);
    return refuse(text::format("файл не разобран как JSON: строка {}, столбец {}", std::ranges::count(before, '\n') + 1,
                               before.size() - (before.rfind('\n') + 1) + 1));
}

void read_format(const nlohmann::json& json, Problems& problems) {
    if (json.value("format", nlohmann::json()) != format)
        problems.emplace_back(text::tr("поле «format» должно быть «q-zandrel-client-config»"));
    const auto written = json.value("version", nlohmann::json());
    const auto number = written.is_number_unsigned() ? written.get<std::uint64_t>() : 0;
    if (number == 0)
        problems.emplace_back(text::tr("поле «version» должно быть числом"));
    else if (number > version)
        problems.push_back(
            text::format("версия файла {} новее этой программы (понимает до 2) — обновите Q-Zandrel Client", number));
}

}  // namespace

std::expected<FileSettings, Problems> read_settings(const platform::Path& file) {
    const auto content = platform::read_plain_file(file, largest_file + 1);
    if (!content) return refuse(text::format("файл не открылся: {}", text::tr_message(content.error().text)));
    if (content->size() > largest_file) return refuse("файл больше 64 КБ — это не файл настроек Q-Zandrel");
    auto written = as_text(*content);
    if (!is_utf8(written))
        return refuse(text::format("файл не прочитан как текст UTF-8: {}", text::tr("в нём есть другие байты")));
    for (constexpr std::string_view mark = "\ufeff"; written.starts_with(mark);) written.remove_prefix(mark.size());
    const auto json = parse(written);
    if (!json) return std::unexpected(json.error());
    if (!json->is_object()) return refuse("в файле не объект JSON с настройками");

    FileSettings settings;
    Problems problems;
    read_format(*json, problems);
    for (const auto& [key, value] : json->items()) {
        if (key == "format" || key == "version") continue;
        if (looks_secret(key)) {
            problems.push_back(
                text::format("поле «{}»: пароли, коды доступа, ключи и их хеши файлом настроек не переносятся", key));
            continue;
        }
        bool known = false;
        boost::pfr::for_each_field(settings, [&](auto& setting, std::size_t i) {
            if (keys[i] != key) return;
            known = true;
            Reader(key, value, problems)(setting);
        });
        if (!known) problems.push_back(text::format("неизвестное поле «{}»", key));
    }
    if (settings.password_rights == FileSettings::Rights{false, false} &&
        settings.file_direction == FileSettings::Files::none &&
        settings.clipboard.value_or(FileSettings::Clipboard::off) == FileSettings::Clipboard::off)
        problems.emplace_back(text::tr(no_right_left));
    if (!problems.empty()) return std::unexpected(std::move(problems));
    return settings;
}

std::optional<std::string> device_key(std::string_view text) {
    auto key = acl_key(text);
    const auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
    if (key.size() == 9 && std::ranges::all_of(key, is_digit)) return key;
    const auto written =
        std::ranges::count_if(text, [&](char c) { return is_digit(c) || ((c | 0x20) >= 'a' && (c | 0x20) <= 'z'); });
    return key.size() == 16 && written == 16 ? std::optional(std::move(key)) : std::nullopt;
}

std::string write_settings(const FileSettings& settings) {
    records::Json json{{"format", format}, {"version", version}};
    boost::pfr::for_each_field(settings, [&](const auto& setting, std::size_t i) {
        if (setting) json[std::string(keys[i])] = records::json::from(*setting);
    });
    return json.dump(2) + "\n";
}

std::vector<std::string> describe(const FileSettings& settings) {
    std::vector<std::string> lines;
    const auto say = [&](std::string_view russian, const auto&... values) {
        lines.push_back(text::format(russian, values...));
    };
    const auto choice = [&](std::string_view russian, const auto& setting,
                            std::initializer_list<std::string_view> meanings) {
        if (setting) say(russian, text::tr(meanings.begin()[std::size_t(*setting)]));
    };
    const auto on_off = [&](std::string_view russian, const std::optional<bool>& setting) {
        choice(russian, setting, {"выключено", "включено"});
    };

    choice("Режим доступа: {}", settings.access_mode,
           {"всегда спрашивать", "спрашивать при открытом окне", "вход только по паролю"});
    if (const auto& rights = settings.password_rights) {
        std::vector<std::string_view> given;
        if (rights->view) given.push_back(text::tr("просмотр"));
        if (rights->input) given.push_back(text::tr("управление"));
        if (given.empty()) given.push_back(text::tr("без просмотра и управления"));
        say("Права по паролю: {}", fmt::format("{}", fmt::join(given, ", ")));
    }
    choice("Передача файлов: {}", settings.file_direction, {"в обе стороны", "только к ПК", "только от ПК", "нет"});
    choice("Буфер обмена: {}", settings.clipboard, {"выключен", "только текст", "текст и файлы"});
    on_off("Приём файлов: {}", settings.files_receive);
    if (const auto& limit = settings.file_limit_mb)
        *limit ? say("Максимальный размер файла: {} МБ", *limit) : say("Размер файла: приём запрещён");
    if (const auto& minutes = settings.idle_minutes)
        *minutes ? say("Завершение при бездействии: {} мин", *minutes) : say("Завершение при бездействии: выключено");
    on_off("Вход по паролю только из локальной сети: {}", settings.lan_only);
    on_off("Обнаружение в локальной сети: {}", settings.lan_discovery);
    on_off("Прямые подключения по локальной сети: {}", settings.lan_direct);
    if (settings.lan_port) say("UDP-порт прямых подключений: {}", *settings.lan_port);
    choice("Туннели: {}", settings.tunnel, {"запрещены", "только к этому ПК", "к этому ПК и частным сетям"});
    if (const auto& devices = settings.allowed)
        devices->empty() ? say("Разрешённые устройства: все") : say("Разрешённые устройства: {}", devices->size());
    if (const auto& subnets = settings.lan_allow)
        subnets->empty() ? say("Подсети локальной сети: без ограничения")
                         : say("Подсети локальной сети: {}", fmt::format("{}", fmt::join(*subnets, ", ")));
    on_off("Блокировка экрана после сеанса: {}", settings.lock_on_end);
    on_off("Автозапуск окна: {}", settings.autorun);
    return lines;
}

}  // namespace qz::desktop
