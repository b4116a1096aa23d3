// The address book that the control server keeps for the specialist.
#include "channel/replies.h"
#include "diag/log.h"
#include "host/commands/commands.h"
#include "host/sessions/notices.h"
#include "proto/describe.h"

namespace qz::host {

namespace {

namespace wire = proto::wire;

constexpr auto patience = 2s;  // of a program that asks without a window
constexpr std::size_t most_rows = 4096;

// Everybody on this PC can read the log.
std::string kind_of(const proto::Wire& answer) {
    return std::visit(
        []<class Message>(const Message& message) {
            std::string kind(proto::names::type_name<Message>());
            if constexpr (requires { message.rows.size(); }) kind += fmt::format(", строк: {}", message.rows.size());
            return kind;
        },
        answer);
}

// What the specialist's program hears of the server's answer. `quiet`: it only asked for the list.
PackedEvent book_reply(Host& host, bool quiet, const Result<proto::Wire>& answer) {
    const auto notice = [&](std::string_view text) { return event::Notice{card(host, admin_title, text)}; };
    const auto failure = [&](const std::string& text) -> PackedEvent {
        if (quiet) return event::BookError{text};
        return notice(text);
    };
    if (!answer) return failure(answer.error().text);
    if (const auto* refused = std::get_if<wire::Failure>(&*answer)) return failure(refused->reason);
    if (const auto* book = std::get_if<wire::AddressBook>(&*answer)) {
        event::AddressBook rows;
        for (const auto& row : book->rows) rows.rows.push_back({row.public_id, row.label, ""});
        return rows;
    }
    if (const auto* book = std::get_if<wire::AddressBook2>(&*answer)) return event::AddressBook{book->rows};
    if (const auto* book = std::get_if<wire::AddressBook4>(&*answer))
        return event::AddressBookGrouped{book->rows, book->groups};
    return notice("Книга не ответила");
}

void tell_change(Host& host, const HostCmd& from, const Result<proto::Wire>& answer) {
    fanout_admin(host.programs, from.user(), book_reply(host, false, answer));
}

void tell_change(Host& host, const HostCmd& from, Result<std::optional<proto::Wire>> answer) {
    if (answer && !*answer) answer = fail("сервер без групп адресной книги");
    tell_change(host, from, answer ? Result<proto::Wire>(std::move(**answer)) : fail(answer.error()));
}

// The book with its groups, or what a server without groups has.
Task<Result<proto::Wire>> fetch_book(Host& host) {
    auto book = co_await host.server.address_book4();
    if (!book) co_return fail(book.error());
    if (*book) co_return std::move(**book);
    co_return co_await host.server.address_book();
}

// Rows of the kind `Expected` for a program that only asks for them.
template <class Reply, class Expected>
Task<> answer_with_rows(Host& host, const HostCmd& from, proto::Wire request) {
    Reply reply = book_metadata::Unavailable{};
    const bool may_ask = host.account.serves(from.user());
    const auto answer = may_ask ? co_await within(patience, host.server.call(std::move(request))) : std::nullopt;
    if (answer && *answer) {
        auto* rows = std::get_if<Expected>(&**answer);
        if (rows && rows->rows.size() <= most_rows)
            reply = std::move(rows->rows);
        else
            reply = book_metadata::Failed{};
    }
    from.answer(reply);
}

}  // namespace

Task<> run(Host& host, const HostCmd& from, command::HelloBookMetadata&) {
    return answer_with_rows<book_metadata::Reply, wire::AddressBook3>(host, from, wire::AddressList3{});
}
Task<> run(Host& host, const HostCmd& from, command::HelloPresence&) {
    return answer_with_rows<book_metadata::PresenceReply, wire::Presence>(host, from, wire::PresenceList{});
}

Task<> run(Host& host, const HostCmd& from, command::AddressBook&) {
    const auto answer = co_await fetch_book(host);
    diag("книга: запрос списка → {}", answer ? "wire:" + kind_of(*answer) : "err:" + answer.error().text);
    fanout_admin(host.programs, from.user(), book_reply(host, true, answer));
}

Task<> run(Host& host, const HostCmd& from, command::AddressSave& wish) {
    tell_change(host, from, co_await host.server.address_put(std::move(wish.number), std::move(wish.label)));
}
Task<> run(Host& host, const HostCmd& from, command::AddressSaveGrouped& wish) {
    tell_change(host, from,
                co_await host.server.address_save(std::move(wish.number), std::move(wish.label), std::move(wish.note)));
}
Task<> run(Host& host, const HostCmd& from, command::AddressSaveFull& wish) {
    tell_change(host, from,
                co_await host.server.address_save_grouped(std::move(wish.number), std::move(wish.label),
                                                          std::move(wish.note), std::move(wish.group_id)));
}
Task<> run(Host& host, const HostCmd& from, command::AddressRemove& wish) {
    tell_change(host, from, co_await host.server.address_remove(std::move(wish.id)));
}
Task<> run(Host& host, const HostCmd& from, command::GroupPut& wish) {
    tell_change(host, from, co_await host.server.group_put(std::move(wish.group_id), std::move(wish.name)));
}
Task<> run(Host& host, const HostCmd& from, command::GroupRemove& wish) {
    tell_change(host, from, co_await host.server.group_remove(std::move(wish.group_id)));
}

}  // namespace qz::host
