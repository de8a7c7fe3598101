#pragma once

#include "engine/scene/Assets.h"
#include "game/Game.h"

namespace engine {
class Collider;
struct QueryFilter;
}  // namespace engine

namespace game {

// Something that players can build: content/World/Buildings. What stands in a world names it by `uniqueName`.
class PlaceableSO final : public SettingsAsset {
public:
    enum class Type : uint8_t { Object, Floor, Wall };
    // Of floors and walls, in m. Neighbours overlap by the thickness, and a floor lies between a wall and the next one above
    // it.
    static constexpr float Size = 4, Thickness = 0.16f;
    static constexpr float ToNext = Size - Thickness, Storey = Size + Thickness;  // from a floor to those beside and above it

    struct Category {
        std::string name;
        std::vector<Ref<PlaceableSO>> placeableSOs;
        std::vector<Category> subcategories;
    };

    std::string uniqueName;
    std::string category;  // "House/Walls"; empty: no menu lists it
    Type type = Type::Object;
    Vec3 size{1, 1, 1};            // m, of an Object
    Ref<SceneObject> modelPrefab;  // around its middle; also the picture in the menu
    int32_t price = 0, sellPrice = 0;
    Ref<PlaceableSO> nextFlight;  // of stairs: those that lead on from their upper end, and leave them room

    // They are loaded when a stage first asks. The first two give null when there is none.
    static PlaceableSO* GetPlaceableSO(std::string_view uniqueName);
    static const Category* GetCategory(std::string_view path);  // "" is what holds all of them
    static void LoadAll();

    static Vec3 GetSize(Type type);  // of floors and walls
    Vec3 GetSize() const { return type == Type::Object ? size : GetSize(type); }
    bool CarriesMore() const;  // walls do, a railing doesn't
    // What is in its way there, or null. Neighbours that only overlap by their rims are not, nor is what will be gone.
    const Collider* CheckBox(const Vec3& position, const Quat& rotation, const SceneObject& inWorld,
                             std::span<const SceneObject* const> gone = {}) const;
    static constexpr float Play = 0.18f;  // m: two things may overlap by half of it
    static QueryFilter Obstacles(const SceneObject& inWorld);
};

}  // namespace game
