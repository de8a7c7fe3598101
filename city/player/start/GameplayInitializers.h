#pragma once

#include "city/core/InitializerBase.h"
#include "city/npc/Controls.h"

// Which systems a city with a player gets, by its GeneralSettingData. The tables are in the .cpp file.
namespace city {

class CameraController;
class GeneralSettingData;
class PedestrianSpawnerConfigHolder;
class PlayerEnterCarStatePresenter;
class PlayerSession;
class UIManagerCity;
struct ICarMotionInput;
struct IPlayerEntityTriggerProccesor;

// What the player notices of others' fights.
class CommonEntitySystemsInitializer : public InitializerBase {
public:
    void Construct(const GeneralSettingData& settings, CameraController* cameraController,
                   PedestrianSpawnerConfigHolder* people);
    void Initialize() override;
    void Dispose() override;

private:
    bool NeedsObjectPhysics() const;

    Ref<const GeneralSettingData> settings_;
    Ref<CameraController> cameraController_;
    Ref<PedestrianSpawnerConfigHolder> people_;
};

class PlayerInitializer : public InitializerBase {
public:
    void Construct(const GeneralSettingData& settings, const IMotionInput& motionInput, const ICarMotionInput& carMotionInput,
                   IShootTargetProvider& targetProvider, PlayerSession& playerSession,
                   IPlayerEntityTriggerProccesor& triggerProccesor, PlayerEnterCarStatePresenter* playerEnterCarStatePresenter);
    void Initialize() override;
    void Dispose() override;

private:
    void StartInput() const;

    Ref<const GeneralSettingData> settings_;
    const IMotionInput* motionInput_ = nullptr;
    const ICarMotionInput* carMotionInput_ = nullptr;
    IShootTargetProvider* targetProvider_ = nullptr;
    Ref<PlayerSession> playerSession_;
    IPlayerEntityTriggerProccesor* triggerProccesor_ = nullptr;
    Ref<PlayerEnterCarStatePresenter> playerEnterCarStatePresenter_;
};

// Keeps the screen clear until the city has started.
class UIInitializer : public InitializerBase, public ILateInitializer {
public:
    void Construct(const GeneralSettingData& settings, UIManagerCity& screen);
    void Initialize() override;
    void LateInitialize() override;

private:
    void HideScreen() const;

    Ref<const GeneralSettingData> settings_;
    Ref<UIManagerCity> screen_;
};

}  // namespace city
