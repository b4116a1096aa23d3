#include "updates/updater.h"

#include <ctime>

#include "base/product.h"
#include "base/version.h"
#include "diag/log.h"
#include "diag/tasks.h"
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
constexpr auto installer_limit = 20min;
constexpr auto killed_limit = 3s, last_limit = 15s;  // for a killed process to go

bool is_night() {
    const auto now = std::time_t(unix_seconds());
    std::tm local{};
    localtime_r(&now, &local);
    return local.tm_hour < 5 || local.tm_hour == 23;
}

// PCs that were switched on together don't ask together (FNV-1a).
std::chrono::seconds delay_of(std::string_view number) {
    std::uint64_t hash = 0xcbf29ce484222325;
    for (const auto digit : number) hash = (hash ^ std::uint8_t(digit)) * 0x100000001b3;
    return std::chrono::seconds(hash % 1801);
}

std::optional<std::string> target_of(const Eye& program) {
    if (!program.identity) return std::nullopt;
    return records::encode_window_target(
        records::window_target(product::program_of(program.role).name(), *program.identity));
}

Task<bool> ends(const platform::Process& process, Clock::duration limit, Clock::duration period) {
    for (const auto end = Clock::now() + limit; !process.ended(); co_await pause_for(period))
        if (Clock::now() >= end) co_return false;
    co_return true;
}

}  // namespace

Task<> Updater::run(lifecycle::InstallationGate& gate, std::function<bool()> busy, std::string number) {
    gate_ = &gate;
    busy_ = std::move(busy);
    between_looks_ = between_looks + delay_of(number);
    next_look_ = Clock::now() + first_look;
    co_await restore();
    for (;; co_await pause_for(period)) {
        at_work_ = true;
        try {
            if (auto* program = next_to_install())
                co_await install(*program);
            else if (const auto job = wish_ ? std::exchange(wish_, std::nullopt) : due())
                co_await work(*job);
        } catch (...) {
            report_escaped("updates", std::current_exception());  // when all ends, the next wait does
        }
        at_work_ = false;
    }
}

Task<> Updater::restore() {
    for (auto& program : programs_) {
        auto [budget, update] = co_await origin_.pool.run([folder = origin_.state_dir, component = program.component] {
            return std::pair(read_budget(folder, component), updates::restore(folder, component));
        });
        program.budget = std::move(budget);
        program.notice = no_offer(program.component, installed(program.component));
        if (!update) continue;
        program.notice.offered = update->manifest.version;
        program.notice.size = update->manifest.size;
        program.notice.state = Notice::offer;
        program.notice.progress = 100;
        program.ready = Waiting{std::move(*update)};
    }
    // The last installer has ended by now, or this service would not run.
    co_await origin_.pool.run(delete_installers);
}

void Updater::look(const Asker& asker) {
    auto& program = program_of(std::uint8_t(asker->role));
    tell(program, asker);
    if (at_work_ || wish_ || program.ready) return;
    wish_ = Job{.components = {program.component}, .asked = true, .asker = asker};
}

void Updater::install(const Asker& asker) {
    auto& program = program_of(std::uint8_t(asker->role));
    const auto answer = [&](const char* text) {
        tell(program, asker);
        asker->send(event::Problem{text});
    };
    auto target = target_of(*asker);
    if (program.ready) {
        program.ready->asked = true;
        program.ready->asker = asker;
        if (target) program.ready->target = std::move(*target);
        return answer("Запрошено ручное применение загруженного обновления. Установка начинается немедленно");
    }
    if (at_work_ || wish_ || busy_())
        return answer("Обновление отложено: завершите сеансы и дождитесь текущей проверки. Установка не запускалась");
    if (program.notice.state == Notice::failed && !may_retry(asker->role, program.notice.offered.value_or("")))
        return answer(
            "Безопасность повторного запуска обновления не подтверждена. Передайте диагностические сведения "
            "поддержке");
    wish_ = Job{
        .components = {program.component}, .fetch = true, .asked = true, .asker = asker, .target = target.value_or("")};
}

bool Updater::may_retry(Role role, std::string_view version) const {
    const auto& program = programs_[std::size_t(role) - 1];
    return program.notice.state == Notice::failed && program.notice.offered == version && program.retryable == version;
}

