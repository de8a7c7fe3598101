/*
 * Carries a body on wheels that are rays: springs push it up, and tyres turn torque, brakes and
 * grip into impulses on it. Mount ties a body to its wheels and lists the suspension in the body's
 * space; Leave undoes both. Each Update copies the wheel settings into Bullet, lets it cast,
 * spring and call updateFriction, then writes lift and spin back and reports touches.
 * Wheel::Ground links these steps: castRay sets it, the tyre and touch code reads it, and Forget
 * or Leave clears it.
 */
#include "engine/physics/space/SpaceInside.h"

#include <BulletDynamics/Vehicle/btRaycastVehicle.h>

namespace engine::physics {

namespace {

// Tyres push at this share of the way from the ground up to the centre of mass. At 0, cars tip over in every sharp bend.
constexpr double TyreLever = 0.6;
// An impulse at one tyre changes the slip at the others, so the tyres are solved in turn, over and
// over, until they roughly agree.
constexpr int TyreIterations = 12;

// One tyre on the ground, while the impulses of all are being found.
struct Tyre {
    btVector3 Arm;  // from the centre of mass
    btVector3 Ahead, Aside;
    btVector3 GroundVelocity;
    double Most;  // impulse, by its grip and load
    // Impulses at the rim. Together they bound Along to Drive - Brake up to Drive + Brake.
    double Drive, Brake;
    double Along = 0, Across = 0;  // applied so far
};

}  // namespace

// Bullet casts the rays and works the springs. Its tyres are replaced: they brake after gravity has had its step, so a car
// creeps down every slope, and they cannot hold an infinite torque.
class Suspension::Vehicle final : private btVehicleRaycaster, public btRaycastVehicle {
public:
    // The object is its own raycaster, so Bullet's casts end in castRay. The wheels are added
    // blank, as Describe fills them before each step; what counts is that Bullet's wheel i is
    // wheels_[i].
    Vehicle(Body& body, std::span<Wheel* const> wheels)
        : btRaycastVehicle({}, body.rigid_.get(), this), body_(body), wheels_(wheels) {
        for (size_t i = 0; i < wheels.size(); ++i) addWheel(AllAxes(0), {0, -1, 0}, {1, 0, 0}, 0, 0, {}, false);
    }

    void Update(double seconds) {
        // The old grounds must be noted before any cast, because castRay overwrites Ground and
        // Report needs both to tell Enter, Stay and Exit apart.
        groundsBefore_.clear();
        for (int i = 0; i < getNumWheels(); ++i) {
            Describe(*wheels_[i], m_wheelInfo[i]);
            groundsBefore_.push_back(wheels_[i]->Ground);
        }
        casts_ = 0;
        // A body that is not dynamic takes no impulses, so its wheels only look for the ground and
        // report no touches.
        if (body_.IsDynamic()) updateVehicle(seconds);
        else
            for (int i = 0; i < getNumWheels(); ++i) rayCast(m_wheelInfo[i]);
        for (int i = 0; i < getNumWheels(); ++i) {
            Follow(*wheels_[i], m_wheelInfo[i], seconds);
            if (body_.IsDynamic()) Report(*wheels_[i], m_wheelInfo[i], groundsBefore_[i], seconds);
        }
    }

private:
    void Describe(const Wheel& wheel, btWheelInfo& info) const {
        // Bullet places wheels relative to the centre of mass, so the wheel's place is moved from
        // the body's frame into the mass frame.
        const btTransform place = ToBullet(body_.settings_.Mass.Frame).inverseTimes(ToBullet(wheel.Place));
        // The spring hangs from the top of the travel: at a length of Travel / 2 the wheel is
        // exactly at its Place.
        info.m_chassisConnectionPointCS = place * btVector3(0, wheel.Travel / 2, 0);
        info.m_wheelDirectionCS = -place.getBasis().getColumn(1);
        info.m_wheelAxleCS = place.getBasis() * ToBullet(AngleAxis(wheel.SteerAngle, Up) * Right);
        info.m_suspensionRestLength1 = wheel.Travel;
        // Bullet's spring goes on beyond the end of the travel, so a hard landing does not sink in.
        info.m_maxSuspensionTravelCm = (wheel.Travel + wheel.Radius) * 100;
        info.m_wheelsRadius = wheel.Radius;
        info.m_suspensionStiffness = wheel.Stiffness;
        info.m_wheelsDampingCompression = info.m_wheelsDampingRelaxation = wheel.Damping;
        // Without a cap, the force that the springs apply is the one that grip and touches are
        // worked out from.
        info.m_maxSuspensionForce = BT_LARGE_FLOAT;
    }

