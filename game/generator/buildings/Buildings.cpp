#include "engine/physics/Colliders.h"
#include "engine/render/MeshRenderer.h"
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
        piece.SetLocalScale({flip_, 1, 1});
        const std::vector<MeshRenderer*> renderers = piece.GetAllInChildren<MeshRenderer>();
        for (MeshRenderer* renderer : renderers) renderer->tint = color_;
        const Meshes::Entry* mesh = renderers.empty() ? nullptr : Meshes::Find(renderers.front()->SharedMesh());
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
    for (int i = 2; i < pieces && !recipe.middleParts.empty(); ++i) house.Add(recipe.middleParts, random);
    // One collider is enough: that of the base reaches up to the roof.
    if (auto* walls = base.Get<BoxCollider>()) {
        walls->SetCenter(Up * (house.Height() / 2));
        walls->SetSize({walls->Size().x, house.Height(), walls->Size().z});
    }
    if (!recipe.topParts.empty()) house.Add(recipe.topParts, random);
}

}  // namespace

void CityGen::GenerateBuildings() {
    listOfBuildings = FindInScene<_building>(*this);
    listOfLargeBuildings = FindInScene<_buildingLarge>(*this);
    listOfPOIs = FindInScene<_poi>(*this);

    int number = 0;
    const auto regionOf = [&](const SceneObject& marker) -> const RegionsData& {
        return *_regions.at(static_cast<size_t>(Ref(marker.GetInParents<_block>())->_Region));
    };
    const auto makeHolder = [&](const RegionsData& region, const char* kind) -> SceneObject& {
        SceneObject& holder = GetStage().Copy(*BuildingEmptySceneObject, &*GeneratedBuildings);
        holder.SetName(fmt::format("{} {} - No:{}", region.Name(), kind, ++number));
        return holder;
    };
    const auto toss = [&] { return random.NextInt(0, 2) == 0 ? -1 : 1; };
    const auto drawPieces = [&](const BuildingData& recipe) { return random.NextInt(recipe.minPieces, recipe.maxPieces); };

    for (const Ref<_building>& marker : listOfBuildings) {
        const RegionsData& region = regionOf(marker->Owner());
        SceneObject& holder = makeHolder(region, "Small");
        if (!marker->corner) randFlip = toss();
        Stack house(marker->Owner(), holder, PickFrom(region.buildingColors->Colors, random), randFlip);
        const BuildingData& recipe = *PickFrom(region.SmallBuildings, random);
        AddStoreys(house, recipe, drawPieces(recipe), random);
    }
    for (const Ref<_buildingLarge>& marker : listOfLargeBuildings) {
        const RegionsData& region = regionOf(marker->Owner());
        SceneObject& holder = makeHolder(region, "Large");
        const BuildingData& recipe = *PickFrom(region.LargeBuildings, random);
        const int flip = toss();
        Stack house(marker->Owner(), holder, PickFrom(region.buildingColors->Colors, random), flip);
        AddStoreys(house, recipe, drawPieces(recipe), random);
    }
    for (const Ref<_poi>& marker : listOfPOIs) {
        const RegionsData& region = regionOf(marker->Owner());
        SceneObject& holder = makeHolder(region, "POI");
        const BuildingData& recipe = *PickFrom(region.PointsOfInterest, random);
        const int flip = toss();
        Stack(marker->Owner(), holder, PickFrom(region.buildingColors->Colors, random), flip).Add(recipe.baseParts, random);
    }
}

}  // namespace game
