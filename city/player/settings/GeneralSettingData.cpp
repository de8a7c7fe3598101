/*
 * Describes the settings that decide who the player is, how shooting works and what the screen
 * shows, and derives the targeting values from them. Many rows appear only when an earlier choice
 * makes them matter, and the predicates for the aiming rows are defined further down.
 * GetPlayerTargetSettings packs the aiming fields into one record and asks GetShotDirection which
 * source steers the shots.
 */
#include "city/player/GeneralSettingData.h"

#include "city/core/ChoiceWords.h"
#include "city/player/InputServices.h"
#include "engine/input/Input.h"
#include "engine/scene/Describe.h"

namespace city {

namespace {

const ChoiceWords agentWords =
    ChoiceWords::For<PlayerAgentType>({"Somebody in the city", "A flying camera", "A passenger in traffic"});
const ChoiceWords characterWords =
    ChoiceWords::For<PlayerControllerType>({"Can have a band", "Always alone", "The scene's own"});
const ChoiceWords doorWords = ChoiceWords::For<PlayerVehicleInteractionType>({"By their doors", "The scene's own way"});
const ChoiceWords bulletWords = ChoiceWords::For<BulletCollisionType>({"Hit through walls", "Stop at walls"});
const ChoiceWords aimWords = ChoiceWords::For<MobileShootDirectionSource>({"Shoots where it points", "Helps you aim"});

}  // namespace

ASSET(GeneralSettingData) {
    field.Base<GeneralSettingDataSimulation>();
    field("playerAgentType", &GeneralSettingData::playerAgentType)
        .Label("You are")
        .Help("Who flies or rides along only watches, and nobody shoots at him");
    // This row hides in one case only, when PlayerSelected() is false while BuiltInSolution() is
    // true.
    field("playerControllerType", &GeneralSettingData::playerControllerType)
        // Without a built-in one there is no camera to fly either. So the row that says so stays.
        .ShowIf([](const GeneralSettingData& settings) { return settings.PlayerSelected() || !settings.BuiltInSolution(); })
        .Label("Your character")
        .Help("Both walk and shoot alike");
    field("vehicleInteractionType", &GeneralSettingData::vehicleInteractionType)
        .ShowIf(&GeneralSettingData::PlayerSelected)
        .Label("Getting into cars")
        .Help("As in all cities, or as this scene has it");
    field("bulletSupport", &GeneralSettingData::bulletSupport)
        .ShowIf(&GeneralSettingData::PlayerSelected)
        .Label("Shooting")
        .Help("Off: nobody has a weapon, and the police stay away");
    field("bulletCollisionType", &GeneralSettingData::bulletCollisionType)
        .ShowIf(&GeneralSettingData::BulletSupport)
        .Label("Bullets")
        .Help("Where they stop at walls, you can hide behind a corner, and so can others");
    field("shootDirectionSource", &GeneralSettingData::shootDirectionSource)
        .ShowIf(&GeneralSettingData::MobileInputSupport)
        .Label("The right stick")
        .Help("With help, your shots turn to whoever stands near that line");
    // Follows CatchesTargets and not MobileInputSupport, so the row also shows for somebody who
    // holds a pad without mobile controls.
    field("maxTargetDistance", &GeneralSettingData::maxTargetDistance)
        .ShowIf(&GeneralSettingData::CatchesTargets)
        .Label("Help with aiming reaches")
        .Range(0, 200)
        .Unit("m")
        .Help("Who stands farther away is not aimed at");
    // The angle counts to one side, so 30 covers 60 degrees in all and 180 covers the whole
    // circle.
    field("maxCaptureAngle", &GeneralSettingData::maxCaptureAngle)
        .ShowIf(&GeneralSettingData::CatchesTargets)
        .Label("Help with aiming turns by")
        .Range(0, 180)
        .Unit("°")
        .Help("To each side of where you point, or look with a pad");
    field("defaultAimPointDistance", &GeneralSettingData::defaultAimPointDistance)
        .ShowIf(&GeneralSettingData::MobileInputSupport)
        .Label("Distance of the crosshair")
        .Range(0, 200)
        .Unit("m")
        .Help("From you, while you aim at nobody");
    field("defaultAimPointYPosition", &GeneralSettingData::defaultAimPointYPosition)
        .ShowIf(&GeneralSettingData::BulletSupport)
        .Label("Height of the crosshair")
        .Range(0, 2)
        .Unit("m")
        .Help("Above the street. At 0 it lies on the ground");
    // Needs both conditions: a chase starts with a shot, so the row goes away when shooting is
    // off, and PellowSimulation() rules it out as well.
    field("chasingCarsSupport", &GeneralSettingData::chasingCarsSupport)
        .ShowIf([](const GeneralSettingData& settings) { return !settings.PellowSimulation() && settings.BulletSupport(); })
        .Label("Police chase")
        .Help("Police cars come after your first shot");
    field("hideUI", &GeneralSettingData::hideUI)
        .Label("No buttons and panels")
        .Help("The screen shows the city alone, and what fingers play with");
    field("showFps", &GeneralSettingData::showFps)
        .Label("Show the frame rate")
        .Help("How many pictures a second the game shows");
}

// No provider counts as not mobile, so the rows that depend on this stay hidden until there are
// controls to ask.
bool GeneralSettingData::MobileInputSupport() const {
    const InputSettingsProvider* controls = InputSettingsProvider::OfPlayers();
    return BulletSupport() && controls && controls->IsMobile();
}

// A pad in hand is enough by itself, whatever shootDirectionSource says. Without one, the controls
// must be mobile and the source CrossHair, so mobile controls set to Joystick give false. Either
// way BulletSupport() must hold.
bool GeneralSettingData::CatchesTargets() const {
    if (BulletSupport() && Input::Current().IsPadInHand()) return true;
    return MobileInputSupport() && shootDirectionSource == MobileShootDirectionSource::CrossHair;
}

// The answer depends on the input settings passed in, while MobileInputSupport asks the players'
// provider. A caller should pass the settings of the input really in use, or the shown rows and
// the shots can disagree.
ShootDirectionSource GeneralSettingData::GetShotDirection(const IInputSettings& inputSettings) const {
    // Off mobile the stored choice is ignored, so an asset set to Joystick still gives Mouse on a
    // desktop.
    if (!inputSettings.InputMobilePlatform()) return ShootDirectionSource::Mouse;
    switch (shootDirectionSource) {
        case MobileShootDirectionSource::Joystick:
            return ShootDirectionSource::Joystick;
        case MobileShootDirectionSource::CrossHair:
            return ShootDirectionSource::CrossHair;
    }
    // Reached only if the stored value is none of the cases above. The switch has no default, so a
    // compiler can warn when the enum gains a value.
    return ShootDirectionSource::Mouse;
}

PlayerTargetSettings GeneralSettingData::GetPlayerTargetSettings(const IInputSettings& inputSettings) const {
    // The distance is stored squared, so it can be compared with squared lengths without taking a
    // root: 50 m becomes 2500, and the upper limit of 200 m becomes 40000. The angle is passed on
    // in degrees, as entered. If you rename or convert a field here, whatever reads the record has
    // to follow.
    return {.PlayerShootDirectionSource = GetShotDirection(inputSettings),
            .MaxTargetDistanceSQ = maxTargetDistance * maxTargetDistance,
            .MaxCaptureAngle = maxCaptureAngle,
            .DefaultAimPointDistance = defaultAimPointDistance,
            .DefaultAimPointYPosition = defaultAimPointYPosition};
}

}  // namespace city
