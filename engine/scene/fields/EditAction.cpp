/*
 * Holds the one list of edit actions, made at the first call.
 */
#include "engine/scene/EditAction.h"

namespace engine {

std::vector<EditAction>& EditAction::All() {
    static std::vector<EditAction> actions;
    return actions;
}

}  // namespace engine
