/*
 * Holds the GLSL sources that the renderer joins into four programs: meshes, shadows, sky and flat
 * shapes. Header comes first in each source, as it carries the version line, the shared uniforms
 * and the colour functions. Meshes and shadows share one corner shader and differ in the matrix
 * and the pixel shader. Values pass from corners to pixels by name, so an `out` and its `in` must
 * change together, and attribute locations must match the renderer's pointers. Meshes and sky
 * calculate in linear light and end in Developed; flat shapes keep their colours as given.
 */
#pragma once

// What surfaces look like. The numbers at the top are those of engine::Surface and engine::WallLook.
namespace engine::shaders {

// Linear undoes the screen's gamma approximately: 0 and 1 stay, 0.5 becomes about 0.16. Sky
// expects a direction of length 1; at or below the horizon it gives the pale tone, and straight up
// it is about 96 percent of the way to the deep blue. The two powers make a wide, faint glow and a
// small, bright one around the sun. Developed squeezes light of any strength into 0 to 1, takes
// out a little saturation and applies gamma, so it must come last and only once.
inline constexpr const char* Header = R"(#version 330 core
const int Plain = 0, Paint = 1, Glass = 2, Lamp = 3, TailLight = 4, Wheel = 5, SteeredWheel = 6, Wall = 7, Asphalt = 8,
          Grass = 9, Leaves = 10;
const int Bands = 1, NarrowWindows = 2, WithoutShops = 3, Blank = 4;
uniform mat4 viewProjection;
uniform vec3 eye;
uniform vec3 toSun;
uniform vec3 sunColor;
uniform float hazeDistance;

vec3 Linear(vec3 color) { return color * color * (0.7 * color + 0.3); }

// The sky in a direction; haze takes the colour of the sky behind it.
vec3 Sky(vec3 way) {
    float up = max(way.y, 0.0);
    vec3 sky = mix(vec3(0.66, 0.80, 0.92), vec3(0.16, 0.38, 0.74), 1.0 - exp(-up * 3.2));
    float toward = max(dot(way, toSun), 0.0);
    return sky + sunColor * (0.06 * pow(toward, 6.0) + 0.18 * pow(toward, 200.0));
}

// Bright colours bend before they are cut off.
vec3 Developed(vec3 light) {
    vec3 color = clamp(light * (2.51 * light + 0.03) / (light * (2.43 * light + 0.59) + 0.14), 0.0, 1.0);
    color = mix(vec3(dot(color, vec3(0.25, 0.65, 0.10))), color, 0.88);
    return pow(color, vec3(1.0 / 2.2));
}
)";

// For wheels, detail is the hub: the corner is moved there, rolled about x, steered about y and
// moved back. Rolling comes first so that the axle swings with the steering. Rotated takes a unit
// quaternion, hence the half angles: a turn of pi gives (1, 0, 0, 0), which flips y and z. Scale
// is one number for all axes, so normals only need rotating. Tint colours paint, and any surface
// of an instance whose light.x is above 0. Glow adds 1 for lamps and light.y for tail lights.
inline constexpr const char* MeshCorners = R"(
layout(location = 0) in vec3 position;
layout(location = 1) in vec3 normal;
layout(location = 2) in int surface;
layout(location = 3) in vec4 color;
layout(location = 4) in vec3 detail;
layout(location = 5) in vec4 place;     // position, scale
layout(location = 6) in vec4 rotation;
layout(location = 7) in vec4 tint;
layout(location = 8) in vec2 turned;    // wheels, steering
layout(location = 9) in vec4 light;     // glow, tail lights

out vec3 seenAt;
out vec3 seenNormal;
out vec3 seenDetail;
out vec4 seenColor;
out float glow;
flat out int material;

vec3 Rotated(vec4 q, vec3 v) { return v + 2.0 * cross(q.xyz, cross(q.xyz, v) + q.w * v); }

void main() {
    vec3 at = position, up = normal;
    if (surface == Wheel || surface == SteeredWheel) {
        vec4 turn = vec4(sin(turned.x * 0.5), 0.0, 0.0, cos(turned.x * 0.5));
        at = Rotated(turn, at - detail);
        up = Rotated(turn, up);
        if (surface == SteeredWheel) {
            vec4 steer = vec4(0.0, sin(turned.y * 0.5), 0.0, cos(turned.y * 0.5));
            at = Rotated(steer, at);
            up = Rotated(steer, up);
        }
        at += detail;
    }
    seenAt = place.xyz + Rotated(rotation, at * place.w);
    seenNormal = Rotated(rotation, up);
    seenDetail = detail;
    vec3 paint = surface == Paint || light.x > 0.0 ? tint.rgb : vec3(1.0);
    seenColor = vec4(Linear(color.rgb) * Linear(paint), color.a);
    glow = light.x + (surface == Lamp ? 1.0 : 0.0) + (surface == TailLight ? light.y : 0.0);
    material = surface;
    gl_Position = viewProjection * vec4(seenAt, 1.0);
}
)";

