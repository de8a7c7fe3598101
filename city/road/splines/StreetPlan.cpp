#include "city/road/splines/StreetPlan.h"

#include "city/road/PathHelper.h"
#include "city/road/segments/StreetBend.h"
#include "engine/scene/SceneObject.h"

namespace city {

float StreetPlan::Length() const { return PathHelper::LengthOf(Points); }

Vec3 StreetPlan::PointFrom(bool atEnd, float distance) const {
    const auto at = [&](size_t i) { return Points[atEnd ? Points.size() - 1 - i : i]; };
    for (size_t i = 1; i < Points.size(); ++i) {
        const float stretch = Distance(at(i - 1), at(i));
        if (distance < stretch) return Lerp(at(i - 1), at(i), distance / stretch);
        distance -= stretch;
    }
    return End(!atEnd);
}

Vec3 StreetPlan::DirectionFrom(bool atEnd, float distance) const {
    constexpr float Reach = 2;
    distance = std::min(distance, Length() - Reach);
    return Normalized(Flat(PointFrom(atEnd, distance + Reach) - PointFrom(atEnd, std::max(distance - Reach, 0.0f))));
}

bool StreetPlan::CanBeDriven() const {
    for (size_t i = 1; i < Points.size(); ++i) {
        const Vec3 stretch = Points[i] - Points[i - 1];
        if (std::abs(stretch.y) > engine::Length(Flat(stretch))) return false;
        if (i > 1 && Dot(Normalized(stretch), Normalized(Points[i - 1] - Points[i - 2])) < -0.5f) return false;
    }
    return true;
}

// The last point stays.
static void DropFirst(std::vector<Vec3>& points, float distance) {
    size_t kept = 0;
    for (float walked = 0; kept + 1 < points.size() && walked < distance; ++kept)
        walked += Distance(points[kept], points[kept + 1]);
    points.erase(points.begin(), points.begin() + static_cast<ptrdiff_t>(kept));
}

void StreetPlan::Trim(bool atEnd, float distance, const Vec3& point, const Vec3& direction) {
    constexpr float Lead = 2;                      // metres in that direction; the next point follows as far behind at least
    constexpr float LeastRadius = 18, Widest = 9;  // metres: of the bend there, up to such a distance of the next point
    if (atEnd) std::ranges::reverse(Points);
    DropFirst(Points, distance + 2 * Lead);
    // Nothing may be left of a street between two crossings that lie too near.
    if (Dot(Points.front() - point, direction) > Lead) Points.insert(Points.begin(), {point, point + direction * Lead});
    // In a bend, the street would turn at once to where it was.
    while (Points.size() > 4 && Distance(Points[1], Points[3]) < Widest && StreetBend::RadiusAt(Points, 1) < LeastRadius)
        Points.erase(Points.begin() + 2);
    if (atEnd) std::ranges::reverse(Points);
}

namespace {

constexpr float Corner = 8;            // metres for the rounding of the kerb, and for a crosswalk
constexpr float SharpestSine = 0.25f;  // of the angle between two arms

float YawOf(const Vec3& direction) { return std::atan2(direction.x, direction.z); }

// Radians clockwise, from 0 to a full turn.
float AngleBetween(const Arm& from, const Arm& to) {
    return std::fmod(YawOf(to.Direction) - YawOf(from.Direction) + 2 * Pi, 2 * Pi);
}

// Clockwise, and the widest gap lies between the last and the first: that is the straight side of a T-junction.
void SortArms(std::span<Arm> arms) {
    std::ranges::stable_sort(arms, {}, [](const Arm& arm) { return YawOf(arm.Direction); });
    const auto gapBefore = [&](size_t i) { return AngleBetween(arms[(i + arms.size() - 1) % arms.size()], arms[i]); };
    size_t first = 0;
    for (size_t i = 1; i < arms.size(); ++i) {
        if (gapBefore(i) > gapBefore(first)) first = i;
    }
    std::ranges::rotate(arms, arms.begin() + static_cast<ptrdiff_t>(first));
}

// How far along an arm its kerb meets that of another. Where long vehicles turn out of a narrow street, their noses need as
// much room as out of a wide one.
float DistanceToCorner(const Arm& arm, const Arm& other) {
    constexpr float LeastHalfWidth = 4;
    const float cosine = Dot(arm.Direction, other.Direction), sine = Length(Cross(arm.Direction, other.Direction));
    if (cosine < 0) return std::max(other.Street->HalfWidth(), LeastHalfWidth) * sine;
    return (other.Street->HalfWidth() + arm.Street->HalfWidth() * cosine) / std::max(sine, SharpestSine);
}

// Metres from there to the arm. Between two streets that leave side by side, the pavement begins as a thin wedge, and there has
// to be room for posts and for people before a crosswalk.
float RoomBehindCorner(const Arm& arm, const Arm& other) {
    constexpr float Posts = 3.6f, Crosswalk = 3;
    const float cosine = Dot(arm.Direction, other.Direction), sine = Length(Cross(arm.Direction, other.Direction));
    return cosine < 0 ? Corner : std::max(Corner, Crosswalk + Posts / std::max(sine, SharpestSine));
}

// Two streets that meet at an angle follow a quadratic Bézier curve round the corner. The shorter one takes all of it: where
// they meet, their lanes can't move apart for the tails of buses.
void RoundJoint(const Arm& first, const Arm& second) {
    if (second.Street->Length() < first.Street->Length()) return RoundJoint(second, first);
    constexpr float InnerRadius = 22, Step = 3;  // metres; the curve is tighter in its middle
    const float cosine = -Dot(first.Street->DirectionFrom(first.ByEnd, 0), second.Street->DirectionFrom(second.ByEnd, 0));
    const float radius = InnerRadius + std::max(first.Street->HalfWidth(), second.Street->HalfWidth());
    const float room = 0.4f * first.Street->Length();
    const float leg = std::min(room, radius * std::tan(std::acos(std::clamp(cosine, -0.99f, 1.0f)) / 2));
    const int steps = static_cast<int>(2 * leg / Step);
    if (steps < 2) return;

    const Vec3 corner = first.Street->End(first.ByEnd);
    const Vec3 start = first.Street->PointFrom(first.ByEnd, leg), end = second.Street->PointFrom(second.ByEnd, leg);
    const auto lay = [&](const Arm& arm, int from) {
        std::vector<Vec3>& points = arm.Street->Points;
        if (arm.ByEnd) std::ranges::reverse(points);
        DropFirst(points, leg + Step / 2);
        for (int i = from; i <= steps; ++i) {
            const float t = static_cast<float>(i) / static_cast<float>(steps);
            points.insert(points.begin(), Lerp(Lerp(start, corner, t), Lerp(corner, end, t), t));
        }
        if (arm.ByEnd) std::ranges::reverse(points);
    };
    lay(first, 0);
    lay(second, steps);
}

}  // namespace

float ShareOfCorner(float cosine) {
    constexpr float Wide = -0.5f, Widest = -0.8f;
    return std::clamp((cosine - Widest) / (Wide - Widest), 0.0f, 1.0f);
}

bool ArmsLeaveApart(std::span<const Arm> arms) {
    const auto direction = [](const Arm& arm) { return arm.Street->DirectionFrom(arm.ByEnd, Corner); };
    for (size_t i = 0; i < arms.size(); ++i) {
        for (const Arm& other : arms.first(i)) {
            const Vec3 a = direction(arms[i]), b = direction(other);
            if (Dot(a, b) > 0 && Length(Cross(a, b)) < SharpestSine) return false;
        }
    }
    return true;
}

// Metres by which an arm begins too near to a street that bends. That one's middle line does not come from the middle of the
// crossing, so their kerbs meet farther out.
static float LackBesideBend(const Arm& arm, const Arm& other) {
    constexpr float Spare = 3;  // metres, as crosswalks leave some
    const float share = ShareOfCorner(Dot(arm.Direction, other.Direction));
    const float sine = Cross(arm.Direction, other.Direction).y;
    if (share == 0 || std::abs(sine) < SharpestSine) return 0;
    const float toLine = Cross(other.Position - arm.Position, other.Direction).y / sine;
    const float toMiddle = Dot(arm.Street->End(arm.ByEnd) - arm.Position, arm.Direction);
    return Lerp(toMiddle, toLine, share) + Corner + DistanceToCorner(arm, other) - Spare;
}

// Lays the arm so far from the crossing along its street, which begins beyond the gap. In a bend, it begins along its own arc,
// or what is left of that would have to turn more sharply. So the arm lies a little outside of the arc.
static void LayArm(Arm& arm, float distance, float gap) {
    constexpr float Lead = 1, MostAside = 1;  // metres; at a corner, the arm would lie beside the street
    arm.Position = arm.Street->PointFrom(arm.ByEnd, distance);
    arm.Direction = arm.Street->DirectionFrom(arm.ByEnd, distance + gap / 2);
    const Vec3 along = arm.Street->DirectionFrom(arm.ByEnd, distance + gap + Lead);
    const Vec3 place = arm.Street->PointFrom(arm.ByEnd, distance + gap) - along * gap;
    if (Length(Flat(place - arm.Position)) > MostAside) return;
    arm.Position = {place.x, arm.Position.y, place.z};
    arm.Direction = along;
}

bool LayArms(std::span<Arm> arms, float gap) {
    for (Arm& arm : arms) {
        arm.Position = arm.Street->PointFrom(arm.ByEnd, Corner);
        arm.Direction = arm.Street->DirectionFrom(arm.ByEnd, Corner);
    }
    SortArms(arms);
    std::vector<float> distances(arms.size(), Corner);
    const auto lackBeforeCorners = [&](size_t i) {
        const Arm& arm = arms[i];
        float needed = Corner;
        for (const Arm& other : arms)
            if (&other != &arm) needed = std::max(needed, DistanceToCorner(arm, other) + RoomBehindCorner(arm, other));
        const Vec3 way = arm.Street->PointFrom(arm.ByEnd, distances[i]) - arm.Street->End(arm.ByEnd);
        return std::max(needed - Dot(way, arm.Direction), 0.0f);
    };
    const auto lackBesideBends = [&](size_t i) {
        float lack = 0;
        for (const Arm& other : arms)
            if (&other != &arms[i]) lack = std::max(lack, LackBesideBend(arms[i], other));
        return lack;
    };
    const auto lacksOf = [&](const auto& lackOf) {
        std::vector<float> lacks;
        for (size_t i = 0; i < arms.size(); ++i) lacks.push_back(lackOf(i));
        return lacks;
    };
    const auto moveOut = [&](const std::vector<float>& lacks) {
        for (size_t i = 0; i < arms.size(); ++i) LayArm(arms[i], distances[i] += lacks[i], gap);
    };
    constexpr int Rounds = 3;  // a street that bends leaves the crossing in another direction farther out
    for (int round = 0; round < Rounds; ++round) moveOut(lacksOf(lackBeforeCorners));
    moveOut(lacksOf(lackBesideBends));
    // Where two streets bend along each other, it takes more rounds. Over the widest crossings, ways from one lane part, cross
    // once more, and cars touch there.
    constexpr float MostLack = 2, Farthest = 50;  // metres
    bool haveRoom = true;
    while (haveRoom) {
        const std::vector<float> lacks = lacksOf(lackBeforeCorners);
        if (std::ranges::max(lacks) <= MostLack) break;
        moveOut(lacks);
        haveRoom = std::ranges::max(distances) < Farthest;
    }
    for (size_t i = 0; i < arms.size(); ++i) {
        Arm& arm = arms[i];
        const Vec3 beyond = arm.Position + arm.Direction * gap;
        const float height = arm.Street->PointFrom(arm.ByEnd, distances[i] + gap).y;
        arm.Street->Trim(arm.ByEnd, distances[i] + gap, {beyond.x, height, beyond.z}, arm.Direction);
    }
    SortArms(arms);  // where streets bend, others face each other now, and those get green together
    return haveRoom;
}

void LayJoint(const Arm& first, const Arm& second, float gap) {
    RoundJoint(first, second);
    const Vec3 joint = first.Street->End(first.ByEnd);
    const Vec3 along = Normalized(first.Street->DirectionFrom(first.ByEnd, 0) - second.Street->DirectionFrom(second.ByEnd, 0));
    first.Street->Trim(first.ByEnd, gap, joint + along * (gap / 2), along);
    second.Street->Trim(second.ByEnd, gap, joint - along * (gap / 2), -along);
}

void BuildCrossing(RoadSegmentCreator& creator, std::span<const Arm> arms) {
    const int count = static_cast<int>(arms.size());
    creator.directionCount = count;
    creator.pedestrianCornerConnectionType = PedestrianCornerConnectionType::Straight;
    creator.Create(RoadSegmentType::DefaultCrossRoad);
    if (!creator.TryToGetNode(count - 1)) return;
    creator.ClearAutoPaths();
    for (int i = 0; i < count; ++i) {
        const StreetPlan& street = *arms[i].Street;
        TrafficNode& node = *creator.TryToGetNode(i);
        node.Owner().SetPositionAndRotation(arms[i].Position, LookRotation(arms[i].Direction));
        node.laneCount = street.Lanes;
        node.laneWidth = street.LaneWidth;
        node.dividerWidth = street.DividerWidth;
        node.isOneWay = street.IsOneWay;
        node.isEndOfOneWay = street.IsOneWay && arms[i].ByEnd == street.RunsBack;
        node.goesWithStreet = true;
    }
    creator.CreateAutoPaths(/*autoIndex=*/false);
    creator.crosswalks.UpdateCrosswalk();
    creator.lights.TryToAddLights();
    creator.ConvertToCustom();  // so that its arms stay where they lie
}

}  // namespace city