    // Axle cross normal lies in the plane of the ground: with Right and Up it gives Forward, so a
    // slope tilts the driving direction with it.
    btVector3 AheadOf(const btWheelInfo& info) const {
        return info.m_raycastInfo.m_wheelAxleWS.cross(info.m_raycastInfo.m_contactNormalWS).safeNormalize();
    }

    // Takes in the spin of the body below, so a car on a turntable is measured against the spot
    // under its tyre. The wheel must have a Ground.
    btVector3 GroundVelocity(const Wheel& wheel, const btWheelInfo& info) const {
        const btRigidBody& below = body_.space_->Inside().RigidOf(wheel.Ground->GetBody());
        return below.getVelocityInLocalPoint(info.m_raycastInfo.m_contactPointWS - below.getCenterOfMassPosition());
    }

    btVector3 VelocityOverGround(const Wheel& wheel, const btWheelInfo& info) const {
        const btVector3 arm = info.m_raycastInfo.m_contactPointWS - getRigidBody()->getCenterOfMassPosition();
        return getRigidBody()->getVelocityInLocalPoint(arm) - GroundVelocity(wheel, info);
    }

    void Report(const Wheel& wheel, const btWheelInfo& info, const Fixture* before, double seconds) const {
        SpaceInside& space = body_.space_->Inside();
        // Index of the point that is pushed below; it has to be read before the push.
        const auto first = static_cast<uint32_t>(space.TouchPoints.size());
        // A wheel that rolls from one fixture to another reports an Exit for the old one and then
        // an Enter for the new one, in the same step.
        if (before && before != wheel.Ground)
            space.Touches.push_back({.First = wheel.Identity, .Second = before, .Phase = TouchPhase::Exit, .IsWheel = true});
        if (!wheel.Ground) return;
        const btWheelInfo::RaycastInfo& ray = info.m_raycastInfo;
        space.TouchPoints.push_back({FromBullet(ray.m_contactPointWS + space.Origin), FromBullet(ray.m_contactNormalWS)});
        space.Touches.push_back({.First = wheel.Identity,
                                 .Second = wheel.Ground,
                                 .Phase = before == wheel.Ground ? TouchPhase::Stay : TouchPhase::Enter,
                                 .Impulse = static_cast<float>(info.m_wheelsSuspensionForce * seconds),
                                 .RelativeVelocity = FromBullet(VelocityOverGround(wheel, info)),
                                 .FirstPoint = first,
                                 .PointCount = 1,
                                 .IsWheel = true});
    }

    void Follow(Wheel& wheel, const btWheelInfo& info, double seconds) const {
        const btWheelInfo::RaycastInfo& ray = info.m_raycastInfo;
        // With a travel of 0.2, a hanging wheel has length 0.2 and lift -0.1, a fully pressed one
        // length 0 and lift 0.1. The spring's length may go below 0 in a hard landing, but the
        // wheel stops at the end of its travel.
        wheel.Lift = wheel.Travel / 2 - static_cast<float>(std::max(0.0, ray.m_suspensionLength));
        // On the ground a wheel rolls along without slip: 10 m/s at a radius of 0.5 is 20 radians
        // a second. In the air it keeps its last speed.
        if (wheel.Ground)
            wheel.SpinSpeed = static_cast<float>(VelocityOverGround(wheel, info).dot(AheadOf(info))) / wheel.Radius;
        // On the ground the brake must beat the grip: a load of 4000 N, grip 1 and radius 0.3 lock
        // above 1200 N m. In the air any brake stops the wheel.
        const bool locks =
            wheel.Ground ? wheel.BrakeTorque > info.m_wheelsSuspensionForce * wheel.Grip * wheel.Radius : wheel.BrakeTorque > 0;
        if (locks) wheel.SpinSpeed = 0;
        // Keeps the angle between -Pi and Pi, so that it does not lose precision on a long drive.
        wheel.Spin = std::remainder(wheel.Spin + wheel.SpinSpeed * static_cast<float>(seconds), 2 * Pi);
    }

