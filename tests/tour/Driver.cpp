/*
 * Drives the player's car with keys alone, one decision a frame. Drive calls Steer and then lets
 * the game run a frame; Steer has LookAhead lay the way out as spots a metre apart, has SpeedFor
 * turn limits, bends and obstacles on them into a wished speed, and picks the keys. The order
 * matters, since SpeedFor and RoomAhead read the spots and the red light that LookAhead has just
 * written. The spots are rebuilt each frame, while the chosen paths are kept, so he doesn't change
 * his mind at a crossing.
 */
#include "tests/tour/Driver.h"

#include "city/core/Trackers.h"
#include "city/graph/Components.h"
#include "city/pedestrians/Components.h"
#include "city/player/PlayerActor.h"
#include "city/traffic/Components.h"
#include "city/traffic/obstacles/TrafficLights.h"
#include "engine/entities/Query.h"
#include "engine/input/Input.h"

namespace city {

namespace {

constexpr float Far = 1000, Slowing = 4;  // m; m/s²

// From v² = 2as: with 8 metres left he may do 8 m/s. Negative room counts as none and gives 0
// instead of the root of a negative number.
float SpeedToStopIn(float metres) { return std::sqrt(2 * Slowing * std::max(metres, 0.0f)); }

}  // namespace

void Press(Key key, bool isDown) { isDown ? Input::Current().Press(key) : Input::Current().Release(key); }

const LocalToWorld& Driver::Place() const {
    return Entities().Get<LocalToWorld>(game_.The<PlayerActorTracker>().PlayerEntity());
}

float Driver::Speed() const {
    // Only the part along the car's nose, so it is negative when rolling back and leaves out
    // sliding sideways.
    return Dot(game_.The<PlayerActorTracker>().Actor()->Get<PlayerActor>()->Velocity(), Place().Forward());
}

float Driver::Drive(float metres, int seconds, const std::function<void()>& everySecond) {
    constexpr float HardestBraking = 0.5f;  // m/s in a frame
    float driven = 0;
    int lastCrash = -60;
    for (int frame = 0; frame < 60 * seconds && driven < metres; ++frame) {
        if (everySecond && frame % 60 == 0) everySecond();
        const Vec3 before = Place().Position;
        const float speed = Speed();
        Steer();
        game_.Frames(1);
        // Sums up the way of each frame, so metres driven backwards count too.
        driven += Distance(before, Place().Position);
        // 0.5 m/s in a frame are 30 m/s², far more than the 4 he plans to brake with. Each jolt is
        // stored, counted or not, so a row of them with gaps of up to 60 frames is one crash:
        // jolts in frames 100, 130 and 180 make one.
        if (std::abs(Speed() - speed) > HardestBraking && frame - std::exchange(lastCrash, frame) > 60) ++Crashes;
        Query<On<TrainTag>, const LocalToWorld>(World::Default().Entities()).Each([&](const LocalToWorld& tram) {
            HasMetATram |= Distance(tram.Position, Place().Position) < 50;
        });
    }
    // Keys outlive the loop, so without this the car would drive on after the return.
    for (const Key key : {Key::W, Key::A, Key::S, Key::D, Key::Space}) Press(key, false);
    return driven;
}

bool Driver::IsLane(int path) const {
    const PathData& data = Graph().GetPathData(path);
    return data.IsAvailable(TrafficGroupType::Default) && !data.IsRailFor(TrafficGroupType::Default) && data.BayLane < 0;
}

int Driver::NearestLane() const {
    int nearest = 0;
    float best = Far;
    for (int path = 0; path < Graph().Count(); ++path) {
        constexpr float WrongWay = 12;  // metres that it counts as
        const Vec3 here = Place().Position;
        const float along = Graph().GetPathData(path).PathLength - Graph().GetDistanceToEnd(path, here);
        // Below 0.5 the lane points more than 60 degrees away from the car. Such a lane is charged
        // 12 metres: a right one 10 metres off beats a wrong one underfoot, but a wrong one is
        // still taken if nothing better is near.
        const bool isWrong = Dot(Graph().GetPositionOnRoad(path, along + 0.1f).Direction, Place().Forward()) < 0.5f;
        const float distance = Distance(Graph().GetClosestPoint(path, here), here) + (isWrong ? WrongWay : 0);
        if (IsLane(path) && distance < best) nearest = path, best = distance;
    }
    return nearest;
}

// Straight on, if that goes. -1: the road ends there.
int Driver::Next(int path) const {
    const auto nodes = Graph().GetRouteNodes(path);
    // The last two nodes give the direction in which the path ends, which in a bend differs from
    // that of the whole path. It needs at least two nodes.
    const Vec3 heading = Normalized(nodes.back().Position - nodes[nodes.size() - 2].Position);
    int next = -1;
    // Lower than any cosine, so even a lane that leads straight back, at -1, is taken when it is
    // the only one.
    float best = -2;
    for (const int other : Graph().GetConnectedPaths(path)) {
        const float straight = Dot(heading, Normalized(Graph().GetEndPosition(other) - Graph().GetStartPosition(other)));
        if (IsLane(other) && straight > best) next = other, best = straight;
    }
    return next;
}

bool Driver::HasRed(int path) const {
    const auto& lanes = Entities().Single<RuntimePathDataRef>();
    const Entity lane = lanes.TryToGetSourceNode(path);
    const Entity light = lane ? TrafficLights::FindLight(Entities(), lane, lanes.TryToGetConnectedNode(path)) : Entity();
    // No lane or no light means no red. Any state other than green stops him.
    return light && Entities().Get<LightHandlerComponent>(light).State != LightState::Green;
}

void Driver::LookAhead() {
    constexpr float Astray = 6, Sight = 45, OnLine = 3;
    const Vec3 here = Place().Position;
    // More than 6 metres off the path the old plan is worthless, and he starts again from the
    // nearest lane.
    if (way_.empty() || Distance(Graph().GetClosestPoint(way_[0], here), here) > Astray) way_ = {NearestLane()};
    // Leaves a path half a metre before its end, but never the last one, because the code below
    // needs way_[0].
    if (way_.size() > 1 && Graph().GetDistanceToEnd(way_[0], here) < 0.5f) way_.erase(way_.begin());
    spots_.clear();
    toRed_ = Far;
    float along = Graph().GetPathData(way_[0]).PathLength - Graph().GetDistanceToEnd(way_[0], here), ahead = 0;
    for (size_t at = 0; ahead < Sight; ++at) {
        const int path = way_[at];
        const float length = Graph().GetPathData(path).PathLength;
        for (; along < length && ahead < Sight; ++along, ++ahead) {
            const PositionOnRoad place = Graph().GetPositionOnRoad(path, along);
            const int node = std::max(place.PathNodeIndex, 0);
            spots_.push_back({place.Position, ahead, Graph().GetPathNodeData(path, node).SpeedLimit});
        }
        // Carries the rest over, so the spots stay a metre apart across the joint: on a path of
        // 10.4 metres, counted from 0, the next one begins at 0.6.
        along -= length;
        if (way_.size() == at + 1) way_.push_back(Next(path));
        // -1 marks the end of the road. It is taken off again, so that way_ holds only real paths.
        if (way_.back() < 0) return way_.pop_back();
        // Within 3 metres of the line a red no longer counts, so he clears the crossing instead of
        // stopping on it. The nearest red wins.
        if (ahead > OnLine && HasRed(way_[at + 1])) toRed_ = std::min(toRed_, ahead);
    }
}

// Metres until he has to stand.
float Driver::RoomAhead(float speed) const {
    constexpr float HalfWidth = 1.1f, HalfLength = 4, Elbow = 1.7f, Foresight = 2;  // m, s
    const Entity self = game_.The<PlayerActorTracker>().PlayerEntity();
    // SpeedFor takes off another 1.5, so he aims to stand 4.5 metres before the line. That is
    // outside the 3 metres in which LookAhead ignores a red.
    float room = toRed_ - 3;
    const auto stopBefore = [&](const Vec3& place, auto&& isInTheWay) {
        if (Distance(place, Place().Position) > 60) return;
        // The spots are in driving order, so the first hit is the nearest. Half the car's length
        // comes off, because Ahead is counted from its place and not from its bumper.
        const auto spot = std::ranges::find_if(spots_, isInTheWay);
        if (spot != spots_.end()) room = std::min(room, spot->Ahead - HalfLength);
    };
    EntityManager& entities = World::Default().Entities();
    Query<On<CarTag>, const LocalToWorld, const BoundsComponent>(entities).Each(
        [&](Entity car, const LocalToWorld& place, const BoundsComponent& bounds) {
            if (car == self) return;
            stopBefore(place.Position, [&](const Spot& spot) {
                // Puts the spot into the other car's own axes, so its box turns with it. A car 2
                // metres wide is in the way up to 1 + 1.1 = 2.1 metres to either side.
                const Vec3 way = place.ToLocal(spot.Position);
                return std::abs(way.x) < bounds.Size.x / 2 + HalfWidth && std::abs(way.z) < bounds.Size.z / 2 + 0.5f;
            });
        });
    Query<const LocalToWorld, const PedestrianMovementSettings>(entities).Each(
        [&](const LocalToWorld& place, const PedestrianMovementSettings& person) {
            stopBefore(place.Position, [&](const Spot& spot) {
                // The time until he is there, reckoned with at least 3 m/s so that a standing car
                // doesn't divide by zero. A spot 20 metres ahead at 5 m/s is 4 seconds away and
                // counts as 2, since people don't walk straight on for long.
                const float seconds = std::min(spot.Ahead / std::max(speed, 3.0f), Foresight);
                const Vec3 then = place.Position + place.Forward() * (person.CurrentMovementSpeed * seconds);
                return std::min(Distance(spot.Position, place.Position), Distance(spot.Position, then)) < Elbow;
            });
        });
    return room;
}

float Driver::SpeedFor(float speed) const {
    constexpr float Sideways = 3;  // m/s², in bends
    constexpr size_t Piece = 3;    // metres
    float wish = std::min(spots_[0].Limit, SpeedToStopIn(RoomAhead(speed) - 1.5f));
    for (size_t at = 0; at + 2 * Piece < spots_.size(); ++at) {
        const Vec3 one = Normalized(spots_[at + Piece].Position - spots_[at].Position),
                   other = Normalized(spots_[at + 2 * Piece].Position - spots_[at + Piece].Position);
        // The angle between two pieces of 3 metres, spread over one of them. Rounding can lift the
        // product just above 1, where acos gives no number, hence the clamp.
        const float turn = std::acos(std::clamp(Dot(one, other), -1.0f, 1.0f)) / Piece;  // radians a metre
        // The speed that the bend allows plus what braking can still take off before it. A turn of
        // 0.12 allows 5 m/s on the spot, and about 9.8 when it is 9 metres ahead.
        if (turn > 0.01f) wish = std::min(wish, std::sqrt(Sideways / turn + 2 * Slowing * spots_[at].Ahead));
    }
    return wish;
}

void Driver::Steer() {
    LookAhead();
    const float speed = Speed(), wish = SpeedFor(speed);
    // Aims farther ahead the faster he is, which keeps the wheel calm: spot 4 when standing, spot
    // 8 at 10 m/s. Near the end of the road it is the last spot.
    const auto aim = std::min(static_cast<size_t>(4 + std::max(speed, 0.0f) * 0.45f), spots_.size() - 1);
    const Vec3 way = Place().ToLocal(spots_[aim].Position);
    const float angle = std::atan2(way.x, way.z);
    // Counts only frames in which he wants to move, so waiting at red isn't being stuck. After
    // more than 180 in a row he backs off for 90.
    standing_ = std::abs(speed) < 0.5f && wish > 1 ? standing_ + 1 : 0;
    if (standing_ > 180) backing_ = 90, standing_ = 0;  // it stands against something
    const bool backsOff = backing_ > 0 && backing_-- > 0;
    // Rolling backwards turns the nose the other way for the same wheel, so A and D change places.
    Press(Key::A, backsOff ? angle > 0.04f : angle < -0.04f);
    Press(Key::D, backsOff ? angle < -0.04f : angle > 0.04f);
    Press(Key::W, !backsOff && speed < wish - 0.3f && wish > 0.5f);
    Press(Key::S, backsOff);
    // Between 0.3 below the wish and 1 above it he neither speeds up nor brakes, so the keys don't
    // flutter. A wish under 0.5 holds the brake.
    Press(Key::Space, !backsOff && (speed > wish + 1 || wish < 0.5f));
}

}  // namespace city
