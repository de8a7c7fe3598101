#pragma once

#include "city/City.h"
#include "engine/scene/Component.h"

namespace city {

// A configuration component that can take over values from elsewhere in its scene.
struct ISyncableConfig {
    virtual void SyncConfig() = 0;

protected:
    ~ISyncableConfig() = default;
};

// The object below which a scene keeps its configuration components.
class ConfigRoot : public Component {
public:
    void SyncConfigs();  // of the active ones, from top to bottom
};

}  // namespace city
