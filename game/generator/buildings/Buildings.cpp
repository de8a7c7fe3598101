/*
 * Turns the markers on a city's blocks into houses. For each marker, RegionOf finds the region of
 * its block, or the marker is skipped before anything is drawn from `random`. A Stack then copies
 * parts on top of each other into a holder of its own, in the region's colours. Small houses come
 * first, then large ones, then points of interest; as all share one generator, changing the order
 * or number of draws changes every later house.
 */
#include "engine/base/Log.h"
#include "engine/physics/Colliders.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"
#include "game/generator/Block.h"
#include "game/generator/BuildingMarkers.h"
#include "game/generator/CityGen.h"
#include "game/generator/FindInScene.h"
#include "game/generator/Pick.h"
#include "game/generator/Regions.h"

namespace game {

namespace {

// A house on its way up.
class Stack {
public:
    Stack(const SceneObject& marker, SceneObject& holder, const Color& color, int flip)
        : marker_(marker), holder_(holder), color_(color), flip_(flip) {}

    float Height() const { return height_; }

    SceneObject& Add(const std::vector<Ref<SceneObject>>& parts, RandomGenerator& random) {
        SceneObject& piece = holder_.GetStage().Copy(*PickFrom(parts, random), &holder_);
        piece.SetPositionAndRotation(marker_.Position() + Up * height_, marker_.Rotation());
        // A flip of -1 mirrors the piece along its x axis. This replaces whatever scale the part
        // had.
        piece.SetLocalScale({flip_, 1, 1});
        const std::vector<MeshRenderer*> renderers = piece.GetAllInChildren<MeshRenderer>();
        for (MeshRenderer* renderer : renderers) renderer->tint = color_;
        const Meshes::Entry* mesh = renderers.empty() ? nullptr : Meshes::Find(renderers.front()->SharedMesh());
        // Only the first renderer's mesh counts. After two pieces 3 m high the next one stands at
        // 6 m; a piece without a known mesh adds nothing, so its successor starts at the same
        // height.
        if (mesh) height_ += mesh->Bounds.Size.y;
        return piece;
    }

private:
    const SceneObject& marker_;
    SceneObject& holder_;
    Color color_;
    int flip_;
    float height_ = 0;
};

void AddStoreys(Stack& house, const BuildingData& recipe, int pieces, RandomGenerator& random) {
    const SceneObject& base = house.Add(recipe.baseParts, random);
    // Counting from 2 leaves room for base and top: 5 pieces are a base, three middles and a top.
    for (int i = 2; i < pieces && !recipe.middleParts.empty(); ++i) house.Add(recipe.middleParts, random);
    // One collider is enough: that of the base reaches up to the roof.
    if (auto* walls = base.Get<BoxCollider>()) {
        // This comes before the top is added, so the top's height is not included. At 12 m the
        // centre lies at 6 m, which keeps the foot of the box at the ground.
        walls->SetCenter(Up * (house.Height() / 2));
        walls->SetSize({walls->Size().x, house.Height(), walls->Size().z});
    }
    if (!recipe.topParts.empty()) house.Add(recipe.topParts, random);
}

int DrawPieces(const BuildingData& recipe, RandomGenerator& random) {
    // The upper bound is exclusive, and at least one above the lower, so that the range is never
    // empty: 5 and 20 give 5 to 19.
    return random.NextInt(recipe.minPieces, std::max(recipe.maxPieces, recipe.minPieces + 1));
}

int Toss(RandomGenerator& random) { return random.NextInt(0, 2) == 0 ? -1 : 1; }

}  // namespace

// None, after a line in the log, when nothing can be built there.
const RegionsData* CityGen::RegionOf(const Component& marker, std::vector<Ref<BuildingData>> RegionsData::*recipes) const {
    const _block* block = marker.Owner().GetInParents<_block>();
    // Without a block, -1 becomes the largest size_t and fails the bounds check below, as a
    // negative region does.
    const auto index = static_cast<size_t>(block ? block->_Region : -1);
    const RegionsData* region = index < _regions.size() ? _regions[index].Get() : nullptr;
    const auto hasBase = [](const Ref<BuildingData>& recipe) { return recipe && !recipe->baseParts.empty(); };
    // Every recipe must have a base, since PickFrom may draw any of them and needs a list that
    // isn't empty.
    const bool hasRecipes = region && !(region->*recipes).empty() && std::ranges::all_of(region->*recipes, hasBase);
    if (hasRecipes && region->buildingColors && !region->buildingColors->Colors.empty()) return region;
    Log::Error("{}: no house can be built. Put it on a block, whose region has such houses and colours.", PathInScene(marker));
    return nullptr;
}

void CityGen::GenerateBuildings() {
    listOfBuildings = FindInScene<_building>(*this);
    listOfLargeBuildings = FindInScene<_buildingLarge>(*this);
    listOfPOIs = FindInScene<_poi>(*this);

    int number = 0;
    const auto makeHolder = [&](const RegionsData& region, const char* kind) -> SceneObject& {
        SceneObject& holder = GetStage().Copy(*BuildingEmptySceneObject, &*GeneratedBuildings);
        holder.SetName(fmt::format("{} {} - No:{}", region.Name(), kind, ++number));
        return holder;
    };
    const auto drawColor = [&](const RegionsData& region) { return PickFrom(region.buildingColors->Colors, random); };

    for (const Ref<_building>& marker : listOfBuildings) {
        const RegionsData* region = RegionOf(*marker, &RegionsData::SmallBuildings);
        if (!region) continue;
        // A corner draws nothing and keeps the flip of the small house made before it, so the
        // order of the list matters.
        if (!marker->corner) randFlip = Toss(random);
        // Of these arguments only the colour draws from `random`, so the order in which a compiler
        // evaluates them can't change the city.
        Stack house(marker->Owner(), makeHolder(*region, "Small"), drawColor(*region), randFlip);
        const BuildingData& recipe = *PickFrom(region->SmallBuildings, random);
        AddStoreys(house, recipe, DrawPieces(recipe, random), random);
    }
    for (const Ref<_buildingLarge>& marker : listOfLargeBuildings) {
        const RegionsData* region = RegionOf(*marker, &RegionsData::LargeBuildings);
        if (!region) continue;
        const BuildingData& recipe = *PickFrom(region->LargeBuildings, random);
        const int flip = Toss(random);
        Stack house(marker->Owner(), makeHolder(*region, "Large"), drawColor(*region), flip);
        AddStoreys(house, recipe, DrawPieces(recipe, random), random);
    }
    for (const Ref<_poi>& marker : listOfPOIs) {
        const RegionsData* region = RegionOf(*marker, &RegionsData::PointsOfInterest);
        if (!region) continue;
        const BuildingData& recipe = *PickFrom(region->PointsOfInterest, random);
        const int flip = Toss(random);
        // A single piece from the base parts, with no number of storeys drawn and its collider
        // left alone.
        Stack(marker->Owner(), makeHolder(*region, "POI"), drawColor(*region), flip).Add(recipe.baseParts, random);
    }
}

}  // namespace game
