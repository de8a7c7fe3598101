/*
 * Makes a city whose blocks and edges are empty templates while its road pieces are the real ones,
 * so streets and traffic can be tested without houses. The constructor only prepares the
 * generator; a test then changes Gen as it likes and calls Generate itself. ParkedCar puts an
 * obstacle with a car's shape and layer into a stage. WaypointTrafficFigures is fed with the
 * running traffic through Count, which compares each car with what it saw the time before, so it
 * has to be called after every step.
 */
#pragma once

#include "engine/physics/Colliders.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Stage.h"
#include "game/generator/Block.h"
#include "game/generator/BlockBorderPoint.h"
#include "game/generator/CityGen.h"
#include "game/generator/Regions.h"
#include "game/generator/streets/traffic/WaypointLight.h"
#include "game/generator/streets/traffic/WaypointRoute.h"
#include "game/generator/streets/traffic/WaypointTraffic.h"

#include <initializer_list>
#include <set>

namespace game {

// A generated city of which only the streets are real.
//
//   StreetCity city;
//   city.Gen.gridX = 3;
//   city.Generate();
class StreetCity {
public:
    using Structure = _block::BlockStructure;

    // Declared before Gen, whose initializer already creates objects in it.
    engine::Stage Stage;
    CityGen& Gen = AddGenerator();

    explicit StreetCity(std::initializer_list<Structure> structures = {Structure::BLOCK_A, Structure::BLOCK_B,
                                                                       Structure::BLOCK_C, Structure::BLOCK_D,
                                                                       Structure::BLOCK_E}) {
        RegionsData& region = Assets::Create<RegionsData>("Region");
        for (const Structure structure : structures) {
            SceneObject& block = Stage.CreateTemplate("Block");
            block.Add<_block>().block_structure = structure;
            region.Blocks.emplace_back(block);
        }
        Gen._regions = {region};
    }

    void Generate(int cars = 0) {
        constexpr const char* Models[] = {"Saloon", "Hatchback", "Estate", "Taxi",      "Van",
                                          "Pickup", "Lorry",     "Saloon", "Hatchback", "Estate"};
        // Whole tens only, as there are ten entries in Models: 45 cars give 4, and fewer than 10
        // give 0. Three models are listed twice and so get two entries in vehicle_lst.
        Gen.VehicleNum = cars / static_cast<int>(std::size(Models));
        if (cars > 0) {
            for (const char* model : Models)
                Gen.vehicle_lst.emplace_back(Assets::LoadTemplate(std::string("Generated/Cars/") + model));
        }
        Gen.Generate();
    }

    template <typename T>
    std::vector<T*> All() const {
        return Gen.Owner().GetAllInChildren<T>();
    }
    WaypointTraffic& Traffic() const { return *Ref(Gen.Owner().GetInChildren<WaypointTraffic>()); }

private:
    CityGen& AddGenerator() {
        SceneObject& object = Stage.Create("City");
        // Switched off until all fields are filled, so that the generator isn't enabled with half
        // of its templates.
        object.SetActive(false);
        CityGen& city = object.Add<CityGen>();
        const Ref<SceneObject> nothing = Stage.CreateTemplate("Nothing");
        CityGen::CityPerimeterPrefabs& edge = city.cityPerimeterPrefabs;
        for (Ref<SceneObject>* piece :
             {&edge.prefabEdge, &edge.prefabCorner, &edge.PrefabEdgeOuter, &edge.PrefabEdgeInner, &edge.RiverEnd,
              &edge.RiverEndInner, &edge.RiverEndOuter, &edge.BeachFiller, &edge.BeachEdge, &edge.Pier, &edge.BeachEdgeEnd})
            *piece = nothing;
        edge.prefabEdgeGap = edge.Rivermiddle = {nothing};
        // The four quarter turns about the vertical.
        for (const float yaw : {0, 90, 180, 270}) city.placementAngle.push_back(AngleAxis(yaw, Up));
        city.intersection_parent = Stage.Create("Crossings", &object);
        city.routes_parent = Stage.Create("Streets", &object);
        const auto load = [](const char* name) { return Ref(Assets::LoadTemplate(std::string("Generated/Roads/") + name)); };
        city.CrossRoad_prefab = load("CrossRoad");
        city.T_CrossRoad_prefab = load("TCrossRoad");
        city.TurnRoad_prefab = load("TurnRoad");
        city.StraightRoad_prefab = load("StraightRoad");
        city.ConnectedRoad_prefab = load("ConnectedRoad");
        object.SetActive(true);
        return city;
    }
};

// One that a player has left.
inline WaypointCar ParkedCar(engine::Stage& stage, const Vec3& position, const Quat& rotation = Identity) {
    SceneObject& object = stage.Create("Parked car");
    object.SetPositionAndRotation(position, rotation);
    object.SetLayer(Layers::IndexOf("Car"));
    WaypointCar car;
    car.Object = object;
    BoxCollider& body = object.Add<BoxCollider>();
    // Raised by half the height so that the body stands on the object's position: a height of 1.5
    // puts the centre at 0.75 and the underside at 0.
    body.SetCenter(Up * (car.Shape.Height / 2));
    body.SetSize({car.Shape.Width, car.Shape.Height, car.Shape.Length});
    return car;
}

// What must never happen among the cars of a city, counted while it runs.
class WaypointTrafficFigures {
public:
    int Overlaps = 0, RedLightRuns = 0;
    float LongestStanding = 0;  // seconds
    double Driven = 0;          // metres, of all cars

