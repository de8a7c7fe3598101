/*
 * Holds the GLSL texts from which the drawing programs are joined. Header has to come first, since
 * only blanks and comments may precede a #version line, and later texts call its sky and colour
 * functions. Instances enter through Attributes and InstanceNumbers, the corner texts place them
 * in the world and the picture, and the pixel texts of meshes and sprites light them, add haze and
 * develop the colour for display. Lighting must stand before MeshPixels and SpritePixels, and
 * before SpriteCorners too, which works out light per sprite. MeshCorners and MeshPixels also rely
 * on names such as isFlat, surfaces and outline being defined ahead of them.
 */
#pragma once

// What surfaces look like. The numbers at the top are those of Surface, WallLook, DrawnInstance::StyleBits and SpriteShape.
// Variants are chosen by SOFT (shadows), SKINNED, TEXTURED and SEE_THROUGH. What is see-through has premultiplied alpha.
namespace engine::shaders {

// Sky() needs a direction of length 1, or its high powers of the dot product explode. Linear()
// keeps 0 and 1 as they are and darkens what is between: 0.5 becomes 0.25 * 0.65 = 0.16.
// Developed() ends in display colours, so whatever is blended afterwards is blended in those and
// not in linear light. Style bits from 4 up are read in two ways: sprites divide by FirstShapeBit,
// opened meshes by FirstThinnessBit. A sprite with style 9 adds light (bit 1) and is a Ribbon (9 /
// 4 = 2), while a mesh would read the same 9 as a thinness of 1.
inline constexpr const char* Header = R"(#version 330 core
const int Plain = 0, Paint = 1, Glass = 2, Lamp = 3, TailLight = 4, Wheel = 5, SteeredWheel = 6, Wall = 7, Asphalt = 8,
          Grass = 9, Leaves = 10, Cloth = 11, Pane = 12, Water = 13;
const int Bands = 1, NarrowWindows = 2, WithoutShops = 3, Blank = 4;
const int AddsLight = 1, PanesOnly = 2, FirstShapeBit = 4, FirstThinnessBit = 8;
const int Puff = 0, Glow = 1, Ribbon = 2;
uniform mat4 viewProjection;
uniform vec3 eye;
uniform vec3 toSun;
uniform vec3 sunColor;
uniform float hazeDistance;

// A software renderer multiplies much faster than it works out pow().
float Squared(float x) { return x * x; }
float FourthPower(float x) { return Squared(Squared(x)); }

vec3 Linear(vec3 color) { return color * color * (0.7 * color + 0.3); }

// The sky in a direction; haze takes the colour of the sky behind it.
vec3 Sky(vec3 way) {
    float up = max(way.y, 0.0);
    vec3 sky = mix(vec3(0.66, 0.80, 0.92), vec3(0.16, 0.38, 0.74), 1.0 - exp(-up * 3.2));
    float toward = max(dot(way, toSun), 0.0);
    float fourth = FourthPower(toward), eighth = Squared(fourth), sixtyFourth = Squared(FourthPower(eighth));
    float halo = fourth * Squared(toward), disc = sixtyFourth * sixtyFourth * sixtyFourth * eighth;  // powers of 6 and of 200
    return sky + sunColor * (0.06 * halo + 0.18 * disc);
}

// Bright colours bend before they are cut off.
vec3 Developed(vec3 light) {
    vec3 color = clamp(light * (2.51 * light + 0.03) / (light * (2.43 * light + 0.59) + 0.14), 0.0, 1.0);
    color = mix(vec3(dot(color, vec3(0.25, 0.65, 0.10))), color, 0.88);
    return pow(color, vec3(1.0 / 2.2));
}
)";

