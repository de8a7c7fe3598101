/*
 * Builds a drivable hull for a car model from a pattern and the data authored on the car.
 * MissingForHull tells what the car lacks and has to come back empty before MakeHull copies the
 * pattern, gives it the car's name and mesh and, if the pattern drives, fits box, body, springs
 * and wheels. AllIn stands apart from that: it gathers the models of a folder in the order of
 * their numbers.
 */
#include "city/vehicles/CarModel.h"

#include "city/vehicles/ArcadeVehicleController.h"
#include "city/vehicles/CarEntityAuthoringBase.h"
#include "city/vehicles/VehicleAuthoring.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/PhysicsAuthoring.h"
#include "engine/physics/RigidBody.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/AssetsIn.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

#include <cmath>

namespace city {

COMPONENT(CarModel) {
    field("number", &CarModel::number).Range(-1, 1000).Help("Among all models; -1: behind those that have one");
    field("weight", &CarModel::weight).Range(0, 1).Help("How often it appears among the others");
    field("seats", &CarModel::seats)
        .Unit("m")
        .Help("The right one of each row, from the front: 0.2 m below the sill on which one sits to shoot");
    field("sound", &CarModel::sound).Help("What it does not share with the others");
}
COMPONENT(HullPattern) {}

std::vector<CarModel*> CarModel::AllIn(std::string_view folder) {
    std::vector<CarModel*> models;
    for (const std::string& path : TemplatePathsIn(folder)) {
        // Templates that do not load or carry no CarModel are passed over.
        const SceneObject* car = Assets::LoadTemplate(path);
        if (CarModel* model = car ? car->Get<CarModel>() : nullptr) models.push_back(model);
    }
    const auto place = [](const CarModel* model) { return static_cast<unsigned>(model->number); };  // -1 comes last
    // Stable, so models with the same number, such as all those at -1, keep the order of their
    // paths.
    std::ranges::stable_sort(models, {}, place);
    return models;
}

namespace {

// As people write it.
float InSteps(double value, double step) { return static_cast<float>(std::nearbyint(value / step) * step); }
// The step lies two places behind the first digit: 5.1429 goes by 0.01 to 5.14, and 0.66667 by
// 0.001 to 0.667. The value has to be above 0 for the logarithm.
float InThreeDigits(double value) { return InSteps(value, std::pow(10, std::floor(std::log10(value)) - 2)); }

constexpr double Sinks = 0.11;  // metres that the weight presses the springs in

// Each wheel carries, pulls and brakes its share.
void Tune(ArcadeVehicleController& hull, const CarWheelAuthoring& layout, float mass, bool steersRear) {
    constexpr double Gravity = 9.81, Pull = 9;  // m/s²
    const auto wheels = static_cast<double>(layout.wheels.size());
    // The tyres are taken out of the whole mass, so that chassis and tyres together weigh what the
    // car was authored with.
    hull.m_ChassiMass = mass - hull.m_TireMass * static_cast<float>(layout.wheels.size());
    hull.wheelRadius = layout.wheelRadius;
    // For 1600 kg on four wheels: 400 * 9.81 / 0.11 is 35673, rounded to 35700 N/m. The damper
    // below uses this rounded strength, so it has to come second: the root of 35700 * 400 gives
    // 3780 N s/m.
    hull.m_SpringStrength = InSteps(mass / wheels * Gravity / Sinks, 100);
    hull.m_SpringDamper = InSteps(std::sqrt(hull.m_SpringStrength * mass / wheels), 10);  // half of what stops all swinging
    hull.m_AcceleratePower = InSteps(mass / wheels * Pull, 10);
    // These rates are for the whole car and are split, because the controller applies each wheel's
    // rate to the full mass. Four wheels get 9 of the 36 for front grip, six get 6.
    hull.m_BrakesPower = InThreeDigits(0.04 / wheels);
    hull.m_HandBrakesPower = InThreeDigits(4 / wheels);
    hull.m_StoppedBrakesPower = InThreeDigits(4 / wheels);
    hull.m_FrontWheelsGripFactor = InThreeDigits(36 / wheels);
    hull.m_RearWheelsGripFactor = InThreeDigits(40 / wheels);
    hull.antiRollForce = mass;
    hull.m_AirResistance = InSteps(mass * 0.002, 0.1);
    hull.m_SteerAngle = steersRear ? 60 : 45;  // a hull only steers in front
}

void AddWheels(ArcadeVehicleController& hull, const CarWheelAuthoring& layout) {
    for (const CarWheel& wheel : layout.wheels) {
        SceneObject& object = hull.GetStage().Create("Wheel", &hull.Owner());
        // The hull wants the place of a hanging wheel, while the layout tells where it stands
        // under load. An authored height of 0.35 m becomes 0.24 m, and the weight brings it back
        // up.
        object.SetLocalPosition({wheel.Position.x, InSteps(wheel.Position.y - Sinks, 0.01), wheel.Position.z});
        hull.AddWheel(object, wheel.Steering, /*driving=*/true, /*braking=*/true);
    }
}

// Of an object that has both, as a body that drives.
void Fit(SceneObject& hull, const SceneObject& car) {
    // The three parts are used without a check; MissingForHull has to have found them.
    const PhysicsShapeAuthoring& shape = *Ref(car.Get<PhysicsShapeAuthoring>());
    const PhysicsBodyAuthoring& body = *Ref(car.Get<PhysicsBodyAuthoring>());
    const CarWheelAuthoring& layout = *Ref(car.Get<CarWheelAuthoring>());
    const auto* springs = car.Get<VehicleAuthoring>();
    auto& driving = *hull.Get<ArcadeVehicleController>();
    if (auto* box = hull.Get<BoxCollider>()) {
        box->SetCenter(shape.center);
        box->SetSize(shape.size);
    }
    if (auto* rigid = hull.Get<RigidBody>()) {
        constexpr double AboveAxles = 0.27;
        // Length and width come from the authored centre of mass, or else from the middle of the
        // shape. The height is taken from the wheels: a radius of 0.35 m gives 0.62 m.
        const Vec3 center = body.massDistribution ? body.massDistribution->Center : shape.center;
        rigid->SetMass(body.mass);
        rigid->SetCenterOfMass(Vec3(center.x, InSteps(layout.wheelRadius + AboveAxles, 0.01), center.z));
    }
    Tune(driving, layout, body.mass, springs && springs->RearSteering > 0);
    AddWheels(driving, layout);
}

}  // namespace

// Names the first part that is missing; an empty text means that MakeHull can go ahead. A pattern
// without a controller needs no more than a mesh.
std::string_view MissingForHull(const SceneObject& pattern, const SceneObject& car) {
    if (!car.GetInChildren<MeshRenderer>()) return "MeshRenderer";
    if (!pattern.Get<ArcadeVehicleController>()) return {};
    if (!car.Get<PhysicsShapeAuthoring>()) return "PhysicsShapeAuthoring";
    if (!car.Get<PhysicsBodyAuthoring>()) return "PhysicsBodyAuthoring";
    const auto* wheels = car.Get<CarWheelAuthoring>();
    // An empty list counts as missing, because Tune divides by the number of wheels.
    return wheels && !wheels->wheels.empty() ? std::string_view() : "CarWheelAuthoring with wheels";
}

SceneObject& MakeHull(SceneObject& pattern, const SceneObject& car) {
    Stage& stage = Stage::Current();
    SceneObject& hull = stage.MakeTemplate(stage.Copy(pattern, &pattern));  // below a template, no copy ever wakes
    // The copy is a finished hull, so it must not pass for a pattern itself.
    DestroyNow(hull.Get<HullPattern>());
    hull.SetName(car.Name());
    if (auto* shown = hull.Get<MeshRenderer>()) shown->mesh = Ref(car.GetInChildren<MeshRenderer>())->mesh;
    if (hull.Get<ArcadeVehicleController>()) Fit(hull, car);
    return hull;
}

}  // namespace city
