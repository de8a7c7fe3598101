#include "engine/animation/Motion.h"

#include <algorithm>

namespace engine {

int Motion::Steps() const { return std::max(static_cast<int>(std::ceil(Seconds * FramesPerSecond)), 1); }

Motion::Moment Motion::At(double normalizedTime) const {
    const int steps = Steps();
    const double at = (Loops ? normalizedTime - std::floor(normalizedTime) : std::clamp(normalizedTime, 0.0, 1.0)) * steps;
    const int frame = std::min(static_cast<int>(at), steps - 1);
    const Vec4* before = Values.data() + static_cast<size_t>(frame) * Tracks.size();
    return {before, before + Tracks.size(), static_cast<float>(at - frame)};
}

// A turn has two quaternions. The one nearer to that of the frame before can be mixed with it as plain numbers.
void Motion::Append(Vec4 value) {
    const bool followsATurn = Values.size() >= Tracks.size() && Tracks[Values.size() % Tracks.size()].Drives == Channel::Turn;
    if (followsATurn && Dot(value, Values[Values.size() - Tracks.size()]) < 0) value = -value;
    Values.push_back(value);
}

}  // namespace engine
