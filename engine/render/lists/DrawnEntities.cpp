/*
 * Turns entities that have a place and a mesh into instances of a MeshList, on several threads.
 * AddEntities gets them in runs, and for each run a ChunkExtras looks at the first entity to learn
 * which value columns and drawers apply to the rest. Each entity then fills an InstanceDraft with
 * its tint, its own values, the work of the drawers and the columns. Placing the draft comes last,
 * as that is what lists it.
 */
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
            const auto* record = static_cast<const std::byte*>(entities.TryGet(first, bound->Type()));
            if (!record) continue;
            // Cells start at the bound member of the first record and lie one whole record apart:
            // with 16 bytes bound at offset 4, rows are read at bytes 4, 20 and 36.
            const Column column{bound->Id, bound->Count, {record + bound->Offset, bound->Type().Size}};
            (bound->Id.IsStandard() ? standard_ : ofPieces_).push_back(column);
        }
        for (const auto& drawer : drawers) {
            const ComponentType* mark = drawer->DressesEntitiesWith();
            if (mark && entities.Has(first, *mark)) Dressers.push_back(drawer.get());
        }
    }
    // Rows count from that of the first entity.
    void SetValues(InstanceDraft& draft, size_t row) {
        for (const Column& column : standard_)
            draft.Set(column.Name, NamedValue(std::span(column.Cells.At(row), static_cast<size_t>(column.Count))));
        // Standard values are set even without a shader piece; the others have no slot to go to
        // then.
        if (!draft.Shader()) return;
        if (draft.Shader() != plannedFor_) Plan(*draft.Shader());
        for (const Copy& copy : plan_) draft.SetNumber(copy.To, *copy.From.At(row));
    }

    std::vector<SceneDrawer*> Dressers;

private:
    struct Floats {
        const std::byte* First;
        size_t Stride;
        const float* At(size_t row) const { return reinterpret_cast<const float*>(First + row * Stride); }
    };
    struct Column {
        ValueId Name;
        int Count;
        Floats Cells;
    };
    struct Copy {
        Floats From;
        int To;
    };

    // Where each number comes from that the piece reads. Neighbours mostly have the same piece.
    void Plan(const ShaderPiece& piece) {
        // Static, because the plan keeps its address. With a stride of 0 every row reads this same
        // zero.
        static constexpr float Missing = 0;
        plannedFor_ = &piece;
        plan_.clear();
        for (const auto& [name, count, cells] : ofPieces_) {
            const ShaderPiece::Slot slot = piece.SlotOf(name);
            for (int i = 0; i < slot.Count; ++i) {
                // A slot of 4 numbers and a column of 3 give three copies from the cells and one
                // from Missing.
                const Floats from = i < count ? Floats{cells.First + static_cast<size_t>(i) * sizeof(float), cells.Stride}
                                              : Floats{reinterpret_cast<const std::byte*>(&Missing), 0};
                plan_.push_back({from, slot.First + i});
            }
        }
    }

    std::vector<Column> standard_, ofPieces_;
    const ShaderPiece* plannedFor_ = nullptr;
    std::vector<Copy> plan_;
};

}  // namespace

void AddEntities(MeshList& list, EntityManager& entities, std::span<const std::unique_ptr<SceneDrawer>> drawers) {
    Query<const LocalToWorld, const MeshReference, Maybe<const MeshTint>, Maybe<const MeshLayer>, Maybe<const MeshStretch>,
          Maybe<const MeshValue>, Absent<DrawnByItsObject>>
        seen(entities);
    seen.ParallelInRuns([&](Entity first) {
        return [&, extras = ChunkExtras(entities, first, drawers), firstPlace = &entities.Get<LocalToWorld>(first)](
                   Entity entity, const LocalToWorld& stored, const MeshReference& look, const MeshTint* tint,
                   const MeshLayer* layer, const MeshStretch* stretch, std::span<const MeshValue> values) mutable {
            if (!list.Shows(layer ? layer->Value : 0)) return;
            InstanceDraft draft(list, look.Mesh, look.Material);
            if (tint) draft.Paint(tint->Value);
            for (const MeshValue& value : values) draft.Set(value.Name, value.Value);
            LocalToWorld dressed = stored;
            // Drawers work on a copy of the place and on the draft, so they must be done before
            // AddAt reads both.
            for (SceneDrawer* dresser : extras.Dressers) dresser->Dress(entities, entity, dressed, draft);
            const LocalToWorld& at = extras.Dressers.empty() ? stored : dressed;  // a fresh copy is slow to read
            // The places of a run lie side by side, so the difference of the pointers is the row:
            // 2 for the third entity.
            extras.SetValues(draft, static_cast<size_t>(&stored - firstPlace));
            // LocalToWorld has a single scale, so a stretched entity goes in as a Placement
            // instead.
            if (stretch) draft.AddAt(Placement::Of(at.Position, at.Rotation, Vec3(at.Scale)).ToWorld(stretch->Value));
            else draft.AddAt(at);
        };
    });
}

}  // namespace engine