// A mat4x3 fills four locations, so `place` takes 6 to 9 and `tint` can't start before 10; 14
// belongs to `axis` in SLIM variants. `surface` is an integer and must be supplied through an
// integer attribute pointer. `state` is expected between 0 and 1: style 9 arrives as 9 / 255, and
// the added 0.5 keeps rounding errors from turning it into 8. `turned` must arrive unscaled:
// TurnWheel multiplies by pi / 65536 to get half the angle, so 16384 gives pi / 4, a quarter turn.
// Sprites use some fields differently: opacity runs from tint.a at the bottom to state.z at the
// top, and turned.x seeds their pattern.
inline constexpr const char* Attributes = R"(
layout(location = 0) in vec3 position;
layout(location = 1) in vec3 normal;
layout(location = 2) in int surface;
layout(location = 3) in vec4 color;
layout(location = 4) in vec3 detail;
layout(location = 5) in vec2 texturePoint;
layout(location = 6) in mat4x3 place;
layout(location = 10) in vec4 tint;
layout(location = 11) in vec4 emission;
layout(location = 12) in vec4 state;   // glow, braking, opacity, style
layout(location = 13) in vec2 turned;  // wheels and steering, in 32768ths of half a turn
int Style() { return int(state.w * 255.0 + 0.5); }
)";

// What each instance has beyond its attributes: the numbers of a shader piece, and from `firstBone` on 12 for each bone.
inline constexpr const char* InstanceNumbers = R"(
uniform samplerBuffer instanceNumbers;
uniform int firstNumber;
uniform int numbersEach;
uniform int firstBone;
float Number(int i) { return texelFetch(instanceNumbers, firstNumber + gl_InstanceID * numbersEach + i).r; }
vec3 Axis(int i) { return vec3(Number(i), Number(i + 1), Number(i + 2)); }
mat4x3 Bone(float index) {
    int first = firstBone + int(index) * 12;
    return mat4x3(Axis(first), Axis(first + 3), Axis(first + 6), Axis(first + 9));
}
)";

// Before it stands `void Move(inout vec3 position, inout vec3 normal)`, with the text of a shader piece or without.
inline constexpr const char* MeshCorners = R"(
out vec3 seenAt;
out vec3 seenNormal;
out vec3 seenDetail;
out vec4 seenColor;
out vec3 shine;
flat out int material;
#ifdef TEXTURED
out vec2 seenPoint;
#endif
#ifdef SEE_THROUGH
flat out int style;
#endif
uniform vec2 pixelSize;  // metres that a pixel shows at the eye, and how many more for each metre of distance
#ifdef SLIM
layout(location = 14) in vec3 axis;  // of the post that the corner belongs to
out vec3 offMiddle;  // of a post or a line, across it, in metres
out vec2 across;     // half of its width, and how much of it a pixel shows

// Posts and lines reach half a pixel further than they are, and their pixels say how much of them is covered. A line's share of the
// pixel grows linearly along it, also behind the eye. One that is seen edge-on would reach over half of the picture, or turn over
// behind the eye and be seen from below.
void Widen(vec3 toHere) {
    float width = length(toHere);
    offMiddle = vec3(0.0);
    across = vec2(1.0);
    if (width == 0.0) return;
    float pixel = pixelSize.x + pixelSize.y * gl_Position.w;
    vec3 way = normalize(seenAt - eye);
    if (isFlat) {  // it is seen at a slant
        vec3 along = cross(seenNormal, toHere / width);
        pixel *= length(way - along * dot(along, way)) / max(abs(dot(seenNormal, way)), 1e-3);
        offMiddle = toHere * (1.0 + clamp(0.5 * pixel / width, -0.9, 10.0));
        seenAt += offMiddle - toHere;
    } else {
        vec3 side = cross(mat3(place) * axis, way);
        side *= dot(side, toHere) / max(dot(side, side), 1e-9);
        offMiddle = side * (1.0 + pixel / width);
        seenAt += offMiddle - side + way * pixel;  // or it would come through what it is flush with
    }
    across = vec2(isFlat ? width : max(width * 0.9, width - pixel * 0.5), pixel);
    gl_Position = viewProjection * vec4(seenAt, 1.0);
}
#endif
#ifdef PANEL
out vec4 onPanel;      // how far aside and above its middle, and half of its width and height, in metres
out vec2 panelPixel;  // how much of both a pixel shows

