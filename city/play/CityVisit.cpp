// The city's share in a run of the game: its options, a camera for those without a player, and the figures of its cars and
// people.
#include "city/core/CullConfig.h"
#include "city/core/GeneralSettings.h"
#include "city/core/SceneBootstrap.h"
#include "city/pedestrians/Components.h"
#include "city/pedestrians/PedestrianFigures.h"
#include "city/play/CityOptions.h"
#include "city/play/FullStreetsNote.h"
#include "city/play/SightseerKeys.h"
#include "city/player/ScreenControls.h"
#include "city/run/CityBuilder.h"
#include "city/start/PlayerMenuSettings.h"
#include "city/traffic/TrafficFigures.h"
#include "city/transport/CityLines.h"
#include "city/transport/Components.h"
#include "engine/base/Commands.h"
#include "engine/base/Peer.h"
#include "engine/base/Random.h"
#include "engine/base/RunPart.h"
#include "engine/entities/Query.h"
#include "engine/entities/World.h"
#include "engine/render/SceneCamera.h"

namespace city {

struct PedestrianFiguresSystem;
struct TrafficFiguresSystem;

namespace {

// None outside a run: tests and benchmarks move camera and cull point themselves.
struct Visitor {
    StartView View;
    bool IsPlayed;  // by somebody, or by a script
    bool HasChosenCars, HasChosenPeople;
};
PerPeer<std::optional<Visitor>> visitor;

// Each frame asks these queries, so they stay for as long as their world.
struct Census {
    explicit Census(const World& world)
        : WorldNumber(world.Number()),
          Vehicles(world.Entities()),
          OfLines(world.Entities()),
          Wagons(world.Entities()),
          People(world.Entities()) {}

    uint32_t WorldNumber;
    Query<On<CarTag>> Vehicles;
    Query<On<TrafficPublicTag>> OfLines;
    Query<On<TrafficWagonComponent>> Wagons;
    Query<On<PedestrianMovementSettings>> People;
};

class CityVisit : public RunPart {
public:
    ~CityVisit() override { visitor->reset(); }

    void ReadOptions(Options& options, RunPlan& plan) override {
        options_ = CityOptions::Read(options);
        plan.UnattendedScene = "City";
        if (plan.Scene.empty() && options_ != CityOptions()) plan.Scene = plan.UnattendedScene;
    }

    void BeforeLoad(const RunPlan& plan) override {
        scene_ = plan.Scene;
        if (options_.Seed) SharedRandom() = RandomGenerator::FromIndex(static_cast<uint32_t>(*options_.Seed));
        *visitor = {options_.View.value_or(StartView()), plan.HasWindow || plan.IsScripted, options_.Cars.has_value(),
                    options_.People.has_value()};
        listener_ = Stage::Current().OnSceneBuilding.Add([this](Scene& scene) {
            city_ = CityBuilder::Of(scene);
            if (city_ && city_->plan) options_.WriteInto(*city_->plan);
        });
    }

    void AfterLoad() override {
        Stage::Current().OnSceneBuilding.Remove(listener_);
        CityOptions ofCity = options_;
        ofCity.Seed.reset();  // other scenes draw lots, too
        if (!city_ && ofCity != CityOptions())
            throw UsageError(fmt::format("The options of a city do not apply to {}, which has no CityBuilder", scene_));
        if (!city_) return;
        if (!city_->IsBuilt()) throw std::runtime_error(fmt::format("The city of \"{}\" could not be built", scene_));
        for (const auto& [option, isGiven] : {std::pair("--view", bool(options_.View)), {"--shot", bool(options_.Shot)}}) {
            if (isGiven && !city_->HasAddedCamera())
                throw UsageError(fmt::format("{} does not apply to {}, which has a camera of its own", option, scene_));
        }
    }

    bool IsStarting() const override { return city_ && city_->Bootstrap().Progress() < 1; }

    void AfterStart() override {
        if (options_.Shot) Stage::Current().FindFirst<Sightseer>()->ShootIn(*options_.Shot);
        if (!city_ || options_.Fast) return;
        World::Default().CreateSystem<TrafficFiguresSystem>();
        World::Default().CreateSystem<PedestrianFiguresSystem>();
    }

    void AfterFrame() override {
        const World* world = World::FindDefault();
        if (!world) return;
        if (!census_ || census_->WorldNumber != world->Number()) census_.emplace(*world);
        const int ofLines = census_->OfLines.Count();
        cars_ = census_->Vehicles.Count() - ofLines;
        lineVehicles_ = ofLines - census_->Wagons.Count();
        people_ = census_->People.Count();
        carUpdates_ += cars_;
        peopleUpdates_ += people_;
    }
    std::string Progress() const override { return city_ ? fmt::format("{} cars, {} people", cars_, people_) : ""; }

