#include "engine/navigation/agents/Mover.h"

#include "engine/scene/SceneObject.h"

#include <recastnavigation/DetourCommon.h>

namespace engine::navigation {

namespace {

constexpr float SecondsBetweenLooks = 0.1f;
constexpr unsigned LooksBetweenReviews = 5;
constexpr float AtTheEnd = 0.011f;  // metres; Detour leaves out nearer corners
constexpr float FastestSpeed = 100;

Vec3 Limited(const Vec3& v, float length) { return LengthSquared(v) > length * length ? v * (length / Length(v)) : v; }

// The fastest at which one can still stop within the distance, with some of the acceleration left for steering.
float BrakingSpeed(float distance, float acceleration) { return std::sqrt(1.5f * acceleration * std::max(distance, 0.0f)); }

Quat TurnedTowards(const Quat& rotation, const Vec3& direction, float mostDegrees) {
    const Vec3 forward = rotation * Forward;
    const float degrees = std::atan2(Cross(forward, direction).y, Dot(forward, direction)) * RadiansToDegrees;
    return Normalized(AngleAxis(std::clamp(degrees, -mostDegrees, mostDegrees), Up) * rotation);
}

}  // namespace

Mover::Mover(NavMeshAgent& agent, const std::array<float, NavAreaCount>& costs)
    : Agent(agent), filter_{.Costs = costs, .WorldOf = &agent.Owner()} {
    if (!corridor_.init(LongestRoute + 1)) throw std::bad_alloc();
    // Agents look around in turns.
    looks_ = static_cast<unsigned>(registry_->Movers.size());
    secondsToLook_ = SecondsBetweenLooks * static_cast<float>(looks_ % 6) / 6;
    registry_->Movers.push_back(this);
    Place();
}

Mover::~Mover() { std::erase(registry_->Movers, this); }

void Mover::Sync() {
    const SceneObject& object = Agent.Owner();
    if (meshChanges_ != registry_->MeshChanges || scene_ != object.GetScene() || filter_.AgentType != Agent.agentType ||
        filter_.Areas != Agent.areaMask)
        return Place();
    if (std::exchange(tileChanges_, registry_->TileChanges) != registry_->TileChanges) {
        if (!mesh_ || !corridor_.isValid(LongestRoute, &mesh_->Paths().Query(), &areas_)) return Place();
        walls_.reset();
        mayGetFurther_ = true;
    }
    if (object.Position() != objectPosition_) FollowObject();
}

void Mover::Place() {
    const SceneObject& object = Agent.Owner();
    scene_ = object.GetScene();
    meshChanges_ = registry_->MeshChanges, tileChanges_ = registry_->TileChanges;
    objectPosition_ = object.Position();
    filter_.AgentType = Agent.agentType, filter_.Areas = Agent.areaMask;
    areas_ = DetourFilter(filter_);
    walls_.reset();

    position_ = objectPosition_ - Up * Agent.baseOffset;
    const auto place = registry_->Nearest(position_, Navigation::StartReach, filter_);
    if (place) position_ = place->At.Position;
    if (!place || !mesh_) positionBefore_ = position_, Velocity = Zero;
    mesh_ = place ? place->Mesh : nullptr;
    corridor_.reset(place ? place->At.Polygon : 0, &position_.x);
    Plan();
}

// A small move keeps the corridor. One that the mesh does not allow, as through a wall, begins anew.
void Mover::FollowObject() {
    constexpr float SmallMove = 3;
    objectPosition_ = Agent.Owner().Position();
    const Vec3 feet = objectPosition_ - Up * Agent.baseOffset;
    if (!mesh_ || !(Distance(feet, position_) < SmallMove)) return Place();
    StepTo(feet);
    if (Length(Flat(feet - position_)) > Agent.radius) Place();
}

// To learn that there is no way takes a search of the whole mesh. So who chases something out of reach does not plan with
// each of its steps, but at the next review.
void Mover::SetDestination(const std::optional<Vec3>& destination) {
    constexpr float SmallStep = 1;
    const std::optional<Vec3> before = std::exchange(destination_, destination);
    if (before == destination) return;
    const bool isChased = before && destination && Distance(*before, *destination) < SmallStep;
    if (isChased && status_ == NavPathStatus::Partial) mayGetFurther_ = true;
    else Plan();
}

void Mover::SetCosts(const std::array<float, NavAreaCount>& costs) {
    filter_.Costs = costs;
    areas_ = DetourFilter(filter_);
    Plan();
}

void Mover::Plan() {
    const Spot here{corridor_.getFirstPoly(), position_};
    const Route route = mesh_ && destination_ ? mesh_->Paths().Find(here, *destination_, areas_) : Route();
    status_ = route.Status;
    isCutShort_ = route.IsCutShort;
    mayGetFurther_ = false;
    if (status_ == NavPathStatus::Invalid) corridor_.reset(here.Polygon, &position_.x);
    else SetCorridor(route);
}

void Mover::SetCorridor(const Route& route) {
    corridor_.setCorridor(&route.End.x, route.Polygons.data(), static_cast<int>(route.Polygons.size()));
}

// A door may have opened since the plan, and who was pushed aside may have a straighter way from there.
void Mover::Review() {
    constexpr float NearTheEnd = 10;
    const Vec3 end = AsVec3(corridor_.getTarget());
    if (!destination_) return;
    const bool fallsShort = status_ != NavPathStatus::Complete || Length(Flat(end - *destination_)) > AtTheEnd;
    if ((mayGetFurther_ && fallsShort) || (isCutShort_ && distanceToEnd_ < NearTheEnd && wanted_ != Zero)) return Plan();
    Straighten();
}

// Whoever leaves the corridor at a corner between polygons would else turn back to that corner, and again behind it.
void Mover::StepTo(const Vec3& place) {
    const int planned = corridor_.getPathCount();
    corridor_.movePosition(&place.x, &mesh_->Paths().Query(), &areas_);
    position_ = AsVec3(corridor_.getPos());
    if (corridor_.getPathCount() > planned) Straighten();
}

void Mover::Straighten() {
    const Vec3 end = AsVec3(corridor_.getTarget());
    if (corridor_.getPathCount() < 2) return;
    Route route{{corridor_.getPath(), corridor_.getPath() + corridor_.getPathCount()}, end};
    if (mesh_->Paths().TakeShortcut(route, 0, position_, areas_)) SetCorridor(route);
}

std::vector<Vec3> Mover::Corners() const {
    if (status_ == NavPathStatus::Invalid) return {};
    std::vector<Vec3> corners = mesh_->Paths().Corners(position_, AsVec3(corridor_.getTarget()),
                                                       {corridor_.getPath(), static_cast<size_t>(corridor_.getPathCount())});
    const auto ahead = std::ranges::find_if(corners, [&](const Vec3& at) { return Length(Flat(at - position_)) > AtTheEnd; });
    corners.erase(corners.begin(), ahead);
    return corners;
}

bool Mover::Steer(float seconds) {
    const bool looks = (secondsToLook_ -= seconds) <= 0;
    if (looks) secondsToLook_ = std::max(secondsToLook_ + SecondsBetweenLooks, 0.0f);
    if (looks && ++looks_ % LooksBetweenReviews == 0) Review();

    if (!Agent.updatePosition) wanted_ = Velocity = Limited(Flat(position_ - positionBefore_) / seconds, FastestSpeed);
    else wanted_ = Zero;
    positionBefore_ = position_;
    distanceToEnd_ = INFINITY;
    if (status_ == NavPathStatus::Invalid) return looks;

    constexpr int MostCorners = 4;  // with the start, which is left out
    Vec3 corners[MostCorners];
    unsigned char flags[MostCorners];
    dtPolyRef polygons[MostCorners];
    const int count = corridor_.findCorners(&corners[0].x, flags, polygons, MostCorners, &mesh_->Paths().Query(), &areas_);
    if (count == 0) return looks;
    if (flags[count - 1] & DT_STRAIGHTPATH_END) {
        distanceToEnd_ = Distance(position_, corners[0]);
        for (int i = 1; i < count; ++i) distanceToEnd_ += Distance(corners[i - 1], corners[i]);
    }
    if (!Agent.updatePosition || Agent.IsStopped || !(Agent.speed > 0) || distanceToEnd_ <= Agent.stoppingDistance)
        return looks;

    // It aims a little within the stopping distance, so that callers see it arrive.
    const float braking = BrakingSpeed(distanceToEnd_ - Agent.stoppingDistance * 0.99f, Agent.acceleration);
    wanted_ = NormalizedSafe(Flat(corners[0] - position_)) * std::min({Agent.speed, FastestSpeed, braking});
    return looks;
}

// Before a broad obstacle no small change of velocity helps. Who gets nowhere bears right, and after a while tries left. Who
// gets on keeps to that side for a moment, or he would turn back halfway round.
float Mover::DegreesAside(bool isBlocked) {
    constexpr float Patience = 0.3f, DegreesPerSecond = 100, MostDegrees = 70, SecondsPerSide = 5, Determined = 1;
    if (secondsBlocked_ < 0.01f) side_ = 1;
    secondsBlocked_ = isBlocked ? secondsBlocked_ + SecondsBetweenLooks : std::min(secondsBlocked_, Determined) * 0.7f;
    if (secondsBlocked_ > SecondsPerSide) side_ = -side_, secondsBlocked_ = Determined;
    return side_ * std::clamp((secondsBlocked_ - Patience) * DegreesPerSecond, 0.0f, MostDegrees);
}

// Reciprocal velocity obstacles, by sampling. Who is nearly there pushes through: the others may stand right behind its aim.
void Mover::Dodge(dtObstacleAvoidanceQuery* others) {
    constexpr float Horizon = 2, WallReach = 3;
    dodge_ = Zero;
    const float speed = Length(wanted_), way = distanceToEnd_ - Agent.stoppingDistance;
    if (!others || speed < 0.01f || way < Agent.radius * 3) return void(secondsBlocked_ = 0);
    const bool isBlocked = Dot(Velocity, wanted_) < 0.25f * speed * speed;
    const Vec3 preferred = AngleAxis(DegreesAside(isBlocked), Up) * wanted_;

    if (Distance(position_, AsVec3(walls_.getCenter())) > WallReach / 4)
        walls_.update(corridor_.getFirstPoly(), &position_.x, WallReach, &mesh_->Paths().Query(), &areas_);
    for (int i = 0; i < walls_.getSegmentCount(); ++i) {
        const float* wall = walls_.getSegment(i);
        const bool facesIt = dtTriArea2D(&position_.x, wall, wall + 3) >= 0;
        if (facesIt) others->addSegment(wall, wall + 3);
    }
    const dtObstacleAvoidanceParams sampling{.velBias = 0.5f,
                                             .weightDesVel = 2,
                                             .weightCurVel = 0.75f,
                                             .weightSide = 0.75f,
                                             .weightToi = 2.5f,
                                             .horizTime = std::min(Horizon, way / speed),
                                             .adaptiveDivs = 7,
                                             .adaptiveRings = 2,
                                             .adaptiveDepth = 3};
    Vec3 chosen = wanted_;
    others->sampleVelocityAdaptive(&position_.x, Agent.radius, speed, &Velocity.x, &preferred.x, &chosen.x, &sampling);
    dodge_ = chosen - wanted_;
}

void Mover::Move(const Vec3& push, float seconds) {
    const Vec3 aim = Limited(wanted_ + dodge_, Length(wanted_));
    Velocity += Limited(aim - Velocity, Agent.acceleration * seconds);
    Vec3 to = position_ + Velocity * seconds + push;
    if (wanted_ != Zero && distanceToEnd_ <= Length(Velocity) * seconds) to = AsVec3(corridor_.getTarget()), Velocity = Zero;
    if (to != position_) StepTo(to);
    MoveObject(seconds);
}

void Mover::MoveObject(float seconds) {
    constexpr float LeastTurningSpeed = 0.1f;
    SceneObject& object = Agent.Owner();
    if (const Vec3 position = position_ + Up * Agent.baseOffset; position != objectPosition_) object.SetPosition(position);
    if (Agent.updateRotation && Length(Velocity) > LeastTurningSpeed)
        object.SetRotation(TurnedTowards(object.Rotation(), Velocity, std::max(Agent.angularSpeed, 0.0f) * seconds));
    objectPosition_ = object.Position();
}

}  // namespace engine::navigation
