#include "transfer/clipboard/files_out.h"

#include "platform/sessions.h"

namespace qz::clip {
namespace {

using namespace proto::file;

constexpr auto end_passes = 400ms;  // what is copied next must not overtake it

Result<transfer::Source> open(const std::string& path) {
    const auto console = platform::console_session();
    if (!console || !console->user) return fail("нет консольного сеанса");
    return transfer::FileRights{.of_user = console->user}.run([&] { return transfer::open_plain_source(path); });
}

}  // namespace

FilesOut::FilesOut(transfer::Worker worker, std::vector<std::string> paths, std::function<std::uint32_t()> next_number)
    : worker_(std::move(worker)), paths_(std::move(paths)), next_number_(std::move(next_number)) {}

bool FilesOut::step(const Road& road, Instant now) {
    way_->road = road;
    if (std::exchange(stopped_, false)) {
        next_ = paths_.size();
        if (file_ && !file_->all_sent()) {
            file_->cancel();
            file_->refused({});
            (void)file_->step(now);  // tells that it failed
            file_.reset();
        }
    }
    if (file_) {
        const auto state = file_->step(now);
        if (state == transfer::OlderSend::State::sending) return true;
        if (file_->name().empty())
            road.left_out(proto::sent_name(paths_[next_ - 1]), file_->failure());
        else if (state == transfer::OlderSend::State::failed && !road.room)
            next_ = paths_.size();  // the others would fail, too
        silent_ = file_->all_sent() && !file_->is_confirmed();
        file_.reset();
    }
    if (next_ < paths_.size()) {
        start_next();
        return true;
    }
    if (!way_->any_offered) return false;
    // Without it the files stay off the peer's clipboard, and what is copied next counts as one copy with them.
    if (!ended_ && road.send_surely(proto::pack<proto::FileMsg>(ShelfDone{}))) ended_ = now;
    return !ended_ || now - *ended_ < end_passes;
}

void FilesOut::start_next() {
    const transfer::OlderSend::Peer peer{
        [way = way_](ByteView payload) { return way->road.send(payload); }, [way = way_] { return way->road.room; },
        [way = way_](ByteView payload) { way->road.cancel(payload); }, [way = way_] { return way->road.heard; }};
    const transfer::Report report{
        [](const event::FileProgress&) {}, [](const std::string&) {},
        [way = way_](const std::string& name, std::uint64_t size, bool ok) { way->road.ended(name, size, ok); }};
    const auto form = [way = way_, number = next_number_()](const transfer::Source& file) {
        way->any_offered = true;
        auto form = transfer::file_form(number, file);
        form.start = proto::pack<proto::FileMsg>(ShelfOffer{number, file.name, std::uint32_t(file.size)});
        return form;
    };
    file_.emplace(worker_, peer, report, [path = paths_[next_++]] { return open(path); }, form);
    if (silent_) file_->expect_silence();
}

}  // namespace qz::clip
