/*
 * Draws rectangles, letters, pictures and arcs as instances of one four-cornered strip. Draw
 * uploads the list if its version is new, binds the glyphs once and a picture for each run, then
 * splits the run into stretches that the cheap shader or the full one can draw. Both programs
 * share the vertex shader and one instance layout, so PointAtQuads, the attribute locations in
 * Corners and the fields of Quad have to change together. The stretches keep the order of the
 * list, as later quads are blended over earlier ones.
 */
#include "engine/window/drawing/QuadPass.h"

#include "engine/render/QuadList.h"
#include "engine/window/CardTextures.h"

#include <cstddef>

namespace engine {

namespace {

// Goes in front of both stages, because the version line must come first. The numbers are compared
// with the raw bytes of a Quad and must stay equal to the C++ enums.
constexpr const char* Header = R"(#version 330 core
const uint Rightwards = 0u, Upwards = 1u, Around = 2u;  // FillWay
const uint Glyphs = 1u, Picture = 2u;                   // Quad::Source
const float Turn = 6.2831853;
)";

// Vertex ids 0 to 3 give the corners (0,0), (1,0), (0,1) and (1,1). An arc of a quarter turn or
// less shrinks to the part it touches: for a circle with fraction 0.125, high.x becomes 1 + 0.5 *
// 0.707 - 0.5, about 0.85, plus the pixel for the border. Upright quads are cut to the clip bounds
// here, so that hidden pixels are never filled.
constexpr const char* Corners = R"(
layout(location = 0) in vec2 origin;
layout(location = 1) in vec4 sides;
layout(location = 2) in vec4 uvs;
layout(location = 3) in vec4 color;
layout(location = 4) in vec3 form;  // radius, ring, fraction
layout(location = 5) in uvec2 kinds;  // way of the fill, source
layout(location = 6) in vec4 bounds;
layout(location = 7) in vec4 roundBounds;
layout(location = 8) in float clipRadius;
uniform vec2 screen;
out vec2 inside;  // pixels from the quad's middle
out vec2 uv;
flat out vec4 tint, clip, roundClip, shape;
flat out vec2 halfSize;
flat out uvec2 kind;

// A corner of the part of the unit square that shows. Pixels are worked out in full also where nothing of a shape is, as around an arc.
vec2 Corner(vec2 which, vec2 size) {
    vec2 low = vec2(0.0), high = vec2(1.0), pixel = 1.0 / size;
    if (kinds.x == Around && form.z <= 0.25) {
        low = vec2(0.5);
        if (abs(size.x - size.y) < 0.5 && form.x > size.x * 0.5 - 0.5) {
            high.x += 0.5 * sin(form.z * Turn) - 0.5;
            if (form.y > 0.0) low.y += max(0.5 - form.y / size.y, 0.0) * cos(form.z * Turn);
        }
        low = max(low - pixel, 0.0);
        high = min(high + pixel, 1.0);
    }
    vec2 corner = mix(low, high, which);
    if (sides.yz == vec2(0.0) && sides.x > 0.0 && sides.w > 0.0)
        return clamp(corner, (bounds.xy - origin) * pixel, (bounds.zw - origin) * pixel);
    // A turned shape needs a pixel around it for its smooth border.
    return kinds.y == Glyphs ? corner : corner + (which * 2.0 - 1.0) * pixel;
}

void main() {
    vec2 size = vec2(length(sides.xy), length(sides.zw));
    vec2 corner = Corner(vec2(gl_VertexID & 1, gl_VertexID >> 1), size);
    gl_Position = vec4((origin + sides.xy * corner.x + sides.zw * corner.y) / screen * 2.0 - 1.0, 0, 1);
    inside = (corner - 0.5) * size;
    uv = mix(uvs.xy, uvs.zw, corner);
    tint = color;
    clip = bounds;
    roundClip = roundBounds;
    shape = vec4(form, clipRadius);
    halfSize = size / 2.0;
    kind = kinds;
}
)";

