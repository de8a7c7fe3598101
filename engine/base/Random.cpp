/*
 * Turns a time, an entity and perhaps a position into a seed, hashes that into a xorshift state,
 * and draws numbers from it. The per-entity functions keep no state, so equal arguments give equal
 * numbers. SharedRandom instead keeps one generator for each peer, which moves on with every draw.
 */
#include "engine/base/Random.h"

#include "engine/base/Peer.h"

#include <bit>

namespace engine {

RandomGenerator RandomGenerator::FromIndex(uint32_t index) {
    // The sum may wrap: index 0xFFFFFFFF becomes 61, which hashes to 0, and the constructor then
    // puts its non-zero state in place.
    uint32_t n = index + 62;
    n = (n ^ 61) ^ (n >> 16);
    n *= 9;
    n ^= n >> 4;
    n *= 668265261u;
    n ^= n >> 15;
    RandomGenerator generator(n);
    // A draw returns the state from before the step, so the first one would be the bare hash.
    generator.NextUInt();
    return generator;
}

uint32_t RandomGenerator::NextUInt() {
    const uint32_t drawn = state_;
    state_ ^= state_ << 13;
    state_ ^= state_ >> 17;
    state_ ^= state_ << 5;
    return drawn;
}

// The upper 23 bits become the fraction of a float in [1, 2). A draw of 0x80000000 gives 1.5, and
// so 0.5.
float RandomGenerator::NextFloat() { return std::bit_cast<float>(0x3F800000u | (NextUInt() >> 9)) - 1; }

float RandomGenerator::NextFloat(float min, float max) { return min + (max - min) * NextFloat(); }

int RandomGenerator::NextInt(int min, int max) {
    // Unsigned arithmetic lets the range span all ints. From -2 to 3 it is 5, and a draw of
    // 0x80000000 gives -2 + 2 = 0. An empty range gives min.
    const uint64_t range = static_cast<uint32_t>(max) - static_cast<uint32_t>(min);
    return static_cast<int>(static_cast<uint32_t>(min) + static_cast<uint32_t>(NextUInt() * range >> 32));
}

namespace {

// Out-of-range values wrap instead of being undefined.
uint32_t ToBits(float value) { return static_cast<uint32_t>(static_cast<int64_t>(value)); }

uint32_t SwapBytes(uint32_t v) { return v << 24 | (v & 0xFF00) << 8 | (v >> 8 & 0xFF00) | v >> 24; }

}  // namespace

uint32_t GetSeed(float timeStamp, int entityIndex, int entityInQueryIndex) {
    // The 1 is added so that query index 0 does not wipe out the entity.
    const uint32_t entity = static_cast<uint32_t>(entityIndex) * (static_cast<uint32_t>(entityInQueryIndex) + 1) * 148;
    // Swapping puts the byte that changes each second on top: 5.2 and 5.9 both give 1005, or
    // 0x3ED, which becomes 0xED030000.
    return (entity ^ 397) + SwapBytes(ToBits(std::floor(timeStamp)) + 1000);
}

uint32_t GetSeed(float timeStamp, int entityIndex, const Vec3& position, int entityInQueryIndex) {
    // The sum loses its fraction, so a small move often keeps the seed.
    return GetSeed(timeStamp, entityIndex, entityInQueryIndex) * 397 ^ ToBits((position.x + position.y) + position.z);
}

RandomGenerator GetRandomGen(float timeStamp, int entityIndex, int entityInQueryIndex) {
    return RandomGenerator::FromIndex(GetSeed(timeStamp, entityIndex, entityInQueryIndex));
}

RandomGenerator GetRandomGen(float timeStamp, int entityIndex, const Vec3& position, int entityInQueryIndex) {
    return RandomGenerator::FromIndex(GetSeed(timeStamp, entityIndex, position, entityInQueryIndex));
}

float GetRandomValue(float min, float max, float timeStamp, int entityIndex, int entityInQueryIndex) {
    return GetRandomGen(timeStamp, entityIndex, entityInQueryIndex).NextFloat(min, max);
}

RandomGenerator& SharedRandom() {
    // PerPeer value-initializes its type, and a RandomGenerator can't be made without a state.
    struct Source {
        RandomGenerator Generator{1};
    };
    static PerPeer<Source> source;
    return source->Generator;
}

}  // namespace engine
