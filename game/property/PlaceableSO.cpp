/*
 * Loads the kinds of things that can be built, sorts them into the levels of a menu and tells
 * whether one fits in a place. Both lookups go through Loaded, which has LoadAll fill the
 * catalogue again once the stage is another one. CheckBox asks the physics scene, on the layers
 * from Obstacles, and names the collider it meets, so that a caller can discount that one and ask
 * again.
 */
#include "game/property/PlaceableSO.h"

#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/scene/AssetsIn.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace game {

ASSET(PlaceableSO) {
    field("uniqueName", &PlaceableSO::uniqueName);
    field("category", &PlaceableSO::category).Help("Levels of the build menu: House/Walls. Empty: it is not listed");
    field("type", &PlaceableSO::type).Help("Floors and walls snap to each other, objects stand where one aims");
    field("size", &PlaceableSO::size).Unit("m").Help("Of an Object");
    field("modelPrefab", &PlaceableSO::modelPrefab).Help("Around its middle, with colliders");
    field("price", &PlaceableSO::price).Range(0, 1'000'000'000);
    field("sellPrice", &PlaceableSO::sellPrice).Range(0, 1'000'000'000);
    field("nextFlight", &PlaceableSO::nextFlight).Help("Of stairs: what is built in their place above them");
}

namespace {

constexpr std::string_view Folder = "World/Buildings";

// LoadAll replaces it as a whole, so what GetCategory returns must not be kept beyond the stage.
struct Catalogue {
    uint32_t Stage = 0;  // that it was loaded in
    std::vector<PlaceableSO*> All;
    PlaceableSO::Category Root;
};
PerPeer<Catalogue> catalogue;

const Catalogue& Loaded() {
    if (catalogue->Stage != Stage::Current().Id()) PlaceableSO::LoadAll();
    return *catalogue;
}

// The first level of a path, which it loses.
std::string_view TakeLevel(std::string_view& path) {
    const std::string_view level = path.substr(0, path.find('/'));
    // The last level has no slash behind it, hence the min. "House/Walls" gives House and leaves
    // Walls; then Walls is given and nothing is left.
    path.remove_prefix(std::min(path.size(), level.size() + 1));
    return level;
}

PlaceableSO::Category& Make(PlaceableSO::Category& parent, std::string_view path) {
    if (path.empty()) return parent;
    const std::string_view name = TakeLevel(path);
    auto found = std::ranges::find(parent.subcategories, name, &PlaceableSO::Category::name);
    // An insertion may move the elements, so the old iterator is no longer good and the one from
    // insert takes its place.
    if (found == parent.subcategories.end())
        found = parent.subcategories.insert(found, PlaceableSO::Category{.name = std::string(name)});
    return Make(*found, path);
}

}  // namespace

void PlaceableSO::LoadAll() {
    Catalogue loaded{.Stage = Stage::Current().Id(), .All = AssetsIn<PlaceableSO>(Folder)};
    for (PlaceableSO* kind : loaded.All) {
        // With an empty path Make would return the root and list the kind there. It can still be
        // found by its name.
        if (!kind->category.empty()) Make(loaded.Root, kind->category).placeableSOs.emplace_back(kind);
        if (kind->sellPrice > kind->price)
            Log::Error("{} can be sold for more than it costs. Lower its sellPrice to {} at most.", kind->Path(), kind->price);
    }
    Log::Detail("{} global categories have been loaded", loaded.Root.subcategories.size());
    *catalogue = std::move(loaded);
}

PlaceableSO* PlaceableSO::GetPlaceableSO(std::string_view uniqueName) {
    const auto& all = Loaded().All;
    const auto found = std::ranges::find(all, uniqueName, &PlaceableSO::uniqueName);
    return found == all.end() ? nullptr : *found;
}

const PlaceableSO::Category* PlaceableSO::GetCategory(std::string_view path) {
    const Category* category = &Loaded().Root;
    while (!path.empty()) {
        const auto found = std::ranges::find(category->subcategories, TakeLevel(path), &Category::name);
        if (found == category->subcategories.end()) return nullptr;
        category = &*found;
    }
    return category;
}

Vec3 PlaceableSO::GetSize(Type type) { return type == Type::Floor ? Vec3(Size, Thickness, Size) : Vec3(Size, Size, Thickness); }

// Triggers don't count, or those that mark where the next floor or wall fits would block it.
QueryFilter PlaceableSO::Obstacles(const SceneObject& inWorld) {
    const uint32_t layers = Layers::MaskOf({"Default", "Post", "Placeable", "PlaceableFloor"});
    return {.Layers = layers, .Triggers = false, .WorldOf = &inWorld};
}

bool PlaceableSO::CarriesMore() const {
    if (type != Type::Wall || !modelPrefab) return type != Type::Object;
    // The top of a part must lie more than 2 - 0.18 = 1.82 m above the middle. One of 4 m around
    // the middle reaches 2 and carries; one of 1 m with its centre at -1.5 ends at -1.
    const auto reachesCeiling = [](const BoxCollider* part) { return part->Center().y + part->Size().y / 2 > Size / 2 - Play; };
    return std::ranges::any_of(modelPrefab->GetAllInChildren<BoxCollider>(/*includeInactive=*/true), reachesCeiling);
}

const Collider* PlaceableSO::CheckBox(const Vec3& position, const Quat& rotation, const SceneObject& inWorld,
                                      std::span<const SceneObject* const> gone) const {
    const auto find = [&](const QueryBox& place, const QueryFilter& filter) -> const Collider* {
        const auto there = OverlapBox(place, filter);
        const auto found = std::ranges::find_if(there, [&](const Collider* each) {
            return std::ranges::none_of(gone, [&](const SceneObject* one) { return each->Owner().IsBelow(*one); });
        });
        return found == there.end() ? nullptr : *found;
    };
    Vec3 box = GetSize();
    // Neighbours share a rim of 0.16 m. Along its wide sides a floor is therefore tested with 4 -
    // 0.16 - 0.18 = 3.66 m: it reaches 1.83 m from its middle, and the next floor begins at 1.84.
    if (type != Type::Object) box = glm::max(box - Thickness, Vec3(Thickness));
    const Collider* inTheWay =
        find({.Center = position, .Half = (box - Play) / 2.0f, .Rotation = rotation}, Obstacles(inWorld));
    if (inTheWay || type != Type::Floor || !modelPrefab) return inTheWay;
    // Steps and the slope of a roof rise above their tile, where furniture, a ceiling or somebody may be.
    QueryFilter above = Obstacles(inWorld);
    above.Layers |= Layers::MaskOf("Player");
    const SceneObject& model = *modelPrefab;
    for (const BoxCollider* part : model.GetAllInChildren<BoxCollider>(/*includeInactive=*/true)) {
        if (part->Size().y <= Thickness && &part->Owner() == &model) continue;  // the tile
        // Turn and middle of the part as seen from the model. The prefab's own position and
        // rotation must drop out before those of the new place are applied.
        const Quat turn = Conjugate(model.Rotation()) * part->Owner().Rotation();
        const Vec3 middle = Conjugate(model.Rotation()) * (part->Owner().Position() - model.Position()) + turn * part->Center();
        // The lower limit is 0.02 m, since a low part would otherwise get a negative size: a
        // height of 0.16 less 0.18 is -0.02.
        const Vec3 size = glm::max(part->Size() - Vec3(Thickness, 0, Thickness) - Play, Vec3(Play - Thickness));
        if (const Collider* met = find({position + rotation * middle, size / 2.0f, rotation * turn}, above)) return met;
    }
    return nullptr;
}

}  // namespace game