// Borders are smoothed by distance: a pixel whose middle lies on the border has distance 0 and is
// half covered. A ring is the outer shape less the same shape moved inwards by the ring's width.
// With fraction 0.25 and a half width of 50, a fill to the right ends at 50 * (0.5 - 1) = -25 from
// the middle. Clips are compared with gl_FragCoord and so are in pixels of the target, counted
// from its lower left.
constexpr const char* Pixels = R"(
uniform sampler2D glyphs, picture;
in vec2 inside;
in vec2 uv;
flat in vec4 tint, clip, roundClip, shape;
flat in vec2 halfSize;
flat in uvec2 kind;
out vec4 result;

// The signed distance from a box with round corners: below 0 inside.
float FromBox(vec2 point, vec2 halfSides, float radius) {
    radius = min(radius, min(halfSides.x, halfSides.y));
    vec2 beyond = abs(point) - halfSides + radius;
    return length(max(beyond, 0.0)) + min(max(beyond.x, beyond.y), 0.0) - radius;
}

float Covered(float pixelsOutside) { return clamp(0.5 - pixelsOutside, 0.0, 1.0); }

float Filled(float fraction) {
    if (fraction >= 1.0) return 1.0;
    vec2 beyond = inside - halfSize * (fraction * 2.0 - 1.0);
    if (kind.x == Rightwards) return Covered(beyond.x);
    if (kind.x == Upwards) return Covered(beyond.y);
    return Covered((fract(atan(inside.x, inside.y) / Turn) - fraction) * Turn * length(inside));
}

float Unclipped(vec2 pixel) {
    vec2 within = step(clip.xy, pixel) * step(pixel, clip.zw);
    vec2 middle = (roundClip.xy + roundClip.zw) / 2.0;
    return within.x * within.y * Covered(FromBox(pixel - middle, roundClip.zw - middle, shape.w));
}

void main() {
    result = tint;
    if (kind.y == Glyphs) {
        // Blending ignores gamma, which makes light letters on a dark ground too thin. This gives them their weight back.
        float coverage = textureLod(glyphs, uv, 0.0).a;
        result.a *= coverage + coverage * (1.0 - coverage) * 0.5 * tint.g;
    } else {
        float outside = FromBox(inside, halfSize, shape.x);
        result.a *= Covered(outside) - (shape.y > 0.0 ? Covered(outside + shape.y) : 0.0);
        if (kind.y == Picture) result *= texture(picture, uv);
    }
    result.a *= Filled(shape.z) * Unclipped(gl_FragCoord.xy);
}
)";

// Has no clip of its own: it depends on Corners having cut the upright quad to its bounds, which
// is why IsPlain refuses turned quads and round clips.
constexpr const char* PlainPixels = R"(
flat in vec4 tint;
out vec4 result;
void main() { result = tint; }
)";

// A large rectangle in one colour: a shader that does no more fills it in a fraction of the time.
bool IsPlain(const Quad& quad) {
    // So 50 by 40 pixels is just enough, and 44 by 45 is not.
    constexpr float Least = 2000;  // pixels. For fewer another draw call isn't worth it
    const bool isWhole = quad.Ring == 0 && quad.Fraction >= 1 && quad.Clip.RoundBounds == QuadClip().RoundBounds;
    return isWhole && quad.From == Quad::Source::Plain && quad.Radius == 0 && quad.Place.IsUpright() &&
           quad.Place.X.x * quad.Place.Y.y >= Least;
}

// Must match the locations 0 to 8 in Corners.
constexpr GLuint AttributeCount = 9;
constexpr int GlyphUnit = 1, PictureUnit = 0;

// The instances lie in the bound buffer, from `first` on.
void PointAtQuads(size_t first) {
    // OpenGL 3.3 cannot start an instanced draw at a later instance, so the pointers are moved
    // instead: from quad 10 on, each offset grows by 10 * sizeof(Quad).
    const auto at = [first](size_t offset) { return reinterpret_cast<const void*>(first * sizeof(Quad) + offset); };
    const auto floats = [&](GLuint attribute, GLint count, size_t offset) {
        glVertexAttribPointer(attribute, count, GL_FLOAT, GL_FALSE, sizeof(Quad), at(offset));
    };
    floats(0, 2, offsetof(Quad, Place.Origin));
    floats(1, 4, offsetof(Quad, Place.X));
    floats(2, 4, offsetof(Quad, Uv));
    floats(3, 4, offsetof(Quad, Tint));
    // Reads three floats in a row, so Radius, Ring and Fraction must stay neighbours in Quad. The
    // same goes for the two axes of Place.
    floats(4, 3, offsetof(Quad, Radius));
    // The integer variant of the call, since the shader declares a uvec2. The plain one would hand
    // over floats.
    glVertexAttribIPointer(5, 2, GL_UNSIGNED_BYTE, sizeof(Quad), at(offsetof(Quad, Way)));
    floats(6, 4, offsetof(Quad, Clip.Bounds));
    floats(7, 4, offsetof(Quad, Clip.RoundBounds));
    floats(8, 1, offsetof(Quad, Clip.Radius));
}

}  // namespace