// Sunlit takes the first shadow map while the point is within 0.85 of its border, else the second,
// which fades to full light at its edge. The point is first moved along the normal by three shadow
// pixels' worth of reach: 50 / 1024 * 3 is about 0.15 units, against self-shadowing. SOFT averages
// nine lookups. Windows draws cells from seenDetail.xy and the look from z; once a pixel spans
// 0.35 to 0.9 of a cell, the pattern gives way to its average share of glass, or it would flicker.
// At hazeDistance, haze covers 1 - exp(-2), about 86 percent.
inline constexpr const char* MeshPixels = R"(
in vec3 seenAt;
in vec3 seenNormal;
in vec3 seenDetail;
in vec4 seenColor;
in float glow;
flat in int material;
uniform sampler2DArrayShadow shadows;
uniform mat4 shadowMatrices[2];
uniform float shadowReaches[2];
uniform float shadowPixel;
out vec4 result;

float Random(vec2 of) {
    vec3 mixed = fract(of.xyx * 0.1031);
    mixed += dot(mixed, mixed.yzx + 33.33);
    return fract((mixed.x + mixed.y) * mixed.z);
}
float Cloudy(vec2 at) {
    vec2 cell = floor(at), part = fract(at);
    part = part * part * (3.0 - 2.0 * part);
    return mix(mix(Random(cell), Random(cell + vec2(1, 0)), part.x),
               mix(Random(cell + vec2(0, 1)), Random(cell + vec2(1, 1)), part.x), part.y);
}

float ShadowOf(int map, vec3 at) {
    vec3 inMap = (shadowMatrices[map] * vec4(at, 1.0)).xyz;
    vec3 sampled = inMap * 0.5 + 0.5;
    float lit = 0.0;
#ifdef SOFT
    for (int x = -1; x <= 1; ++x)
        for (int y = -1; y <= 1; ++y)
            lit += texture(shadows, vec4(sampled.xy + vec2(x, y) * shadowPixel * 1.2, map, sampled.z));
    lit /= 9.0;
#else
    lit = texture(shadows, vec4(sampled.xy, map, sampled.z));
#endif
    vec2 border = abs(inMap.xy);
    return mix(lit, 1.0, smoothstep(0.85, 1.0, max(border.x, border.y)));
}
float Sunlit(vec3 normal) {
    for (int map = 0; map < 2; ++map) {
        vec3 at = seenAt + normal * shadowReaches[map] * shadowPixel * 3.0;
        vec2 border = abs((shadowMatrices[map] * vec4(at, 1.0)).xy);
        if (map == 1 || max(border.x, border.y) < 0.85) return ShadowOf(map, at);
    }
    return 1.0;
}

// How much of a step from 0 to 1 at `edge` a pixel sees.
float Edge(float edge, float at, float width) { return clamp((at - edge) / max(width, 1e-4) + 0.5, 0.0, 1.0); }

// Windows in rows, or shops on the ground floor. Far away they blend into one even tone.
void Windows(inout vec3 color, inout float mirror) {
    int look = int(seenDetail.z + 0.5);
    if (look == Blank) return;
    vec2 at = seenDetail.xy, pixel = fwidth(at);
    vec2 cell = floor(at), part = fract(at);
    vec2 low = vec2(0.24, 0.26), high = vec2(0.76, 0.80);
    if (look == Bands) { low = vec2(0.05, 0.28); high = vec2(0.95, 0.86); }
    if (look == NarrowWindows) { low = vec2(0.34, 0.12); high = vec2(0.66, 0.82); }
    bool shop = cell.y < 0.5 && look != WithoutShops;
    if (shop) { low = vec2(0.06, 0.10); high = vec2(0.94, 0.74); }
    vec2 frame = vec2(0.035, 0.03);
    vec2 inside = vec2(0.0), framed = vec2(0.0);
    for (int i = 0; i < 2; ++i) {
        inside[i] = Edge(low[i], part[i], pixel[i]) * (1.0 - Edge(high[i], part[i], pixel[i]));
        framed[i] = Edge(low[i] - frame[i], part[i], pixel[i]) * (1.0 - Edge(high[i] + frame[i], part[i], pixel[i]));
    }
    vec2 share = high - low;
    float far = smoothstep(0.35, 0.9, max(pixel.x, pixel.y));
    float glass = mix(inside.x * inside.y, share.x * share.y, far);
    float border = mix(framed.x * framed.y, share.x * share.y, far);
    float one = Random(cell + floor(seenAt.xz / 40.0));
    vec3 pane = mix(vec3(0.05, 0.08, 0.11), vec3(0.16, 0.19, 0.21), mix(one, 0.5, far));
    if (one > 0.8 && !shop) pane = mix(vec3(0.42, 0.38, 0.32), pane, far * 0.8);  // curtains
    if (shop) pane = mix(pane, vec3(0.35, 0.27, 0.16), 0.35);
    color = mix(color, color * 0.35 + 0.42, (border - glass) * 0.9);
    color = mix(color, pane, glass);
    mirror = glass * 0.55;
    if (shop) color = mix(color, vec3(0.13), (1.0 - border) * Edge(0.80, part.y, pixel.y) * (1.0 - far) * 0.6);
}

