/*
 * Packs samples of motion into bytes, plays received ones back smoothly and checks how far they
 * travel in a second. WriteSample and ReadSample mirror each other field by field, so they have to
 * change together. Playback takes samples in by Add and moves a playhead through them by Advance,
 * while SpeedLimit keeps the positions it has accepted. Neither reads a clock: the caller passes
 * the time.
 */
#include "engine/net/motion/Motion.h"

#include "engine/net/objects/Protocol.h"

namespace engine::net {

namespace {

constexpr float StepsPerMetre = 1024;
constexpr float Furthest = 1 << 20;                   // metres from the origin
constexpr float RotationSteps = 16383 * 1.41421356f;  // the smallest three lie within the root of a half
constexpr double LongAgo = -1e9;

void WriteCoordinate(NetWriter& out, float metres) {
    const int64_t steps = std::isnan(metres) ? 0 : std::llround(std::clamp(metres, -Furthest, Furthest) * StepsPerMetre);
    // -1.5 m is -1536 steps and becomes 3071; ReadCoordinate makes 1535 + 1 steps of that, and the
    // odd code gives the sign.
    out.WriteVarint(steps < 0 ? -2 * steps - 1 : 2 * steps);  // zigzag
}

float ReadCoordinate(NetReader& in) {
    const uint64_t zigzag = in.ReadVarint();
    const float metres = static_cast<float>(zigzag / 2 + zigzag % 2) / StepsPerMetre;
    if (metres > Furthest) throw BadMessage("a position lies outside the world");
    return zigzag % 2 ? -metres : metres;
}

// Two bits say which component is left out, and the others have 15 each.
void WriteRotation(NetWriter& out, const Quat& rotation) {
    const Quat unit = std::isfinite(Dot(rotation, rotation)) ? Normalized(rotation) : Identity;
    int largest = 0;
    for (int i = 1; i < 4; ++i) largest = std::abs(unit[i]) > std::abs(unit[largest]) ? i : largest;
    uint64_t bits = largest;
    for (int i = 0, shift = 2; i < 4; ++i) {
        if (i == largest) continue;
        // A rotation and its negative are the same turn, so the signs are flipped until the
        // omitted component is positive and the reader can take the positive root. With 16384
        // added, the codes run from 1 to 32767.
        bits |= static_cast<uint64_t>(std::lround((unit[largest] < 0 ? -unit[i] : unit[i]) * RotationSteps) + 16384) << shift;
        shift += 15;
    }
    out.Write(static_cast<uint32_t>(bits), static_cast<uint16_t>(bits >> 32));
}

Quat ReadRotation(NetReader& in) {
    uint64_t bits = in.Read<uint32_t>();
    bits |= uint64_t{in.Read<uint16_t>()} << 32;
    const int largest = bits & 3;
    Quat rotation{0, 0, 0, 0};
    for (int i = 0, shift = 2; i < 4; ++i) {
        if (i == largest) continue;
        rotation[i] = static_cast<float>(static_cast<int>(bits >> shift & 0x7FFF) - 16384) / RotationSteps;
        shift += 15;
    }
    // Arbitrary bytes can hold three components whose squares add up to more than 1, so max keeps
    // the root real and Normalized restores the length.
    rotation[largest] = std::sqrt(std::max(0.0f, 1 - Dot(rotation, rotation)));
    return Normalized(rotation);
}

}  // namespace

bool IsMotionDue(double& next, double now) {
    if (now + 1e-3 < next) return false;
    // With next at 1.00 and now at 1.12, three intervals are added and next is 1.15: missed turns
    // are dropped, not made up. At an exact tie ceil gives 0, and max still moves it on.
    next += MotionInterval * std::max(1.0, std::ceil((now + 1e-3 - next) / MotionInterval));  // keeps its phase
    return true;
}

bool HasMoved(const Pose& from, const Pose& to) {
    const Quat turn = Conjugate(from.Rotation) * to.Rotation;
    return Distance(from.Position, to.Position) > 0.002f || Length({turn.x, turn.y, turn.z}) > 0.0005f;
}

void WriteSample(NetWriter& out, const MotionSample& sample) {
    out.WriteVarint(sample.Object);
    out.Write(static_cast<uint16_t>(std::llround(sample.Time * 1000)),
              static_cast<uint8_t>(sample.Epoch << 1 | sample.IsAtRest));
    for (int axis = 0; axis < 3; ++axis) WriteCoordinate(out, sample.Where.Position[axis]);
    WriteRotation(out, sample.Where.Rotation);
}

MotionSample ReadSample(NetReader& in, double now) {
    MotionSample sample{static_cast<uint32_t>(in.ReadVarint())};
    const int64_t milliseconds = std::llround(now * 1000);
    // Picks the time nearest to now that has these low 16 bits, so a stamp must lie within about
    // 32 s of it. At 70.000 s, a stamp of 69.900 s arrives as 4364, and the difference wraps to
    // -100 ms.
    sample.Time = static_cast<double>(milliseconds + static_cast<int16_t>(in.Read<uint16_t>() - milliseconds)) / 1000;
    const auto marks = in.Read<uint8_t>();
    sample.Epoch = marks >> 1;
    sample.IsAtRest = marks & 1;
    for (int axis = 0; axis < 3; ++axis) sample.Where.Position[axis] = ReadCoordinate(in);
    sample.Where.Rotation = ReadRotation(in);
    return sample;
}

void MotionBatch::Add(const MotionSample& sample, const NetworkConnection* source) {
    const size_t start = bytes_.Size();
    WriteSample(bytes_, sample);
    entries_.push_back({start, bytes_.Size() - start, source, sample.IsAtRest});
}

void MotionBatch::SendTo(NetworkConnection& connection) const {
    constexpr size_t MostBytes = 1100;  // fits a datagram
    if (connection.IsLocal()) return;
    for (const Delivery delivery : {Delivery::Reliable, Delivery::Unreliable}) {
        NetWriter samples;
        const auto send = [&] {
            if (samples.Size() > 0) connection.Send(MotionMessage{{samples.View()}}, delivery);
            samples.Clear();
        };
        for (const Entry& entry : entries_) {
            if (entry.Source == &connection || entry.IsAtRest != (delivery == Delivery::Reliable)) continue;
            if (samples.Size() + entry.Size > MostBytes) send();
            samples.WriteBytes(bytes_.View().subspan(entry.Start, entry.Size));
        }
        send();
    }
}

void Playback::Reset(const Pose& pose) {
    samples_ = {{.Time = LongAgo, .Where = pose, .IsAtRest = true}};
    isSettled_ = true;
    velocity_ = Zero;
}

void Playback::Add(const MotionSample& sample, double now) {
    constexpr size_t MostSamples = 64;
    age_ = sample.IsAtRest ? std::nullopt : std::optional(now - sample.Time);
    // What was at rest has stood there until just before this sample.
    if (MotionSample last = samples_.back(); last.IsAtRest && last.Time < sample.Time - MotionInterval) {
        // After a rest at 10.0, a sample at 12.0 gets a resting one at 11.95 before it; otherwise
        // the first move would be stretched over two seconds.
        last.Time = sample.Time - MotionInterval;
        samples_.push_back(last);
    }
    // Must come before the push: the playhead may start no later than the last resting sample, or
    // it would skip the beginning of the move.
    if (std::exchange(isSettled_, false)) playhead_ = std::min(Target(now), samples_.back().Time);
    samples_.push_back(sample);
    while (samples_.size() > MostSamples) samples_.pop_front();
}

std::optional<Pose> Playback::Advance(double now, float seconds) {
    constexpr double LongestCatchUp = 1, LongestStride = 0.25;
    if (isSettled_) return std::nullopt;
    if (const std::optional<double> age = std::exchange(age_, std::nullopt)) {
        const double lag = lag_.value_or(*age);
        // From a lag of 0.10 s, an age of 0.20 raises it to 0.13 at once, but an age of 0.10 then
        // lowers it only to 0.129.
        lag_ = lag + (*age - lag) * (*age > lag ? 0.3 : 0.03);  // follows the later ones
    }
    const double behind = Target(now) - (playhead_ + seconds);
    // More than a second behind, it leaps; otherwise it plays at half to one and a half times the
    // speed. At 0.1 s behind, the speed is 1.2.
    playhead_ += behind > LongestCatchUp ? behind : seconds * (1 + std::clamp(behind * 2, -0.5, 0.5));
    playhead_ = std::min(playhead_, samples_.back().Time);
    while (samples_.size() > 1 && samples_[1].Time <= playhead_) samples_.pop_front();

    const MotionSample& from = samples_.front();
    if (samples_.size() == 1) {
        isSettled_ = from.IsAtRest;
        if (isSettled_ || behind > LongestStride) velocity_ = Zero;  // through a short gap the feet go on
        return from.Where;
    }
    const MotionSample& to = samples_[1];
    const double span = to.Time - from.Time;
    const auto share = static_cast<float>(std::max(0.0, playhead_ - from.Time) / span);
    velocity_ = (to.Where.Position - from.Where.Position) / static_cast<float>(span);
    return Pose{Lerp(from.Where.Position, to.Where.Position, share), Slerp(from.Where.Rotation, to.Where.Rotation, share)};
}

void SpeedLimit::Reset(const Vec3& position) { visits_ = {{LongAgo, position}}; }

bool SpeedLimit::Allows(const Vec3& position, double time, float speed) {
    constexpr double LongestWindow = 1.25;  // samples are not exactly a second apart, but a long rest earns nothing
    while (visits_.size() > 1 && visits_[1].Time <= time - 1) visits_.pop_front();
    const auto fits = [&](const Visit& before) {
        const double seconds = time - before.Time;
        // At 5 m/s, a gap of 1.1 s allows 5.5 m, but 0.05 s and 10 s both allow 5 m. So the entry
        // that Reset dates long ago grants one second's distance.
        const double reach = speed * (seconds > 1 && seconds < LongestWindow ? seconds : 1);
        return Length(Flat(position - before.Position)) <= reach && position.y - before.Position.y <= reach;
    };
    // A refused position is not kept, so the next one is still measured from accepted places.
    if (!std::ranges::all_of(visits_, fits)) return false;
    visits_.push_back({time, position});
    return true;
}

}  // namespace engine::net