// As with lines, but on all four sides.
void WidenPanel(vec3 toHere) {
    vec3 up = normalize(place[1]), way = normalize(seenAt - eye);
    float high = dot(toHere, up), pixel = max(pixelSize.x + pixelSize.y * gl_Position.w, 0.0);
    vec3 aside = toHere - up * high, sideways = normalize(cross(up, seenNormal));
    vec2 off = vec2(dot(aside, sideways), high), size = max(abs(off), 1e-3);
    panelPixel = max(vec2(length(way - up * dot(up, way)), length(way - sideways * dot(sideways, way))) * pixel /
                     max(abs(dot(seenNormal, way)), 1e-3), 1e-5);
    vec2 longer = min(0.5 * panelPixel / size, 10.0);
    onPanel = vec4(off * (1.0 + longer), size);
    seenAt += aside * longer.x + up * (high * longer.y);
    gl_Position = viewProjection * vec4(seenAt, 1.0);
}
#endif
#ifdef OPENED
flat out float thinned;  // a share, and more than 1 leaves nothing
#endif
#ifdef THINNED
uniform bool isMostlyGone;  // only what is so is drawn now, or else only what is not
#endif

vec3 Rotated(vec4 q, vec3 v) { return v + 2.0 * cross(q.xyz, cross(q.xyz, v) + q.w * v); }

void TurnWheel(inout vec3 at, inout vec3 up) {
    vec2 halves = turned * (3.14159265 / 65536.0);
    vec4 turn = vec4(sin(halves.x), 0.0, 0.0, cos(halves.x));
    at = Rotated(turn, at - detail);
    up = Rotated(turn, up);
    if (surface == SteeredWheel) {
        // Bodies have no arches. A wheel that showed its whole angle, and turned on the spot, would stick far out of them.
        float halfAngle = 0.6 * halves.y, radius = detail.y;
        vec4 steer = vec4(0.0, sin(halfAngle), 0.0, cos(halfAngle));
        at = Rotated(steer, at);
        up = Rotated(steer, up);
        at.x -= sign(detail.x) * 0.4 * radius * abs(sin(2.0 * halfAngle));
    }
    at += detail;
}

// By the cofactors, so that it stays upright on stretched and mirrored surfaces.
vec3 NormalInWorld(vec3 up) {
    vec3 x = cross(place[1], place[2]), y = cross(place[2], place[0]), z = cross(place[0], place[1]);
    return normalize(x * up.x + y * up.y + z * up.z) * (dot(x, place[0]) < 0.0 ? -1.0 : 1.0);
}

