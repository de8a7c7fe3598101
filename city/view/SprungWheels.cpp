// The wheels of a sprung car move along their springs. Its hull has the material "SprungCar" for that.
#include "city/vehicles/VehiclePhysics.h"
#include "engine/render/ShaderPiece.h"

namespace city {

INSTANCE_VALUE(WheelLiftComponent, "_WheelLift");
INSTANCE_VALUE(OuterAxlesComponent, "_OuterAxles");

SHADER_PIECE(SprungWheels, {.Values = {{"_WheelLift", 4}, {"_OuterAxles", 2}}, .Reach = 0.5f, .Text = R"(
    if (surface != Wheel && surface != SteeredWheel) return;
    vec2 side = detail.x > 0.0 ? _WheelLift.yw : _WheelLift.xz;
    position.y += mix(side.x, side.y, (_OuterAxles.x - detail.z) / max(_OuterAxles.x - _OuterAxles.y, 0.01));
)"});

}  // namespace city
