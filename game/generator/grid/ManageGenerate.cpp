#include "game/generator/ManageGenerate.h"

#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/navigation/NavMeshSurface.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Describe.h"
#include "game/generator/CityGen.h"
#include "game/generator/FindInScene.h"

namespace game {

COMPONENT(ManageGenerate) {
    field("generateCity", &ManageGenerate::generateCity).Help("None: the first one in the scene");
    field("aISurface", &ManageGenerate::aISurface).Help("None: the first one in the scene");
    field.Order(-100);  // before everything that asks for blocks, path points or the mesh
}

namespace {

// Hashes what everybody sees of objects (FNV-1a).
class Fingerprint {
public:
    void Add(const SceneObject& object) {
        const Vec3 place = object.Position(), scale = object.Scale();
        AddBytes(object.Name());
        AddBytes(std::array{std::lround(place.x * 100), std::lround(place.y * 100), std::lround(place.z * 100),
                            std::lround(object.EulerAngles().y), std::lround(scale.x * 100), object.IsActive() ? 1L : 0L});
        const auto* look = object.Get<MeshRenderer>();
        if (look) AddBytes(look->mesh), AddBytes(std::array{look->tint.R, look->tint.G, look->tint.B});
    }
    void AddTree(const SceneObject& root) {
        Add(root);
        for (const SceneObject* child : root.Children()) AddTree(*child);
    }
    uint64_t Value() const { return value_; }

private:
    void AddBytes(const auto& values) {
        for (const std::byte byte : std::as_bytes(std::span(values)))
            value_ = (value_ ^ static_cast<uint64_t>(byte)) * 0x100000001B3;
    }
    uint64_t value_ = 0xCBF29CE484222325;
};

// Of road pieces only the place counts, since their lights change.
uint64_t FingerprintOf(const CityGen& city) {
    Fingerprint fingerprint;
    for (const Ref<SceneObject>& holder : {city.GeneratedBlocks, city.Perimeter, city.GeneratedBuildings})
        fingerprint.AddTree(*holder);
    for (const Ref<SceneObject>& holder : {city.intersection_parent, city.routes_parent}) {
        if (!holder) continue;
        for (const SceneObject* road : holder->Children()) fingerprint.Add(*road);
    }
    return fingerprint.Value();
}

}  // namespace

void ManageGenerate::OnStart() {
    if (!generateCity) generateCity = FindFirstInScene<CityGen>(*this);
    if (!aISurface) aISurface = FindFirstInScene<NavMeshSurface>(*this);
    GenerateCity();
    StartRoutine(Finish());
}

// Trees and the like are placed by start hooks of their own, which are due after this one.
Routine ManageGenerate::Finish() {
    co_await NextFrame();
    const CityGen& city = *generateCity;
    fingerprint = FingerprintOf(city);
    Log::Information("{}: {} blocks and {} houses, fingerprint {:016x}", city.Name(), city.listOfBlocks.size(),
                     city.GeneratedBuildings->ChildCount(), fingerprint);
    // One mesh after the other: where many instances open at once, frames would become long for all who play.
    static PerPeer<Ref<ManageGenerate>> builder;
    while (*builder && !(*builder)->navMeshCreated()) co_await NextFrame();
    *builder = *this;
    GenerateNavMesh();
}

void ManageGenerate::GenerateCity() {
    CityGen& city = *generateCity;
    city.ClearBuildings();
    city.ClearBlocks();
    city.ClearPerimeter();
    city.CleanRoad();
    city.Generate();
    city.GenerateBuildings();
}

void ManageGenerate::GenerateNavMesh() { aISurface->BeginBuild(); }

bool ManageGenerate::navMeshCreated() const { return aISurface && aISurface->IsBuilt(); }

}  // namespace game