void main() {
    vec3 at = position, up = normal;
    if (surface == Wheel || surface == SteeredWheel) TurnWheel(at, up);
    Move(at, up);
#ifdef SKINNED
    mat4x3 skin = Bone(detail.x) * (1.0 - detail.z) + Bone(detail.y) * detail.z;
    at = skin * vec4(at, 1.0);
    up = skin * vec4(up, 0.0);
#endif
    seenAt = place * vec4(at, 1.0);
    seenNormal = NormalInWorld(up);
    seenDetail = detail;
    material = surface;

    bool takesPaint = surface == Paint || surface == Cloth || surface == Wall || state.x > 0.0;
    seenColor = vec4(Linear(color.rgb) * (takesPaint ? Linear(tint.rgb) : vec3(1.0)), color.a * tint.a);
#ifdef SEE_THROUGH
    style = Style();
    bool panesOnly = (style & PanesOnly) != 0;
    bool isLeftOut = panesOnly && surface != Pane;
    if (panesOnly) seenColor.a = state.z;
    // A ghost has one colour all over, and keeps only the light and dark of its own.
    float dye = 1.0 - min(tint.r, min(tint.g, tint.b));
    if (!panesOnly && !takesPaint)
        seenColor.rgb = mix(seenColor.rgb, Linear(tint.rgb) * (0.4 + 0.6 * dot(seenColor.rgb, vec3(0.3, 0.6, 0.1))), dye);
#else
    bool isLeftOut = surface == Pane && state.z < 1.0;
#endif
#ifdef TEXTURED
    seenPoint = texturePoint;
#endif
#ifdef OPENED
    thinned = float(Style() / FirstThinnessBit) / 30.0;
#endif
    float glow = state.x + (surface == Lamp ? 1.0 : 0.0) + (surface == TailLight ? state.y : 0.0);
    vec3 emitted = emission.rgb * emission.a * 16.0;
    shine = (seenColor.rgb * glow + Linear(min(emitted, 1.0)) * max(emitted, 1.0)) * 2.4;
    gl_Position = isLeftOut ? vec4(2.0, 2.0, 2.0, 1.0) : viewProjection * vec4(seenAt, 1.0);
#ifdef BODY
    // Legs would come and go where they are thinner than a pixel, so people grow stout there.
    const float leg = 0.04;  // half of its width, in metres
    seenAt += seenNormal * max(0.6 * (pixelSize.x + pixelSize.y * gl_Position.w) - leg, 0.0);
    gl_Position = viewProjection * vec4(seenAt, 1.0);
#endif
#ifdef TRUNK
    // So do trunks, or crowns would hover.
    vec3 offTrunk = mat3(place) * detail;
    seenAt += offTrunk * max(0.6 * (pixelSize.x + pixelSize.y * gl_Position.w) / max(length(offTrunk), 1e-3) - 1.0, 0.0);
    gl_Position = viewProjection * vec4(seenAt, 1.0);
#endif
#ifdef PANEL
    WidenPanel(mat3(place) * detail);
#endif
#ifdef SLIM
    Widen(surface == Wheel || surface == SteeredWheel || surface == Wall ? vec3(0.0) : mat3(place) * detail);
#endif
#ifdef THINNED
    if ((thinned > 0.5) != isMostlyGone) gl_Position = vec4(2.0, 2.0, 2.0, 1.0);
#endif
}
)";

// For the pixels of meshes and of sprites.
inline constexpr const char* Lighting = R"(
uniform int lampCount;
uniform vec4 lampPlaces[8];  // position, range
uniform vec3 lampLights[8];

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

vec3 Ambient(float up) { return mix(vec3(0.27, 0.25, 0.23), vec3(0.42, 0.48, 0.57), up * 0.5 + 0.5); }

vec3 Lamplight(vec3 at, vec3 normal) {
    vec3 light = vec3(0.0);
    for (int i = 0; i < lampCount; ++i) {
        vec3 toLamp = lampPlaces[i].xyz - at;
        float distance = max(length(toLamp), 1e-3), left = max(1.0 - distance / lampPlaces[i].w, 0.0);
        light += lampLights[i] * (left * left * 4.0 * clamp(dot(normal, toLamp) / distance * 0.8 + 0.2, 0.0, 1.0));
    }
    return light;
}

float HazeShare(float distance) { return 1.0 - exp(-pow(distance / hazeDistance, 1.7) * 2.0); }
vec3 HazeColor(vec3 toEye) { return Sky(normalize(vec3(-toEye.x, 0.04, -toEye.z))); }
vec3 Hazy(vec3 light, vec3 toEye, float distance) { return mix(light, HazeColor(toEye), HazeShare(distance)); }

vec4 Premultiplied(vec3 color, float alpha, int style) { return vec4(color * alpha, (style & AddsLight) != 0 ? 0.0 : alpha); }
)";

