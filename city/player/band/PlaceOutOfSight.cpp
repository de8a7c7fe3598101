#include "city/player/band/PlaceOutOfSight.h"

#include "engine/navigation/Navigation.h"
#include "engine/physics/Queries.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Stage.h"

namespace city {

bool IsPersonSeen(const Vec3& feet) {
    constexpr float Border = 0.1f, HeadHeight = 1.8f;  // shares of the screen, metres
    constexpr float Noticed = 65;                      // metres: nobody misses who was so far down the street
    const SceneCamera* camera = SceneCamera::Main(Stage::Current());
    const auto isOnScreen = [&](const Vec3& point) {
        const Vec3 at = camera->ToViewport(point);
        return at.z > 0 && at.z < Noticed && std::max(std::abs(at.x - 0.5f), std::abs(at.y - 0.5f)) < 0.5f + Border;
    };
    return camera && (isOnScreen(feet) || isOnScreen(feet + Up * HeadHeight));
}

// Also from a player who turns round.
static bool IsBehindHouse(const Vec3& feet, const Vec3& player) {
    constexpr float EyeHeight = 1.7f;
    const QueryFilter houses{.Layers = Layers::MaskOf("Default"), .Triggers = false};
    return CastLine(player + Up * EyeHeight, feet + Up * EyeHeight, houses).has_value();
}

std::optional<Vec3> FindPlaceOutOfSight(const Vec3& player, const Vec3& comer, float nearest) {
    constexpr float Range = 30, Step = 10, Reach = 6;  // metres
    constexpr float Turns[] = {0, 45, -45, 90, -90, 135, -135, 180};
    constexpr float FarthestTurn = 90;  // for the sake of a house: from behind nobody catches a runner
    const NavFilter offTheRoad{.Areas = AllNavAreas & ~MaskOf(NavArea::Road)};
    const Vec3 way = NormalizedSafe(Flat(comer - player));
    for (float distance = nearest; distance <= nearest + Range; distance += Step) {
        std::optional<Vec3> inTheOpen;
        for (const float turn : Turns) {
            const auto place = Navigation::NearestPoint(player + AngleAxis(turn, Up) * way * distance, Reach, offTheRoad);
            if (!place || IsPersonSeen(*place)) continue;
            const bool isHidden = std::abs(turn) <= FarthestTurn && IsBehindHouse(*place, player);
            if (!isHidden && inTheOpen) continue;
            // Many blocks have a court without a way out.
            if (Navigation::Plan(*place, player).Status != NavPathStatus::Complete) continue;
            if (isHidden) return place;
            inTheOpen = place;
        }
        if (inTheOpen) return inTheOpen;
    }
    return std::nullopt;
}

}  // namespace city
