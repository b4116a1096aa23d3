#include "updates/updater.h"

#include <cerrno>

#include "base/beat.h"
#include "base/local_time.h"
#include "diag/log.h"
#include "diag/tasks.h"
#include "platform/errors.h"
#include "records/install_journal.h"
#include "records/trusted_files.h"
#include "records/window_target.h"
#include "state/policies.h"
#include "updates/history.h"

namespace qz::updates {

using Notice = event::UpdateNotice;

namespace {

constexpr auto period = 500ms;
constexpr auto first_look = 1min;
constexpr auto between_looks = 6h;
constexpr auto work_limit = 20min;
constexpr auto after_refusal = 1min;  // before an update that had to wait after all is prepared anew
constexpr auto after_full_disk = 30min;
constexpr auto night_begins = 23h, night_lasts = 6h;
constexpr auto all_have_begun = 4h;  // after the night has; each night another PC comes first

constexpr auto at_once = "Запрошено ручное применение загруженного обновления. Установка начинается немедленно";
constexpr auto after_sessions = "Обновление установится, когда завершатся сеансы";

// PCs that were switched on together, or are in one time zone, don't all come at once (FNV-1a).
std::chrono::seconds share_of(Clock::duration time, std::string_view text) {
    std::uint64_t hash = 0xcbf29ce484222325;
    for (const auto letter : text) hash = (hash ^ std::uint8_t(letter)) * 0x100000001b3;
    return std::chrono::seconds(hash % (std::chrono::floor<std::chrono::seconds>(time).count() + 1));
}

std::optional<std::string> target_of(const Program& program) {
    if (!program.identity) return std::nullopt;
    return records::encode_window_target(
        records::window_target(product::program_of(program.role).name(), *program.identity));
}

}  // namespace

Task<> Updater::run(lifecycle::InstallationGate& gate, std::function<bool()> busy, std::string number) {
    gate_ = &gate;
    busy_ = std::move(busy);
    number_ = std::move(number);
    between_looks_ = between_looks + share_of(30min, number_);
    next_look_ = Clock::now() + first_look;
    co_await restore();
    for (;; co_await pause_for(till_beat(period))) {
        at_work_ = true;
        try {
            if (auto* next = next_to_install())
                co_await install(*next);
            else if (const auto job = next_wish().or_else([this] { return due(); }))
                co_await work(*job);
        } catch (...) {
            report_escaped("updates", std::current_exception());  // when all ends, the next wait does
        }
        at_work_ = false;
    }
}

Task<> Updater::restore() {
    for (auto& component : components_) {
        auto [budget, update] = co_await origin_.pool.run([folder = origin_.state_dir, number = component.number] {
            return std::pair(read_budget(folder, number), updates::restore(folder, number));
        });
        component.budget = std::move(budget);
        component.kept = component.budget.record();
        // One that runs has not failed yet: it may still be taken back.
        const auto& version = component.kept.version;
        if (!(version && installed(component.number).covers(*version)) && component.budget.end_installing())
            explain(component);
        co_await keep_budget(component);
        if (!update) continue;
        if (installed(component.number).covers(update->manifest.version)) {  // it came another way
            forget(origin_.state_dir, *update);
            continue;
        }
        component.notice.offered = update->manifest.version;
        component.notice.size = update->manifest.size;
        component.notice.state = Notice::offer;
        component.notice.progress = 100;
        component.ready = Waiting{std::move(*update)};
    }
}

// An installer ended the last service, and this is what came of it.
void Updater::explain(Component& component) {
    const auto version = component.budget.record().version.value_or("");
    const auto journal = records::read_install_journal(origin_.state_dir);
    if (!installed(component.number).older_than(version) || !journal || !*journal || !(*journal)->fault) return;
    component.notice.offered = version;
    component.notice.state = Notice::failed;
    component.notice.note =
        fmt::format("Обновление до {} не удалось, работает прежняя версия. Причина: {}", version, *(*journal)->fault);
    component.failure = component.notice;
    component.is_untold = true;
    diag("{}", *component.notice.note);
}

void Updater::look(const Asker& asker) {
    auto& own = component(asker->role);
    tell(own, asker);
    if (std::exchange(own.is_untold, false) && own.notice.note) asker->send(event::StatusLine{*own.notice.note});
    if (own.ready || std::ranges::count(wishes_, asker, &Job::asker)) return;
    wishes_.push_back({.components = {own.number}, .asked = true, .asker = asker});
}

void Updater::install(const Asker& asker) {
    auto& own = component(asker->role);
    const auto answer = [&](const char* text) {
        tell(own, asker);
        asker->send(event::StatusLine{text});
    };
    auto target = target_of(*asker);
    const bool waits = busy_();
    if (own.ready) {
        own.ready->asked = true;
        own.ready->asker = asker;
        own.ready->not_before = {};
        if (target) own.ready->target = std::move(*target);
        return answer(waits ? after_sessions : at_once);
    }
    if (at_work_ || !wishes_.empty())
        return answer("Обновление отложено: дождитесь текущей проверки и повторите. Установка не запускалась");
    wishes_.push_back(
        {.components = {own.number}, .fetch = true, .asked = true, .asker = asker, .target = target.value_or("")});
    if (waits) answer(after_sessions);
}

bool Updater::may_retry(Role program, std::string_view version) const {
    const auto& own = components_[std::size_t(program) - 1];
    return own.notice.state == Notice::failed && own.notice.offered == version;
}

bool Updater::is_our_time() const {
    const auto local = local_time();
    const auto evening = std::chrono::seconds(unix_seconds() + local.tm_gmtoff) - night_begins;
    const auto night = std::chrono::floor<std::chrono::days>(evening);
    return evening - night < night_lasts &&
           evening - night >= share_of(all_have_begun, fmt::format("{} {}", number_, night.count()));
}

// For what nobody asked for.
bool Updater::is_quiet() {
    if (!is_our_time() || !auto_update(origin_.state_dir)) return false;
    const bool busy = busy_();
    if (busy && !put_off_) diag("автообновление отложено: будет применено после завершения активных сеансов");
    put_off_ = busy;
    return !busy;
}

std::optional<Updater::Job> Updater::next_wish() {
    if (wishes_.empty()) return std::nullopt;
    auto wish = std::move(wishes_.front());
    wishes_.pop_front();
    return wish;
}

std::optional<Updater::Job> Updater::due() {
    if (components_[0].ready || components_[1].ready) return std::nullopt;
    if (Clock::now() >= next_look_) {
        next_look_ = Clock::now() + between_looks_;
        return Job{.components = renewed_components()};
    }
    for (const auto number : renewed_components()) {
        const auto& [notice, budget] = std::tie(component(number).notice, component(number).budget);
        const bool known = notice.state == Notice::offer || notice.state == Notice::failed;
        if (known && notice.offered && budget.allows(*notice.offered) && is_quiet())
            return Job{.components = {number}, .fetch = true};
    }
    return std::nullopt;
}

Task<> Updater::work(const Job& job) {
    const auto all = [](Updater& updater, const Job& job) -> Task<bool> {
        const auto cluster = co_await open_cluster(updater.origin_);
        for (const auto number : job.components) {
            auto& component = updater.component(number);
            co_await (job.fetch ? updater.fetch(component, cluster, job) : updater.look_for(component, cluster, job));
        }
        co_return true;
    };
    if (!co_await within(work_limit, all(*this, job)))
        for (const auto number : job.components) {
            const Failure late{"Истекло время проверки или загрузки обновления. Повторите позже"};
            job.fetch ? fail(component(number), late, job) : fail_to_look(component(number), late.text, job);
        }
    for (const auto number : job.components) co_await keep_budget(component(number));
}

Task<> Updater::look_for(Component& component, const Result<Cluster>& cluster, const Job& job) {
    if (component.ready) co_return tell(component, job.asker);  // fetched since he asked
    const auto latest =
        cluster ? co_await latest_update(origin_, *cluster, component.number) : std::unexpected(cluster.error());
    if (!latest) co_return fail_to_look(component, latest.error().text, job);

    const auto present = installed(component.number);
    auto notice = no_offer(component.number, present);
    if (*latest && present.older_than((*latest)->manifest.version)) {
        const auto& release = (*latest)->manifest;
        notice.offered = release.version;
        notice.size = release.size;
        notice.state = Notice::offer;
        see(component, release);
    } else {
        component.failure.reset();
    }
    component.notice = component.failure.value_or(std::move(notice));
    tell(component, job.asker);
}

void Updater::see(Component& component, const proto::UpdateManifest& release) {
    if (component.budget.see(release)) component.failure.reset();
}

Task<> Updater::fetch(Component& component, const Result<Cluster>& cluster, const Job& job) {
    if (!job.asked) {
        component.budget.take();
        co_await keep_budget(component);
    }
    const auto follow = [&](const Notice& notice) {
        component.notice = notice;
        tell(component, job.asker);
    };
    auto fetched = cluster
                       ? co_await fetch_update(origin_, *cluster, component.number, installed(component.number), follow)
                       : std::unexpected(Failure{cluster.error().text});
    if (!fetched) co_return fail(component, std::move(fetched.error()), job);
    if (!*fetched) co_return;

    auto& update = **fetched;
    see(component, update.manifest);
    co_await origin_.pool.run([folder = origin_.state_dir, update] { keep(folder, update); });
    component.notice.state = Notice::offer;
    tell(component, job.asker);
    tell(event::StatusLine{!job.asked
                               ? "Обновление загружено. Применение — без сеансов; автоматически только с 23:00 до 05:00"
                           : busy_() ? after_sessions
                                     : at_once},
         job.asker);
    component.ready = Waiting{std::move(update), job.asked, job.asker, job.target};
}

// People's wishes come first.
Updater::Component* Updater::next_to_install() {
    Component* next = nullptr;
    for (auto& component : components_)
        if (component.ready && Clock::now() >= component.ready->not_before &&
            (!next || (component.ready->asked && !next->ready->asked)))
            next = &component;
    return next && (next->ready->asked ? !busy_() : is_quiet()) ? next : nullptr;
}

Task<> Updater::install(Component& component) {
    const auto update = component.ready->update;
    const auto& manifest = update.manifest;
    const auto present = installed(component.number);
    if (present.covers(manifest.version)) {
        forget(origin_.state_dir, update);
        component.failure.reset();
        component.notice = no_offer(component.number, present);
        co_return tell(component, std::exchange(component.ready, std::nullopt)->asker);
    }

    const auto copy = co_await origin_.pool.run(
        [folder = origin_.state_dir, update, present] { return make_installer(folder, update, present); });
    if (!copy && copy.error().code == platform::code_of(ENOSPC)) {
        auto& ready = *component.ready;
        ready.not_before = Clock::now() + after_full_disk;
        if (std::exchange(ready.asked, false))
            fail(component, {copy.error().text, manifest}, {.asker = ready.asker});
        else
            diag("{}", copy.error().text);
        co_return;
    }
    // Other programs in that folder may belong to an installation that somebody else has begun.
    const auto delete_copy = [copy] {
        std::error_code missing;
        if (copy) std::filesystem::remove(*copy, missing);
    };
    // Meanwhile somebody may have begun to work here, and still can: the installer asks again.
    const bool may_go =
        (component.ready->asked ? !busy_() : is_quiet()) && lifecycle::installation_complete(setup::install_dir());
    const auto attempt = copy && may_go ? gate_->begin_auto() : std::nullopt;
    if (copy && !attempt) {
        component.ready->not_before = Clock::now() + after_refusal;
        co_return co_await origin_.pool.run(delete_copy);
    }
    forget(origin_.state_dir, update);  // one that breaks the service must not break the next one too
    const auto waiting = *std::exchange(component.ready, std::nullopt);
    const auto failed = [&](std::string text, auto again, const Asker& asker) {
        fail(component, {std::move(text), manifest, again}, {.asked = waiting.asked, .asker = asker});
    };
    component.budget.begin_installing();
    co_await keep_budget(component);
    auto installer = copy ? co_await start_installer(*copy, waiting.target, *attempt) : std::unexpected(copy.error());
    if (installer) {
        diag("обновление до {}: установщик запущен", manifest.version);
        component.notice.state = Notice::installing;
        tell(component, waiting.asker);
        co_await watch_installer(*gate_, std::move(*installer), [&](std::string text) {
            component.budget.end_installing();
            // Somebody has begun to work here since.
            if (waiting.asked && busy_())
                wishes_.push_back({.components = {component.number},
                                   .fetch = true,
                                   .asked = true,
                                   .asker = waiting.asker,
                                   .target = waiting.target});
            else
                failed(std::move(text), Failure::another_night, {});
        });
    } else {
        if (attempt) gate_->finish_auto(*attempt);
        component.budget.end_installing();
        failed(installer.error().text, Failure::another_night, waiting.asker);
    }
    co_await keep_budget(component);
    co_await origin_.pool.run(delete_copy);
}

// Says nothing of a release: what was known of it holds, and can still be asked for.
void Updater::fail_to_look(const Component& component, const std::string& text, const Job& job) {
    diag("проверка обновлений: {}", text);
    // Many PCs have no network yet when they start, and are off again before the next regular look.
    if (!job.asked) next_look_ = Clock::now() + between_looks_ / 12;
    if (!job.asked || component.failure) return;
    auto notice = no_offer(component.number, installed(component.number));
    notice.state = Notice::failed;
    notice.note = text;
    tell(notice, job.asker);
}

void Updater::fail(Component& component, Failure failure, const Job& job) {
    diag("{}", failure.text);
    auto& notice = component.notice;
    if (job.fetch && !job.asked && failure.again == Failure::soon) component.budget.give_back();
    if (failure.release) see(component, *failure.release);
    if (!failure.release && component.failure) {
        notice = *component.failure;
    } else {
        if (failure.release) {
            if (notice.offered != failure.release->version) notice.progress = 0;
            notice.offered = failure.release->version;
            notice.size = failure.release->size;
        }
        notice.state = Notice::failed;
        notice.note = std::move(failure.text);
        if (failure.again != Failure::soon) component.failure = notice;
        if (failure.again == Failure::never) component.budget.block();
        if (failure.again == Failure::another_night && !job.asked) component.budget.wait_for_another_night();
    }
    tell(component, job.asker);
}

void Updater::tell(Component& component, const Asker& asker) {
    component.notice.installed = text_of(installed(component.number), component.number);
    tell(component.notice, asker);
}

void Updater::tell(const PackedEvent& event, const Asker& asker) {
    if (asker)
        asker->send(event);
    else
        fanout(everybody_, event);
}

Task<> Updater::keep_budget(Component& component) {
    if (component.kept == component.budget.record()) co_return;
    component.kept = component.budget.record();
    co_await origin_.pool.run([folder = origin_.state_dir, number = component.number, record = component.kept] {
        keep(folder, number, record);
    });
}

}  // namespace qz::updates