// `cover` is the share of a pixel that is filled, and colour is multiplied by it, so blending must
// take the source colour whole. A post 0.04 m wide under a pixel that shows 0.10 m gets 0.4. Plain
// OPENED meshes need two draws with the same uniforms: one with isRim off keeps whole pixels, one
// with it on keeps partly filled ones, and either alone leaves gaps. Sunlit() moves its point
// three shadow pixels along the normal, or surfaces would shade themselves; beyond 0.85 of the
// near map it takes the far one, which fades to full sun at its border. A surface whose bit is not
// in `surfaces` is drawn like Plain.
inline constexpr const char* MeshPixels = R"(
in vec3 seenAt;
in vec3 seenNormal;
in vec3 seenDetail;
in vec4 seenColor;
in vec3 shine;
flat in int material;
#ifdef TEXTURED
in vec2 seenPoint;
uniform sampler2D mainTexture;
#endif
#ifdef SEE_THROUGH
flat in int style;
#endif
#ifdef SLIM
in vec3 offMiddle;
in vec2 across;
#endif
#ifdef PANEL
in vec4 onPanel;
in vec2 panelPixel;
#endif
uniform sampler2DArrayShadow shadows;
uniform mat4 shadowMatrices[2];
uniform float shadowReaches[2];
uniform float shadowPixel;  // 0: no shadows
out vec4 result;

vec3 InShadowMap(int map, vec3 normal) {
    return (shadowMatrices[map] * vec4(seenAt + normal * shadowReaches[map] * shadowPixel * 3.0, 1.0)).xyz;
}
float OffMiddle(vec3 inMap) { return max(abs(inMap.x), abs(inMap.y)); }

float Sunlit(vec3 normal) {
    if (shadowPixel == 0.0) return 1.0;
    vec3 near = InShadowMap(0, normal), far = InShadowMap(1, normal);
    bool isNear = OffMiddle(near) < 0.85;
    vec3 sampled = (isNear ? near : far) * 0.5 + 0.5;
    float map = isNear ? 0.0 : 1.0, lit = 0.0;
#ifdef SOFT
    for (int x = -1; x <= 1; ++x) {
        for (int y = -1; y <= 1; ++y)
            lit += texture(shadows, vec4(sampled.xy + vec2(x, y) * shadowPixel * 1.2, map, sampled.z));
    }
    lit /= 9.0;
#else
    lit = texture(shadows, vec4(sampled.xy, map, sampled.z));
#endif
    return isNear ? lit : mix(lit, 1.0, smoothstep(0.85, 1.0, OffMiddle(far)));
}

#ifdef OPENED
flat in float thinned;
uniform vec3 opensFor;
uniform float opening;
uniform bool isRim;  // of a hole in walls: only pixels that are left out in part are drawn now, or else only whole ones

// How much is left out of what stands high between the eye and the player. SightLine says what thins out as a whole. A wall is cut
// open as in PlayerInView::ShareLeftOut, and wide roofs and awnings let the player be seen.
float Thinness() {
    const float thinness = 0.75;
    float height = seenAt.y - opensFor.y;
    // What is thinned stays plainer near the ground: so a bus is still a bus, but its roof no veil over the picture.
    float thinnest = mix(0.6, 0.93, smoothstep(0.3, 2.8, height));
    if (!gl_FrontFacing) return material != Wall || height > outline ? 1.0 : 0.0;
    if (thinned > 0.0) return thinned > 1.0 ? 1.0 : thinnest * thinned;
    vec3 chest = opensFor + vec3(0.0, chestHeight, 0.0), way = chest - eye;
    float share = dot(seenAt - eye, way) / dot(way, way), off = distance(seenAt, eye + way * share);
    if (share < 0.0 || dot(opensFor.xz - seenAt.xz, way.xz) < 0.0) return 0.0;
    float open = height > outline ? 1.0 - smoothstep(softFrom, 1.0, off / max(opening * share, 1e-3)) : 0.0;
    if (material == Wall) return open;
    float roof = height > headroom ? thinness * (1.0 - smoothstep(roofOpening.x, roofOpening.y, off / max(share, 1e-3))) : 0.0;
#if defined(THINNED) || defined(SEE_THROUGH)
    return roof;
#else
    return max(open, roof);  // this mesh has walls, so doors and ledges go with them
#endif
}
#endif

