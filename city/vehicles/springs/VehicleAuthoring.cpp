/*
 * Describes the settings of a sprung car for the editor and bakes them into components. The baker
 * checks that the object has wheels, a body and springs strong enough, then AddSprings writes the
 * data of the car and AddWheels one element for each wheel. Both rest on RestLengthOf, the length
 * of a spring under load. VehicleCustomTemplate holds the same tuning as an asset and copies it
 * from or to a car, with the values of the body if asked.
 */
#include "city/vehicles/VehicleAuthoring.h"

#include "city/vehicles/CarEntityAuthoringBase.h"
#include "city/vehicles/springs/WheelSimulation.h"
#include "engine/base/Log.h"
#include "engine/physics/CollisionCategories.h"
#include "engine/scene/Describe.h"
#include "engine/scene/NamedNumbers.h"

namespace city {

RECORD(WheelData) {
    field("Driving", &WheelData::Driving);
    field("Brake", &WheelData::Brake);
    field("BrakeRate", &WheelData::BrakeRate).Range(0.01, 3);
    field("HandBrakeRate", &WheelData::HandBrakeRate).Range(0.01, 3);
}

// Shared by the component and the template asset, which both contain a VehicleTuning. A field
// added here appears in both, and both copy functions carry it along.
template <typename Owner>
static void DescribeTuning(FieldList<Owner>& field) {
    using T = VehicleTuning;
    field("WheelMass", &T::WheelMass).Range(0.1, 1000).Unit("kg");
    // Shown in degrees but kept in radians: HandOver multiplies by RadiansToDegrees before it
    // turns the wheel.
    field("MaxSteeringAngle", &T::MaxSteeringAngle).In(Measure::Degrees).Range(0, 80);
    field("PowerSteering", &T::PowerSteering).Range(1, 3).Help("Tyres pull as if they were turned so many times as far");
    field("RearSteering", &T::RearSteering)
        .Range(0, 1)
        .Help("The other wheels turn the other way, by this share: a long vehicle then keeps to its lane");
    field("Width", &T::Width).Range(0.01, 3).Unit("m");
    field("ApplyImpulseOffset", &T::ApplyImpulseOffset).Range(-5, 5).Unit("m").Help("The lower, the more the hull leans");
    field("CastType", &T::CastType).Help("How a wheel finds the ground: by a ray, or by a cylinder of its size");
    field("CastLayer", Named<CollisionCategories::Names>(&T::CastLayer)).Help("What is ground");
    field("SuspensionLength", &T::SuspensionLength).Range(0.01, 5).Unit("m").Help("Of a spring that carries nothing");
    // The lower bound matters: RestLengthOf divides by this.
    field("Stiffness", &T::Stiffness).Range(1, 1000).Unit("N/m").Help("Of a spring, for each kilogram of the car");
    field("Damping", &T::Damping).Range(0, 1e6).Unit("N s/m");
    field("ForwardFriction", &T::ForwardFriction).Range(0, 1e6).Unit("N").Help("With which a tyre pulls, or holds back");
    field("LateralFriction", &T::LateralFriction).Range(0, 1e6).Unit("N s/m").Help("Against sliding sideways");
    field("BrakeFriction", &T::BrakeFriction).Range(0, 1e6).Unit("N").Help("That a brake adds");
    field("EngineBraking", &T::EngineBraking)
        .Range(0, 1)
        .Help("The share of ForwardFriction with which it slows down without throttle");
    field("Drag", &T::Drag).Range(0, 1000).Help("Of each wheel, by the square of the speed");
    field("UseForwardTransientForce", &T::UseForwardTransientForce).Help("Holds a braked car on a slope");
    field("MinTransientForwardSpeed", &T::MinTransientForwardSpeed).Range(0, 50).Unit("m/s");
    field("MaxForwardFrictionRate", &T::MaxForwardFrictionRate).Range(0, 1000).Help("Times ForwardFriction");
    field("ForwardRelaxMultiplier", &T::ForwardRelaxMultiplier).Range(0, 10);
    field("UseLateralTransientForce", &T::UseLateralTransientForce).Help("Holds a car across a slope");
    field("MinTransientLateralSpeed", &T::MinTransientLateralSpeed).Range(0, 50).Unit("m/s");
    field("MaxLateralFrictionRate", &T::MaxLateralFrictionRate).Range(0, 1000).Help("Times LateralFriction");
    field("LateralRelaxMultiplier", &T::LateralRelaxMultiplier).Range(0, 10);
    field("BrakeTorque", &T::BrakeTorque).Range(0, 1e4).Unit("N m").Help("For each kilogram of the car");
    field("HandbrakeTorque", &T::HandbrakeTorque).Range(0, 1e4).Unit("N m").Help("For each kilogram of the car");
    field("TransmissionRate", &T::TransmissionRate)
        .Range(0, 100)
        .Help("The top speed is 2 x torque x this / (WheelMass x radius)");
    field("ReverseRate", &T::ReverseRate).Range(0.1, 1).Help("Its top speed backwards, as a share of that forwards");
    field("AllWheels", &T::AllWheels).Help("In the order of the car's wheels; those beyond the list have the defaults");
}

COMPONENT(VehicleAuthoring) {
    using T = VehicleCurves;
    DescribeTuning(field);
    // When off, no curve is baked, and VehicleInputSystem takes a share of 1 at each speed.
    field("CustomSteeringLimit", &T::CustomSteeringLimit);
    field("SteeringLimitCurve", &T::SteeringLimitCurve).ShowIf("CustomSteeringLimit").Help("Share of the steering, by m/s");
    field("Longitudinal", &T::Longitudinal).Help("Multiplies the friction along the car, by m/s of slip");
    field("Lateral", &T::Lateral).Help("Multiplies that across it");
    field("Torque", &T::Torque).Help("Of the engine, by revolutions a minute");
}

// The curves are not among its fields, so a car keeps its own when it takes over a template.
ASSET(VehicleCustomTemplate) {
    using T = VehicleCustomTemplate;
    field("VehicleMass", &T::VehicleMass).Range(0.001, 1e9).Unit("kg");
    field("LinearDamping", &T::LinearDamping).Range(0, 1e6).Unit("1/s");
    field("AngularDamping", &T::AngularDamping).Range(0, 1e6).Unit("1/s");
    field("GravityFactor", &T::GravityFactor);
    field("CustomMassDistribution", &T::CustomMassDistribution);
    DescribeTuning(field);
}

namespace {

// Turns the curve into a table of 128 intervals. AddSprings samples each friction curve once and
// gives the same record to all wheels of the car.
CurveRef Sampled(const Curve& curve) {
    constexpr int Intervals = 128;
    return MakeRecord(AnimationCurveBlob::Build(curve, Intervals));
}

// Front comes first and rear second, as WheelTransformSystem expects. Wheels at z = 1.4, 0.2 and
// -1.2 give {1.4, -1.2}; the middle axle is left out. The values are copied unchanged, because
// that system looks for the outer wheels by exact equality.
OuterAxlesComponent OuterAxlesOf(const CarWheelLayout& layout) {
    if (layout.Wheels.empty()) return {};
    const auto [rear, front] = std::ranges::minmax(layout.Wheels, {}, [](const CarWheel& wheel) { return wheel.Position.z; });
    return {{front.Position.z, rear.Position.z}};
}

// Of a spring that carries its share of the car.
float RestLengthOf(const VehicleTuning& tuning, size_t wheels) {
    // A spring is pressed in by Gravity / (Stiffness x wheels). The mass cancels out, since
    // Stiffness is for each kilogram of the car. If Gravity were 10, a stiffness of 25 on four
    // wheels would give 0.1 m, and a spring of 0.3 m would rest at 0.2 m. The count of wheels must
    // not be 0.
    return tuning.SuspensionLength - WheelSimulation::Gravity / (tuning.Stiffness * static_cast<float>(wheels));
}

void AddWheels(Elements<VehicleWheel> wheels, const CarWheelLayout& layout, const VehicleTuning& tuning,
               const WheelFriction& friction) {
    // Starts from an empty buffer, so adding the springs again does not double the wheels.
    wheels.Clear();
    for (size_t i = 0; i < layout.Wheels.size(); ++i) {
        const CarWheel& place = layout.Wheels[i];
        const WheelData data = i < tuning.AllWheels.size() ? tuning.AllWheels[i] : WheelData();
        const float rest = RestLengthOf(tuning, layout.Wheels.size());
        // Wheels that do not steer turn the other way: with 40 degrees and a RearSteering of 0.25
        // they get -10. With a RearSteering of 0 the angle is 0, and HandOver leaves them
        // straight.
        const float steering = tuning.MaxSteeringAngle * (place.Steering ? 1 : -tuning.RearSteering);
        // Origin lies above the place in the layout by the rest length, so that a car at rest has
        // its wheels just where the layout puts them. The inertia is that of a solid disc: 20 kg
        // at a radius of 0.3 m make 20 x 0.09 / 2 = 0.9. PowerSteering goes only to wheels with a
        // positive angle, not to those that turn against the steering. A wheel without Brake gets
        // a rate of 0 for the hand brake too.
        wheels.Add({
            .Wheel = {.Radius = layout.Radius,
                      .Width = tuning.Width,
                      .ApplyImpulseOffset = tuning.ApplyImpulseOffset,
                      .SuspensionLength = tuning.SuspensionLength,
                      .Inertia = tuning.WheelMass * layout.Radius * layout.Radius / 2,
                      .ForwardFrictionValue = tuning.ForwardFriction,
                      .LateralFrictionValue = tuning.LateralFriction,
                      .BrakeFrictionValue = tuning.BrakeFriction,
                      .CastType = tuning.CastType,
                      .CastFilter = {tuning.CastLayer, tuning.CastLayer},
                      .PowerSteering = steering > 0 ? tuning.PowerSteering : 1},
            .Origin = {place.Position + Up * rest, rest},
            .Suspension = {tuning.Stiffness, tuning.Damping},
            .Friction = friction,
            .Controllable = {.MaxSteeringAngle = steering,
                             .DriveRate = data.Driving ? 1.0f : 0.0f,
                             .BrakeRate = data.Brake ? data.BrakeRate : 0,
                             .HandbrakeRate = data.Brake ? data.HandBrakeRate : 0},
            .Brakes = {tuning.BrakeTorque, tuning.HandbrakeTorque},
            .Contact = {.CurrentSuspensionLength = rest},
        });
    }
}

}  // namespace

// Finds the point on the car's length about which it turns. Rear wheels that steer against the
// front move it forwards, and the wheel base shrinks by 1 + rearSteering. With axles at 1.4 and
// -1.2 and a share of 0.3 it is 2.6 / 1.3 = 2, and the last value, 2 - 1.4 = 0.6, says how far
// behind the origin that point lies. With a share of 0 it lies on the rear axle, at 1.2.
CustomSteeringData VehiclePhysics::SteeringOf(const CarWheelLayout& layout, float maxAngle, float rearSteering) {
    const auto axle = [&](bool steers) {
        float sum = 0, count = 0;
        for (const CarWheel& wheel : layout.Wheels)
            if (wheel.Steering == steers) sum += wheel.Position.z, ++count;
        // The mean place of these wheels along the car. With none of the kind it is 0, the origin,
        // and not a division by zero.
        return count > 0 ? sum / count : 0;
    };
    const float front = axle(/*steers=*/true), wheelBase = (front - axle(/*steers=*/false)) / (1 + rearSteering);
    return {maxAngle, wheelBase, wheelBase - front};
}

void AddSprings(EntityManager& entities, Entity car, const CarWheelLayout& layout, const VehicleTuning& tuning,
                const VehicleCurves& curves) {
    entities.Add(
        car,
        ComponentSet::Of<VehicleInput, VehicleOutput, VehicleWheel, WheelHandlingTag, WheelLiftComponent, VelocityComponent>());
    // A car that already has a speed keeps it, together with its CurrentLimit.
    if (!entities.Has<SpeedComponent>(car)) entities.Add(car, SpeedComponent{.CurrentLimit = -1});
    entities.Add(car, VehicleEngine{Sampled(curves.Torque), tuning.TransmissionRate, tuning.ReverseRate});
    // The two greatest transient forces are set as rates and stored as products: a
    // MaxForwardFrictionRate of 2 and a ForwardFriction of 3000 N give 6000 N. A change of
    // friction therefore shifts them as well.
    entities.Add(car, CustomVehicleData{
                          .Drag = tuning.Drag,
                          .EngineBraking = tuning.EngineBraking,
                          .Forward = {tuning.UseForwardTransientForce, tuning.MinTransientForwardSpeed,
                                      tuning.MaxForwardFrictionRate * tuning.ForwardFriction, tuning.ForwardRelaxMultiplier},
                          .Lateral = {tuning.UseLateralTransientForce, tuning.MinTransientLateralSpeed,
                                      tuning.MaxLateralFrictionRate * tuning.LateralFriction, tuning.LateralRelaxMultiplier},
                          .SteeringLimitCurve = curves.CustomSteeringLimit ? Sampled(curves.SteeringLimitCurve) : CurveRef(),
                      });
    entities.Add(car, VehiclePhysics::SteeringOf(layout, tuning.MaxSteeringAngle, tuning.RearSteering));
    entities.Add(car, OuterAxlesOf(layout));
    // Needs the VehicleWheel buffer that the first Add made.
    AddWheels(entities.Buffer<VehicleWheel>(car), layout, tuning, {Sampled(curves.Longitudinal), Sampled(curves.Lateral)});
}

// Leaves SpeedComponent and VelocityComponent on the car. Without VehicleWheel, Restart does
// nothing to it. A component that AddSprings newly adds for the springs alone belongs in this list
// too.
void VehiclePhysics::RemoveSprings(EntityManager& entities, Entity car) {
    const auto remove = [&]<typename... Ts>() { (entities.Remove<Ts>(car), ...); };
    remove.operator()<VehicleInput, VehicleOutput, VehicleWheel, WheelHandlingTag, WheelLiftComponent, VehicleEngine,
                      CustomVehicleData, CustomSteeringData, OuterAxlesComponent>();
}

BAKER(VehicleAuthoring) {
    const auto* wheels = authoring.Owner().Get<CarWheelAuthoring>();
    // Without wheels RestLengthOf would divide by zero. The car is then baked without springs, and
    // only the warning tells of it.
    if (!wheels || wheels->wheels.empty() || !authoring.Owner().Get<PhysicsBodyAuthoring>()) {
        Log::Warning(
            "{}: springs need wheels and a body. Add a CarWheelAuthoring and a PhysicsBodyAuthoring to the same object.",
            authoring.Name());
        return;
    }
    // A rest length of 0 or less means that the weight presses the spring in by its whole length.
    // If Gravity were 10, a stiffness of 25 on four wheels would need more than 0.1 m.
    if (RestLengthOf(authoring, wheels->wheels.size()) <= 0) {
        Log::Warning("{}: the springs are too weak to carry the car. Raise Stiffness or SuspensionLength.", authoring.Name());
        return;
    }
    // The authoring is passed twice, once as the tuning and once as the curves.
    AddSprings(baker.Entities(), baker.Self(), {.Radius = wheels->wheelRadius, .Wheels = wheels->wheels}, authoring, authoring);
}

void VehicleCustomTemplate::SaveToTemplate(const VehicleAuthoring& car, CopySettingsType what) {
    // Assigns only the VehicleTuning part; the mass, the damping and the mass distribution have
    // flags of their own below. Without a body those two steps are left out, and the template
    // keeps what it had.
    if (HasAny(what, CopySettingsType::Settings)) static_cast<VehicleTuning&>(*this) = car;
    const auto* body = car.Owner().Get<PhysicsBodyAuthoring>();
    if (body && HasAny(what, CopySettingsType::CenterOfMass)) CustomMassDistribution = body->massDistribution;
    if (body && HasAny(what, CopySettingsType::PhysicsSettings)) {
        // The two lists are matched by place, so a value added to one needs its partner at the
        // same place in the other.
        std::tie(VehicleMass, LinearDamping, AngularDamping, GravityFactor) =
            std::tie(body->mass, body->linearDamping, body->angularDamping, body->gravityFactor);
    }
}

// The reverse of SaveToTemplate, with the same flags. A value added to one must be added to the
// other, or it is lost on the way.
void VehicleCustomTemplate::CopyFromTemplate(VehicleAuthoring& car, CopySettingsType what) const {
    if (HasAny(what, CopySettingsType::Settings)) static_cast<VehicleTuning&>(car) = *this;
    auto* body = car.Owner().Get<PhysicsBodyAuthoring>();
    if (body && HasAny(what, CopySettingsType::CenterOfMass)) body->massDistribution = CustomMassDistribution;
    if (body && HasAny(what, CopySettingsType::PhysicsSettings)) {
        std::tie(body->mass, body->linearDamping, body->angularDamping, body->gravityFactor) =
            std::tie(VehicleMass, LinearDamping, AngularDamping, GravityFactor);
    }
}

}  // namespace city
