#include "game/generator/streets/traffic/DetourSearch.h"

#include "game/generator/StreetMeasures.h"

namespace game {

namespace {

constexpr int PartsOfTry = 3;                           // a try lasts so many parts of a detour
constexpr int FullLock = 2;                             // and turns the wheels by so many steps
constexpr float LeastClearance = 0.2f;                  // metres
constexpr float TightestTurn = 3.9f;                    // metres
constexpr float LaneWidth = StreetMeasures::HalfWidth;  // its width, metres
constexpr float MostOverKerb = 2.2f;                    // metres that a car may stand over a kerb

Vec3 FrontOf(const CarShape& shape, const Detour::Pose& pose) {
    return pose.BackAxle + pose.Way * (shape.Front - shape.BackAxle);
}

// Degrees to the right.
float DegreesTo(const Vec3& from, const Vec3& to) { return std::atan2(Cross(from, to).y, Dot(from, to)) * RadiansToDegrees; }

}  // namespace

size_t DrivingLine::IndexAt(float at) const {
    return static_cast<size_t>(std::clamp((at - First) / Part, 0.0f, static_cast<float>(Points.size() - 1)));
}

Vec3 DrivingLine::PointAt(float at) const {
    const size_t before = IndexAt(at);
    return Points[before] + Ways[before] * (at - First - Part * static_cast<float>(before));
}

DetourSearch::DetourSearch(Task task) : task_(std::move(task)) {
    const float wheelbase = task_.Shape.FrontAxle - task_.Shape.BackAxle;
    lock_ = std::asin(std::min(wheelbase / TightestTurn, 0.9f)) * RadiansToDegrees;
    const std::optional<float> end = FindEnd();
    if (!end) return;
    end_ = *end;
    nodes_.push_back({task_.Start, 0, Clearance(task_.Start), -1, 0});
    open_.push({0, 0});
}

// Metres of the line, after what stands in the way.
std::optional<float> DetourSearch::FindEnd() const {
    constexpr float Beside = 0.8f, Ahead = 3;  // metres: a car stops for whatever is nearer to its side
    const DrivingLine& line = task_.Line;
    std::vector<bool> blocked(line.Points.size());
    for (const Vec3& point : task_.Outlines) {
        for (size_t i = 0; i < blocked.size(); ++i) {
            const Vec3 to = point - line.Points[i];
            if (std::abs(Dot(to, line.Ways[i])) < DrivingLine::Part &&
                std::abs(Cross(line.Ways[i], to).y) < task_.Shape.Width / 2 + Beside)
                blocked[i] = true;
        }
    }
    size_t free = line.IndexAt(0);
    for (size_t i = free; i < blocked.size(); ++i) {
        if (blocked[i]) free = i + 1;
        else if (static_cast<float>(i - free) * DrivingLine::Part > Ahead)
            return line.First + static_cast<float>(free) * DrivingLine::Part;
    }
    return std::nullopt;
}

// Its front axle goes where its wheels point, and pulls or pushes the other one.
Detour::Pose DetourSearch::Steer(Detour::Pose pose, float degrees, bool isBackwards) const {
    const float wheelbase = task_.Shape.FrontAxle - task_.Shape.BackAxle, way = isBackwards ? -Detour::Part : Detour::Part;
    const Vec3 next = pose.BackAxle + pose.Way * wheelbase + AngleAxis(degrees, Up) * pose.Way * way;
    pose.Way = Normalized(next - pose.BackAxle);
    pose.BackAxle = next - pose.Way * wheelbase;
    pose.Gained += Dot(FrontOf(task_.Shape, pose) - task_.Line.PointAt(pose.Gained), task_.Line.WayAt(pose.Gained));
    pose.IsBackwards = isBackwards;
    pose.IsOnPavement = OverKerb(pose) > 0;
    return pose;
}

// Metres between its body and the nearest outline; a negative one lies inside.
float DetourSearch::Clearance(const Detour::Pose& pose) const {
    const CarShape& shape = task_.Shape;
    const Vec3 middle = FrontOf(shape, pose) - pose.Way * (shape.Length / 2);
    float least = 10;
    for (const Vec3& point : task_.Outlines) {
        const float x = point.x - middle.x, z = point.z - middle.z;
        const float along = std::abs(x * pose.Way.x + z * pose.Way.z) - shape.Length / 2;
        const float aside = std::abs(x * pose.Way.z - z * pose.Way.x) - shape.Width / 2;
        least = std::min(least, std::max(along, aside));
    }
    return least;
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
    return Hurry * std::max(end_ - pose.Gained, turn * DegreesToRadians * TightestTurn);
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
    constexpr float Reverse = 2.5f, OtherGear = 2, Steering = 0.1f, Aside = 0.1f, Narrow = 4, Pavement = 3;
    constexpr float Roomy = 0.5f;  // metres
    const Node before = nodes_[static_cast<size_t>(from)];
    Node node = before;
    for (int i = 0; i < PartsOfTry; ++i) {
        node.Pose = Steer(node.Pose, lock_ * static_cast<float>(steering) / FullLock, isBackwards);
        const float clearance = Clearance(node.Pose);
        // Where it stands closer already, it may get out of there.
        if (clearance < std::min(LeastClearance, node.Clearance)) return;
        node.Clearance = clearance;
    }
    if (node.Pose.Gained < -task_.RoomBehind || node.Pose.Gained > task_.Line.Last() - task_.Shape.Length) return;
    const float overKerb = OverKerb(node.Pose);
    if (overKerb > std::max(MostOverKerb, OverKerb(before.Pose)) || closed_.contains(CellOf(node.Pose))) return;
    const float aside = Distance(FrontOf(task_.Shape, node.Pose), task_.Line.PointAt(node.Pose.Gained));
    const float price = (isBackwards ? Reverse : 1) + Aside * aside + Narrow * std::max(0.0f, Roomy - node.Clearance) +
                        (overKerb > 0 ? Pavement : 0);
    node.Cost += price * Detour::Part * PartsOfTry + Steering * static_cast<float>(std::abs(steering - before.Steering));
    if (isBackwards != before.Pose.IsBackwards) node.Cost += OtherGear;
    node.Before = from, node.Steering = steering;
    open_.push({node.Cost + CostToCome(node.Pose), static_cast<int>(nodes_.size())});
    nodes_.push_back(node);
}

// So near that what is missing can be made up on the next metres.
bool DetourSearch::IsBack(const Detour::Pose& pose) const {
    constexpr float FrontIsBack = 0.15f, TailIsBack = 0.6f;  // metres of its axles
    const CarShape& shape = task_.Shape;
    const auto offLine = [&](float axleAt) {
        return Distance(pose.BackAxle + pose.Way * (axleAt - shape.BackAxle),
                        task_.Line.PointAt(pose.Gained + axleAt - shape.Front));
    };
    return pose.Gained >= end_ && offLine(shape.FrontAxle) < FrontIsBack && offLine(shape.BackAxle) < TailIsBack &&
           HasRoomOnLine(pose.Gained);
}

// With both axles on it, while it drives on by its length.
bool DetourSearch::HasRoomOnLine(float from) const {
    constexpr float Step = 1;  // metres
    const CarShape& shape = task_.Shape;
    for (float at = from; at < from + shape.Length; at += Step) {
        const Vec3 back = task_.Line.PointAt(at + shape.BackAxle - shape.Front);
        const Vec3 way = Normalized(task_.Line.PointAt(at + shape.FrontAxle - shape.Front) - back);
        if (Clearance({back, way}) < LeastClearance) return false;
    }
    return true;
}

// The driver looks at a point on the line ahead and steers there (pure pursuit).
std::optional<std::vector<Detour::Pose>> DetourSearch::ReturnToLine(const Node& from) const {
    constexpr float Ahead = 0.4f, Longest = 20;  // metres
    std::vector<Detour::Pose> poses;
    Detour::Pose pose = from.Pose;
    float clearance = from.Clearance, overKerbBefore = OverKerb(pose);
    const float wheelbase = task_.Shape.FrontAxle - task_.Shape.BackAxle;
    while (static_cast<float>(poses.size()) * Detour::Part < Longest) {
        const Vec3 axle = pose.BackAxle + pose.Way * wheelbase;
        const float steering = DegreesTo(pose.Way, task_.Line.PointAt(pose.Gained + Ahead) - axle);
        pose = Steer(pose, std::clamp(steering, -lock_, lock_), /*isBackwards=*/false);
        const float now = Clearance(pose);
        const float overKerb = OverKerb(pose);
        if (now < std::min(LeastClearance, clearance) || overKerb > std::max(MostOverKerb, overKerbBefore)) return std::nullopt;
        clearance = now, overKerbBefore = overKerb;
        poses.push_back(pose);
        if (IsBack(pose)) return poses;
    }
    return std::nullopt;
}

Detour DetourSearch::WayTo(int node, const std::vector<Detour::Pose>& rest) const {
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
    detour.Poses.insert(detour.Poses.end(), rest.begin(), rest.end());
    for (size_t i = 0; i < detour.Poses.size(); ++i) {
        Detour::Pose& pose = detour.Poses[i];
        pose.Gap = Clearance(pose);
        if (Distance(FrontOf(task_.Shape, pose), task_.Line.PointAt(pose.Gained)) > OffLane) detour.Taken = i + 1;
    }
    return detour;
}

bool DetourSearch::Continue(int steps) {
    constexpr size_t Most = 12'000;  // places from which it goes on
    for (; steps > 0 && !open_.empty() && closed_.size() < Most; --steps) {
        const int from = open_.top().Node;
        open_.pop();
        const Node node = nodes_[static_cast<size_t>(from)];
        if (!closed_.insert(CellOf(node.Pose)).second) continue;
        if (const auto rest = ReturnToLine(node)) {
            found_ = WayTo(from, *rest);
            return false;
        }
        for (const bool isBackwards : {false, true})
            for (int steering = -FullLock; steering <= FullLock; ++steering) Try(from, steering, isBackwards);
    }
    return !open_.empty() && closed_.size() < Most;
}

}  // namespace game