// A software renderer works out both sides of every `if`, so `surfaces` lets the compiler leave out what the mesh has not.
bool Is(int surface) { return (surfaces >> surface & 1) != 0 && material == surface; }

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
    float one = Random(cell + floor(seenColor.rb * 61.0 + 0.37));  // the wall's colour tells houses apart
    vec3 pane = mix(vec3(0.05, 0.08, 0.11), vec3(0.16, 0.19, 0.21), mix(one, 0.5, far));
    if (one > 0.8 && !shop) pane = mix(vec3(0.42, 0.38, 0.32), pane, far * 0.8);  // curtains
    if (shop) pane = mix(pane, vec3(0.35, 0.27, 0.16), 0.35);
    color = mix(color, color * 0.35 + 0.42, (border - glass) * 0.9);
    color = mix(color, pane, glass);
    mirror = glass * 0.55;
    if (shop) color = mix(color, vec3(0.13), (1.0 - border) * Edge(0.80, part.y, pixel.y) * (1.0 - far) * 0.6);
}

void main() {
    float cover = 1.0;  // of the pixel
#ifdef OPENED
    cover -= Thinness();
#if !defined(SEE_THROUGH) && !defined(THINNED) && !defined(PANEL)
    if ((cover < 1.0) != isRim) discard;
#endif
    if (cover <= 0.0) discard;
    result = vec4(Developed(vec3(0.02, 0.022, 0.028)), cover);  // inside it is dark
    if (!gl_FrontFacing) return;
#endif
    vec3 normal = normalize(seenNormal), toEye = eye - seenAt;
    float distance = length(toEye);
    toEye /= distance;
#ifdef SLIM
    float off = length(offMiddle), reach = across.y * 0.5;
    cover *= clamp((min(off + reach, across.x) - max(off - reach, -across.x)) / across.y, 0.0, 1.0);
    if (!isFlat && cover <= 0.0) discard;
#endif
#ifdef PANEL
    vec2 at = abs(onPanel.xy), reach = panelPixel * 0.5;
    vec2 seen = clamp((min(at + reach, onPanel.zw) - max(at - reach, -onPanel.zw)) / panelPixel, 0.0, 1.0);
    cover *= seen.x * seen.y;
    if (cover <= 0.0) discard;
#endif
    vec3 color = seenColor.rgb;
    float alpha = seenColor.a;
#ifdef TEXTURED
    vec4 texel = texture(mainTexture, seenPoint);
    color *= Linear(texel.rgb);
    alpha *= texel.a;
#endif
    float mirror = 0.0, gloss = 0.0;
    if (Is(Wall)) Windows(color, mirror);
    if (Is(Paint)) { mirror = 0.08; gloss = 0.5; }
    if (Is(Glass) || Is(Pane)) { mirror = 0.45; gloss = Is(Pane) ? 0.12 : 1.0; }  // a flat pane would flash as a whole
    if (Is(Asphalt) || Is(Grass) || Is(Leaves)) {
        vec4 spots = vec4(0.12, 0.35, 0.08, 2.3);  // what large ones add, how many a metre has; the same of small ones
        if (Is(Grass)) spots = vec4(0.30, 0.12, 0.14, 1.7);
        if (Is(Leaves)) spots = vec4(0.40, 1.3, 0.0, 0.0);
        float dark = Is(Asphalt) ? 0.90 : Is(Grass) ? 0.78 : 0.80, height = Is(Leaves) ? seenAt.y : 0.0;
        color *= dark + spots.x * Cloudy(seenAt.xz * spots.y + height) + spots.z * Cloudy(seenAt.xz * spots.w);
    }

    if (Is(Water)) {
        vec2 at = seenAt.xz * 0.6, ripple = vec2(Cloudy(at) + Cloudy(at * 3.1), Cloudy(at + 31.7) + Cloudy(at * 2.7 + 9.1)) - 1.0;
        normal = normalize(normal + vec3(ripple.x, 0.0, ripple.y) * 0.12 / (1.0 + distance * 0.02));
        mirror = 0.6;
        gloss = 0.4;
    }

    float facing = dot(normal, toSun);
    float sun = facing > 0.0 ? facing * Sunlit(normal) : 0.0;
    if (Is(Leaves)) sun = sun * 0.8 + 0.12;
    vec3 lit = color * (sunColor * sun + Ambient(normal.y) + Lamplight(seenAt, normal));
    if (mirror > 0.0) {
        vec3 way = reflect(-toEye, normal);
        float graze = FourthPower(1.0 - max(dot(normal, toEye), 0.0));
        lit = mix(lit, Sky(vec3(way.x, abs(way.y), way.z)) * 0.8, mirror * (0.35 + 0.65 * graze));
        lit += sunColor * gloss * sun * pow(max(dot(way, toSun), 0.0), 60.0);
    }
    result = vec4(Developed(Hazy(lit + shine, toEye, distance)), cover);
#ifdef SEE_THROUGH
    result = Premultiplied(result.rgb, alpha, style) * cover;
#elif defined(SLIM) || defined(PANEL) || defined(OPENED)
    result.rgb *= cover;
#endif
}
)";

