#include "engine/render/DebugLayers.h"
#include "engine/scene/Stage.h"
#include "game/civilians/Pedestrian.h"
#include "game/civilians/StateHandler.h"
#include "game/generator/WaypointLogger.h"

namespace game {

namespace {

constexpr Color ByLinks[] = {Rgb(0xFF0000), Rgb(0xFFEB04), Rgb(0x00FF00), Rgb(0xFF00FF), Rgb(0x008000)};

void DrawCivilians(LayerCanvas& canvas, World&, const Camera&) {
    constexpr Vec3 Above{0, 0.1f, 0}, Head{0, 2.1f, 0};
    const Stage& stage = Stage::Current();
    DrawList& list = canvas.Shapes;
    for (const WaypointLogger* point : stage.FindAll<WaypointLogger>()) {
        const Vec3 place = point->Owner().Position() + Above;
        list.Disc(place, 0.6f, ByLinks[std::min(point->waypoints.size(), std::size(ByLinks) - 1)]);
        for (const Ref<WaypointLogger>& next : point->waypoints) {
            if (next) list.Line(place, (place + next->Owner().Position()) / 2.0f, Rgb(0x00FF00), 0.12f);
        }
    }
    for (const StateHandler* handler : stage.FindAll<StateHandler>()) {
        if (!handler->Enabled()) continue;
        const Vec3 place = handler->Owner().Position();
        const Pedestrian* leader = handler->Leader();
        list.Text(place + Head, handler->currentState->Name(), Rgb(0xFFFFFF));
        if (leader) list.Line(place + Above, leader->Owner().Position() + Above, Rgb(0xFFFFFF), 0.05f);
        if (handler->currentTarget)
            list.Line(place + Up, handler->currentTarget->Owner().Position() + Up, Rgb(0xFF0000), 0.05f);
    }
}
DEBUG_LAYER("civilians", "Their footpaths and groups, what each one does, and whom it dislikes", DrawCivilians);

}  // namespace

}  // namespace game
