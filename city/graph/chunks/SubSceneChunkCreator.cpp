/*
 * Sorts the objects of a scene into square chunks and bakes each chunk into a section of its own.
 * Create finds the objects by tag or layer and fills chunkData, which the methods that switch or
 * clear the sources then work on. The baker runs Create itself and leaves one extra entity for
 * each chunk, with its member entities and its extent. After baking, a system numbers these chunks
 * and hands the number on to the members.
 */
#include "city/graph/SubSceneChunkCreator.h"

#include "city/core/BakerExtension.h"
#include "city/core/HashMapHelper.h"
#include "city/graph/EntityRootSubsceneGenerator.h"
#include "city/graph/SectionObjectAuthoring.h"
#include "city/ground/CityBlock.h"
#include "engine/baking/Baking.h"
#include "engine/base/Log.h"
#include "engine/entities/System.h"
#include "engine/physics/PhysicsAuthoring.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/NamedNumbers.h"
#include "engine/scene/Stage.h"

#include <bit>

namespace city {

RECORD(PostProcessData) {
    field("ComponentTypeName", &PostProcessData::ComponentTypeName);
    field("PostProcessType", &PostProcessData::PostProcessType);
}
COMPONENT(SubSceneChunkCreator) {
    using T = SubSceneChunkCreator;
    field("chunkSize", &T::chunkSize).Range(1, 10000).Unit("m");
    field("positionSourceType", &T::positionSourceType).Help("Which point of an object decides its chunk");
    field("objectFindMethod", &T::objectFindMethod);
    field("targetTag", &T::targetTag).Help("The blocks of a city have the tag \"Block\"");
    field("targetLayer", Named<Layers::Names>(&T::targetLayer));

    field("entityRootSubsceneGenerator", &T::entityRootSubsceneGenerator).Hidden();
    field("disableSourceObjectType", &T::disableSourceObjectType).Hidden();
    field("assignNewLayer", &T::assignNewLayer).Hidden();
    field("newObjectLayer", Named<Layers::Names>(&T::newObjectLayer)).Hidden();
    field("copyPhysicsShapes", &T::copyPhysicsShapes).Hidden();
    field("physicsShapesIsCopied", &T::physicsShapesIsCopied).Hidden();
    field("postProcessNewObject", &T::postProcessNewObject).Hidden();
    field("postProcessDatas", &T::postProcessDatas).Hidden();
}

namespace {

// A box with centre 10 and size 4 on an axis adds 8 and 12. Without any renderer the box stays
// undefined, which GetObjectPosition relies on.
void IncludeMeshes(Bounds& box, const SceneObject& object) {
    for (const MeshRenderer* renderer : object.GetAllInChildren<MeshRenderer>()) {
        const MeshBounds mesh = renderer->Bounds();
        box.Include(mesh.Center - mesh.Size * 0.5f);
        box.Include(mesh.Center + mesh.Size * 0.5f);
    }
}

// All that can be seen or touched of an object, and of those below it.
void IncludeExtent(Bounds& box, const SceneObject& object) {
    IncludeMeshes(box, object);
    for (const PhysicsShapeAuthoring* part : object.GetAllInChildren<PhysicsShapeAuthoring>()) {
        // A plane has no end and would stretch the chunk's extent over everything.
        if (part->type == ShapeType::Plane) continue;
        const SceneObject& holder = part->Owner();
        // Scale goes into the shape itself; position and rotation are applied only when its bounds
        // are taken.
        const SolidBounds shape = part->Shape({}, holder.Scale()).BoundsAt({holder.Position(), holder.Rotation()});
        if (!shape.IsFinite()) continue;
        box.Include(shape.Min);
        box.Include(shape.Max);
    }
    for (const CityBlock* block : object.GetAllInChildren<CityBlock>()) {
        // Share() reads through Layout, so a block without one has to be left out first.
        if (!block->Layout) continue;
        box.Include(AtHeight(block->Share().Bounds.Low));
        box.Include(AtHeight(block->Share().Bounds.High, block->Share().Height));
    }
}

}  // namespace

void SubSceneChunkCreator::Create() {
    // Starts anew, so that a second call lists no object twice. The search passes over inactive
    // objects, so sources that were switched off as a whole must be switched on again before this,
    // or they are lost to the chunks.
    chunkData.clear();
    for (SceneObject* object : TryToFindObjects()) {
        const std::vector<MeshRenderer*> renderers = object->GetAllInChildren<MeshRenderer>();
        const int key = GetOrAddChunk(GetObjectPosition(*object));
        chunkData[key].ChunkObjects.push_back({object, {renderers.begin(), renderers.end()}});
    }
}

// The minimum and maximum grow around the positions of the objects, not around their meshes, so
// they are no bounds of what can be seen.
int SubSceneChunkCreator::GetOrAddChunk(const Vec3& position) {
    const int key = HashMapHelper::GetHashMapPosition(position, chunkSize);
    SceneChunkData& chunk = chunkData[key];
    chunk.MinPosition = glm::min(chunk.MinPosition, Flat(position));
    chunk.MaxPosition = glm::max(chunk.MaxPosition, Flat(position));
    return key;
}

// With MeshCenter this is the middle of the box around all meshes: from 2 to 10 on an axis gives
// 6. An object without meshes falls back to its own position.
Vec3 SubSceneChunkCreator::GetObjectPosition(const SceneObject& object) const {
    Bounds meshes;
    if (positionSourceType == PositionSourceType::MeshCenter) IncludeMeshes(meshes, object);
    return Flat(meshes.IsDefined() ? (meshes.Min + meshes.Max) * 0.5f : object.Position());
}

std::vector<SceneObject*> SubSceneChunkCreator::TryToFindObjects() const {
    const auto isWanted = [&](const SceneObject& object) {
        // targetLayer is a mask with one bit for each layer: 256 >> 8 & 1 is 1, so 256 wants layer
        // 8.
        if (objectFindMethod == SearchType::ByLayer) return (targetLayer >> object.Layer() & 1) != 0;
        // An empty target finds nothing, rather than each object without a tag.
        return !targetTag.empty() && object.Tag() == targetTag;
    };
    // What lies below a found object goes with it.
    std::vector<SceneObject*> found;
    // A lambda cannot name itself, so it is handed to itself as `self` to go down the tree.
    const auto search = [&](const auto& self, std::span<SceneObject* const> objects) -> void {
        for (SceneObject* object : objects) {
            // Leaves out the whole branch below as well.
            if (!object->IsActive()) continue;
            if (isWanted(*object)) found.push_back(object);
            else self(self, object->Children());
        }
    };
    if (const Scene* scene = Owner().GetScene()) search(search, scene->Roots());
    return found;
}

void SubSceneChunkCreator::SwitchSceneObjects(bool isActive) {
    using enum DisableSourceObjectType;
    for (const auto& [key, chunk] : chunkData) {
        for (const auto& [object, renderers] : chunk.ChunkObjects) {
            // Switching the object takes all below it along. Otherwise only its renderers change
            // and the object stays active; one without renderers is then not touched at all.
            if (disableSourceObjectType == Parent || (disableSourceObjectType == ParentIfNoMesh && renderers.empty())) {
                // The object may have been destroyed since Create listed it.
                if (object) object->SetActive(isActive);
                continue;
            }
            for (const auto& renderer : renderers)
                if (renderer) renderer->SetEnabled(isActive);
        }
    }
}

void SubSceneChunkCreator::PostProcessNewObject(SceneObject& copy) const {
    // Turns the mask into an index: 256 has a bit width of 9, which gives layer 8. With several
    // bits the highest counts. An empty mask would give -1, hence the test.
    if (assignNewLayer && newObjectLayer != 0) copy.SetLayer(std::bit_width(newObjectLayer) - 1);
    if (!postProcessNewObject) return;
    const std::vector<Component*> found = copy.GetAllInChildren<Component>(/*includeInactive=*/true);
    // Destroying one component, or its whole object, can take others in this list with it. As
    // references they can be tested before use; bare pointers would dangle.
    for (const Ref<Component>& component : std::vector<Ref<Component>>(found.begin(), found.end())) {
        if (!component) continue;
        // If a type name is listed twice, the first entry counts.
        const auto step = std::ranges::find(postProcessDatas, component->Type().Name, &PostProcessData::ComponentTypeName);
        if (step == postProcessDatas.end()) continue;
        if (step->PostProcessType == PostProcessType::DeleteObject) DestroyNow(&component->Owner());
        else DestroyNow(component.Get());
    }
}

bool SubSceneChunkCreator::CreationIsAvailable() const {
    // The generator that was assigned goes before the first one in the stage.
    const EntityRootSubsceneGenerator* generator =
        entityRootSubsceneGenerator ? entityRootSubsceneGenerator.Get() : GetStage().FindFirst<EntityRootSubsceneGenerator>();
    return !(copyPhysicsShapes && generator && generator->physicsShapesIsCopied);
}

void SubSceneChunkCreator::ClearButton() {
    // Has to come before the clearing, since chunkData is the only record of what to switch on
    // again.
    SwitchSceneObjects(true);
    chunkData.clear();
}

// --- baking ---

namespace {

struct ChunkBakingData : BuildTime {
    std::vector<Entity> Members;
    Bounds Extent;
};

}  // namespace

BAKER(SubSceneChunkCreator) {
    authoring.Create();
    if (authoring.chunkData.empty())
        Log::Warning("{}: no object has the tag or the layer that it looks for, so there are no chunks", authoring.Name());
    for (const auto& [key, chunk] : authoring.chunkData) {
        ChunkBakingData data;
        for (const ChunkObjectData& object : chunk.ChunkObjects) {
            // Takes the entities of the whole tree, since the search did not go below a found
            // object.
            std::ranges::copy(EntitiesOfTree(baker, *object.SourceObject), std::back_inserter(data.Members));
            IncludeExtent(data.Extent, *object.SourceObject);
        }
        baker.Add(baker.Extra(), data);
    }
}

// Numbers the chunks after the sections of the roads. What goes with the roads stays with them.
struct SubSceneChunkBakingSystem : System {
    Query<const ChunkBakingData> chunks_{Required};
    Query<const SectionCarrier> sections_;

    void OnUpdate() override {
        EntityManager& entities = Entities();
        int section = 0;
        // Begins at the highest number in use: after 4 the chunks get 5, 6 and so on. Without
        // other sections the first gets 1, never 0, which StreamingSceneSystem passes over.
        sections_.Each([&](const SectionCarrier& other) { section = std::max(section, other.Section); });
        for (const Entity chunk : chunks_.Snapshot()) {
            // Held by value, and the chunks as a snapshot, because the loop adds components to
            // these same entities.
            const ChunkBakingData data = entities.Get<ChunkBakingData>(chunk);
            entities.Add(chunk, SectionCarrier{.Section = ++section, .Extent = data.Extent});
            for (const Entity object : data.Members) {
                // An entity that already has a section keeps it. That also holds when the same
                // entity turns up twice, here or in a later chunk.
                for (const Entity member : {object, BakerExtension::GetEntity(entities, object)})
                    if (!entities.Has<SceneSection>(member)) entities.Add(member, SceneSection{.Section = section});
            }
        }
    }
};
SYSTEM(SubSceneChunkBakingSystem).In<PostBakingGroup>().WithWorld();

}  // namespace city
