#include "game/generator/streets/traffic/DetourSearch.h"

#include "game/generator/StreetMeasures.h"

namespace game {

namespace {

constexpr int PartsOfTry = 3;                           // a try lasts so many parts of a detour
constexpr int FullLock = 2;                             // and turns the wheels by so many steps
constexpr float LeastGap = 0.2f;                        // metres
constexpr float TightestTurn = 3.9f;                    // metres
constexpr float LaneWidth = StreetMeasures::HalfWidth;  // its width, metres
constexpr float MostOverKerb = 2.2f;                    // metres that a car may stand over a kerb

Vec3 FrontOf(const CarShape& shape, const Detour::Pose& pose) {
    return pose.BackAxle + pose.Way * (shape.Front - shape.BackAxle);
}

// Degrees to the right.
float DegreesTo(const Vec3& from, const Vec3& to) { return std::atan2(Cross(from, to).y, Dot(from, to)) * RadiansToDegrees; }

// Where a car stands too near to something already, or too far over the kerb, it may get out of there.
bool HasRoom(const Detour::Pose& from, const Detour::Pose& to) { return to.Gap >= std::min(LeastGap, from.Gap); }
bool KeepsToStreet(const Detour::Pose& from, const Detour::Pose& to) {
    return to.OverKerb <= std::max(MostOverKerb, from.OverKerb);
}

}  // namespace

size_t DrivingLine::IndexAt(float at) const {
    return static_cast<size_t>(std::clamp((at - First) / Part, 0.0f, static_cast<float>(Points.size() - 1)));
}

Vec3 DrivingLine::PointAt(float at) const {
    const size_t before = IndexAt(at);
    return Points[before] + Ways[before] * (at - First - Part * static_cast<float>(before));
}

DetourSearch::DetourSearch(Task task) : task_(std::move(task)), looked_(task_.Line.IndexAt(0)), free_(looked_) {
    const float wheelbase = task_.Shape.FrontAxle - task_.Shape.BackAxle;
    lock_ = std::asin(std::min(wheelbase / TightestTurn, 0.9f)) * RadiansToDegrees;
}

// At one more point of the line. False: it is blocked as far as it goes.
bool DetourSearch::LookForEnd() {
    constexpr float Beside = 0.8f, Ahead = 3;  // metres: a car stops for whatever is nearer to its side
    const DrivingLine& line = task_.Line;
    if (looked_ == line.Points.size()) return false;
    const float gap = task_.Obstacles.Clearance(
        {line.Points[looked_], line.Ways[looked_], DrivingLine::Part, task_.Shape.Width / 2 + Beside});
    if (gap < 0) free_ = looked_ + 1;
    else if (static_cast<float>(looked_ - free_) * DrivingLine::Part > Ahead)
        end_ = line.First + static_cast<float>(free_) * DrivingLine::Part;
    ++looked_;
    return true;
}

// Its front axle goes where its wheels point, and pulls or pushes the other one.
Detour::Pose DetourSearch::Steer(Detour::Pose pose, float degrees, bool isBackwards) {
    const float wheelbase = task_.Shape.FrontAxle - task_.Shape.BackAxle, way = isBackwards ? -Detour::Part : Detour::Part;
    const Vec3 next = pose.BackAxle + pose.Way * wheelbase + AngleAxis(degrees, Up) * pose.Way * way;
    pose.Way = Normalized(next - pose.BackAxle);
    pose.BackAxle = next - pose.Way * wheelbase;
    pose.Gained += Dot(FrontOf(task_.Shape, pose) - task_.Line.PointAt(pose.Gained), task_.Line.WayAt(pose.Gained));
    pose.IsBackwards = isBackwards;
    pose.OverKerb = OverKerb(pose);
    pose.Gap = GapAt(pose);
    return pose;
}

// Metres between its body and what stands nearest; see ObstacleMap.
float DetourSearch::GapAt(const Detour::Pose& pose) {
    const float half = task_.Shape.Length / 2;
    return task_.Obstacles.Clearance({FrontOf(task_.Shape, pose) - pose.Way * half, pose.Way, half, task_.Shape.Width / 2});
}

// Metres by which a corner stands beyond the nearest kerb.
float DetourSearch::OverKerb(const Detour::Pose& pose) const {
    const DrivingLine& line = task_.Line;
    float most = -LaneWidth;
    for (const float behind : {0.0f, task_.Shape.Length}) {
        const size_t at = line.IndexAt(pose.Gained - behind);
        const Vec3 place = FrontOf(task_.Shape, pose) - pose.Way * behind;
        const float aside = Cross(line.Ways[at], place - line.Points[at]).y, half = task_.Shape.Width / 2;
        if (line.HasKerb[at]) most = std::max({most, aside + half - LaneWidth / 2, half - aside - LaneWidth * 3 / 2});
    }
    return most;
}

// The driver takes a good way rather than to think about the best one for long (weighted A*).
float DetourSearch::CostToCome(const Detour::Pose& pose) const {
    constexpr float Hurry = 3;
    const float turn = std::abs(DegreesTo(pose.Way, task_.Line.WayAt(pose.Gained)));
    return Hurry * std::max(*end_ - pose.Gained, turn * DegreesToRadians * TightestTurn);
}

uint64_t DetourSearch::CellOf(const Detour::Pose& pose) const {
    constexpr float Size = 0.4f, Degrees = 7.5f;
    const Vec3 from = pose.BackAxle - task_.Start.BackAxle;
    const auto number = [](float value, float size) {
        return static_cast<uint64_t>(static_cast<int>(std::lround(value / size)) & 0xffff);
    };
    return number(from.x, Size) << 32 | number(from.z, Size) << 16 | number(DegreesTo(Forward, pose.Way), Degrees);
}

void DetourSearch::Try(int from, int steering, bool isBackwards) {
    // What a metre costs if it is driven backwards, and what is added for each metre beside the line or missing to a roomy gap,
    // and on the pavement. An ordinary one costs 1.
    constexpr float Reverse = 2.5f, Aside = 0.1f, Narrow = 4, Pavement = 3;
    constexpr float OtherGear = 2, Steering = 0.1f;  // for each change
    constexpr float Roomy = ObstacleMap::Near;
    const Node& before = nodes_[static_cast<size_t>(from)];
    Detour::Pose pose = before.Pose;
    for (int i = 0; i < PartsOfTry; ++i) {
        const Detour::Pose next = Steer(pose, lock_ * static_cast<float>(steering) / FullLock, isBackwards);
        if (!HasRoom(pose, next)) return;
        pose = next;
    }
    if (pose.Gained < -task_.RoomBehind || pose.Gained > task_.Line.Last() - task_.Shape.Length) return;
    if (!KeepsToStreet(before.Pose, pose) || closed_.contains(CellOf(pose))) return;
    const float aside = Distance(FrontOf(task_.Shape, pose), task_.Line.PointAt(pose.Gained));
    const float price = (isBackwards ? Reverse : 1) + Aside * aside + Narrow * std::max(0.0f, Roomy - pose.Gap) +
                        (pose.OverKerb > 0 ? Pavement : 0);
    float cost =
        before.Cost + price * Detour::Part * PartsOfTry + Steering * static_cast<float>(std::abs(steering - before.Steering));
    if (isBackwards != before.Pose.IsBackwards) cost += OtherGear;
    open_.push({cost + CostToCome(pose), static_cast<int>(nodes_.size())});
    nodes_.push_back({pose, cost, from, steering});
}

// So near that what is missing can be made up on the next metres.
bool DetourSearch::IsBack(const Detour::Pose& pose) {
    constexpr float FrontIsBack = 0.15f, TailIsBack = 0.6f;  // metres of its axles
    const CarShape& shape = task_.Shape;
    const auto offLine = [&](float axleAt) {
        return Distance(pose.BackAxle + pose.Way * (axleAt - shape.BackAxle),
                        task_.Line.PointAt(pose.Gained + axleAt - shape.Front));
    };
    return pose.Gained >= *end_ && offLine(shape.FrontAxle) < FrontIsBack && offLine(shape.BackAxle) < TailIsBack &&
           HasRoomOnLine(pose.Gained);
}

// With both axles on it, while it drives on by its length.
bool DetourSearch::HasRoomOnLine(float from) {
    constexpr float Step = 1;  // metres
    const CarShape& shape = task_.Shape;
    for (float at = from; at < from + shape.Length; at += Step) {
        const Vec3 back = task_.Line.PointAt(at + shape.BackAxle - shape.Front);
        const Vec3 way = Normalized(task_.Line.PointAt(at + shape.FrontAxle - shape.Front) - back);
        if (GapAt({back, way}) < LeastGap) return false;
    }
    return true;
}

// The driver looks at a point on the line ahead and steers there (pure pursuit).
bool DetourSearch::ReturnToLine(Detour::Pose pose) {
    constexpr float Ahead = 0.4f, Longest = 20;  // metres
    return_.clear();
    while (static_cast<float>(return_.size()) * Detour::Part < Longest) {
        const Vec3 axle = pose.BackAxle + pose.Way * (task_.Shape.FrontAxle - task_.Shape.BackAxle);
        const float steering = DegreesTo(pose.Way, task_.Line.PointAt(pose.Gained + Ahead) - axle);
        const Detour::Pose next = Steer(pose, std::clamp(steering, -lock_, lock_), /*isBackwards=*/false);
        if (!HasRoom(pose, next) || !KeepsToStreet(pose, next)) return false;
        return_.push_back(pose = next);
        if (IsBack(pose)) return true;
    }
    return false;
}

Detour DetourSearch::WayTo(int node) {
    constexpr float OffLane = 0.5f;  // metres of its bumper, where it takes room from others
    std::vector<int> nodes;
    for (int at = node; at > 0; at = nodes_[static_cast<size_t>(at)].Before) nodes.push_back(at);
    Detour detour;
    detour.Poses.push_back(task_.Start);
    for (; !nodes.empty(); nodes.pop_back()) {
        const Node& next = nodes_[static_cast<size_t>(nodes.back())];
        const float degrees = lock_ * static_cast<float>(next.Steering) / FullLock;
        for (int i = 0; i < PartsOfTry; ++i) detour.Poses.push_back(Steer(detour.Poses.back(), degrees, next.Pose.IsBackwards));
    }
    detour.Poses.insert(detour.Poses.end(), return_.begin(), return_.end());
    for (size_t i = 0; i < detour.Poses.size(); ++i) {
        const Detour::Pose& pose = detour.Poses[i];
        if (Distance(FrontOf(task_.Shape, pose), task_.Line.PointAt(pose.Gained)) > OffLane) detour.Taken = i + 1;
    }
    return detour;
}

bool DetourSearch::Continue(int work) {
    constexpr size_t Most = 12'000;  // places from which it goes on
    const int until = task_.Obstacles.Work() + work;
    while (!end_ && task_.Obstacles.Work() < until) {
        if (!LookForEnd()) return false;
        if (!end_) continue;
        task_.Start.Gap = GapAt(task_.Start);
        task_.Start.OverKerb = OverKerb(task_.Start);
        nodes_.push_back({task_.Start});
        open_.push({0, 0});
    }
    while (task_.Obstacles.Work() < until) {
        if (open_.empty() || closed_.size() == Most) return false;
        const int from = open_.top().Node;
        open_.pop();
        const Detour::Pose& pose = nodes_[static_cast<size_t>(from)].Pose;
        if (!closed_.insert(CellOf(pose)).second) continue;
        if (ReturnToLine(pose)) {
            found_ = WayTo(from);
            return false;
        }
        for (const bool isBackwards : {false, true})
            for (int steering = -FullLock; steering <= FullLock; ++steering) Try(from, steering, isBackwards);
    }
    return true;
}

}  // namespace game
