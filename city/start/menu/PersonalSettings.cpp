#include "city/City.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Describe.h"
#include "engine/storage/PlayerSettings.h"

namespace city {

// What a player sets once, for every scene. It lies in the preferences, where mouse and sound look for it.
class PersonalSettings : public SettingsAsset {
public:
    float volume = 100;
    float mouseSpeed = 100;
    bool invertLook = false;

    void Save() {
        using namespace PlayerSettings;
        MasterVolume.Set(volume / 100);
        LookSensitivity.Set(LookSensitivity.Otherwise * mouseSpeed / 100);
        InvertLook.Set(invertLook);
    }
};

ASSET(PersonalSettings) {
    using T = PersonalSettings;
    field("volume", &T::volume).Range(0, 100).Unit("%").Help("Of all sounds, in every scene").OnChange<&T::Save>();
    field("mouseSpeed", &T::mouseSpeed)
        .Range(20, 400)
        .Unit("%")
        .Help("How fast the mouse turns your view, in every scene")
        .OnChange<&T::Save>();
    field("invertLook", &T::invertLook)
        .Label("Mouse forward looks down")
        .Help("As in an aeroplane, in every scene")
        .OnChange<&T::Save>();
}

}  // namespace city
