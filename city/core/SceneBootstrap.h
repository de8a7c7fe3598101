#pragma once

#include "city/core/InitializerBase.h"
#include "engine/base/Peer.h"
#include "engine/scene/Event.h"
#include "engine/scene/Injection.h"

#include <memory>
#include <vector>

namespace city {

struct ISceneBootstrap {
    virtual float Progress() const = 0;  // from 0 to 1
    virtual void StartInitilization() = 0;
    Event<> OnComplete;

protected:
    ~ISceneBootstrap() = default;
};

// One step of the start-up. The next one begins when the routine has ended.
class IBootstrapCommand {
public:
    virtual ~IBootstrapCommand() = default;
    virtual std::string_view Name() const = 0;
    virtual Routine Execute() = 0;
};

class SceneBootstrapBase : public Component, public ISceneBootstrap, public Installer {
public:
    // A bootstrap was created. When it comes with a scene, no service of that is bound yet: a listener may replace the
    // settings assets of the initializers.
    static inline PerPeer<Event<>> OnInitStarted;
    static inline PerPeer<Event<>> OnEntityLoaded;  // all initializers have run, and the scene's entities are there

    void InstallBindings(Services&) final;
    void OnCreate() override { RaiseInitStarted(); }

private:
    void RaiseInitStarted();
    bool raisedInitStarted_ = false;
};

// Brings the simulation of a game scene up, in a fixed order: pre-initializers, the scene's entities, initializers,
// start-up commands, late initializers.
class CityBootstrapBase : public SceneBootstrapBase {
public:
    bool logging = false;
    bool autoBootstrap = false;
    bool manualBootstrap = false;  // other code calls StartInitilization, so autoBootstrap does not
    std::vector<Ref<InitializerBase>> initializers;

    void StartInitilization() override;
    float Progress() const override { return progress_; }

    void OnStart() override;
    void OnDisable() override;

protected:
    // Appends to `commands`, in the order in which they run.
    virtual void InitCommands() = 0;
    void LogStep(std::string_view text) const;
    std::vector<std::unique_ptr<IBootstrapCommand>> commands;

private:
    Routine StartByItself();
    Routine Run();
    bool launched_ = false;
    float progress_ = 0;
};

// Waits while the condition holds. When that takes long, the log says once what is missing.
Routine WaitWhile(Component& sender, std::function<bool()> condition, std::string_view missing);

}  // namespace city
