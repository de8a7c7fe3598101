#include "game/match/MPPlayerStats.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "game/character/CharacterAbility.h"
#include "game/character/CharacterInventory.h"
#include "game/character/CharacterLocomotion.h"
#include "game/character/EventBus.h"
#include "game/character/MPHealth.h"
#include "game/match/MPPlayer.h"

#include <array>

namespace game {

namespace {

// A stat that is an int32_t with a getter and a setter.
template <auto Get, auto Set>
constexpr PlayerStat NumberOf(std::string_view name) {
    return {name, [](MPPlayerStats& stats) -> RoomValue { return Get(stats); },
            [](MPPlayerStats& stats, const RoomValue& value) {
                if (const int32_t* number = value.As<int32_t>()) Set(stats, *number);
            }};
}

MPDMPlayerStats& Scored(MPPlayerStats& stats) { return static_cast<MPDMPlayerStats&>(stats); }

RoomValue HealthOf(MPPlayerStats& stats) {
    const MPHealth* health = stats.Player()->PlayerHealth();
    return health ? health->HealthValue() : 0.0f;
}

// A death is told by a call of its own. Whoever counts as dead elsewhere may have come back here meanwhile.
void SetHealth(MPPlayerStats& stats, const RoomValue& value) {
    const MPHealth* health = stats.Player()->PlayerHealth();
    Attribute* attribute = health ? health->HealthAttribute() : nullptr;
    if (const float* points = value.As<float>(); points && *points > 0 && attribute) attribute->SetValue(*points);
}

// Counts that come late don't take back what has been fired since.
void SetShots(MPPlayerStats& stats, int32_t shots) {
    stats.Player()->Shots = shots < 1 ? 0 : std::max(shots, stats.Player()->Shots);
}

void SetStartPosition(MPPlayerStats& stats, const RoomValue& value) {
    if (const Vec3* position = value.As<Vec3>()) stats.Player()->SetStartPosition(*position);
}

void LeaveAsItIs(MPPlayerStats&, const RoomValue&) {}  // its owner sends where it stands all the time

constexpr std::array Common{
    NumberOf<[](MPPlayerStats& stats) { return stats.Player()->ModelIndex(); },
             [](MPPlayerStats& stats, int32_t index) { stats.Player()->SetModelIndex(index); }>("ModelIndex"),
    NumberOf<[](MPPlayerStats& stats) { return stats.Player()->TeamNumber(); },
             [](MPPlayerStats& stats, int32_t team) { stats.Player()->SetTeamNumber(team); }>("Team"),
    PlayerStat{"Health", HealthOf, SetHealth},
    NumberOf<[](MPPlayerStats& stats) { return stats.Player()->Shots; }, SetShots>("Shots"),
    PlayerStat{"Position", [](MPPlayerStats& stats) -> RoomValue { return stats.Owner().Position(); }, LeaveAsItIs},
    PlayerStat{"Rotation", [](MPPlayerStats& stats) -> RoomValue { return stats.Owner().Rotation(); }, LeaveAsItIs},
    PlayerStat{"StartPosition", [](MPPlayerStats& stats) -> RoomValue { return stats.Player()->StartPosition(); },
               SetStartPosition},
    NumberOf<[](MPPlayerStats& stats) { return stats.Player()->Grouping(); },
             [](MPPlayerStats& stats, int32_t grouping) { stats.Player()->SetGrouping(grouping); }>("Grouping"),
};

constexpr std::array OfScoredModes{
    NumberOf<[](MPPlayerStats& stats) { return Scored(stats).Deaths; },
             [](MPPlayerStats& stats, int32_t deaths) { Scored(stats).Deaths = deaths; }>("Deaths"),
    NumberOf<[](MPPlayerStats& stats) { return Scored(stats).Frags; },
             [](MPPlayerStats& stats, int32_t frags) { Scored(stats).Frags = frags; }>("Frags"),
    NumberOf<[](MPPlayerStats& stats) { return Scored(stats).Score(); },
             [](MPPlayerStats& stats, int32_t score) { Scored(stats).SetScore(score); }>("Score"),
    NumberOf<[](MPPlayerStats& stats) { return Scored(stats).BonusScore; },
             [](MPPlayerStats& stats, int32_t bonus) { Scored(stats).BonusScore = std::max(bonus, 0); }>("BonusScore"),
};

constexpr auto AllOfScoredModes = [] {
    std::array<PlayerStat, Common.size() + OfScoredModes.size()> all{};
    std::ranges::copy(OfScoredModes, std::ranges::copy(Common, all.begin()).out);
    return all;
}();

const PlayerStat* FindStat(const MPPlayerStats& stats, std::string_view name) {
    const std::span<const PlayerStat> declared = stats.Declared();
    const auto found = std::ranges::find(declared, name, &PlayerStat::Name);
    return found == declared.end() ? nullptr : &*found;
}

}  // namespace

COMPONENT(MPPlayerStats) {}
COMPONENT(MPDMPlayerStats) { field.Base<MPPlayerStats>(); }

MPPlayer* MPPlayerStats::Player() const { return Owner().GetInParents<MPPlayer>(/*includeInactive=*/true); }

std::span<const PlayerStat> MPPlayerStats::Declared() const { return Common; }
std::span<const PlayerStat> MPDMPlayerStats::Declared() const { return AllOfScoredModes; }

std::vector<std::string> MPPlayerStats::Names() const {
    std::vector<std::string> names;
    for (const PlayerStat& stat : Declared()) names.emplace_back(stat.Name);
    return names;
}

RoomValue MPPlayerStats::Get(std::string_view stat) {
    const PlayerStat* declared = FindStat(*this, stat);
    if (declared && Player()) return declared->Get(*this);
    Log::Error("{}: {} has no statistic \"{}\"", Name(), Type().Name, stat);
    return {};
}

void MPPlayerStats::Set(std::string_view stat, const RoomValue& value) {
    const PlayerStat* declared = FindStat(*this, stat);
    if (declared && Player()) declared->Set(*this, value);
}

RoomTable MPPlayerStats::All() {
    RoomTable table;
    for (const PlayerStat& stat : Declared()) table.Set(std::string(stat.Name), Get(stat.Name));
    return table;
}

void MPPlayerStats::SetFromHashtable(const RoomTable& table) {
    for (const RoomTable::Entry& entry : table) {
        if (const auto* name = std::get_if<std::string>(&entry.Name)) Set(*name, entry.Value);
    }
}

void MPPlayerStats::FullReset() {
    MPPlayer* player = Player();
    if (!player) return;
    const MPHealth* health = player->PlayerHealth();
    if (Attribute* attribute = health ? health->HealthAttribute() : nullptr) attribute->SetValue(attribute->Max);
    player->Shots = 0;
    if (auto* inventory = player->Owner().GetInChildren<CharacterInventory>(/*includeInactive=*/true))
        inventory->LoadDefaultLoadout();
    auto* death = player->Owner().Get<DieAbility>();
    if (CharacterLocomotion* character = player->Locomotion(); character && death)
        character->StopAbility(*death, /*isForced=*/true);
}

void MPPlayerStats::FullResetAll() {
    for (MPPlayer* player : MPPlayer::Players()) {
        if (MPPlayerStats* stats = player->Stats()) stats->FullReset();
    }
}

RoomTable MPDMPlayerStats::Earned() {
    RoomTable earned;
    for (const char* stat : {"Deaths", "Frags", "Score"}) earned.Set(stat, Get(stat));
    return earned;
}

void MPDMPlayerStats::SetScore(int32_t score) {
    const int32_t change = score - std::exchange(score_, score);
    if (change != 0) EventBus::RaiseOn(Owner(), "OnScorePoints", change);
}

void MPDMPlayerStats::FullReset() {
    MPPlayerStats::FullReset();
    Frags = Deaths = BonusScore = 0;
    score_ = 0;  // a new round takes no points from anybody
}

}  // namespace game
