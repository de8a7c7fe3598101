#pragma once

#include "engine/scene/Stage.h"
#include "game/civilians/Pedestrian.h"
#include "game/civilians/PedestrianSystem.h"
#include "game/civilians/StateHandler.h"
#include "game/generator/TrafficLightSystem.h"
#include "game/generator/WaypointLogger.h"

#include <map>

namespace game {

// What must never happen among civilians, counted while they live.
class CivilianFigures {
public:
    int RedLightWalks = 0, LostFollowers = 0;
    float LongestStanding = 0;  // seconds, of a group that does not fight

    void Count(const PedestrianSystem& system, float seconds) {
        for (const Ref<PedestrianGroup>& group : system.groupLst) {
            if (!group || !group->leader) continue;
            Watch& watch = watches_[group.Get()];
            CountCrossing(*group->leader->Owner().Get<StateHandler>(), watch, seconds);
            CountStanding(*group, watch, seconds);
            for (const Ref<Pedestrian>& member : group->allMembers) {
                if (!member) continue;
                const float behind = Distance(member->Owner().Position(), group->leader->Owner().Position());
                CountLost(behind > 25 && !Fights(*member) ? behind : 0, lost_[member.Get()], seconds);
            }
        }
    }

private:
    struct Watch {
        float SinceGreen = 0, Standing = 0;
        bool IsOnRoad = false;
        Vec3 Place{0, 0, 0};
    };

    struct Lost {
        float Seconds = 0, Nearest = INFINITY;
    };

    // Whoever has chased somebody through half the city needs a while to come back.
    void CountLost(float behind, Lost& lost, float seconds) {
        constexpr float Patience = 30;  // s
        if (behind == 0 || behind < lost.Nearest - 1) lost = {.Nearest = behind > 0 ? behind : INFINITY};
        else lost.Seconds += seconds;
        LostFollowers += lost.Seconds > Patience && lost.Seconds - seconds <= Patience;
    }

    static bool Fights(const Pedestrian& who) {
        return who.Temperament() == Temperament::Aggressive && who.Owner().Get<StateHandler>()->HasValidTarget();
    }

    // At the moment at which a leader sets foot on the road. Those whom he meets there may push him back a little.
    void CountCrossing(const StateHandler& leader, Watch& watch, float seconds) {
        constexpr float OnTheRoad = 1.55f, PushedBack = 0.5f, Step = 0.25f;  // metres past the kerb point; metres; seconds
        const Ref<WaypointLogger>&from = leader.previousPathPoint, &to = leader.currentPathPoint;
        const bool wasOnRoad = std::exchange(watch.IsOnRoad, Fights(*leader.Owner().Get<Pedestrian>()));
        if (!from || !to || from == to || !from->IsRoadCrossPoint || !to->IsRoadCrossPoint || !to->NearestTrafficLight) return;
        const Vec3 way = to->Owner().Position() - from->Owner().Position();
        if (Length(way) > 20) return;  // along the pavement
        if (watch.IsOnRoad) return;    // whoever chases somebody looks at no light
        watch.SinceGreen = to->NearestTrafficLight->MayCross(way) ? 0 : watch.SinceGreen + seconds;
        const float progress = Dot(leader.Owner().Position() - from->Owner().Position(), Normalized(way));
        watch.IsOnRoad = progress > OnTheRoad - (wasOnRoad ? PushedBack : 0);
        RedLightWalks += !wasOnRoad && watch.IsOnRoad && watch.SinceGreen > Step;
    }

    void CountStanding(const PedestrianGroup& group, Watch& watch, float seconds) {
        const Vec3 place = group.leader->Owner().Position();
        const bool fights = std::ranges::any_of(group.allMembers, [](const auto& who) { return who && Fights(*who); });
        if (fights || Distance(place, watch.Place) > 1) watch.Place = place, watch.Standing = 0;
        watch.Standing += seconds;
        LongestStanding = std::max(LongestStanding, watch.Standing);
    }

    std::map<const PedestrianGroup*, Watch> watches_;
    std::map<const Pedestrian*, Lost> lost_;
};

}  // namespace game