// Smoke covers many pixels, one puff over another. So its corners work out what changes little from pixel to pixel.
inline constexpr const char* SpriteCorners = R"(
out vec2 seenPoint;  // from -1 to 1
out vec4 seenColor;
out vec4 haze;              // its colour, and how much of it
flat out vec3 light;        // on a side that faces neither the sun nor the sky, nor away from them
flat out mat3 lightAcross;  // and how much more there is to the right, above and before the sprite
flat out vec3 look;         // glow, pattern, half of the width
flat out int style;
void main() {
    vec3 at = place * vec4(position, 1.0), middle = place * vec4(0.0, 0.5, 0.0, 1.0);
    seenPoint = vec2(position.x + position.z, position.y * 2.0 - 1.0);
    seenColor = vec4(Linear(tint.rgb), mix(tint.a, state.z, position.y));
    haze = vec4(HazeColor(normalize(eye - at)), HazeShare(distance(eye, at)));
    look = vec3(state.x, turned.x * 0.01, length(place[0] + place[2]) * 0.5);
    style = Style();
    mat3 axes = mat3(normalize(place[0] + place[2]), normalize(place[1]), normalize(eye - middle));
    float own = 0.7 + 0.6 * Random(look.yy);
    light = (sunColor * 0.4 + Ambient(0.0) + Lamplight(middle, axes[2])) * own;
    lightAcross = (outerProduct(sunColor * 0.4, toSun * axes) +
                   outerProduct(Ambient(1.0) - Ambient(0.0), vec3(0.0, 1.0, 0.0) * axes)) * own;
    gl_Position = viewProjection * vec4(at, 1.0);
}
)";

// Room() compares distances in metres, because depth values are far from even: with near 0.1 and
// far 1000, a depth of 0.5 is only 0.2 m away. A sprite with a half width of 2 m is at full
// strength with 1.4 m of room and at half with 0.7 m. The scene's depth is read here, so it must
// not be written in the same draw. Noise only eats into a Puff: 0.6 from the middle it is solid
// where lumps is 1 and gone where lumps is 0. With AddsLight the alpha written is 0, so
// premultiplied blending adds the colour and leaves what is behind undimmed.
inline constexpr const char* SpritePixels = R"(
in vec2 seenPoint;
in vec4 seenColor;
in vec4 haze;
flat in vec3 light;
flat in mat3 lightAcross;
flat in vec3 look;
flat in int style;
uniform sampler2D sceneDepth;
uniform float coarseness;  // of its pixels one has room here, across
uniform vec3 depthRange;   // near, far, and 1 without perspective
out vec4 result;

float Metres(float depth) {
    return depthRange.z > 0.5 ? mix(depthRange.x, depthRange.y, depth)
                              : depthRange.x * depthRange.y / mix(depthRange.y, depthRange.x, depth);
}

// Soft particles: a sprite fades where it would cut into something, or into the camera.
float Room() {
    float here = Metres(gl_FragCoord.z), behind = Metres(texelFetch(sceneDepth, ivec2(gl_FragCoord.xy * coarseness), 0).r);
    return smoothstep(0.0, look.z * 0.7, min(behind - here, here - depthRange.x));
}

