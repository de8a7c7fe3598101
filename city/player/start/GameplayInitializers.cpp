#include "city/player/start/GameplayInitializers.h"

#include "city/core/SystemTable.h"
#include "city/player/GeneralSettingData.h"
#include "engine/scene/Describe.h"

namespace city {

struct CarIgnitionStateSystem;
struct CarStoppingEngineSystem;

COMPONENT(PlayerInitializer) { field.Inject<&PlayerInitializer::Construct>(); }

namespace {

using Row = SystemRow<GeneralSettingData>;

// Of a player on foot and in cars.
constexpr Row playerSystems[] = {
    Row::When<CarStoppingEngineSystem>([](auto& on) { return on.BuiltInSolution(); }, /*ignoreDuplicate=*/true),
    Row::When<CarIgnitionStateSystem>([](auto& on) { return on.BuiltInSolution(); }, /*ignoreDuplicate=*/true),
};

}  // namespace

void PlayerInitializer::Construct(const GeneralSettingData& settings) { settings_ = settings; }

void PlayerInitializer::Initialize() {
    if (settings_->PlayerSelected()) CreateSystems(playerSystems, *settings_);
}

}  // namespace city
