// A little traffic on the roads that the player has laid. It is scenery, and no part of a city's: each car follows the line of
// a path to its end, and goes on where another one begins.
#include "city/demos/tiles/RuntimeSegment.h"
#include "city/road/Path.h"
#include "engine/base/Random.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/things/CarPaint.h"

#include <algorithm>
#include <numeric>

namespace city::tiles {

namespace {

constexpr float Gap = 8, WheelBase = 2.7f;  // metres: between the front axles of two cars; between those of one car

struct Line {
    Ref<Path> Of;
    std::vector<Vec3> Points;
    float Length = 0;
    const TrafficLightCrossroad* Junction = nullptr;  // that it crosses; null: a plain road
    std::vector<size_t> Next;

    Vec3 At(float distance) const {
        size_t i = 1;
        for (; i + 1 < Points.size(); ++i) {
            const float part = Distance(Points[i - 1], Points[i]);
            if (distance <= part) break;
            distance -= part;
        }
        const Vec3 way = Points[i] - Points[i - 1];
        return Points[i - 1] + way * (distance / std::max(engine::Length(way), 0.01f));
    }
};

struct TileCar {
    Ref<SceneObject> Looks;
    std::vector<size_t> Route;  // the line that it is on, and those after it, as far as the first plain road
    float Done = 0;             // metres of the first one
    float Speed = 0;            // m/s
    Vec3 Rear{0, 0, 0};         // the middle of its rear axle, which is drawn after the front one
};

}  // namespace

class TileTraffic final : public Component {
public:
    void OnFrame() override {
        FindRoads();
        const float seconds = GetStage().Time.Now().Delta;
        const auto wanted = static_cast<size_t>(std::min(roadLength_ / RoadOfACar, MostCars));
        if (cars_.size() < wanted) AddCar();
        for (TileCar& car : cars_) Drive(car, seconds);
    }

private:
    static constexpr float RoadOfACar = 40, MostCars = 60;  // metres of a lane; cars

    void FindRoads() {
        std::vector<Ref<RuntimeSegment>> placed;
        for (RuntimeSegment* segment : GetStage().FindAll<RuntimeSegment>())
            if (segment->Placed()) placed.emplace_back(segment);
        if (placed == placed_) return;
        placed_ = std::move(placed);
        const std::vector<Line> before = std::exchange(lines_, {});
        for (const Ref<RuntimeSegment>& segment : placed_) {
            for (const Ref<Path>& path : segment->paths)
                if (path && path->wayPoints.size() > 1) AddLine(*path);
        }
        Join();
        KeepCars(before);
    }

    void AddLine(Path& path) {
        Line line{.Of = path, .Points = path.WaypointPositions()};
        for (size_t i = 1; i < line.Points.size(); ++i) line.Length += Distance(line.Points[i - 1], line.Points[i]);
        if (path.EnterOfCrossroad()) line.Junction = path.GetParent();
        lines_.push_back(std::move(line));
    }

    // A line that leads nowhere is none for cars, nor is one that leads only to such lines.
    void Join() {
        constexpr float Near = 1;  // metres
        std::vector<size_t> byStart(lines_.size());
        std::iota(byStart.begin(), byStart.end(), size_t{0});
        const auto startOf = [this](size_t line) { return lines_[line].Points.front().x; };
        std::ranges::sort(byStart, {}, startOf);
        for (Line& line : lines_) {
            const Vec3& end = line.Points.back();
            for (auto next = std::ranges::lower_bound(byStart, end.x - Near, {}, startOf);
                 next != byStart.end() && startOf(*next) < end.x + Near; ++next) {
                if (Distance(lines_[*next].Points.front(), end) < Near) line.Next.push_back(*next);
            }
        }
        for (bool isDone = false; !std::exchange(isDone, true);) {
            for (Line& line : lines_)
                isDone &= std::erase_if(line.Next, [this](size_t next) { return lines_[next].Next.empty(); }) == 0;
        }
        roadLength_ = 0;
        for (const Line& line : lines_) roadLength_ += line.Next.empty() || line.Junction ? 0 : line.Length;
    }

    // Who drove on a road that is gone is gone, too.
    void KeepCars(std::span<const Line> before) {
        std::erase_if(cars_, [&](TileCar& car) {
            const auto now = std::ranges::find(lines_, before[car.Route.front()].Of, &Line::Of);
            const bool stays = now != lines_.end() && !now->Next.empty();
            car.Route = {static_cast<size_t>(now - lines_.begin())};
            if (stays) LookAhead(car);
            else Destroy(car.Looks.Get());
            return !stays;
        });
    }

