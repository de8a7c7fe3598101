#pragma once

#include "city/core/GeneralSettings.h"
#include "city/player/Components.h"

namespace city {

struct IInputSettings;

enum class PlayerAgentType : int32_t {
    Player,  // a character, on foot or in cars
    FreeFlyCamera,
    PlayerTrafficControl,  // a car of the traffic, whose turns are chosen
};
enum class PlayerControllerType : int32_t {
    BuiltIn,        // a character that is an entity
    BuiltInCustom,  // a character that is a scene object
    Custom,         // the scene brings its own
};
enum class PlayerVehicleInteractionType : int32_t { BuiltIn, Custom };
enum class PlayerSimulationType : int32_t { HybridPellow, HybridScene };
enum class BulletCollisionType : int32_t { CalculateCollision, Raycast };
enum class MobileShootDirectionSource : int32_t { Joystick, CrossHair };

// The settings of a city with a player: who the player is, and what he can do.
class GeneralSettingData : public GeneralSettingDataSimulation {
public:
    PlayerAgentType playerAgentType = PlayerAgentType::Player;
    PlayerControllerType playerControllerType = PlayerControllerType::BuiltIn;
    PlayerVehicleInteractionType vehicleInteractionType = PlayerVehicleInteractionType::BuiltIn;
    bool bulletSupport = true;
    BulletCollisionType bulletCollisionType = BulletCollisionType::CalculateCollision;
    MobileShootDirectionSource shootDirectionSource = MobileShootDirectionSource::CrossHair;
    float maxTargetDistance = 12;
    float maxCaptureAngle = 15;
    float defaultAimPointDistance = 4;
    float defaultAimPointYPosition = 0.2f;
    bool chasingCarsSupport = false;
    bool hideUI = false;
    bool showFps = false;

    PlayerSimulationType GetPlayerSimulationType() const {
        return PellowSimulation() ? PlayerSimulationType::HybridPellow : PlayerSimulationType::HybridScene;
    }
    bool BuiltInSolutionOnly() const { return playerControllerType == PlayerControllerType::BuiltIn; }
    bool BuiltInSolution() const { return playerControllerType != PlayerControllerType::Custom; }
    bool PlayerSelected() const { return playerAgentType == PlayerAgentType::Player; }
    bool BuiltInInteraction() const { return vehicleInteractionType == PlayerVehicleInteractionType::BuiltIn; }
    bool HasPlayer() const override { return true; }
    bool RidesInTraffic() const override { return playerAgentType == PlayerAgentType::PlayerTrafficControl; }
    bool BulletSupport() const override { return bulletSupport && PlayerSelected(); }
    bool MobileInputSupport() const;  // the player aims by a stick on the screen
    bool CatchesTargets() const;      // he aims by such a stick, or a pad, and the aim turns to who stands near it
    bool ChasingCarsSupport() const override { return chasingCarsSupport && !PellowSimulation(); }

    ShootDirectionSource GetShotDirection(const IInputSettings& inputSettings) const;
    PlayerTargetSettings GetPlayerTargetSettings(const IInputSettings& inputSettings) const;
};

}  // namespace city
