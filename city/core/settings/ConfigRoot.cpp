/*
 * Brings all configs below one object up to date with a single edit action, by calling SyncConfig
 * on each in turn.
 */
#include "city/core/ConfigRoot.h"

#include "engine/scene/Describe.h"
#include "engine/scene/EditAction.h"
#include "engine/scene/SceneObject.h"

namespace city {

COMPONENT(ConfigRoot) {}
EDIT_ACTION(ConfigRoot, "Sync configs", &ConfigRoot::SyncConfigs);

void ConfigRoot::SyncConfigs() {
    for (ISyncableConfig* config : Owner().GetAllInChildren<ISyncableConfig>()) config->SyncConfig();
}

}  // namespace city