    void Count(const WaypointTraffic& traffic, float seconds) {
        const std::span<const WaypointCar> cars = traffic.Cars();
        // Cars seen for the first time start with no lane, so there is no earlier lane to compare
        // them by.
        lanes_.resize(cars.size(), WaypointCar::None);
        for (size_t i = 0; i < cars.size(); ++i) {
            const WaypointCar& car = cars[i];
            LongestStanding = std::max(LongestStanding, car.Standing);
            Driven += car.Speed * seconds;
            const int before = std::exchange(lanes_[i], car.Way[0]);
            // The car has left the lane it was in at the last Count, and that lane was red then.
            // If lane 7 was red and the car now has 9 as Way[0] and 7 as Last, that is one more.
            if (before != car.Way[0] && before == car.Last && wasRed_.contains(before)) ++RedLightRuns;
            // Looks at each pair once. A pair that goes on touching is counted again in each
            // Count.
            for (size_t other = 0; other < i; ++other)
                Overlaps += car.IsDriving() && cars[other].IsDriving() && Touch(car, cars[other]);
        }
        // Renewed only after the cars were looked at, so they are judged by the lights of the
        // previous Count. One red light is enough to make a lane red.
        wasRed_.clear();
        for (size_t i = 0; i < traffic.Lanes().size(); ++i) {
            for (const Ref<WaypointLight>& light : traffic.Lanes()[i].Route->lights)
                if (light->Color() == LightColor::Red) wasRed_.insert(static_cast<int>(i));
        }
    }

    // Seen from above, by the axes of both (separating axes). Two mirrors may pass each other.
    static bool Touch(const WaypointCar& a, const WaypointCar& b) {
        const Vec3 between = b.Object->Position() - a.Object->Position();
        // Skips pairs whose centres are more than 12 metres apart, as 12 * 12 = 144. This holds as
        // long as no two cars can touch at that distance.
        if (LengthSquared(between) > 144) return false;
        // How far a car extends from its centre along an axis. One 4.4 long and 1.8 wide reaches
        // 2.2 along its own forward axis and 0.85 to its side, 0.05 less than half its width.
        const auto reach = [](const WaypointCar& car, const Vec3& axis) {
            const SceneObject& object = *car.Object;
            return std::abs(Dot(object.Forward(), axis)) * car.Shape.Length / 2 +
                   std::abs(Dot(object.Right(), axis)) * (car.Shape.Width / 2 - 0.05f);
        };
        // Two rectangles are apart exactly when one of these axes shows a gap. Parallel cars 1.8
        // wide reach 0.85 each, so they don't touch with their centres 1.75 apart.
        for (const Vec3& axis : {a.Object->Forward(), a.Object->Right(), b.Object->Forward(), b.Object->Right()})
            if (std::abs(Dot(between, axis)) > reach(a, axis) + reach(b, axis)) return false;
        return true;
    }

private:
    // The lane of each car at the last Count, by its index, so the cars must keep their places in
    // Cars().
    std::vector<int> lanes_;
    std::set<int> wasRed_;
};

}  // namespace game
