/*
 * Finds a car model's sounds and engine data by following indices: the model's entry names a set
 * or an engine, which is then looked up in its own list. An index out of range is logged and
 * answered with a fallback value.
 */
#include "city/vehicles/CarSharedConfigUtils.h"

#include "engine/base/Log.h"

namespace city::CarSharedConfigUtils {

namespace {

// The signed size keeps the comparison signed, so that -1 is refused by the first test and a list
// without entries refuses every index.
bool HasIndex(const auto& list, int index) { return index >= 0 && index < std::ssize(list); }

}  // namespace

int GetSoundID(const CarSharedConfig& config, int carIndex, int soundIndex) {
    if (!HasIndex(config.CarDatas, carIndex)) {
        Log::Error("CarSharedConfigUtils. Sound CarIndex {0} not exist", carIndex);
        return NoSound;
    }
    const int set = config.CarDatas[carIndex].SoundConfigIndex;
    if (!HasIndex(config.SoundConfigs, set)) {
        Log::Error("CarSharedConfigUtils. Sound CarIndex {0} ConfigIndex {1} config not exist. Config count {2}", carIndex, set,
                   config.SoundConfigs.size());
        return NoSound;
    }
    const std::vector<int>& sounds = config.SoundConfigs[set].Sounds;
    if (HasIndex(sounds, soundIndex)) return sounds[soundIndex];
    Log::Error("CarSharedConfigUtils. Sound CarIndex {0} has {1} sounds. Required {2} soundIndex", carIndex, sounds.size(),
               soundIndex);
    return NoSound;
}

BlobEngineSoundData GetEngineData(const CarSharedConfig& config, int carModel) {
    // An unknown model becomes -1, which the next check refuses, so both kinds of failure share
    // one message and one fallback.
    const int engine = HasIndex(config.CarDatas, carModel) ? config.CarDatas[carModel].SoundEngineIndex : -1;
    if (HasIndex(config.SoundEngineConfigs, engine)) return config.SoundEngineConfigs[engine];
    Log::Error("CarSharedConfigUtils. CarModel {0} Engine index {1} engine config not exist", carModel, engine);
    // Falls back to the first engine, or to default values if there is none, so the caller gets
    // data to work with either way.
    return config.SoundEngineConfigs.empty() ? BlobEngineSoundData() : config.SoundEngineConfigs.front();
}

}  // namespace city::CarSharedConfigUtils
