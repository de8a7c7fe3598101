#include "city/player/hud/SeeThroughPanel.h"

#include "city/core/Health.h"
#include "city/core/Trackers.h"
#include "city/npc/Components.h"
#include "city/player/Components.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/input/Input.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Elements.h"
#include "engine/ui/OnScreen.h"

namespace city {

// A panel through which one sees the living enemies behind it, the player himself, and most of all what he aims at.
class SeeThroughPanel final : public Component {
public:
    bool staysLegible = false;

private:
    bool IsPointedThrough() const {
        const std::optional<Vec2> mouse = Input::Current().CursorPosition();
        return mouse && Owner().Get<ui::Rect>()->letsPointerThrough && ui::ScreenArea(Owner()).Contains(*mouse);
    }
    template <typename... Filters>
    bool Hides(std::optional<Query<const LocalToWorld, Filters...>>& things, float above, float farthest = INFINITY) {
        constexpr float Around = 40;  // pixels: a car is wider than its middle
        World* world = World::FindDefault();
        const SceneCamera* camera = SceneCamera::Main(GetStage());
        if (!world || !camera) return false;
        if (!things) things.emplace(world->Entities());
        const ui::Area panel = ui::ScreenArea(Owner()).Grown(Around * ui::ScreenScale());
        bool hides = false;
        things->Each([&](const LocalToWorld& at) {
            const Vec3 seen = camera->ToScreen(at.Position + Up * above);
            hides |= IsInCity(at.Position) && seen.z > 0 && seen.z < farthest && panel.Contains({seen.x, seen.y});
        });
        return hides;
    }
    // A crosshair that marks nothing lies far below. Its place is rounded.
    static bool IsInCity(const Vec3& place) { return place.y > CrossHairComponent::OutOfSight.y / 2; }
    float WantedOpacity() {
        constexpr float Faint = 0.2f, Legible = 0.55f, Readable = 0.7f;
        constexpr float Near = 30, Chest = 1.2f;  // metres
        const float faintest = staysLegible ? Legible : Faint;
        if (Hides(crossHairs_, 0)) return faintest;
        if (!Hides(onFoot_, Chest, Near) && !Hides(inCars_, Chest, Near) && !Hides(players_, Chest)) return 1;
        return IsPointedThrough() ? faintest : Readable;
    }
    void OnFrame() override {
        constexpr float PerSecond = 6;
        ui::Rect& rect = *Ref(Owner().Get<ui::Rect>());
        const float wanted = WantedOpacity(), step = GetStage().Time.Now().UnscaledDelta * PerSecond;
        rect.opacity = std::clamp(wanted, rect.opacity - step, rect.opacity + step);
    }

    std::optional<Query<const LocalToWorld, On<EnemyNpcTag, AliveTag>>> onFoot_;
    std::optional<Query<const LocalToWorld, On<FiringCarTag, AliveTag>>> inCars_;
    std::optional<Query<const LocalToWorld, On<CrossHairComponent>>> crossHairs_;
    std::optional<Query<const LocalToWorld, On<PlayerTag>>> players_;
};
COMPONENT(SeeThroughPanel) { field("staysLegible", &SeeThroughPanel::staysLegible); }

void LetSeeThrough(SceneObject& panel, bool staysLegible) { panel.Add<SeeThroughPanel>().staysLegible = staysLegible; }

}  // namespace city
