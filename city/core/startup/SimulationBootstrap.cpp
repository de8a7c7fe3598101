#include "city/core/SimulationBootstrap.h"

#include "city/core/StartupCommands.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(SimulationBootstrap) { field.Base<CityBootstrapBase>(); }

namespace {

std::vector<const StartupCommand*>& Registered() {
    static std::vector<const StartupCommand*> commands;
    return commands;
}

class RegisteredCommand : public IBootstrapCommand {
public:
    RegisteredCommand(const StartupCommand& command, Component& host) : command_(command), host_(host) {}

    std::string_view Name() const override { return command_.Name; }
    Routine Execute() override {
        if (const auto* waiting = std::get_if<Routine (*)(Component&)>(&command_.Run)) co_await (*waiting)(host_);
        else std::get<void (*)(Component&)>(command_.Run)(host_);
    }

private:
    const StartupCommand& command_;
    Component& host_;
};

}  // namespace

StartupCommand::StartupCommand(std::string_view name, StartupStep step, Function run) : Name(name), Step(step), Run(run) {
    // Sorted by name, too: the order in which files are linked must not matter.
    const auto before = [](const StartupCommand* a, const StartupCommand* b) {
        return std::tie(a->Step, a->Name) < std::tie(b->Step, b->Name);
    };
    Registered().insert(std::ranges::upper_bound(Registered(), this, before), this);
}

Routine WaitAtMost(Component& host, double seconds, std::function<bool()> condition) {
    const Clock& clock = host.GetStage().Time;
    const double deadline = clock.Now().Elapsed + seconds;
    while (condition() && clock.Now().Elapsed < deadline) co_await NextFrame();
}

void SimulationBootstrap::InitCommands() {
    const auto append = [&](const StartupCommand* one) {
        commands.push_back(std::make_unique<RegisteredCommand>(*one, *this));
    };
    const auto player = std::ranges::lower_bound(Registered(), StartupStep::PlayerSpawn, {}, &StartupCommand::Step);
    commands.clear();
    std::for_each(Registered().begin(), player, append);
    RegisterPlayerSpawn();
    std::for_each(player, Registered().end(), append);
    LogStep("InitCommands");
}

}  // namespace city
