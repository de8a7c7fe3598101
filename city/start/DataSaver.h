#pragma once

#include "city/City.h"
#include "engine/scene/Assets.h"

#include <string>
#include <vector>

namespace city {

// Keeps settings assets from run to run, each as "<persisterName>_<index>.pso" in the data folder. A file that cannot be read
// is set aside, and its asset stays as it is.
class DataSaver : public Component {
public:
    std::string persisterName;
    std::vector<Ref<SettingsAsset>> objectsToPersist;

    void Load();
    void Save();  // what has changed since it was loaded or saved
    void OnEnable() override { Load(); }
    void OnStart() override { StartRoutine(SaveChanges()); }
    void OnDisable() override { Save(); }

private:
    Routine SaveChanges();
    std::string FileName(size_t index) const;

    std::vector<std::string> kept_;  // each asset as it was last loaded or saved
};

}  // namespace city