void main() {
    int shape = style / FirstShapeBit;
    float outwards = shape == Ribbon ? abs(seenPoint.x) : length(seenPoint);
    float opacity = outwards < 1.0 ? seenColor.a * Room() : 0.0;
    if (opacity <= 0.0) discard;

    float cover = 1.0 - smoothstep(0.0, 1.0, outwards), lumps = 0.5;
    if (shape == Puff) {
        lumps = 0.65 * Cloudy(seenPoint * 1.9 + look.y) + 0.35 * Cloudy(seenPoint * 4.3 - look.y);
        cover = 1.0 - smoothstep(0.6, 1.0, outwards + 0.5 * (1.0 - lumps) * min(outwards * 2.0, 1.0));
    }

    // It is lit like a ball that lets some light through.
    vec3 lit = light + lightAcross * normalize(vec3(seenPoint, 0.25 + lumps * 0.6));
    float heat = 0.7 + 2.2 * cover * lumps;
    lit = mix(seenColor.rgb * mix(lit, vec3(heat), look.x), haze.rgb, haze.a);
    result = Premultiplied(Developed(lit), cover * opacity, style);
}
)";

// Lays a coarse picture over the whole one.
inline constexpr const char* CopyCorners = R"(
void main() { gl_Position = vec4(gl_VertexID == 1 ? 3.0 : -1.0, gl_VertexID == 2 ? 3.0 : -1.0, 0.0, 1.0); }
)";
// Goes with CopyCorners, whose three corners (-1, -1), (3, -1) and (-1, 3) make one triangle
// larger than the picture. The place in the coarse picture is found by the inverse of the step in
// Room(): at a coarseness of 2, the coarse pixel at 10.5 looked up depth at 21, and 21 here leads
// back to 10.5. Dividing by the coarse size times the coarseness, and not by the size of the
// target, keeps this true when the target is an odd number of pixels wide: 961 coarse pixels count
// as 1922, even over 1921. Alpha passes through unchanged, so premultiplied colours stay
// premultiplied.
inline constexpr const char* CopyPixels = R"(
uniform sampler2D copied;
uniform float coarseness;
out vec4 result;
void main() { result = texture(copied, gl_FragCoord.xy / (coarseness * vec2(textureSize(copied, 0)))); }
)";

// Depth is written without any help from a pixel shader, so there is nothing to work out and no
// colour to put out. Nothing is discarded either: whatever reaches this stage casts a full shadow,
// whatever its texture's alpha or its opacity. What should cast none has to be kept out earlier,
// as MeshCorners without SEE_THROUGH does with panes whose opacity is below 1: it puts all their
// corners on one point outside the picture.
inline constexpr const char* ShadowPixels = "void main() {}\n";

// Depth comes out as exactly 1, the far end of the range. With depth cleared to 1 the test must
// therefore let equal values pass, since a strict "less" would reject the whole sky; what was
// drawn before then hides it, and those pixels need not be worked out. `toWorld` has to be the
// inverse of the `viewProjection` in use, and `eye` must belong to the same view, or the sky would
// slide against the scene. The direction is left unnormalized here, because only the full vector
// to the far plane can be blended evenly between three corners; normalized ones would bend in
// between.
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
// Normalizing for each pixel is what Sky() depends on: `way` is as long as the far plane is
// distant, and raising such numbers to the power of 200 would overflow. Downward directions count
// as level, so the sky below the horizon has one tone apart from the glow around the sun. Meshes
// fade to the colour that Sky() gives just above the horizon, at a height of 0.04, about 12 % of
// the way from the pale tone to the deep blue. Both go through Developed(), so distant things
// merge with the sky; a change to one path must be made in the other.
inline constexpr const char* SkyPixels = R"(
in vec3 way;
out vec4 result;
void main() { result = vec4(Developed(Sky(normalize(way))), 1.0); }
)";

}  // namespace engine::shaders