QuadPass::Shader::Shader(const char* pixels)
    : Program(MakeProgram({Header, Corners}, {Header, pixels})), Screen(glGetUniformLocation(Program, "screen")) {}

// Sampler units belong to the program and the divisors to the vertex array, so setting them once
// is enough. A divisor of 1 moves on by one Quad for an instance rather than for a corner.
QuadPass::QuadPass() : whole_(Pixels), plain_(PlainPixels) {
    glUseProgram(whole_.Program);
    glUniform1i(glGetUniformLocation(whole_.Program, "glyphs"), GlyphUnit);
    glUniform1i(glGetUniformLocation(whole_.Program, "picture"), PictureUnit);
    glBindVertexArray(arrays_);
    for (GLuint attribute = 0; attribute < AttributeCount; ++attribute) {
        glEnableVertexAttribArray(attribute);
        glVertexAttribDivisor(attribute, 1);
    }
}

// The buffer holds one list at a time and just the version is compared, so lists with different
// quads need different versions. An empty list returns before its version is noted.
void QuadPass::Upload(const QuadList& list) {
    if (list.Quads().empty() || std::exchange(uploaded_, list.Version()) == list.Version()) return;
    glBindBuffer(GL_ARRAY_BUFFER, quads_);
    glBufferData(GL_ARRAY_BUFFER, static_cast<GLsizeiptr>(list.Quads().size_bytes()), list.Quads().data(), GL_STREAM_DRAW);
}

void QuadPass::Draw(const QuadList& list, Int2 size, CardTextures& textures) {
    if (list.Quads().empty()) return;
    Upload(list);
    glBindVertexArray(arrays_);
    glBindBuffer(GL_ARRAY_BUFFER, quads_);
    textures.Bind(list.Glyphs(), GlyphUnit);
    // Comes after the upload, as the trial draws the first quad of the buffer.
    if (!std::exchange(hasTriedPlain_, true)) TryPlain(size);
    for (const QuadList::Run& run : list.Runs()) {
        textures.Bind(run.Picture.Get(), PictureUnit);
        // Plain, plain, letter, plain becomes three draws. Sorting the plain ones together would
        // save one, but change what covers what.
        for (size_t first = run.First, end = run.First + run.Count; first < end;) {
            const bool isPlain = IsPlain(list.Quads()[first]);
            size_t next = first + 1;
            while (next < end && IsPlain(list.Quads()[next]) == isPlain) ++next;
            Draw(isPlain ? plain_ : whole_, first, next - first, size);
            first = next;
        }
    }
}

// The quads' buffer must be bound as GL_ARRAY_BUFFER, because PointAtQuads ties the attributes to
// whatever is bound there.
void QuadPass::Draw(const Shader& shader, size_t first, size_t count, Int2 size) {
    glUseProgram(shader.Program);
    glUniform2f(shader.Screen, static_cast<float>(size.x), static_cast<float>(size.y));
    PointAtQuads(first);
    glDrawArraysInstanced(GL_TRIANGLE_STRIP, 0, 4, static_cast<GLsizei>(count));
}

// Drivers compile a program when they first draw with it, which would be when the player is first hit.
void QuadPass::TryPlain(Int2 size) {
    glEnable(GL_SCISSOR_TEST);
    // An empty scissor rectangle throws away all pixels, yet the driver still has to prepare the
    // program for the draw.
    glScissor(0, 0, 0, 0);
    Draw(plain_, 0, 1, size);
    glDisable(GL_SCISSOR_TEST);
}

}  // namespace engine
