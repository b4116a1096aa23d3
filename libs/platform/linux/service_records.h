// What the service manager shares with the programs that ask it: the records of all services, and the lines of JSON
// on its pipe.
//
// A request is {"do": "status" | "start" | "stop", "service": name}; its answer is {"error": code}, or a ServiceStatus.
// A service says {"do": "serve"}, then {"report": ServiceReport} whenever it likes; it gets {"control": number} and
// answers {"answer": number}, or to a question with a report.
#pragma once
#include "platform/linux/json_file.h"
#include "platform/pipes.h"
#include "platform/service_manager.h"

namespace qz::platform {

inline constexpr auto manager_pipe = "Q-Zandrel-Services";

struct ServiceRecord {
    ServiceConfig config;
    bool doomed = false;
};
using ServiceRecords = std::map<std::string, ServiceRecord>;

Result<ServiceRecords> service_records();
Result<> change_service_records(const std::function<Result<>(ServiceRecords&)>& change);

void to_json(Json& json, const ServiceStatus& status);
void from_json(const Json& json, ServiceStatus& status);

Task<Result<>> write_line(Pipe& pipe, const Json& json);
// Nothing at the end, or when it is no line of JSON. `rest` keeps what came after the line.
Task<std::optional<Json>> read_line(Pipe& pipe, std::string& rest);

}  // namespace qz::platform
