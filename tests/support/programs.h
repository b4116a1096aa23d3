// A connected program without a connection: what the host sends it can be read back.
#pragma once
#include "channel/service/program.h"

namespace qz::test {

inline std::shared_ptr<qz::Program> connect_program(Role role, Programs* programs = nullptr) {
    auto program = std::make_shared<qz::Program>();
    program->role = role;
    program->outbox = std::make_shared<Outbox>();
    program->at_screen = true;
    if (programs) programs->push_back(program);
    return program;
}

// Everything sent since the last call, the newest picture at the end.
inline std::vector<ServiceEvent> sent_to(qz::Program& program) {
    // Marks the end: `take` would wait for something.
    program.outbox->push(std::make_shared<const Bytes>());
    auto batch = program.outbox->take();
    std::vector<ServiceEvent> events;
    if (!batch) return events;
    for (const auto& frame : batch->events)
        if (!frame->empty()) events.push_back(proto::unpack<ServiceEvent>(ByteView(*frame).subspan(4)).value());
    if (batch->picture) std::visit([&](auto& picture) { events.push_back(std::move(picture)); }, *batch->picture);
    return events;
}

// What a program was told in words since the last call, one line each.
inline std::vector<std::string> texts_to(qz::Program& program) {
    std::vector<std::string> texts;
    for (const auto& sent : sent_to(program)) {
        const auto* event = &sent;
        if (const auto* scoped = std::get_if<event::Scoped>(event)) event = scoped->event.get();
        if (const auto* problem = std::get_if<event::StatusLine>(event)) texts.push_back(problem->text);
        if (const auto* notice = std::get_if<event::Notice>(event))
            texts.push_back(notice->text.substr(notice->text.rfind('\n') + 1));
    }
    return texts;
}

}  // namespace qz::test
