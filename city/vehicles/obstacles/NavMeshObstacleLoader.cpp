/*
 * Keeps a list of loans, each pairing a car with its obstacle, and uses NavMeshObstacleLoadTag as
 * the sign that a car is waiting for one. An update first makes new loans and switches their tags
 * off, then moves the obstacles along. A loan whose car can no longer be followed ends, and its
 * tag goes on again.
 */
#include "city/core/CullComponents.h"
#include "city/core/Groups.h"
#include "city/vehicles/NavMeshObstacleAuthoring.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

// Lends obstacles to cars, moves them along, and takes them back from cars that are gone or out of view.
struct NavMeshObstacleLoader : System {
    template <typename... Terms>
    using Waiting = Query<Touch<NavMeshObstacleData>, Touch<NavMeshObstacleLoadTag>, On<NavMeshObstacleLoadTag>, Terms...>;
    Waiting<> waiting_;
    Waiting<On<InViewOfCameraTag>> waitingInView_;
    Setting<TrafficNavMeshLoaderConfigReference> config_;

    struct Loan {
        Entity Car;
        std::unique_ptr<NavObstacle> Obstacle;
    };
    std::vector<Loan> loans_;

    void OnUpdate() override {
        const auto now = static_cast<float>(Time().Elapsed);
        const auto load = [&](Entity car, Touch<NavMeshObstacleData> data, Touch<NavMeshObstacleLoadTag> waits) {
            // LoadTime is when the car last got an obstacle. With a frequency of 2, a car served
            // at 10 s that loses its obstacle at 10.5 s waits until 12 s.
            if (now - data->LoadTime < config_->LoadFrequency) return;
            data.Edit().LoadTime = now;
            waits.Switch(false);
            loans_.push_back({car, std::make_unique<NavObstacle>()});
        };
        if (config_->LoadOnlyInView) waitingInView_.Each(load);
        else waiting_.Each(load);

        for (Loan& loan : loans_)
            if (!Follow(loan)) TakeBack(loan);
        // TakeBack leaves an empty pointer behind, and the entry is removed only here, so the loop
        // above does not change the list it walks.
        std::erase_if(loans_, [](const Loan& loan) { return !loan.Obstacle; });
    }

    void OnStopRunning() override {
        for (Loan& loan : loans_) TakeBack(loan);
        loans_.clear();
    }

    bool Follow(const Loan& loan) const {
        const auto* data = Entities().TryGet<NavMeshObstacleData>(loan.Car);
        const auto* at = Entities().TryGet<LocalToWorld>(loan.Car);
        if (!data || !at || (config_->LoadOnlyInView && !Entities().IsOn<InViewOfCameraTag>(loan.Car))) return false;
        NavObstacleSettings box = *data;
        // The box is a copy of the car's settings, so the offset does not add up from update to
        // update.
        box.Size += Flat(Vec3(config_->SizeOffset));
        loan.Obstacle->Follow(box, {at->Position, at->Rotation}, Time().Delta);
        return true;
    }

    void TakeBack(Loan& loan) const {
        loan.Obstacle.reset();
        if (Entities().Has<NavMeshObstacleLoadTag>(loan.Car)) Entities().Switch<NavMeshObstacleLoadTag>(loan.Car, true);
    }
};
SYSTEM(NavMeshObstacleLoader).In<MainThreadInitGroup>();

}  // namespace city
