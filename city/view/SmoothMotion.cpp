/*
 * Blends each entity between its last two places, because the screen and the fixed steps keep
 * different rates. BeginFrame has to run before the Smooth calls of a frame and never beside them:
 * it alone resizes the tracks and sets the share they read. Smooth notes a new place once per
 * frame with steps, then overwrites the caller's with the blend.
 */
#include "city/view/SmoothMotion.h"

namespace city {

void SmoothMotion::BeginFrame(double now, float step) {
    if (frame_ == 0) {  // the steps began at 0, when nobody looked yet
        const double length = static_cast<double>(step);
        steps_ = FixedSteps(std::floor(now / length - 1) * length);
    }
    if (const size_t needed = neededTracks_; needed > tracks_.size()) tracks_.resize(needed + needed / 2);
    const double last = steps_.Elapsed();
    int count = 0;
    while (steps_.Next(now, step)) ++count;
    if (count > 0) {
        ++frame_;
        lastStep_ = last;
    }
    const double latest = steps_.Elapsed();
    // With steps of 0.02 from 10.00 to 10.02 and now at 10.03, the share is 0.5.
    share_ =
        latest > lastStep_ ? std::clamp(static_cast<float>((now - step - lastStep_) / (latest - lastStep_)), 0.0f, 1.0f) : 1;
}

void SmoothMotion::Smooth(Entity entity, LocalToWorld& latest) {
    constexpr float Jump = 5;  // metres in a frame: it did not drive there
    const auto index = static_cast<size_t>(entity.Index);
    // Growing the vector here would pull it from under other threads, so only the highest need is
    // noted.
    if (index >= tracks_.size()) {
        size_t needed = neededTracks_;
        while (needed <= index && !neededTracks_.compare_exchange_weak(needed, index + 1)) {
        }
        return;
    }
    Track& track = tracks_[index];
    if (track.Version != entity.Version || track.Frame + 1 < frame_ ||
        DistanceSquared(track.Latest.Position, latest.Position) > Jump * Jump) {
        track = {entity.Version, frame_, latest, latest};
    } else if (track.Frame != frame_) {
        track.Frame = frame_;
        track.Last = std::exchange(track.Latest, latest);
    }
    // The two directions are nearly the same: the straight way between them will do.
    const Quat &last = track.Last.Rotation, &next = track.Latest.Rotation;
    // A rotation and its negative are the same turn; the sign picks the shorter way.
    const Quat between = last * std::copysign(1 - share_, Dot(last, next)) + next * share_;
    latest.Position = Lerp(track.Last.Position, track.Latest.Position, share_);
    latest.Rotation = between * (1 / std::sqrt(Dot(between, between)));
}

}  // namespace city
