// The start-up of a city with a player: that comes in before the traffic.
#include "city/core/SimulationBootstrap.h"
#include "city/player/CameraController.h"
#include "city/player/GeneralSettingData.h"
#include "city/player/PlayerSpawn.h"
#include "engine/scene/Describe.h"

namespace city {

namespace {

class PlayerSpawnCommand : public IBootstrapCommand {
public:
    explicit PlayerSpawnCommand(IPlayerSpawnerService& playerSpawner) : playerSpawner_(playerSpawner) {}

    std::string_view Name() const override { return "PlayerSpawnCommand"; }
    Routine Execute() override {
        playerSpawner_.Initialize();
        co_await playerSpawner_.Spawn();
    }

private:
    IPlayerSpawnerService& playerSpawner_;
};

// The first picture shows the player, and no flight to it.
class WarpCameraCommand : public IBootstrapCommand {
public:
    explicit WarpCameraCommand(CameraController& cameraController) : cameraController_(cameraController) {}

    std::string_view Name() const override { return "WarpCameraCommand"; }
    Routine Execute() override { return cameraController_->WarpCamera(); }

private:
    Ref<CameraController> cameraController_;
};

}  // namespace

class SceneBootstrap : public SimulationBootstrap {
public:
    void Construct(const GeneralSettingData& settings, IPlayerSpawnerService& playerSpawnerService,
                   CameraController* cameraController) {
        settings_ = settings;
        playerSpawnerService_ = &playerSpawnerService;
        cameraController_ = cameraController;
    }

protected:
    void RegisterPlayerSpawn() override {
        if (!settings_ || !settings_->BuiltInSolution()) return;  // the scene spawns the player itself
        commands.push_back(std::make_unique<PlayerSpawnCommand>(*playerSpawnerService_));
        if (cameraController_) commands.push_back(std::make_unique<WarpCameraCommand>(*cameraController_));
    }

private:
    Ref<const GeneralSettingData> settings_;
    IPlayerSpawnerService* playerSpawnerService_ = nullptr;
    Ref<CameraController> cameraController_;
};

COMPONENT(SceneBootstrap) {
    field.Base<CityBootstrapBase>();
    field.Inject<&SceneBootstrap::Construct>();
}

}  // namespace city