    // Called for one wheel after the other.
    void* castRay(const btVector3& from, const btVector3& to, btVehicleRaycasterResult& result) override {
        // Bullet does not say which wheel it casts for, so the count of casts does. Update sets it
        // back to 0 before each round.
        Wheel& wheel = *wheels_[casts_++];
        const auto carries = [&](const Fixture& other) {
            return other.GetBody() != &body_ && !other.Settings().Walks && !wheel.Identity->Ignores(other);
        };
        const btVector3& origin = body_.space_->Inside().Origin;
        const auto length = static_cast<float>(from.distance(to));
        // Bullet's coordinates are relative to the space's Origin, while CastNearest works in
        // world ones: the origin is added here and taken off the hit point.
        const auto hit = body_.space_->CastNearest({{ExactFromBullet(from + origin)}, FromBullet(to - from), length},
                                                   {wheel.Identity->Settings().Filter, /*Triggers=*/false, carries});
        wheel.Ground = hit ? hit->Target : nullptr;
        if (!hit) return nullptr;
        result.m_hitPointInWorld = ToBullet(hit->Point) - origin;
        result.m_hitNormalInWorld = ToBullet(hit->Normal);
        result.m_distFraction = hit->Distance / length;
        // Bullet only checks that this is not null. How the ground moves is found through
        // Wheel::Ground.
        return &wheel;
    }

    std::vector<Tyre> TyresOnTheGround(double seconds) const {
        std::vector<Tyre> tyres;
        for (int i = 0; i < getNumWheels(); ++i) {
            const btWheelInfo& info = m_wheelInfo[i];
            if (!info.m_raycastInfo.m_isInContact) continue;
            const Wheel& wheel = *wheels_[i];
            const btVector3 &normal = info.m_raycastInfo.m_contactNormalWS, ahead = AheadOf(info);
            const btVector3 arm = info.m_raycastInfo.m_contactPointWS - getRigidBody()->getCenterOfMassPosition();
            // 300 N m at a radius of 0.3 for 0.02 s make an impulse of 20.
            const auto impulseOf = [&](double torque) { return torque / wheel.Radius * seconds; };
            // No motor beats an infinite brake.
            const double drive = impulseOf(std::clamp(wheel.MotorTorque, -1e12f, 1e12f)), brake = impulseOf(wheel.BrakeTorque);
            // The arm points down to the contact. If that lies 0.5 below the centre of mass, a
            // lever of 0.6 raises the push by 0.3, to 0.2 below it.
            tyres.push_back({arm - normal * (arm.dot(normal) * TyreLever), ahead, normal.cross(ahead),
                             GroundVelocity(wheel, info), info.m_wheelsSuspensionForce * wheel.Grip * seconds, drive, brake});
        }
        return tyres;
    }

