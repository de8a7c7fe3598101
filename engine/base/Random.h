#pragma once

#include "engine/base/Maths.h"

#include <cstdint>

namespace engine {

// A 32-bit xorshift. The same seed gives the same numbers on every machine; stored content relies on it.
class RandomGenerator {
public:
    // Neighbouring indexes give unrelated sequences.
    static RandomGenerator FromIndex(uint32_t index);
    explicit RandomGenerator(uint32_t state) : state_(state ? state : NonZeroState) {}

    uint32_t NextUInt();
    float NextFloat();                      // in [0, 1)
    float NextFloat(float min, float max);  // in [min, max)
    int NextInt(int min, int max);          // in [min, max)
    uint32_t State() const { return state_; }

private:
    // The state 0 would stay 0 for ever.
    static constexpr uint32_t NonZeroState = 0x6E624EB7u;
    uint32_t state_;
};

// Random numbers for one entity. They repeat within one whole second of simulation time and change with the next.
uint32_t GetSeed(float timeStamp, int entityIndex, int entityInQueryIndex = 0);
uint32_t GetSeed(float timeStamp, int entityIndex, const Vec3& position, int entityInQueryIndex = 0);
RandomGenerator GetRandomGen(float timeStamp, int entityIndex, int entityInQueryIndex = 0);
RandomGenerator GetRandomGen(float timeStamp, int entityIndex, const Vec3& position, int entityInQueryIndex = 0);
float GetRandomValue(float min, float max, float timeStamp, int entityIndex, int entityInQueryIndex = 0);

// The current peer's source for everything on the main thread that needs no entity of its own. Seed it, and a run repeats.
RandomGenerator& SharedRandom();

}  // namespace engine
