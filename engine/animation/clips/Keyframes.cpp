#include "engine/animation/Keyframes.h"

#include <algorithm>

namespace engine {

void Keyframes::Add(float time, const Vec4& value) {
    const auto next = std::ranges::lower_bound(keys_, time, {}, &Key::Time);
    if (next != keys_.end() && next->Time == time) next->Value = value;
    else keys_.insert(next, {time, value});
}

// Beyond the ends lie the keys of the next pass, or the end's own value again.
Keyframes::Key Keyframes::KeyAt(int index) const {
    const int count = static_cast<int>(keys_.size());
    if (!loopSeconds_) {
        const int nearest = std::clamp(index, 0, count - 1);
        return {keys_[nearest].Time + static_cast<float>(index - nearest), keys_[nearest].Value};
    }
    // A key at the very end stands for the first one. Its value may differ, as 360 degrees do from 0.
    const bool isClosed = count > 1 && keys_.back().Time - keys_.front().Time >= *loopSeconds_;
    const int perPass = count - isClosed;
    const int pass = (index + 2 * perPass) / perPass - 2;
    const Key& key = keys_[index - pass * perPass];
    const Vec4 gain = isClosed ? keys_.back().Value - keys_.front().Value : Vec4(0);
    return {key.Time + static_cast<float>(pass) * *loopSeconds_, key.Value + gain * static_cast<float>(pass)};
}

// The harmonic mean of the slopes on both sides.
Vec4 Keyframes::SlopeAt(int index) const {
    const Key before = KeyAt(index - 1), here = KeyAt(index), after = KeyAt(index + 1);
    const Vec4 in = (here.Value - before.Value) / (here.Time - before.Time);
    const Vec4 out = (after.Value - here.Value) / (after.Time - here.Time);
    Vec4 slope(0);
    for (int i = 0; i < 4; ++i) {
        if (in[i] * out[i] > 0) slope[i] = 2 * in[i] * out[i] / (in[i] + out[i]);
    }
    return slope;
}

Vec4 Keyframes::At(float time) const {
    if (!loopSeconds_) time = std::clamp(time, keys_.front().Time, keys_.back().Time);
    const int index = static_cast<int>(std::ranges::upper_bound(keys_, time, {}, &Key::Time) - keys_.begin()) - 1;
    const Key from = KeyAt(index), to = KeyAt(index + 1);
    const float span = to.Time - from.Time;
    if (between_ == Between::Held || span <= 0) return from.Value;
    const float share = (time - from.Time) / span;
    if (between_ == Between::Straight) return from.Value + (to.Value - from.Value) * share;
    return Hermite(from.Value, SlopeAt(index) * span, to.Value, SlopeAt(index + 1) * span, share);
}

}  // namespace engine