void main() {
    vec3 normal = normalize(seenNormal), toEye = eye - seenAt;
    float distance = length(toEye);
    toEye /= distance;
    vec3 color = seenColor.rgb;
    float mirror = 0.0, gloss = 0.0;
    if (material == Wall) Windows(color, mirror);
    if (material == Paint) { mirror = 0.08; gloss = 0.5; }
    if (material == Glass) { mirror = 0.45; gloss = 1.0; }
    if (material == Asphalt) color *= 0.90 + 0.12 * Cloudy(seenAt.xz * 0.35) + 0.08 * Cloudy(seenAt.xz * 2.3);
    if (material == Grass) color *= 0.78 + 0.30 * Cloudy(seenAt.xz * 0.12) + 0.14 * Cloudy(seenAt.xz * 1.7);
    if (material == Leaves) color *= 0.80 + 0.40 * Cloudy(seenAt.xz * 1.3 + seenAt.y);

    float facing = dot(normal, toSun);
    float sun = facing > 0.0 ? facing * Sunlit(normal) : 0.0;
    if (material == Leaves) sun = sun * 0.8 + 0.12;
    vec3 ambient = mix(vec3(0.27, 0.25, 0.23), vec3(0.42, 0.48, 0.57), normal.y * 0.5 + 0.5);
    vec3 lit = color * (sunColor * sun + ambient);
    if (mirror > 0.0) {
        vec3 way = reflect(-toEye, normal);
        float graze = pow(1.0 - max(dot(normal, toEye), 0.0), 4.0);
        lit = mix(lit, Sky(vec3(way.x, abs(way.y), way.z)) * 0.8, mirror * (0.35 + 0.65 * graze));
        lit += sunColor * gloss * sun * pow(max(dot(way, toSun), 0.0), 60.0);
    }
    lit += seenColor.rgb * glow * 2.4;

    float haze = 1.0 - exp(-pow(distance / hazeDistance, 1.7) * 2.0);
    lit = mix(lit, Sky(normalize(vec3(-toEye.x, 0.04, -toEye.z))), haze);
    result = vec4(Developed(lit), seenColor.a);
}
)";

// Depth is written without any help from the shader, and the shadow target has no colour. Every
// material casts a full shadow, glass included.
inline constexpr const char* ShadowPixels = "void main() {}\n";

// One triangle with corners (-1,-1), (3,-1) and (-1,3) covers the whole screen, so no vertex
// buffer is needed. With z and w both 1 it lies at the farthest depth and shows only where nothing
// was drawn. toWorld is the inverse of the eye's viewProjection; it carries each corner to the far
// plane, and subtracting the eye leaves the viewing direction.
inline constexpr const char* SkyCorners = R"(
uniform mat4 toWorld;
out vec3 way;
void main() {
    vec2 corner = vec2(gl_VertexID == 1 ? 3.0 : -1.0, gl_VertexID == 2 ? 3.0 : -1.0);
    vec4 far = toWorld * vec4(corner, 1.0, 1.0);
    way = far.xyz / far.w - eye;
    gl_Position = vec4(corner, 1.0, 1.0);
}
)";
// The direction is normalized for each pixel, because interpolating between corners changes its
// length.
inline constexpr const char* SkyPixels = R"(
in vec3 way;
out vec4 result;
void main() { result = vec4(Developed(Sky(normalize(way))), 1.0); }
)";

// Flat shapes on top of the picture: explanations and text.
inline constexpr const char* ShapeCorners = R"(
layout(location = 0) in vec4 position;  // in clip space
layout(location = 1) in vec4 color;
out vec4 seenColor;
void main() {
    seenColor = color;
    gl_Position = position;
}
)";
// The alpha goes out unchanged and is not multiplied into the colour, as the renderer's blend
// function does that.
inline constexpr const char* ShapePixels = R"(
in vec4 seenColor;
out vec4 result;
void main() { result = seenColor; }
)";

}  // namespace engine::shaders