// For what nobody asked for.
bool Updater::is_quiet() {
    if (!is_night() || !auto_update(origin_.state_dir)) return false;
    const bool busy = busy_();
    if (busy && !put_off_) diag("автообновление отложено: будет применено после завершения активных сеансов");
    put_off_ = busy;
    return !busy;
}

std::optional<Updater::Job> Updater::due() {
    if (programs_[0].ready || programs_[1].ready) return std::nullopt;
    if (Clock::now() >= next_look_) {
        next_look_ = Clock::now() + between_looks_;
        return Job{.components = renewed_components()};
    }
    for (const auto component : renewed_components()) {
        const auto& program = program_of(component);
        const auto& notice = program.notice;
        const bool known = notice.state == Notice::offer || notice.state == Notice::failed;
        if (known && notice.offered && program.budget.allows(*notice.offered) && is_quiet())
            return Job{.components = {component}, .fetch = true};
    }
    return std::nullopt;
}

Task<> Updater::work(const Job& job) {
    const auto all = [](Updater& updater, const Job& job) -> Task<bool> {
        const auto cluster = co_await open_cluster(updater.origin_);
        for (const auto component : job.components) {
            auto& program = updater.program_of(component);
            co_await (job.fetch ? updater.fetch(program, cluster, job) : updater.look_for(program, cluster, job));
        }
        co_return true;
    };
    if (co_await within(work_limit, all(*this, job))) co_return;
    for (const auto component : job.components)
        co_await fail(program_of(component), {"Истекло время проверки или загрузки обновления. Повторите позже"}, job);
}

Task<> Updater::look_for(Program& program, const Result<Cluster>& cluster, const Job& job) {
    const auto latest =
        cluster ? co_await latest_update(origin_, *cluster, program.component) : std::unexpected(cluster.error());
    if (!latest && job.asked) co_return co_await fail(program, {latest.error().text}, job);
    if (!latest) co_return diag("проверка обновлений: {}", latest.error().text);

    const auto present = installed(program.component);
    auto notice = no_offer(program.component, present);
    if (*latest && present.older_than((*latest)->version)) {
        notice.offered = (*latest)->version;
        notice.size = (*latest)->size;
        notice.state = Notice::offer;
        program.budget.see(*notice.offered);
        co_await keep_budget(program);
    }
    if (auto& failure = program.failure) {
        if (present.covers(*failure->offered) || (notice.offered && is_newer(*notice.offered, *failure->offered)))
            failure.reset();
        else
            notice = *failure;
    }
    program.notice = std::move(notice);
    tell(program, job.asker);
}

Task<> Updater::fetch(Program& program, const Result<Cluster>& cluster, const Job& job) {
    if (!job.asked) {
        program.budget.take();
        co_await keep_budget(program);
    }
    const auto follow = [&](const Notice& notice) {
        program.notice = notice;
        tell(program, job.asker);
    };
    auto fetched =
        cluster ? co_await fetch_update(origin_, *cluster, program.component, installed(program.component), follow)
                : std::unexpected(Failure{cluster.error().text});
    if (!fetched) co_return co_await fail(program, std::move(fetched.error()), job);
    if (!*fetched) co_return;

    auto& update = **fetched;
    program.budget.see(update.manifest.version);
    co_await keep_budget(program);
    co_await origin_.pool.run([folder = origin_.state_dir, update] { keep(folder, update); });
    program.notice.state = Notice::offer;
    tell(program, job.asker);
    tell(event::Problem{"Обновление загружено. Применение — без сеансов; автоматически только с 23:00 до 05:00"},
         job.asker);
    program.ready = Waiting{std::move(update), job.asked, job.asker, job.target};
}

// People's wishes come first.
Updater::Program* Updater::next_to_install() {
    Program* next = nullptr;
    for (auto& program : programs_)
        if (program.ready && Clock::now() >= program.ready->not_before &&
            (!next || (program.ready->asked && !next->ready->asked)))
            next = &program;
    return next && (next->ready->asked || is_quiet()) ? next : nullptr;
}

