// A car's tuning on its way to another one: open the template of each in the editing view.
#include "city/editor/EditingView.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/vehicles/VehicleAuthoring.h"
#include "engine/base/Log.h"
#include "engine/scene/AssetsIn.h"
#include "engine/scene/EditAction.h"

namespace city {

namespace {

// KeepTuning puts this folder before the file name, and TakeTuning cuts it off for the list and
// puts it back to load.
constexpr const char* Folder = "City/Tunings/";

// Saves the car's values in the template whose file name comes from the car's name. A template
// that is already there is filled again, so keeping a tuning twice overwrites the first one.
void KeepTuning(VehicleAuthoring& car) {
    const std::string path = Folder + RoadSegmentCreator::FileNameOf(car.Name());
    if (!EditingView::Current()->MayWrite(path)) return;
    auto* tuning = Assets::Exists(path) ? Assets::Load<VehicleCustomTemplate>(path) : nullptr;
    if (!tuning) tuning = &Assets::Create<VehicleCustomTemplate>(car.Name());
    tuning->SaveToTemplate(car);
    if (Assets::Save(*tuning, path)) Log::Information("Kept the tuning as {}.", path);
}

void TakeTuning(VehicleAuthoring& car) {
    std::vector<std::string> names = AssetPathsIn(Folder);
    // "City/Tunings/Van" is listed as "Van". Without a slash, rfind gives npos, and npos + 1 wraps
    // to 0, so nothing is erased.
    for (std::string& name : names) name.erase(0, name.rfind('/') + 1);
    if (names.empty())
        return Log::Information("No tuning was kept yet. Open the other car first, and press \"Keep the tuning\".");
    EditingView& view = *EditingView::Current();
    // The car is held as a Ref and tested in the edit, since it may be gone once a name is chosen.
    view.AskForOne("Whose tuning?", names, [&view, car = Ref(car)](const std::string& name) {
        view.Edit([&] {
            const auto* tuning = Assets::Load<VehicleCustomTemplate>(Folder + name);
            if (!car || !tuning) return;
            tuning->CopyFromTemplate(*car);
            Log::Information("{} now drives like {}.", car->Name(), name);
        });
    });
}

EDIT_ACTION(VehicleAuthoring, "Keep the tuning", KeepTuning);
EDIT_ACTION(VehicleAuthoring, "Take a tuning", TakeTuning);

}  // namespace

}  // namespace city
