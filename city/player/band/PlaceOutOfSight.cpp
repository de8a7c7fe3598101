#include "city/player/band/PlaceOutOfSight.h"

#include "engine/navigation/Navigation.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Stage.h"

namespace city {

bool IsSeen(const Vec3& feet) {
    constexpr float Border = 0.1f, HeadHeight = 1.8f;  // shares of the screen, metres
    constexpr float Noticed = 65;                      // metres: nobody misses who was so far down the street
    const SceneCamera* camera = SceneCamera::Main(Stage::Current());
    const auto isOnScreen = [&](const Vec3& point) {
        const Vec3 at = camera->ToViewport(point);
        return at.z > 0 && at.z < Noticed && std::max(std::abs(at.x - 0.5f), std::abs(at.y - 0.5f)) < 0.5f + Border;
    };
    return camera && (isOnScreen(feet) || isOnScreen(feet + Up * HeadHeight));
}

std::optional<Vec3> FindPlaceOutOfSight(const Vec3& player, const Vec3& comer, float nearest) {
    constexpr float Range = 30, Step = 10, Reach = 6;  // metres
    constexpr float Turns[] = {0, 45, -45, 90, -90, 135, -135, 180};
    const NavFilter offTheRoad{.Areas = AllNavAreas & ~MaskOf(NavArea::Road)};
    const Vec3 way = NormalizedSafe(Flat(comer - player));
    for (float distance = nearest; distance <= nearest + Range; distance += Step) {
        for (const float turn : Turns) {
            const auto place = Navigation::NearestPoint(player + AngleAxis(turn, Up) * way * distance, Reach, offTheRoad);
            // Many blocks have a court without a way out.
            if (place && !IsSeen(*place) && Navigation::Plan(*place, player).Status == NavPathStatus::Complete) return place;
        }
    }
    return std::nullopt;
}

}  // namespace city
