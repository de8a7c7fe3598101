#include "city/vehicles/Components.h"
#include "engine/render/Material.h"
#include "engine/render/ShaderPiece.h"

// The sheet metal of a car that was hit buckles in waves. Vertices in one place move alike, so no seam opens.
namespace city {

INSTANCE_VALUE(CarShaderDeviationData, "_Deviation");
INSTANCE_VALUE(CarShaderLerpData, "_LerpValue");

SHADER_PIECE(Buckling, {.Values = {{"_Deviation", 3}, {"_LerpValue"}}, .Reach = 1, .Text = R"(
    vec3 wave = sin(position.zxy * vec3(5.0, 7.0, 9.0) + position.yzx * 6.0);
    position += _Deviation * _LerpValue * wave;
    normal = normalize(normal + 4.0 * _Deviation.x * _LerpValue * wave.yzx);)"});
MATERIAL("HitCar", {.Shader = "Buckling"});

}  // namespace city
