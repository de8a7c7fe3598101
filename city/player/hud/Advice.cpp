/*
 * Works out what the player can do at the moment and picks the lines of advice that fit.
 * ChancesOfPlayer gathers settings, session and surroundings into a set of flags, and TextOf holds
 * the needs and lacks of each line against that set.
 */
#include "city/player/Advice.h"

#include "city/npc/CarSlots.h"
#include "city/player/CitySettingsInitializer.h"
#include "city/player/PlayerActor.h"
#include "city/player/PlayerSession.h"
#include "city/run/CityBuilder.h"
#include "engine/entities/World.h"
#include "engine/scene/Stage.h"

namespace city {

static bool HasTraffic(const Stage& stage, const GeneralSettingData& settings) {
    const auto* city = stage.FindFirst<CityBuilder>();
    // A plan without cars counts as no traffic, even when the settings support it.
    return settings.TrafficSupport() && city && city->plan && city->plan->Cars > 0;
}

Chance ChancesOfPlayer(const Stage& stage) {
    const auto* city = stage.FindFirst<CitySettingsInitializer>();
    const auto* session = stage.FindFirst<PlayerSession>();
    const auto* tracker = stage.FindFirst<PlayerActorTracker>();
    // None, without even Walk, means that the city is not ready or no player was selected.
    if (!city || !city->settings || !city->settings->PlayerSelected() || !session || !tracker) return Chance::None;
    const GeneralSettingData& settings = *city->settings;
    const World* world = World::FindDefault();
    const SceneObject* player = tracker->Actor();
    const bool hasCar = world && world->Entities().Exists(session->LastCar), opensCars = settings.BuiltInInteraction();
    const bool takesCars = opensCars && HasTraffic(stage, settings);
    const auto isThere = [](const CharacterSessionData& one) { return static_cast<bool>(one.WorldNpcRef); };

    Chance chances = Chance::Walk;
    const auto add = [&](Chance chance, bool isGiven) { chances |= isGiven ? chance : Chance::None; };
    add(Chance::Shoot, settings.BulletSupport());
    add(Chance::Hurt, settings.healthSystemSupport);
    add(Chance::Chase, settings.BulletSupport() && settings.ChasingCarsSupport());
    add(Chance::TakeCars, takesCars);
    // Whoever can take cars can drive. Without traffic it needs the last car to exist still.
    add(Chance::Drive, takesCars || (opensCars && hasCar));
    add(Chance::InCar, player && player->GetInParents<CarSlots>());
    // The player is in this list too, so friends begin at a count of two.
    add(Chance::Friends, std::ranges::count_if(session->CurrentSessionData().TotalCharaterData, isThere) > 1);
    return chances;
}

std::string TextOf(std::span<const Advice> advice, Chance chances) {
    std::string text;
    for (const Advice& each : advice) {
        // With Walk and Shoot given, a line that needs Shoot and Drive is dropped, since ~chances
        // holds Drive. One flag named in Lacks is enough to drop a line as well.
        if (HasAny(each.Needs, ~chances) || HasAny(each.Lacks, chances)) continue;
        if (!text.empty()) text += ' ';
        text += each.Text;
    }
    return text;
}

}  // namespace city
