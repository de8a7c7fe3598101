#include "city/start/menu/PersonalSettings.h"

#include "engine/scene/Describe.h"
#include "engine/storage/PlayerSettings.h"

namespace city {

ASSET(PersonalSettings) {
    using T = PersonalSettings;
    field("volume", &T::volume).Range(0, 100).Unit("%").Help("Of all sounds, in every scene").OnChange<&T::Save>();
    field("mouseSpeed", &T::mouseSpeed)
        .Range(20, 400)
        .Unit("%")
        .Help("How fast the mouse turns your view, in every scene")
        .OnChange<&T::Save>();
    field("stickSpeed", &T::stickSpeed)
        .Range(20, 400)
        .Unit("%")
        .Help("The same for the stick of a game pad")
        .OnChange<&T::Save>();
    field("invertLook", &T::invertLook)
        .Help("Mouse or stick forward looks down, as in an aeroplane, in every scene")
        .OnChange<&T::Save>();
}

void PersonalSettings::Load() {
    using namespace PlayerSettings;
    volume = std::round(MasterVolume.Get() * 100);
    mouseSpeed = std::round(LookSensitivity.Get() / LookSensitivity.Otherwise * 100);
    stickSpeed = std::round(StickSensitivity.Get() / StickSensitivity.Otherwise * 100);
    invertLook = InvertLook.Get();
}

void PersonalSettings::Save() {
    using namespace PlayerSettings;
    MasterVolume.Set(volume / 100);
    LookSensitivity.Set(LookSensitivity.Otherwise * mouseSpeed / 100);
    StickSensitivity.Set(StickSensitivity.Otherwise * stickSpeed / 100);
    InvertLook.Set(invertLook);
}

}  // namespace city
