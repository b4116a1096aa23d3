#include "host/sessions/diagnostics.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <mutex>
#include <thread>

#include "base/text.h"
#include "platform/machine.h"
#include "platform/processes.h"
#include "transfer/work.h"

namespace qz::host {

namespace {

constexpr auto shortest_sample = 100ms, fresh_sample = 250ms;
constexpr auto disk_patience = 1s;
constexpr std::size_t most_processes = 10, longest_process = 40, most_displays = 2;
constexpr std::size_t longest_adapter = 30, cut_adapter = 28;
constexpr std::size_t longest_list = 500;  // bytes: the card has to fit into one message

std::string in_a_row(const std::vector<std::string>& entries) {
    constexpr std::string_view between = "  |  ", more = "...";
    std::string row;
    for (const auto& entry : entries) {
        if (!row.empty()) row += between;
        if (row.size() + entry.size() > longest_list) return row.append(more);
        row += entry;
    }
    return row;
}

std::string network() {
    const auto adapters = platform::adapters();
    if (!adapters) return "Ошибка запроса адаптеров";
    if (adapters->empty()) return "Сетевые адаптеры не найдены";
    std::vector<std::string> entries;
    for (const auto& adapter : *adapters) {
        // The PC's way to itself is no connection.
        if (adapter.addresses.empty() || adapter.addresses.front().starts_with("127.")) continue;
        const auto name = adapter.name.size() > longest_adapter
                              ? std::string(first_chars(adapter.name, cut_adapter)) + "..."
                              : adapter.name;
        entries.push_back(fmt::format("{} ({})", name, adapter.addresses.front()));
    }
    return entries.empty() ? "Нет активного IP подключения" : in_a_row(entries);
}

// Nothing while a drive doesn't answer: the threads that ask here have more to do.
std::vector<platform::Disk> answering_disks() {
    static const auto worker = transfer::own_threads(1);
    static std::mutex asking;
    static std::future<std::vector<platform::Disk>> answer;
    const std::lock_guard guard(asking);
    const bool hangs = answer.valid();  // since an earlier question
    if (!hangs) {
        std::promise<std::vector<platform::Disk>> found;
        answer = found.get_future();
        worker([found = std::move(found)]() mutable { found.set_value(platform::fixed_disks()); });
    }
    return answer.wait_for(hangs ? 0s : disk_patience) == std::future_status::ready ? answer.get()
                                                                                    : std::vector<platform::Disk>();
}

std::string disks() {
    std::vector<std::string> entries;
    for (const auto& disk : answering_disks()) {
        const auto used = disk.total ? 100 - std::min<std::uint64_t>(disk.free * 100 / disk.total, 100) : 0;
        entries.push_back(fmt::format("{} {}% занято, {} ГБ свободно", disk.name, used, disk.free >> 30));
    }
    return entries.empty() ? "нет данных" : in_a_row(entries);
}

std::string displays() {
    auto names = platform::display_adapters();
    names.erase(std::ranges::unique(names).begin(), names.end());
    names.resize(std::min(names.size(), most_displays));
    return names.empty() ? "нет данных" : fmt::format("{}", fmt::join(names, ", "));
}

std::vector<std::string> top_processes() {
    auto all = platform::processes();
    std::ranges::sort(all, {}, [](const auto& process) { return std::pair(UINT64_MAX - process.memory, process.id); });
    all.resize(std::min(all.size(), most_processes));
    std::vector<std::string> rows;
    for (const auto& process : all)
        rows.push_back(fmt::format("{} ({}), {} МБ", first_chars(to_utf8(process.name), longest_process), process.id,
                                   std::max<std::uint64_t>(process.memory >> 20, 1)));
    return rows;
}

}  // namespace

Load cpu_and_uptime() {
    struct Sample {
        platform::ProcessorTimes times;
        Instant at;
    };
    static std::mutex measuring;
    static std::optional<Sample> last;
    const auto sample = []() -> std::optional<Sample> {
        const auto times = platform::processor_times();
        return times ? std::optional(Sample{*times, Clock::now()}) : std::nullopt;
    };

    Load load{0, std::uint64_t(std::chrono::floor<std::chrono::seconds>(Clock::now().time_since_epoch()).count())};
    std::lock_guard guard(measuring);
    auto before = last;
    if (!before || elapsed(before->at) < shortest_sample) {
        before = sample();
        std::this_thread::sleep_for(fresh_sample);
    }
    const auto now = sample();
    if (!before || !now) return load;
    last = now;
    const auto total = now->times.total - before->times.total;
    const auto idle = now->times.idle - std::min(before->times.idle, now->times.idle);
    if (now->times.total > before->times.total) load.percent = 100 - std::min<std::uint64_t>(idle * 100 / total, 100);
    return load;
}

proto::DiagnosticsCard collect_diagnostics() {
    const auto load = cpu_and_uptime();
    const auto memory = platform::memory().value_or(platform::Memory{});
    const auto total_mb = memory.total >> 20, free_mb = memory.available >> 20;
    const auto used_mb = total_mb - std::min(free_mb, total_mb);
    return {
        .cpu_percent = load.percent,
        .memory_total_mb = std::uint32_t(total_mb),
        .memory_used_mb = std::uint32_t(used_mb),
        .memory_load_percent = std::uint8_t(total_mb ? used_mb * 100 / total_mb : 0),
        .network = network(),
        .uptime_s = load.uptime_secs,
        .disks = disks(),
        .processes = top_processes(),
        .displays = displays(),
    };
}

}  // namespace qz::host
