// Counts the cars inside an area, for as long as either of its queues has work.
#include "city/core/Groups.h"
#include "city/transport/areas/TrafficAreaQueues.h"
#include "engine/entities/System.h"

namespace city {

struct TrafficAreaExitIdleSystem;

struct TrafficAreaObserveEnableSystem : System {
    Query<Touch<TrafficAreaCarObserverEnabledTag>, Off<TrafficAreaCarObserverEnabledTag>,
          Any<TrafficAreaProcessingEnterQueueTag, TrafficAreaProcessingExitQueueTag>>
        areas_{Required};

    void OnUpdate() override {
        areas_.Each([](Touch<TrafficAreaCarObserverEnabledTag> observed) { observed.Switch(true); });
    }
};
SYSTEM(TrafficAreaObserveEnableSystem).In<TrafficAreaSimulationGroup>().After<TrafficAreaExitIdleSystem>();

struct TrafficAreaObserveSystem : System {
    Query<TrafficAreaComponent, On<TrafficAreaCarObserverEnabledTag>> areas_{Required};
    double nextLook_ = 0;  // s; for cars that don't come, since that searches the streets

    void OnUpdate() override {
        constexpr double Moment = 1;  // s
        const EntityManager& entities = Entities();
        const bool looksForTheLost = Time().Elapsed >= nextLook_;
        if (looksForTheLost) nextLook_ = Time().Elapsed + Moment;
        for (const Entity area : looksForTheLost ? areas_.Snapshot() : std::vector<Entity>()) LetGoFarAway(area);
        areas_.Each([&](Entity area, TrafficAreaComponent& counts) {
            DropTheDead<TrafficAreaEnterCarQueueElement>(area);
            DropTheDead<TrafficAreaExitCarQueueElement>(area);
            if (looksForTheLost) DropTheLost(area);
            counts.ExitCarCount = counts.ActiveCurrentCarCount = 0;
            for (const TrafficAreaExitCarQueueElement& car : entities.Get<TrafficAreaExitCarQueueElement>(area)) {
                if (!entities.Has<HasDriverTag>(car.TrafficEntity)) continue;
                ++counts.ExitCarCount;
                counts.ActiveCurrentCarCount += Moves(car.TrafficEntity);
            }
        });
    }

    // One that waits for a gap does not, nor does one in a queue, which may reach back from the street beyond the exit: that
    // can take minutes.
    bool Moves(Entity car) const {
        constexpr float Rolling = 0.1f;  // m/s
        if (Entities().IsOn<TrafficIdleTag>(car)) return false;
        return TrafficAreaQueues::IsPullingOut(Entities(), car) ||
               !Entities().Get<TrafficObstacleComponent>(car).HasObstacle() ||
               std::abs(Entities().Get<SpeedComponent>(car).Value) > Rolling;
    }

    // A wreck, or a car that is gone, would hold up the others for ever.
    template <typename Element>
    void DropTheDead(Entity area) const {
        for (size_t i = Entities().Get<Element>(area).size(); i-- > 0;) {
            const Entity car = Entities().Get<Element>(area)[i].TrafficEntity;
            if (!Entities().IsOn<AliveTag>(car)) TrafficAreaQueues::Drop(Entities(), area, car);
        }
    }

    // The exit may lie far behind the last place, where the street even leads back to the barrier: a car that has left, or has
    // found no place, would queue there for itself.
    void LetGoFarAway(Entity area) const {
        constexpr float Far = 60;  // metres
        std::vector<Entity> gone;
        for (const TrafficAreaExitCarQueueElement& one : Entities().Get<TrafficAreaExitCarQueueElement>(area)) {
            const Entity car = one.TrafficEntity;
            const auto* link = Entities().TryGet<TrafficAreaLinked>(car);
            if (!link || !Entities().Has<TrafficAreaAlignedTag>(car) || TrafficAreaQueues::IsLeaving(Entities(), car)) continue;
            const auto* next =
                Entities().TryGet<TrafficAreaNode>(Entities().Get<TrafficDestinationComponent>(car).DestinationNode);
            const bool comes = next && next->AreaEntity == area && next->TrafficAreaNodeType == TrafficAreaNodeType::Default;
            if (!comes && Distance(link->Place, Entities().Get<LocalTransform>(car).Position) > Far) gone.push_back(car);
        }
        for (const Entity car : gone) TrafficAreaQueues::LetGo(Entities(), car);
    }

    // A car that has taken another street between the entrance and the barrier would hold up the others, too. If it comes after
    // all, it joins the queue there.
    void DropTheLost(Entity area) const {
        const auto comes = [&](const std::vector<int>& ways, Entity car) {
            const auto* path = Entities().TryGet<TrafficPathComponent>(car);
            return path && std::ranges::count(ways, path->CurrentGlobalPathIndex) > 0;
        };
        std::vector<Entity> coming;
        for (const TrafficAreaEnterCarQueueElement& one : Entities().Get<TrafficAreaEnterCarQueueElement>(area))
            if (!Entities().IsOn<TrafficWaitForEnterAreaTag>(one.TrafficEntity)) coming.push_back(one.TrafficEntity);
        if (coming.empty()) return;
        const std::vector<int> ways = TrafficAreaQueues::FindWaysIn(Entities(), area);
        if (ways.empty()) return;  // the barriers are not loaded
        for (const Entity car : coming)
            if (!comes(ways, car)) TrafficAreaQueues::Drop(Entities(), area, car);
    }
};
SYSTEM(TrafficAreaObserveSystem).In<TrafficAreaSimulationGroup>().After<TrafficAreaObserveEnableSystem>();

struct TrafficAreaObserveDisableSystem : System {
    Query<TrafficAreaComponent, Touch<TrafficAreaCarObserverEnabledTag>, On<TrafficAreaCarObserverEnabledTag>,
          Off<TrafficAreaProcessingEnterQueueTag>, Off<TrafficAreaProcessingExitQueueTag>>
        areas_{Required};

    void OnUpdate() override {
        areas_.Each([](TrafficAreaComponent& counts, Touch<TrafficAreaCarObserverEnabledTag> observed) {
            counts.ExitCarCount = counts.ActiveCurrentCarCount = 0;
            observed.Switch(false);
        });
    }
};
SYSTEM(TrafficAreaObserveDisableSystem).In<TrafficAreaSimulationGroup>().Last();

}  // namespace city
