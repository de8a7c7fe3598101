#include "engine/render/lists/DrawnEntities.h"

#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"

namespace engine {

INSTANCE_VALUE(MeshPaneOpacity, "_PaneOpacity");

namespace {

// The columns of a chunk that hold named values, and the drawers that dress its entities. Which there are is only known at
// run time, so a query cannot name them.
class ChunkExtras {
public:
    ChunkExtras(const EntityManager& entities, Entity first, std::span<const std::unique_ptr<SceneDrawer>> drawers) {
        for (const BoundValue* bound : BoundValue::All()) {
            if (const void* record = entities.TryGet(first, bound->Type()))
                columns_.push_back({bound->Id, static_cast<size_t>(bound->Count),
                                    static_cast<const std::byte*>(record) + bound->Offset, bound->Type().Size});
        }
        for (const auto& drawer : drawers) {
            const ComponentType* mark = drawer->DressesEntitiesWith();
            if (mark && entities.Has(first, *mark)) Dressers.push_back(drawer.get());
        }
    }
    // Rows count from that of the first entity.
    void SetValues(InstanceDraft& draft, size_t row) const {
        for (const Column& column : columns_)
            draft.SetNumbers(column.Name, {reinterpret_cast<const float*>(column.First + row * column.Stride), column.Count});
    }

    std::vector<SceneDrawer*> Dressers;

private:
    struct Column {
        ValueId Name;
        size_t Count;
        const std::byte* First;
        size_t Stride;
    };
    std::vector<Column> columns_;
};

}  // namespace

void AddEntities(MeshList& list, EntityManager& entities, std::span<const std::unique_ptr<SceneDrawer>> drawers) {
    Query<const LocalToWorld, const MeshReference, Maybe<const MeshTint>, Maybe<const MeshLayer>, Maybe<const MeshStretch>,
          Maybe<const MeshValue>, Absent<DrawnByItsObject>>
        seen(entities);
    seen.ParallelInRuns([&](Entity first) {
        return [&, extras = ChunkExtras(entities, first, drawers), firstPlace = &entities.Get<LocalToWorld>(first)](
                   Entity entity, const LocalToWorld& stored, const MeshReference& look, const MeshTint* tint,
                   const MeshLayer* layer, const MeshStretch* stretch, std::span<const MeshValue> values) {
            if (!list.Shows(layer ? layer->Value : 0)) return;
            InstanceDraft draft(list, look.Mesh, look.Material);
            if (tint) draft.Paint(tint->Value);
            for (const MeshValue& value : values) draft.Set(value.Name, value.Value);
            LocalToWorld at = stored;
            for (SceneDrawer* dresser : extras.Dressers) dresser->Dress(entities, entity, at, draft);
            extras.SetValues(draft, static_cast<size_t>(&stored - firstPlace));
            const Placement place = Placement::Of(at.Position, at.Rotation, Vec3(at.Scale));
            draft.AddAt(stretch ? place.ToWorld(stretch->Value) : place);
        };
    });
}

}  // namespace engine