Task<> Updater::install(Program& program) {
    const auto update = program.ready->update;
    const auto& manifest = update.manifest;
    const auto present = installed(program.component);
    if (present.covers(manifest.version)) {
        forget(origin_.state_dir, program.component);
        program.failure.reset();
        program.notice = no_offer(program.component, present);
        co_return tell(program, std::exchange(program.ready, std::nullopt)->asker);
    }

    const auto copy = co_await origin_.pool.run(
        [folder = origin_.state_dir, update, present] { return make_installer(folder, update, present); });
    // Meanwhile somebody may have begun to work here. From this look to the start nobody can.
    const bool may_go = program.ready->asked || is_quiet();
    const auto attempt = copy && may_go ? gate_->begin_auto() : std::nullopt;
    if (copy && !attempt) {
        program.ready->not_before = Clock::now() + after_refusal;
        co_return co_await origin_.pool.run(delete_installers);
    }
    forget(origin_.state_dir, program.component);  // one that breaks the service must not break the next one too
    auto installer = copy ? co_await start_installer(*copy, program.ready->target) : std::unexpected(copy.error());
    const auto asker = std::exchange(program.ready, std::nullopt)->asker;
    if (installer) {
        program.notice.state = Notice::installing;
        tell(program, asker);
        co_await watch(program, std::move(*installer), *attempt);
    } else {
        if (attempt) gate_->finish_auto(*attempt);
        co_await fail(program, {installer.error().text, manifest.version, manifest.size, true}, {.asker = asker});
    }
    co_await origin_.pool.run(delete_installers);
}

// An installer that does its work ends this service first, so whatever comes out here is a failure. The gate lets
// others in only once the installer has surely ended.
Task<> Updater::watch(Program& program, Installer installer, std::uint64_t attempt) {
    auto& process = installer.process;
    bool ended = co_await ends(process, installer_limit, 250ms);
    std::string outcome;
    if (ended) {
        const int code = process.exit_code().value_or(0);
        outcome = fmt::format("Установщик завершился до остановки службы ({}). Обновление не применено", code);
        if (const auto reason = code ? co_await installer.report.read(process.id()) : ""; !reason.empty())
            outcome += fmt::format("\nПричина установщика: {}", reason);
    } else if (const auto killed = process.kill(); !killed) {
        outcome = fmt::format("принудительное завершение установщика: {}", killed.error().text);
    } else {
        ended = co_await ends(process, killed_limit, 100ms);
        outcome = ended ? "установщик не завершился за отведённое время; процесс завершён службой"
                        : "установщик не завершился за отведённое время; принудительное завершение отправлено, но "
                          "выход не подтверждён — повторите обновление";
    }
    co_await fail(program, {outcome, program.notice.offered, program.notice.size, true}, {});
    program.retryable.reset();

    if (!ended) {
        if (const auto killed = process.kill(); !killed)
            diag("добивание неподтверждённого установщика: {}", killed.error().text);
        ended = co_await ends(process, last_limit, 100ms);
    }
    if (!ended)
        co_return diag(
            "выход установщика не подтверждён даже после принудительного завершения: процесс не наблюдаем — проверьте "
            "диспетчер задач; поколение барьера остаётся закрытым до доказательства смерти");
    gate_->finish_auto(attempt);
    if (gate_->sealed())
        diag(
            "установщик завершён, барьер запечатан: служба будет перезапущена обновлением; не закрывайте компьютер до "
            "перезапуска");
}

Task<> Updater::fail(Program& program, Failure failure, const Job& job) {
    diag("{}", failure.text);
    auto& notice = program.notice;
    if (job.fetch && !job.asked && !failure.final) program.budget.give_back();
    if (!failure.version && program.failure) {
        notice = *program.failure;
    } else {
        if (failure.version) {
            if (notice.offered != failure.version) notice.progress = 0;
            notice.offered = failure.version;
            notice.size = failure.size;
            program.budget.see(*failure.version);
        }
        notice.state = Notice::failed;
        notice.note = std::move(failure.text);
        program.retryable = notice.offered;
        if (failure.final) {
            program.budget.block();
            program.failure = notice;
        }
    }
    co_await keep_budget(program);
    tell(program, job.asker);
}

Task<> Updater::keep_budget(const Program& program) {
    return origin_.pool.run([folder = origin_.state_dir, component = program.component,
                             record = program.budget.record()] { keep(folder, component, record); });
}

void Updater::tell(const PackedEvent& event, const Asker& asker) {
    if (asker)
        asker->send(event);
    else
        fanout(everybody_, event);
}

void Updater::tell(Program& program, const Asker& asker) {
    program.notice.installed = text_of(installed(program.component), program.component);
    tell(program.notice, asker);
}

}  // namespace qz::updates
