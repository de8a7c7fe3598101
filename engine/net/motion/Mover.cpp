/*
 * Keeps a networked object's pose the same on all sides: one side moves it and sends samples, the
 * others follow by playback. TakeRole settles which of the two this side does, and the other
 * methods call it before they rely on the role. Update shows the motion, AddNews hands out what is
 * to be sent, and the TakeFrom methods receive. On the server an owner's sample is checked, played
 * back and kept for the next AddNews. Start has to come first, as it sets the origin and the
 * epoch.
 */
#include "engine/net/motion/Mover.h"

#include "engine/base/Uptime.h"
#include "engine/net/NetworkPlace.h"
#include "engine/net/NetworkTransform.h"
#include "engine/net/Networked.h"
#include "engine/net/objects/Session.h"
#include "engine/physics/RigidBody.h"

namespace engine {

COMPONENT(NetworkTransform) {
    field("clientAuthority", &NetworkTransform::clientAuthority).Help("The owner moves it, not the server");
    field("maxSpeed", &NetworkTransform::maxSpeed).Range(0, 10000).Unit("m/s").Help("Of an owner; 0: no limit");
    field.Order(-1000);  // the game's hooks find the copies where this frame shows them
}
// maxSpeed is not sent along, since only TakeFromOwner reads it, when the server judges an owner's
// samples.
NETWORKED(NetworkTransform, "engine.NetworkTransform") { net.Variable(&NetworkTransform::clientAuthority); }

net::Mover* NetworkTransform::GetMover() const { return NetId() != 0 ? GetReplica()->Motion.get() : nullptr; }

bool NetworkTransform::IsMovedHere() const { return !GetMover() || GetMover()->IsMovedHere(); }

Vec3 NetworkTransform::Velocity() const { return GetMover() ? GetMover()->Velocity() : Zero; }

// On a copy that follows, this does nothing; the server's call reaches it as a jump.
void NetworkTransform::Teleport(const Vec3& position, const Quat& rotation) {
    if (GetMover() && isServer()) GetMover()->Teleport({position, rotation});
    else if (IsMovedHere()) Owner().SetPositionAndRotation(position, rotation);
}

void NetworkTransform::OnStep() {
    if (net::Mover* mover = GetMover()) mover->Update(/*isStep=*/true);
}

void NetworkTransform::OnFrame() {
    if (net::Mover* mover = GetMover()) mover->Update(/*isStep=*/false);
}

void NetworkTransform::OnDisable() {
    if (net::Mover* mover = GetMover()) mover->Pause();
}

namespace net {

namespace {

constexpr double Never = -1e9;
constexpr double SmallestTick = 0.0011;  // two stamps this far apart are still in order on the wire

}  // namespace

Mover::Mover(NetworkTransform& transform, Replica& replica) : transform_(transform), replica_(replica) {}

void Mover::Start(uint8_t epoch) {
    const NetworkPlace* place = NetworkPlace::Of(replica_.Object());
    origin_ = place ? place->Origin() : Zero;
    body_ = replica_.Object().Get<RigidBody>();
    // Between two steps a body would seem to stand still, and its samples would stutter.
    if (body_) body_->SetInterpolates(true);
    role_ = Role::Off;
    epoch_ = epoch;
    lastStamp_ = lastHeard_ = Never;
    lastFrame_ = Uptime();
    sent_ = Shown();
}

Pose Mover::Shown() const { return {replica_.Object().Position() - origin_, replica_.Object().Rotation()}; }

void Mover::Show(const Pose& pose) { replica_.Object().SetPositionAndRotation(origin_ + pose.Position, pose.Rotation); }

Pose Mover::Newest() const {
    const Pose pose = role_ == Role::Follows ? playback_.Newest() : Shown();
    return {origin_ + pose.Position, pose.Rotation};
}

// Roles

bool Mover::IsMovedHere() const {
    const bool ownerMoves = transform_ && transform_->clientAuthority;
    if (!replica_.IsServer) return ownerMoves && replica_.HasAuthority;
    // The server moves everything except what a remote owner drives; a host's own player has a
    // local connection and is moved here.
    return !ownerMoves || !replica_.Owner || replica_.Owner->IsLocal();
}

void Mover::Pause() {
    role_ = Role::Off;
    velocity_ = Zero;
    toRelay_.reset();
}

// The switches may have changed at any time, so all that depends on them asks here first.
void Mover::TakeRole() {
    if (!transform_ || !transform_->IsActiveAndEnabled()) return Pause();
    const Role role = IsMovedHere() ? Role::Moves : Role::Follows;
    const Ref<NetworkConnection> driver = role == Role::Follows ? replica_.Owner : nullptr;
    if (role == role_ && driver == driver_) return;

    // Read before role_ changes, because Velocity chooses its source by the role. A body that is
    // let go then continues at the speed it was shown with.
    const Vec3 velocity = Velocity();
    if (role_ == Role::Follows) Show(playback_.Newest());
    HoldBody(role == Role::Follows);
    if (role_ == Role::Follows && body_) body_->SetVelocity(velocity);
    // Being switched on where it was last sent is no news, so a fresh spawn that has not moved
    // sends nothing.
    const bool isNews = role_ != Role::Off || HasMoved(sent_, Shown());
    role_ = role;
    driver_ = driver;
    playback_.Reset(Shown());
    limit_.Reset(Shown().Position);
    lastPosition_ = Shown().Position;
    owesSample_ = isNews;
    toRelay_.reset();
    if (!replica_.IsServer) return;
    // A new driver's stamps must not be compared with those of the last one, or its first samples
    // could be dropped as old.
    lastHeard_ = Never;
    lastFrame_ = Uptime();  // the time in which it was switched off buys no distance
    // The last mover's newest samples may have been dropped, so all are told where it really is.
    if (isNews && role == Role::Follows) Announce(nullptr);
}

void Mover::HoldBody(bool holds) {
    if (!body_) return;
    // Notes that the body was made kinematic here, so that letting go never frees one that the
    // game itself had made kinematic.
    if (holds && !body_->IsKinematic()) hasMadeKinematic_ = true;
    if (hasMadeKinematic_) body_->SetKinematic(holds);
    hasMadeKinematic_ &= holds;
}

// A body follows in the steps of physics, so that it pushes what is in its way.
void Mover::Update(bool isStep) {
    TakeRole();
    const Clock& clock = replica_.Object().GetStage().Time;
    const float seconds = isStep ? clock.FixedStep : clock.Now().UnscaledDelta;
    if (!isStep) lastFrame_ = Uptime();
    if (role_ == Role::Moves && !isStep && seconds > 0) {
        const Vec3 position = Shown().Position;
        velocity_ = (position - std::exchange(lastPosition_, position)) / seconds;
    }
    const bool hasBody = body_ && body_->IsActiveAndEnabled();
    // Update is called for both steps and frames, but only one of them may advance the playback,
    // or it would run twice as fast.
    if (role_ != Role::Follows || isStep != hasBody) return;
    const std::optional<Pose> pose = playback_.Advance(NetworkTime(), seconds);
    if (!pose) return;
    if (!hasBody) return Show(*pose);
    body_->MovePosition(origin_ + pose->Position);
    body_->MoveRotation(pose->Rotation);
}

// Sending

MotionSample Mover::SampleOf(const Pose& pose, bool isAtRest) {
    // Stamps keep rising even if the network time stands still or steps back, because receivers
    // drop a sample that is not newer.
    lastStamp_ = std::max(NetworkTime(), lastStamp_ + SmallestTick);
    sent_ = pose;
    return {replica_.Id, lastStamp_, pose, epoch_, isAtRest};
}

void Mover::AddNews(MotionBatch& batch) {
    TakeRole();
    if (role_ == Role::Moves) {
        const bool moves = HasMoved(sent_, Shown());
        // The exchange has to run in either case. The first interval with movement sets the debt;
        // the first without it pays with one resting sample, and after that nothing is sent until
        // it moves again.
        if (std::exchange(owesSample_, moves) || moves) batch.Add(SampleOf(Shown(), !moves));
    } else if (toRelay_) {
        sent_ = toRelay_->Where;
        batch.Add(*std::exchange(toRelay_, std::nullopt), driver_.Get());
    }
}

void Mover::Announce(NetworkConnection* onlyTo) {
    Session::Current().Server.SendJump(replica_, SampleOf(playback_.Newest(), /*isAtRest=*/true), onlyTo);
}

void Mover::Jump(const Pose& pose) {
    Show(pose);
    playback_.Reset(pose);
    sent_ = pose;
    lastPosition_ = pose.Position;
}

void Mover::Teleport(const Pose& pose) {
    TakeRole();
    Jump({pose.Position - origin_, pose.Rotation});
    // Without this the owner's first sample from the new place would be measured from the old one
    // and refused.
    limit_.Reset(sent_.Position);
    toRelay_.reset();
    // Raised before Announce, so that the jump carries the new epoch and samples the owner sent
    // before hearing of it are void.
    epoch_ = (epoch_ + 1) % Epochs;
    Announce(nullptr);
}

// Receiving

void Mover::TakeFromOwner(MotionSample sample) {
    constexpr double LongestWay = 0.5, ClockError = 0.05;
    TakeRole();
    if (role_ != Role::Follows || sample.Epoch != epoch_ || sample.Time <= lastHeard_) return;
    // Keeps the raw stamp, before it is clamped below, so the owner's stamps are compared only
    // with each other.
    lastHeard_ = sample.Time;
    // The stamp is believed only as far as it can be true, or an owner could buy distance with it.
    const double earliest = std::max(lastFrame_ - LongestWay, lastStamp_ + SmallestTick), latest = Uptime() + ClockError;
    if (earliest > latest) return;
    lastStamp_ = sample.Time = std::clamp(sample.Time, earliest, latest);

    if (transform_->maxSpeed > 0 && !limit_.Allows(sample.Where.Position, sample.Time, transform_->maxSpeed)) {
        // Refused: the owner alone is sent back by a jump, to the last accepted place, as the
        // sample has not reached the playback. The others never saw the bad position, so a resting
        // sample through the relay is enough for them.
        epoch_ = (epoch_ + 1) % Epochs;
        Announce(driver_.Get());
        toRelay_ = SampleOf(playback_.Newest(), /*isAtRest=*/true);
        return playback_.Add(*toRelay_, Uptime());
    }
    // Keeps the starting point current, so a limit that is set later measures from here.
    if (transform_->maxSpeed <= 0) limit_.Reset(sample.Where.Position);
    playback_.Add(sample, Uptime());
    toRelay_ = sample;
}

void Mover::TakeFromServer(const MotionSample& sample) {
    if (sample.Time <= lastHeard_) return;
    lastHeard_ = sample.Time;
    TakeRole();
    // A new epoch moves even an owner that drives the object itself; its next samples carry that
    // epoch and are accepted again. Within the same epoch, an owner ignores the server's samples.
    if (std::exchange(epoch_, sample.Epoch) != sample.Epoch) Jump(sample.Where);
    else if (role_ == Role::Follows) playback_.Add(sample, NetworkTime());
}

}  // namespace net

}  // namespace engine
