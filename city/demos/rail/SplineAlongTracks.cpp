#include "city/demos/rail/CustomTrain.h"
#include "city/road/Path.h"
#include "city/road/RoadPicture.h"
#include "city/run/CityBuilder.h"
#include "city/transport/TrafficRoute.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

namespace city {

namespace {

std::vector<Vec3> PointsOf(const TrafficRoute& line) {
    constexpr float Longest = 8;  // metres: a curve through fewer knots would leave the straights
    std::vector<Vec3> points;
    for (const Ref<Path>& path : line.routes) {
        for (size_t i = 1; i < path->wayPoints.size(); ++i) {
            const Vec3 from = path->wayPoints[i - 1]->Owner().Position(), to = path->wayPoints[i]->Owner().Position();
            const int steps = std::max(1, static_cast<int>(std::ceil(Distance(from, to) / Longest)));
            for (int step = 0; step < steps; ++step)
                points.push_back(Lerp(from, to, static_cast<float>(step) / static_cast<float>(steps)));
        }
    }
    return points;
}

}  // namespace

// Gives the railway of the scene's city to a train of its own: lays the spline beside it along the tracks, puts the train
// there, and takes the line's trains away.
struct SplineAlongTracks : SceneBuilder {
    Ref<CustomTrainController> train;

    void BuildScene() override {
        const CityBuilder* city = CityBuilder::Of(*Owner().GetScene());
        const auto lines = city ? city->SubScene().GetAllInChildren<TrafficPublicRoute>() : std::vector<TrafficPublicRoute*>();
        const auto railway = std::ranges::find_if(
            lines, [](const TrafficPublicRoute* line) { return !line->routes.empty() && IsTrack(*line->routes.front()); });
        if (railway == lines.end()) return Log::Error("{}: there are no tracks. Give the city's plan a train.", Name());

        auto& spline = *Ref(Owner().Get<SplineContainer>());
        spline.knots.clear();
        for (const Vec3& point : PointsOf(**railway)) spline.knots.push_back(Owner().ToLocal(point));
        DestroyNow(&(*railway)->Owner());
        train->PlaceTrain();

        // It begins to brake when it enters the station's trigger, so that lies ahead of the platform.
        for (TrainStation* station : city->Root().GetAllInChildren<TrainStation>(/*includeInactive=*/true)) {
            SceneObject& trigger = station->Owner();
            trigger.SetPosition(trigger.Position() - trigger.Forward() * train->locomotiveEngine->BrakingDistance());
        }
    }
};
COMPONENT(SplineAlongTracks) {
    field("train", &SplineAlongTracks::train);
    field.Order(1);  // after the city's builder
}

}  // namespace city
