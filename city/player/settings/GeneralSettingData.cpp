#include "city/player/GeneralSettingData.h"

#include "city/player/InputServices.h"
#include "engine/scene/Describe.h"

namespace city {

ASSET(GeneralSettingData) {
    field.Base<GeneralSettingDataSimulation>();
    field("playerAgentType", &GeneralSettingData::playerAgentType).Label("You are").Help("What you control");
    field("playerControllerType", &GeneralSettingData::playerControllerType)
        // Without a built-in one there is no camera to fly either. So the row that says so stays.
        .ShowIf([](const GeneralSettingData& settings) { return settings.PlayerSelected() || !settings.BuiltInSolution(); })
        .Label("Your character")
        .Help("Built in: an entity. Built in custom: a scene object. Custom: the scene brings its own");
    field("vehicleInteractionType", &GeneralSettingData::vehicleInteractionType)
        .ShowIf(&GeneralSettingData::PlayerSelected)
        .Label("Getting into cars")
        .Help("Custom: the scene has its own way");
    field("bulletSupport", &GeneralSettingData::bulletSupport)
        .ShowIf(&GeneralSettingData::PlayerSelected)
        .Label("Shooting")
        .Help("Whether anybody fires");
    field("bulletCollisionType", &GeneralSettingData::bulletCollisionType)
        .ShowIf(&GeneralSettingData::BulletSupport)
        .Label("Bullets hit")
        .Help("What bullets hit: by calculation cars and people, by ray also houses");
    field("shootDirectionSource", &GeneralSettingData::shootDirectionSource)
        .ShowIf(&GeneralSettingData::MobileInputSupport)
        .Label("The right stick")
        .Help("Joystick: shoots where it points. Cross hair: turns to who stands near that line");
    field("maxTargetDistance", &GeneralSettingData::maxTargetDistance)
        .ShowIf(&GeneralSettingData::CatchesTargets)
        .Label("Reach of the aim")
        .Range(0, 200)
        .Unit("m")
        .Help("At which a target is caught");
    field("maxCaptureAngle", &GeneralSettingData::maxCaptureAngle)
        .ShowIf(&GeneralSettingData::CatchesTargets)
        .Label("Width of the aim")
        .Range(0, 180)
        .Unit("°")
        .Help("To each side, within which a target is caught");
    field("defaultAimPointDistance", &GeneralSettingData::defaultAimPointDistance)
        .ShowIf(&GeneralSettingData::MobileInputSupport)
        .Label("Distance of the crosshair")
        .Range(0, 200)
        .Unit("m")
        .Help("Of the crosshair while there is no target");
    field("defaultAimPointYPosition", &GeneralSettingData::defaultAimPointYPosition)
        .ShowIf(&GeneralSettingData::BulletSupport)
        .Label("Height of the crosshair")
        .Range(-10, 10)
        .Unit("m")
        .Help("Above the ground");
    field("chasingCarsSupport", &GeneralSettingData::chasingCarsSupport)
        .ShowIf([](const GeneralSettingData& settings) { return !settings.PellowSimulation(); })
        .Label("Police chase")
        .Help("Police cars come after the first shot");
    field("hideUI", &GeneralSettingData::hideUI).Label("No buttons and panels").Help("The screen shows the city alone");
    field("showFps", &GeneralSettingData::showFps).Label("Show the frame rate").Help("Frames a second, while you play");
}

bool GeneralSettingData::MobileInputSupport() const {
    const InputSettingsProvider* controls = InputSettingsProvider::OfPlayers();
    return BulletSupport() && controls && controls->IsMobile();
}

bool GeneralSettingData::CatchesTargets() const {
    return MobileInputSupport() && shootDirectionSource == MobileShootDirectionSource::CrossHair;
}

ShootDirectionSource GeneralSettingData::GetShotDirection(const IInputSettings& inputSettings) const {
    if (!inputSettings.InputMobilePlatform()) return ShootDirectionSource::Mouse;
    switch (shootDirectionSource) {
        case MobileShootDirectionSource::Joystick:
            return ShootDirectionSource::Joystick;
        case MobileShootDirectionSource::CrossHair:
            return ShootDirectionSource::CrossHair;
    }
    return ShootDirectionSource::Mouse;
}

PlayerTargetSettings GeneralSettingData::GetPlayerTargetSettings(const IInputSettings& inputSettings) const {
    return {.PlayerShootDirectionSource = GetShotDirection(inputSettings),
            .MaxTargetDistanceSQ = maxTargetDistance * maxTargetDistance,
            .MaxCaptureAngle = maxCaptureAngle,
            .DefaultAimPointDistance = defaultAimPointDistance,
            .DefaultAimPointYPosition = defaultAimPointYPosition};
}

}  // namespace city
