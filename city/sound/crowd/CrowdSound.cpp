/*
 * Makes the sound of a crowd louder or softer with the number of people around the player. The
 * authoring half bakes an entity with the sound and its settings, provided the level wants crowd
 * sound. CrowdSoundSystem then counts people in two boxes around the player, turns the counts into
 * a target volume, lowers that with height and lets the current volume glide towards it. The
 * result goes into SoundVolume, from where OmbrelVolumeSystem passes it on to the audio instance.
 */
#include "city/core/Groups.h"
#include "city/core/HashMapHelper.h"
#include "city/core/Trackers.h"
#include "city/pedestrians/Components.h"
#include "city/sound/Components.h"
#include "city/sound/CrowdSoundAuthoring.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(CrowdSoundAuthoring) {
    using T = CrowdSoundData;
    field("soundLevelConfigHolder", &CrowdSoundAuthoring::soundLevelConfigHolder);
    field("crowdSoundData", &CrowdSoundAuthoring::crowdSoundData).Help("Its event must loop");
    field("innerCrowdSoundCount", &T::InnerCrowdSoundCount)
        .Range(0, 10000)
        .Help("So many people close by give the full volume");
    field("outerCrowdSoundCount", &T::OuterCrowdSoundCount).Range(0, 10000).Help("The same for those farther around");
    field("minCrowdSoundCount", &T::MinCrowdSoundCount).Range(0, 10000).Help("From so many people on it has its least volume");
    field("maxVolume", &T::MaxVolume).Range(0, 4);
    field("outerMaxVolume", &T::OuterMaxVolume).Range(0, 1).Help("The most that those farther around give");
    field("minVolume", &T::MinVolume).Range(0, 1);
    field("innerCellOfset", &T::InnerCellOffset).Range(0, 100).Unit("m").Help("The cells within this count as close by");
    field("outerCellOfset", &T::OuterCellOffset).Range(0, 100).Unit("m");
    field("lerpVolumeSpeed", &T::LerpVolumeSpeed).Range(0, 60).Unit("1/s");
    field("minHeightMuting", &T::MinHeightMuting).Range(0, 10000).Unit("m").Help("Above this height it fades");
    field("maxHeight", &T::MaxHeight).Range(0, 10000).Unit("m").Help("... and here it is silent");
}

int CrowdSoundAuthoring::SoundId() const {
    const Ref<SoundLevelConfig> level = SoundLevelConfig::Of(soundLevelConfigHolder);
    return level && level->CrowdSound() ? SoundIdOf(crowdSoundData) : NoSound;
}

void CrowdSoundAuthoring::Bake(Baker& baker) {
    // Without a sound no CrowdSoundData is baked, so CrowdSoundSystem has nothing to work on here.
    if (SoundId() != NoSound) ConvertInternal(baker.Entities(), baker.Extra());
}

void CrowdSoundAuthoring::ConvertInternal(EntityManager& entities, Entity entity) {
    entities.Add(entity, ComponentSet::Of<CrowdSoundVolume, SoundVolume, SoundCacheVolume>());
    entities.Add<CrowdSoundData>(entity, *this);
    entities.Add(entity, SoundComponent{SoundId()});
}

namespace {

int CountPeople(const NpcHashMap& people, const Vec3& position, float offset) {
    int count = 0;
    people.NpcMultiHashMap->Around(position - offset, position + offset, [&](const auto&) { ++count; });
    return count;
}

// What is no number counts as the most, and the least wins over that.
float Limit(float value, float least, float most) { return std::max(value <= most ? value : most, least); }

// The outer count closes part of the gap between the near volume and MaxVolume. With 5 of 10 near,
// 20 of 40 around, MinVolume 0.1, OuterMaxVolume 0.4 and MaxVolume 1, close is 0.5 and around is
// held at 0.4, which gives 0.5 + 0.5 * 0.4 = 0.7.
float VolumeOfCrowd(const CrowdSoundData& config, int inner, int outer) {
    // Below the minimum count the floor drops to 0, but the sound is not cut off: a few people
    // still give their small share.
    const float least = inner + outer < config.MinCrowdSoundCount ? 0 : config.MinVolume;
    const float around =
        Limit(static_cast<float>(outer) / static_cast<float>(config.OuterCrowdSoundCount), least, config.OuterMaxVolume);
    // Both full counts may be set to 0. The division then gives infinity or NaN, which Limit turns
    // into the most.
    const float close = static_cast<float>(inner) / static_cast<float>(config.InnerCrowdSoundCount);
    return Limit(Lerp(close, config.MaxVolume, around), least, config.MaxVolume);
}

float ShareAtHeight(const CrowdSoundData& config, float height) {
    if (height < config.MinHeightMuting) return 1;
    // With bounds of 20 and 60, a height of 30 gives 1 - 10 / 40 = 0.75. If the bounds are equal,
    // no height reaches the division, so it cannot divide by 0.
    return height < config.MaxHeight ? 1 - (height - config.MinHeightMuting) / (config.MaxHeight - config.MinHeightMuting) : 0;
}

}  // namespace

struct CrowdSoundSystem : System {
    Query<On<PlayerTag, LocalTransform>> players_{Required};
    Query<const CrowdSoundData, CrowdSoundVolume, SoundVolume> crowds_;
    Singleton<NpcHashMap> people_;

    void OnUpdate() override {
        // Unless there is exactly one player nothing is written, and the crowd keeps its last
        // volume.
        if (players_.Count() != 1) return;
        const Vec3 player = Entities().Get<LocalTransform>(players_.Single()).Position;
        crowds_.Each([&](const CrowdSoundData& config, CrowdSoundVolume& crowd, SoundVolume& sound) {
            const int inner = CountPeople(*people_, player, config.InnerCellOffset);
            // This box has the same centre, so with the larger offset it takes in those close by
            // as well.
            const int outer = CountPeople(*people_, player, config.OuterCellOffset);
            crowd.TargetVolume = VolumeOfCrowd(config, inner, outer) * ShareAtHeight(config, std::abs(player.y));
            // Goes a share of the remaining way: speed 2 and a frame of 0.05 s make a tenth of it,
            // so the steps shrink near the target. A speed of 0 leaves the volume as it is.
            crowd.CurrentVolume = Lerp(crowd.CurrentVolume, crowd.TargetVolume, config.LerpVolumeSpeed * Time().Delta);
            sound.Volume = crowd.CurrentVolume;
        });
    }
};
SYSTEM(CrowdSoundSystem).In<BeginSimulationGroup>().Last();

}  // namespace city
