// Records that lie on the disk as JSON and that the service acts on: read strictly, or not at all.
//
// A record is a plain struct whose fields are called like their keys and stand in the order in which they are written:
//
//   bool, unsigned whole numbers, std::string
//   std::array, std::vector    a list; of an array exactly as long
//   std::optional<T>           may be missing or null; written as null
//   enum class                 the enumerator's name
//   other such structs
//
// No other key is taken, and none twice.
#pragma once
#include <algorithm>
#include <limits>
#include <nlohmann/json.hpp>

#include "base/clock.h"
#include "proto/describe.h"
#include "records/state_files.h"

namespace qz::records {

using Json = nlohmann::ordered_json;

// Which file of a folder it is, and how failures call it.
struct RecordFile {
    std::string name;
    std::string_view label, format;
    std::size_t limit;  // bytes
    secure_state::Kind kind = secure_state::Kind::state_file;
};

namespace json {

// Nothing when it is no JSON or has a key twice.
std::optional<Json> parse(ByteView text);
// Nothing when there is no such file; one that is not to be trusted is moved aside and counts as missing.
Result<std::optional<Json>> read(const platform::Path& folder, const RecordFile& file);
Result<> write(const platform::Path& folder, const RecordFile& file, const Json& record);
std::unexpected<Error> malformed(const RecordFile& file);

template <auto value>
constexpr std::string_view enumerator() {
    std::string_view name = __PRETTY_FUNCTION__;
    name.remove_suffix(1);
    name = name.substr(name.find_last_of(": ") + 1);
    return name.contains(')') ? "" : name;  // a mere number
}
// Of an enumeration that counts from 0; the rest is empty.
template <class E>
constexpr auto enumerators = []<std::size_t... i>(std::index_sequence<i...>) {
    return std::array{enumerator<E(i)>()...};
}(std::make_index_sequence<16>());

template <class T>
constexpr auto keys = proto::names::field_names<T>(std::make_index_sequence<boost::pfr::tuple_size_v<T>>());

template <class T>
constexpr bool is_array = false;
template <class T, std::size_t size>
constexpr bool is_array<std::array<T, size>> = true;
template <class T>
constexpr bool is_optional = proto::compact::is_a<T, std::optional>;

template <class T>
Json from(const T& value) {
    if constexpr (std::same_as<T, std::string> || std::integral<T>) {
        return value;
    } else if constexpr (std::is_enum_v<T>) {
        return enumerators<T>[std::size_t(value)];
    } else if constexpr (is_optional<T>) {
        return value ? from(*value) : Json();
    } else if constexpr (is_array<T> || proto::compact::is_a<T, std::vector>) {
        auto list = Json::array();
        for (const auto& element : value) list.push_back(from(element));
        return list;
    } else {
        auto object = Json::object();
        boost::pfr::for_each_field(
            value, [&](const auto& field, std::size_t i) { object.emplace(std::string(keys<T>[i]), from(field)); });
        return object;
    }
}

// False when it doesn't fit.
template <class T>
bool to(const Json& json, T& value) {
    if constexpr (std::same_as<T, bool>) {
        return json.is_boolean() && (value = json.get<bool>(), true);
    } else if constexpr (std::unsigned_integral<T>) {
        if (!json.is_number_unsigned() || json.get<std::uint64_t>() > std::numeric_limits<T>::max()) return false;
        value = json.get<T>();
        return true;
    } else if constexpr (std::same_as<T, std::string>) {
        return json.is_string() && (value = json.get<std::string>(), true);
    } else if constexpr (std::is_enum_v<T>) {
        if (!json.is_string() || json.get_ref<const std::string&>().empty()) return false;
        const auto found = std::ranges::find(enumerators<T>, json.get_ref<const std::string&>());
        value = T(found - enumerators<T>.begin());
        return found != enumerators<T>.end();
    } else if constexpr (is_optional<T>) {
        value.reset();
        return json.is_null() || to(json, value.emplace());
    } else if constexpr (is_array<T> || proto::compact::is_a<T, std::vector>) {
        if (!json.is_array()) return false;
        if constexpr (!is_array<T>) value.resize(json.size());
        bool fits = value.size() == json.size();
        for (std::size_t i = 0; fits && i < value.size(); ++i) fits = to(json[i], value[i]);
        return fits;
    } else {
        if (!json.is_object()) return false;
        std::size_t known = 0;
        bool fits = true;
        boost::pfr::for_each_field(value, [&]<class Field>(Field& field, std::size_t i) {
            const auto found = json.find(std::string(keys<T>[i]));
            known += found != json.end();
            fits = fits && (found == json.end() ? is_optional<Field> : to(*found, field));
        });
        return fits && known == json.size();
    }
}

}  // namespace json

template <class Record>
Result<std::optional<Record>> read_record(const platform::Path& folder, const RecordFile& file) {
    const auto json = json::read(folder, file);
    if (!json) return fail(json.error());
    if (!*json) return std::nullopt;
    std::optional<Record> record(std::in_place);
    if (!json::to(**json, *record)) return json::malformed(file);
    return record;
}

// Whoever reads it, and whenever this process ends, finds the old or the new record.
template <class Record>
Result<> write_record(const platform::Path& folder, const RecordFile& file, const Record& record) {
    return json::write(folder, file, json::from(record));
}

}  // namespace qz::records