    // Sequential impulses, against the velocity that the body will have once this step's forces have acted.
    void updateFriction(btScalar seconds) override {
        btRigidBody& rigid = *getRigidBody();
        // The speed that gravity and other forces are about to add. Counting it now lets a braked
        // car cancel the pull of a slope before it moves.
        const btVector3 coming = rigid.getTotalForce() * (rigid.getInvMass() * seconds);
        std::vector<Tyre> tyres = TyresOnTheGround(seconds);
        for (int iteration = 0; iteration < TyreIterations; ++iteration) {
            for (Tyre& tyre : tyres) {
                const btVector3 slip = rigid.getVelocityInLocalPoint(tyre.Arm) + coming - tyre.GroundVelocity;
                const auto toStop = [&](const btVector3& axis) {
                    return -slip.dot(axis) / rigid.computeImpulseDenominator(rigid.getCenterOfMassPosition() + tyre.Arm, axis);
                };
                // Without a brake the range is a single value, the drive, and the wheel rolls
                // freely. With drive 20 and brake 50 it is -30 to 70, which includes 0, so the
                // tyre can hold the car still.
                double along = std::clamp(tyre.Along + toStop(tyre.Ahead), tyre.Drive - tyre.Brake, tyre.Drive + tyre.Brake);
                // Limited before the two directions share the grip, or a huge torque would leave
                // nothing for steering. With Most 400, along is cut to 400; with across 300 the
                // total is 500, and both shrink to 320 and 240.
                along = std::clamp(along, -tyre.Most, tyre.Most);
                double across = tyre.Across + toStop(tyre.Aside);
                if (const double total = std::hypot(along, across); total > tyre.Most) {
                    along *= tyre.Most / total;
                    across *= tyre.Most / total;
                }
                // Earlier rounds are already in the body's velocity, so only the change is
                // applied.
                rigid.applyImpulse(tyre.Ahead * (along - tyre.Along) + tyre.Aside * (across - tyre.Across), tyre.Arm);
                tyre.Along = along;
                tyre.Across = across;
            }
        }
        // A motor that gets its way keeps the body awake, however slowly it starts.
        if (std::ranges::any_of(tyres, [](const Tyre& tyre) { return std::abs(tyre.Drive) > tyre.Brake; })) body_.Wake();
    }

    Body& body_;
    // A view of Suspension::wheels_, which must not change while the vehicle lives.
    std::span<Wheel* const> wheels_;
    std::vector<const Fixture*> groundsBefore_;
    int casts_ = 0;
};

// Defined here, where Vehicle is complete, as the unique_ptr needs it.
Suspension::Suspension() = default;
Suspension::~Suspension() { Leave(); }

void Suspension::Mount(Body& body, std::vector<Wheel*> wheels) {
    // Mounting the same wheels again keeps the vehicle and what its wheels stand on.
    if (&body == body_ && wheels == wheels_) return;
    Leave();
    if (wheels.empty()) return;
    body_ = &body;
    // Stored before the vehicle is made, which keeps a span of this vector and not of the
    // argument.
    wheels_ = std::move(wheels);
    vehicle_ = std::make_unique<Vehicle>(body, wheels_);
    body.suspension_ = this;
    body.space_->Inside().Suspensions.Add(*this);
    body.Wake();
}

// Does nothing if no body is mounted. The body must still be in its space and the wheels alive.
// The vehicle goes before the wheel list that it looks into.
void Suspension::Leave() {
    if (!body_) return;
    body_->space_->Inside().Suspensions.Remove(*this);
    body_->suspension_ = nullptr;
    body_->Wake();
    body_ = nullptr;
    vehicle_.reset();
    for (Wheel* wheel : std::exchange(wheels_, {})) wheel->Ground = nullptr;
}

// Needs a mounted body; without one there is no vehicle.
void Suspension::Update(float seconds) { vehicle_->Update(seconds); }

bool Suspension::StandsOn(const Fixture& fixture) const { return std::ranges::count(wheels_, &fixture, &Wheel::Ground) > 0; }

bool Suspension::StandsOnMover() const {
    return std::ranges::any_of(wheels_, [](const Wheel* wheel) {
        const Body* below = wheel->Ground ? wheel->Ground->GetBody() : nullptr;
        return below && (below->Target() || below->Velocity() != Zero || below->AngularVelocity() != Zero);
    });
}

// Keeps Ground from pointing to a fixture that is gone, and wakes the body, which may have lost
// its support. As the old ground is then null, the next step reports no Exit for it.
void Suspension::Forget(const Fixture& leaving) {
    for (Wheel* wheel : wheels_) {
        if (wheel->Ground != &leaving) continue;
        wheel->Ground = nullptr;
        body_->Wake();
    }
}

}  // namespace engine::physics
