#include "engine/render/DebugLayers.h"
#include "engine/scene/Stage.h"
#include "game/bots/AIWaypointSystem.h"
#include "game/bots/PlayerAI.h"

namespace game {

namespace {

void DrawBots(LayerCanvas& canvas, World&, const Camera&) {
    constexpr Vec3 Above{0, 0.1f, 0};
    constexpr Color ForCars = Rgb(0xFFEB04), OnFoot = Rgb(0x00FF00), Fear = Rgb(0xFF0000, 0.25f);
    for (const AIWaypointSystem* point : Stage::Current().FindAll<AIWaypointSystem>()) {
        const Color color = point->isCarWaypoint ? ForCars : OnFoot;
        const Vec3 place = point->Owner().Position() + Above;
        canvas.Shapes.Disc(place, 0.5f, color);
        for (const Ref<SceneObject>& next : point->nextWaypoints)
            if (next) canvas.Shapes.Arrow(place, next->Position() + Above, color, 0.12f);
    }
    for (const PlayerAI* bot : Stage::Current().FindAll<PlayerAI>()) {
        if (!bot->isSetAsAi) continue;
        const Vec3 place = bot->Owner().Position() + Above;
        canvas.Shapes.Disc(place, bot->weaponCheckSphere, Fear);
        if (bot->Destination()) canvas.Shapes.Line(place, bot->Destination()->Position() + Above, Rgb(0xFFFFFF), 0.05f);
    }
}
DEBUG_LAYER("bots", "Their waypoints, how far they see weapons, and on a server where they go", DrawBots);

}  // namespace

}  // namespace game
