#include "city/pedestrians/spawning/SpawnBatch.h"

#include "city/pedestrians/walking/NextNode.h"

namespace city {

namespace {

uint32_t Derived(uint32_t seed, int steps) { return seed + static_cast<uint32_t>(steps) * SeedStep; }

bool ChanceDropped(float chance, uint32_t seed) { return GeneratorFrom(seed).NextFloat() < chance; }

}  // namespace

SpawnBatch::SpawnBatch(const EntityManager& entities, CommandBuffer& commands, Entity prefab,
                       const PedestrianSettings& settings, std::vector<Entity> nodes)
    : entities_(entities), commands_(commands), prefab_(prefab), settings_(settings), nodes_(std::move(nodes)) {
    if (!nodes_.empty()) isListed_.resize(std::ranges::max(nodes_).Index + 1);
    for (const Entity node : nodes_) isListed_[node.Index] = true;
}

void SpawnBatch::AllowGroups(const TalkSpawnSettings& talk, double now) {
    talk_ = talk;
    now_ = now;
}

void SpawnBatch::Add(int count, Entity start) {
    seeds_.resize(count);
    for (uint32_t& seed : seeds_) seed = SharedRandom().NextUInt();  // never 0
    talkers_ = 0;

    for (int done = 0; done < count;) {
        const uint32_t seed = seeds_[done];
        const Entity from = start ? start : DrawStart(seed);
        int size = IsOrdinary(from) ? DrawGroupSize(seed, count - done) : 1;
        const Entity to = DrawDestination(from, Derived(seed, from.Index), /*isGroup=*/size > 1);
        if (size > 1 && to && OutOfTheWay({from, to}) == Zero) size = 1;  // everybody would have to walk through them
        done += to ? size : 1;
        if (!to) continue;
        if (size > 1) {
            if (!PedestrianInitUtils::HasCarOn(entities_, DrawGroupCenter({from, to}, seed),
                                               TalkPeopleSpawnHelper::GroupRadius))
                AddGroup({from, to}, seed, size);
            continue;
        }
        const Entity pedestrian = commands_.Copy(prefab_);
        const SpawnParams params = Place(pedestrian, {from, to}, seed, /*isGroup=*/false);
        if (PedestrianInitUtils::HasCarOn(entities_, params.Place.Position, settings_.ColliderRadius))
            commands_.Destroy(pedestrian);
        else PedestrianInitUtils::Initialize(commands_, pedestrian, params, settings_);
    }
}

// 1 for somebody who walks alone.
int SpawnBatch::DrawGroupSize(uint32_t seed, int remaining) const {
    constexpr int MIN_TALK_GROUP_COUNT = 2, MAX_TALK_GROUP_COUNT = 4;
    if (!ChanceDropped(talk_.TalkingPedestrianSpawnChance, seed)) return 1;
    return std::min(remaining, GeneratorFrom(Derived(seed, remaining)).NextInt(MIN_TALK_GROUP_COUNT, MAX_TALK_GROUP_COUNT + 1));
}

bool SpawnBatch::IsOrdinary(Entity node) const {
    const auto* settings = entities_.TryGet<NodeSettingsComponent>(node);
    return settings && settings->NodeType == PedestrianNodeType::Default;
}

bool SpawnBatch::HasRoom(Entity node) const {
    const auto& places = entities_.Get<NodeCapacityComponent>(node);
    if (places.IsUnlimited()) return true;
    const auto taken = takenSeats_.find(node);
    return places.CurrentCount > (taken == takenSeats_.end() ? 0 : taken->second);
}

Entity SpawnBatch::DrawStart(uint32_t seed) const {
    if (nodes_.empty()) return {};
    for (int attempt = 0; attempt <= PedestrianNodeEntityUtils::AttemptCount; ++attempt) {
        const uint32_t own = Derived(seed, attempt);
        const Entity node = nodes_[GeneratorFrom(own).NextInt(0, static_cast<int>(nodes_.size()))];
        const float chance = entities_.Get<NodeSettingsComponent>(node).ChanceToSpawn;
        if (HasRoom(node) && ChanceDropped(chance, own + static_cast<uint32_t>(attempt) + 1)) return node;
    }
    return {};
}

Entity SpawnBatch::DrawDestination(Entity start, uint32_t seed, bool isGroup) const {
    const auto* settings = entities_.TryGet<NodeSettingsComponent>(start);
    if (!settings) return {};
    const auto ways = entities_.TryGet<NodeConnectionDataElement>(start);
    for (int attempt = 0; attempt < PedestrianNodeEntityUtils::AttemptCount; ++attempt) {
        const Entity candidate =
            PedestrianNodeEntityUtils::GetRandomDestinationEntity(entities_, ways, Derived(seed, attempt), settings->SumWeight);
        if (!candidate) return {};
        if (MayLeadTo(start, candidate, isGroup)) return candidate;
    }
    return {};
}

bool SpawnBatch::MayLeadTo(Entity start, Entity candidate, bool isGroup) const {
    if (!entities_.Has<NodeSettingsComponent>(candidate) || !HasRoom(candidate)) return false;
    const auto& from = entities_.Get<NodeLightSettingsComponent>(start);
    const auto& to = entities_.Get<NodeLightSettingsComponent>(candidate);
    // A group would stand in a door, or hold up the cars for the length of its talk.
    if (isGroup && (to.HasSameIndex(from) || !IsOrdinary(candidate))) return false;
    if (to.HasSameIndex(from) && !to.HasCrosswalk) return false;
    // Who comes out of a house appears at its door, so it does not matter whether the street before it is in view.
    if (!isGroup && entities_.Get<NodeSettingsComponent>(start).NodeType == PedestrianNodeType::House) return true;
    return static_cast<size_t>(candidate.Index) < isListed_.size() && isListed_[candidate.Index];
}

// Where on its first leg a pedestrian begins. It also asks for the first state.
SpawnParams SpawnBatch::Place(Entity pedestrian, Leg leg, uint32_t seed, bool isGroup) {
    RandomGenerator forStart = GeneratorFrom(seed + Derived(0, leg.From.Index) * static_cast<uint32_t>(leg.To.Index));
    forStart.NextUInt();
    const Vec3 from = DestinationNodeUtils::GetDestination(forStart, entities_, leg.From);
    const Vec3 to = DestinationNodeUtils::GetDestination(GeneratorFrom(Derived(seed, pedestrian.Index)), entities_, leg.To);
    const auto& fromLight = entities_.Get<NodeLightSettingsComponent>(leg.From);
    const auto& toLight = entities_.Get<NodeLightSettingsComponent>(leg.To);
    SpawnParams params{.Place = {from, LookRotation(Flat(to - from))},
                       .Destination = {to, from, leg.To, leg.From, toLight.LightEntity, fromLight.LightEntity},
                       .Seed = Derived(seed, 2 * pedestrian.Index),
                       .OnCrosswalk = fromLight.IsCrosswalk(toLight)};

    ActionState first = ActionState::MovingToNextTargetPoint;
    const PedestrianNodeType type = entities_.Get<NodeSettingsComponent>(leg.From).NodeType;
    if (!isGroup && (type == PedestrianNodeType::House || type == PedestrianNodeType::Sit)) {
        params.Place.Position = entities_.Get<LocalToWorld>(leg.From).Position;
        // The next house may stand further out: nobody turns along the wall before they are on the pavement.
        constexpr float CornerCut = 0.6f;  // see Walkway
        if (type == PedestrianNodeType::House) params.Destination.SetCustomAchieveDistance(CornerCut);
        // Who finds a seat has, as it were, just arrived from the neighbour.
        if (type == PedestrianNodeType::Sit && entities_.Has<NodeHasCapacityOptionTag>(leg.From) && HasRoom(leg.From)) {
            ++takenSeats_[leg.From];
            params.Destination = params.Destination.SwapBack();
        }
    } else if (entities_.Get<NodeSettingsComponent>(leg.To).ChanceToSpawn > 0 && !fromLight.HasSameIndex(toLight)) {
        params.Place.Position = Lerp(from, to, GeneratorFrom(params.Seed).NextFloat());
    } else {
        first = ActionState::WaitForGreenLight;
        commands_.Switch<IdleTag>(pedestrian, true);
    }
    commands_.Set(pedestrian, NextStateComponent{.NextActionState = first});
    std::vector<Wearer> others = newcomers_[leg.From];
    std::ranges::copy(newcomers_[leg.To], std::back_inserter(others));
    params.Skin = PedestrianInitUtils::DrawSkin(entities_, others, params.Place.Position, params.Seed, settings_);
    for (const Entity node : {leg.From, leg.To}) newcomers_[node].push_back({params.Place.Position, *params.Skin});
    return params;
}

// From the middle of a walkway away from the road, where a group leaves room for others. Doors and benches tell on which side
// that is, and crosswalks.
Vec3 SpawnBatch::OutOfTheWay(Leg leg) const {
    constexpr float Room = 1.2f, Farthest = 0.6f;  // metres, for half a group; from the middle
    constexpr float BesideHouse = 0.2f;            // a walkway keeps no more than that and half a group free
    const Vec3 way = entities_.Get<LocalToWorld>(leg.To).Position - entities_.Get<LocalToWorld>(leg.From).Position;
    const Vec3 aside = Cross(Up, NormalizedSafe(Flat(way)));
    for (const Entity node : {leg.From, leg.To}) {
        const Vec3 here = entities_.Get<LocalToWorld>(node).Position;
        for (const NodeConnectionDataElement& way : entities_.TryGet<NodeConnectionDataElement>(node)) {
            const auto* place = entities_.TryGet<LocalToWorld>(way.ConnectedEntity);
            if (!place) continue;
            const bool isAcross = entities_.Get<NodeLightSettingsComponent>(way.ConnectedEntity)
                                      .HasSameIndex(entities_.Get<NodeLightSettingsComponent>(node));
            if (IsOrdinary(way.ConnectedEntity) && !isAcross) continue;
            const float offset = Dot(place->Position - here, aside) * (isAcross ? -1.0f : 1.0f);
            const float most = isAcross ? BesideHouse : Farthest;  // a crosswalk doesn't tell how far away the wall is
            if (std::abs(offset) > Room) return aside * std::copysign(std::min(std::abs(offset) - Room, most), offset);
        }
    }
    return Zero;
}

// Not at a node, which everybody passes.
Vec3 SpawnBatch::DrawGroupCenter(Leg leg, uint32_t seed) const {
    constexpr float Nearest = 0.2f;  // share of the way
    const Vec3 from = entities_.Get<LocalToWorld>(leg.From).Position, to = entities_.Get<LocalToWorld>(leg.To).Position;
    // The seed itself has already drawn that this is a group.
    const float share = GeneratorFrom(Derived(seed, 1)).NextFloat(Nearest, 1 - Nearest);
    return Lerp(from, to, share) + OutOfTheWay(leg);
}

// Its members share the parameters of the first one.
void SpawnBatch::AddGroup(Leg leg, uint32_t seed, int size) {
    constexpr float MAX_SHIFT_FROM_SPAWN_AXIS = 0.2f;
    const uint32_t groupSeed = seeds_[talkers_];
    const int angle = GeneratorFrom(groupSeed).NextInt(0, 360);
    const int shift = GeneratorFrom(Derived(groupSeed, angle)).NextInt(0, 360);
    const float talkTime = GeneratorFrom(Derived(groupSeed, shift)).NextFloat(talk_.MinTalkTime, talk_.MaxTalkTime);

    SpawnParams params;
    for (int member = 0; member < size; ++member) {
        const Entity pedestrian = commands_.Copy(prefab_);
        if (member == 0) params = Place(pedestrian, leg, seed, /*isGroup=*/true);
        const Vec3 center =
            DrawGroupCenter(leg, seed) + AngleAxis(static_cast<float>(shift), Up) * Forward * MAX_SHIFT_FROM_SPAWN_AXIS;
        PedestrianInitUtils::Initialize(commands_, pedestrian, params, settings_, member);
        PedestrianInitUtils::InitTalkState(
            commands_, pedestrian, now_ + static_cast<double>(talkTime),
            TalkPeopleSpawnHelper::GetSpawnPosition(entities_, member, angle, center, seeds_[talkers_++]));
    }
}

}  // namespace city