    void AddCar() {
        constexpr const char* Models[] = {"Saloon", "Estate", "Hatchback", "Taxi", "Pickup"};
        const auto line = static_cast<size_t>(random_.NextInt(0, static_cast<int>(lines_.size())));
        const Vec3 place = lines_[line].Points.front();
        if (lines_[line].Next.empty() || lines_[line].Junction) return;
        if (std::ranges::any_of(cars_, [&](const TileCar& other) { return Distance(other.Rear, place) < 2 * Gap; })) return;

        SceneObject& object = GetStage().Create("Car", &Owner());
        auto& looks = object.Add<MeshRenderer>();
        looks.mesh = Models[random_.NextInt(0, std::size(Models))];
        looks.tint = UsualPaint(looks.SharedMesh(), random_.NextUInt());
        const Vec3 way = Normalized(lines_[line].At(1) - place);
        cars_.push_back({.Looks = object, .Route = {line}, .Rear = place - way * WheelBase});
        LookAhead(cars_.back());
    }

    void LookAhead(TileCar& car) {
        constexpr size_t Longest = 8;
        while (car.Route.size() < Longest && (car.Route.size() < 2 || lines_[car.Route.back()].Junction)) {
            const std::vector<size_t>& next = lines_[car.Route.back()].Next;
            car.Route.push_back(next[static_cast<size_t>(random_.NextInt(0, static_cast<int>(next.size())))]);
        }
    }

    void Drive(TileCar& car, float seconds) {
        constexpr float Fastest = 9, SpeedingUp = 3, Braking = 8, BeforeTheJunction = 2;  // m/s, m/s², m
        const Line& line = lines_[car.Route.front()];
        float room = RoomAhead(car);
        if (!line.Junction && lines_[car.Route[1]].Junction && !MayCross(car)) {
            room = std::min(room, line.Length - BeforeTheJunction - car.Done);
            car.Route.resize(1);  // another way may be free
            LookAhead(car);
        }
        const float wanted = std::min(Fastest, std::sqrt(Braking * std::max(room, 0.0f)));
        car.Speed = std::clamp(wanted, car.Speed - 2 * Braking * seconds, car.Speed + SpeedingUp * seconds);
        car.Done += std::min(std::max(car.Speed, 0.0f) * seconds, std::max(room, 0.0f));
        while (car.Done > lines_[car.Route.front()].Length) {
            car.Done -= lines_[car.Route.front()].Length;
            car.Route.erase(car.Route.begin());
            LookAhead(car);
        }
        const Vec3 front = lines_[car.Route.front()].At(car.Done), way = Normalized(front - car.Rear);
        car.Rear = front - way * WheelBase;
        car.Looks->SetPositionAndRotation(front - way * (WheelBase / 2), LookRotation(way));
    }

    // Metres to the place behind the next car on its way.
    float RoomAhead(const TileCar& car) const {
        float room = 100, start = -car.Done;
        for (const size_t line : car.Route) {
            for (const TileCar& other : cars_) {
                const float ahead = start + other.Done;
                if (&other != &car && other.Route.front() == line && ahead > 0) room = std::min(room, ahead - Gap);
            }
            start += lines_[line].Length;
        }
        return room;
    }

    // One car at a time crosses the junctions up to the next plain road, on which there must be room for it.
    bool MayCross(const TileCar& car) const {
        return std::ranges::none_of(cars_, [&](const TileCar& other) {
            if (&other == &car) return false;
            if (other.Route.front() == car.Route.back()) return other.Done < Gap + WheelBase;
            return std::ranges::any_of(other.Route, [&](size_t theirs) {
                const auto* junction = lines_[other.Route.front()].Junction ? lines_[theirs].Junction : nullptr;
                return junction && std::ranges::any_of(car.Route, [&](size_t own) { return lines_[own].Junction == junction; });
            });
        });
    }

    std::vector<Ref<RuntimeSegment>> placed_;
    std::vector<Line> lines_;
    float roadLength_ = 0;  // metres of all lanes between junctions on which a car can go on for ever
    std::vector<TileCar> cars_;
    RandomGenerator random_ = RandomGenerator::FromIndex(1);
};
COMPONENT(TileTraffic) {}

}  // namespace city::tiles