    std::vector<Figure> Figures(double seconds) const override {
        World* world = World::FindDefault();
        const TrafficFigures* traffic = world ? world->Entities().TrySingle<TrafficFigures>() : nullptr;
        if (!traffic || !Stage::Current().FindFirst<CityBuilder>()) return {};
        const auto counted = [&](double value) { return traffic->IsCounted ? std::optional(value) : std::nullopt; };
        const auto perSecond = [&](double updates) { return seconds > 0 ? std::optional(updates / seconds) : std::nullopt; };
        const PedestrianFigures& people = world->Entities().Single<PedestrianFigures>();
        return {{"cars", cars_},
                {"line_vehicles", lineVehicles_},
                {"car_updates_per_second", perSecond(carUpdates_)},
                {"distance_km", counted(traffic->DistanceKm), 3},
                {"overlaps", counted(traffic->Overlaps)},
                {"red_light_runs", counted(traffic->RedLightRuns)},
                {"stuck", counted(traffic->Stuck)},
                {"removed_stuck", counted(traffic->RemovedStuck)},
                {"not_a_number", counted(traffic->NotANumber)},
                {"off_road", counted(traffic->OffRoad)},
                {"hardest_braking", counted(traffic->HardestBraking), 2},
                {"people", people_},
                {"people_updates_per_second", perSecond(peopleUpdates_)},
                {"people_stuck", counted(people.Stuck)},
                {"people_run_over", counted(people.RunOver)},
                {"people_in_houses", counted(people.InHouses)}};
    }

private:
    CityOptions options_;
    std::string scene_;
    int listener_ = 0;
    Ref<CityBuilder> city_;  // of the scene that the run opened
    std::optional<Census> census_;
    int cars_ = 0, lineVehicles_ = 0, people_ = 0;  // after the last frame
    double carUpdates_ = 0, peopleUpdates_ = 0;
};

void AddFullStreetsNote(CityBuilder& city) {
    const PlayerMenuSettings menu = PlayerMenuSettings::LoadPrefs();
    const auto hasChosen = [&](std::string_view number) {
        const auto edit = city.plan ? menu.TryToGetParam(city.plan->Path(), number) : std::nullopt;
        return edit && edit->Value != edit->InitialValue;
    };
    auto& note = city.Stage().Create("Notes", &city.Root()).Add<FullStreetsNote>();
    note.HasChosenCars = (*visitor)->HasChosenCars || hasChosen("cars");
    note.HasChosenPeople = (*visitor)->HasChosenPeople || hasChosen("people");
    const TransportPlan &wanted = city.plan->Transport, runs = CountLineVehicles(city);
    const auto checkLine = [&](const char* kind, int TransportPlan::*count) {
        if (wanted.*count == 0 || runs.*count > 0 || !hasChosen(kind)) return;
        note.WithoutLine += (note.WithoutLine.empty() ? "" : " and ") + std::string(kind);
    };
    checkLine("buses", &TransportPlan::Buses);
    checkLine("trams", &TransportPlan::Trams);
    checkLine("trains", &TransportPlan::Trains);
}

// Nobody is told to follow cars where none drive.
void AddKeys(const CityBuilder& city, SceneObject& screen) {
    const GeneralSettingDataSimulation& settings = city.Settings();
    SightseerKeys& keys = screen.Add<SightseerKeys>();
    const bool hasCars = settings.TrafficSupport() && city.plan->Cars > 0;
    for (const Ref<SceneObject>& key : {keys.follow, keys.letGo}) key->SetActive(hasCars);
    keys.frighten->SetActive(settings.PedestrianTriggerSystemSupport() && city.plan->People > 0);
}

}  // namespace

RUN_PART(CityVisit, 10, CityOptions::Help);

// After all other parts, any of which may bring a camera or a cull point.
CITY_PART(Visitor, 1000) {
    if (!*visitor) return;
    if ((*visitor)->IsPlayed) AddFullStreetsNote(city);
    SceneObject& camera = city.Camera().Owner();
    if (city.HasAddedCamera()) {
        camera.Add<Sightseer>().LookFrom((*visitor)->View, city.Sights());
        SceneObject& screen = city.Stage().Create("Screen", &city.Root());
        screen.Add<ResetManager>();
        if ((*visitor)->IsPlayed) AddKeys(city, screen);
        city.Culling().ignoreY = true;  // the city lives below the camera, however high that flies
    }
    if (city.HasCullPoint()) return;
    SceneObject& point = city.Stage().Create("Cull point", &city.Root());
    point.SetPosition(camera.Position());
    point.Add<CullPointEntityAuthoring>();
    camera.Add<CullPointCarrier>();
}

}  // namespace city
