/*
 * Draws a MeshList into a target: shadow maps first, then solid meshes and sky, then what blends,
 * and marks on top. Upload writes the instances and numbers of all views into two buffers and
 * notes in starts_ where each view begins. DrawCalls walks the calls of a view in that same order,
 * picks those of one Kind, and finds a program through VariantOf. Draw makes several such walks
 * because the kinds need different depth and blend states, and look_ and size_ carry the settings
 * of the current draw to the helpers. At the end TryOpened warms up programs that may soon be
 * needed.
 */
#include "engine/window/drawing/ScenePass.h"

#include "engine/render/Marks.h"

namespace engine {

namespace {

using Purpose = MeshPrograms::Purpose;
using Widening = MeshPrograms::Widening;

// A surface with the value 3 becomes bit 8, so the values have to stay below 32.
constexpr uint32_t BitsOf(std::initializer_list<Surface> surfaces) {
    uint32_t bits = 0;
    for (const Surface surface : surfaces) bits |= 1u << static_cast<int>(surface);
    return bits;
}
// A program that knows which of these groups its mesh has fills pixels faster. More groups would take longer to compile.
uint32_t CostlySurfacesOf(uint32_t surfaces) {
    using enum Surface;
    uint32_t costly = 0;
    // A mesh with one surface of a group gets the bits of the whole group: Glass alone counts as
    // Wall, Paint, Glass and Pane. That leaves at most eight combinations. Surfaces outside the
    // groups drop out.
    for (const uint32_t group : {BitsOf({Wall, Paint, Glass, Pane}), BitsOf({Asphalt, Grass, Leaves}), BitsOf({Water})})
        if (surfaces & group) costly |= group;
    return costly;
}
constexpr uint32_t AllSurfaces = ~0u;

// Every view other than these two looks from the light into a shadow map.
bool IsShadow(MeshList::View view) { return view != MeshList::Eye && view != MeshList::SeeThrough; }

// A buffer that is written anew, from its beginning on.
template <typename T>
class Stream {
public:
    Stream(GLenum kind, GLuint buffer, size_t count) : kind_(kind) {
        // Room for at least one value, since OpenGL refuses to map a range of no length.
        const auto bytes = static_cast<GLsizeiptr>(std::max<size_t>(count, 1) * sizeof(T));
        glBindBuffer(kind, buffer);
        // Passing no data gives the buffer fresh storage, so the driver need not wait until the
        // card has finished with the last frame.
        glBufferData(kind, bytes, nullptr, GL_STREAM_DRAW);
        next_ = static_cast<T*>(glMapBufferRange(kind, 0, bytes, GL_MAP_WRITE_BIT | GL_MAP_INVALIDATE_BUFFER_BIT));
        if (!next_) throw std::runtime_error("The graphics card has no memory left");
    }
    // A buffer may not be drawn from while it is mapped, so a Stream has to end before the first
    // draw. It unmaps whatever is bound to its kind, so no other buffer may be bound there in its
    // lifetime.
    ~Stream() { glUnmapBuffer(kind_); }
    // A copy would unmap the buffer a second time.
    Stream(const Stream&) = delete;

    // Does not check for the end: the writes together must not exceed the count given to the
    // constructor.
    void Write(const T* values, size_t count) { next_ = std::copy_n(values, count, next_); }

private:
    GLenum kind_;
    T* next_;
};

// One layer for each shadow map. With the compare mode on, a lookup gives how much of the spot is
// lit instead of a depth, and the linear filter blends neighbouring comparisons into a softer
// border.
GraphicsTexture MakeShadowMaps(int pixels) {
    GraphicsTexture maps = Make<GraphicsTexture>(glGenTextures);
    glBindTexture(GL_TEXTURE_2D_ARRAY, maps);
    glTexImage3D(GL_TEXTURE_2D_ARRAY, 0, GL_DEPTH_COMPONENT24, pixels, pixels, MeshList::ShadowMaps, 0, GL_DEPTH_COMPONENT,
                 GL_FLOAT, nullptr);
    const auto set = [](GLenum name, GLint value) { glTexParameteri(GL_TEXTURE_2D_ARRAY, name, value); };
    set(GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    set(GL_TEXTURE_MAG_FILTER, GL_LINEAR);
    set(GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    set(GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
    set(GL_TEXTURE_COMPARE_MODE, GL_COMPARE_REF_TO_TEXTURE);
    set(GL_TEXTURE_COMPARE_FUNC, GL_LEQUAL);
    return maps;
}

// Serves meshes and sky alike. A uniform that a program does not have gets the place -1, which
// OpenGL silently ignores, so the setters need not know the variant.
void SetDaylight(Program& program, const Viewpoint& from) {
    const Daylight& light = from.Light;
    program.Set("eye", from.Eyes.Position);
    program.Set("toSun", Normalized(light.ToSun));
    program.Set("sunColor", Vec3(light.Sun.R, light.Sun.G, light.Sun.B) * light.SunStrength);
    program.Set("hazeDistance", light.HazeDistance);
}

void SetShadows(Program& program, const MeshList& list) {
    const int pixels = list.From().ShadowPixels;
    // Avoids a division by zero for views without shadows. A map of 2048 pixels gives about
    // 0.0005.
    program.Set("shadowPixel", pixels > 0 ? 1.0f / static_cast<float>(pixels) : 0.0f);
    // Reads ShadowMaps matrices from the first one on, so the list must keep them next to each
    // other.
    glUniformMatrix4fv(program["shadowMatrices"], MeshList::ShadowMaps, GL_FALSE, &list.Matrix(MeshList::FirstShadow)[0][0]);
    // Has two entries, so ShadowMaps must not grow without more of them.
    const float reaches[] = {list.ShadowReach(0), list.ShadowReach(1)};
    glUniform1fv(program["shadowReaches"], MeshList::ShadowMaps, reaches);
}

void SetLamps(Program& program, std::span<const DrawnLamp> lamps) {
    // The arrays are sent whole, with zeros behind the last lamp. There must be no more than
    // MostLamps, as the loop does not check.
    std::array<Vec4, MeshList::MostLamps> places{};
    std::array<Vec3, MeshList::MostLamps> lights{};
    for (size_t i = 0; i < lamps.size(); ++i) {
        places[i] = Vec4(lamps[i].Position, lamps[i].Range);
        lights[i] = lamps[i].Light;
    }
    program.Set("lampCount", static_cast<int>(lamps.size()));
    glUniform4fv(program["lampPlaces"], places.size(), &places[0].x);
    glUniform3fv(program["lampLights"], lights.size(), &lights[0].x);
}

// Sets what is the same for all calls that use a program in one walk. What differs from call to
// call is left to BindFor.
void UseFor(Program& program, const MeshList& list, MeshList::View view, Int2 size) {
    program.Use();
    program.Set("viewProjection", list.Matrix(IsShadow(view) ? view : MeshList::Eye));
    // Shadow programs write nothing but depth and need no light.
    if (IsShadow(view)) return;
    SetDaylight(program, list.From());
    SetShadows(program, list);
    SetLamps(program, list.Lamps());
    if (list.From().OpensFor) {
        program.Set("opensFor", list.From().OpensFor->Feet);
        program.Set("opening", list.From().OpensFor->Opening);
    }
    const Camera& eyes = list.Eyes();
    // The size of a pixel in the world grows evenly with distance, so its value at the eye and its
    // growth are enough. If half the height equals the distance and the picture has 1080 rows,
    // this is (0, 1/540): at a distance of 54 a pixel is 0.1 wide. In an orthographic view the
    // growth is 0.
    const float atEye = eyes.HalfHeightAt(0), pixels = static_cast<float>(size.y) / 2;
    program.Set("pixelSize", Vec2(atEye, eyes.HalfHeightAt(1) - atEye) / pixels);
    program.Set("depthRange", Vec3(list.Eyes().Near, list.Eyes().Far, list.Eyes().OrthographicSize ? 1 : 0));
}

// How many times sprites cover the picture, about.
float CoverOf(const MeshList& list) {
    // Adds up shares of the picture, so two sprites that both fill it count 2. Those beside the
    // picture count as well, which is good enough to choose a way of drawing.
    float cover = 0;
    const Vec3 ahead = list.Eyes().Rotation * Forward;
    for (const MeshList::Call& call : list.Calls(MeshList::SeeThrough)) {
        if (!call.State->IsSprite) continue;
        for (const MeshList::Run& run : call.Runs) {
            for (const DrawnInstance& sprite : run.Instances) {
                // Measured to the sprite's middle, half its height above its position.
                const float distance = Dot(sprite.Place.Position + sprite.Place.Y * 0.5f - list.Eyes().Position, ahead);
                if (distance < list.Eyes().Near) continue;
                const float height = 2 * list.Eyes().HalfHeightAt(distance);
                const float area = Length(sprite.Place.X + sprite.Place.Z) * Length(sprite.Place.Y);
                // If the view is 10 high there with an aspect of 1.6, it holds 160 square units,
                // and a sprite of 4 by 4 adds 0.1. The limit of 1 keeps a huge near sprite from
                // counting more than one full picture.
                cover += std::min(area / (height * height * list.Eyes().Aspect), 1.0f);
            }
        }
    }
    return cover;
}

// A shader piece may move the corners anywhere, and what is opened stands near.
bool CanBeWidened(const DrawState& state) { return !state.Shader && !state.IsOpened; }
// Those of a long house may be far away although it is opened.
bool HasPanels(const DrawState& state) { return state.Mesh->Shape.Panels > 0 && !state.Shader && !state.IsThinned(); }

// Walls are cut open, while what is thinned fades as a whole. Shadows keep the full shape.
bool HasHole(const DrawState& state, MeshList::View view) {
    return view == MeshList::Eye && state.IsOpened && !state.IsThinned();
}

void Switch(GLenum what, bool on) { on ? glEnable(what) : glDisable(what); }

// Decals lie flat on the ground: never behind it, and later ones cover earlier ones. They are drawn half a pixel's slope
// nearer, which makes up for rounding in a triangle of kilometres. With more, a flat road would cover the low bumps on it.
void SetRasterState(const DrawState& state, MeshList::View view) {
    const bool isDecal = state.Mesh->Shape.Decal > 0;
    // Mirroring turns the corners of a triangle the other way round, which would make its back the
    // front.
    glFrontFace(state.IsMirrored ? GL_CCW : GL_CW);
    // Sprites have no back, and through a hole one sees the inner sides of a wall.
    Switch(GL_CULL_FACE, !state.IsSprite && !HasHole(state, view));
    Switch(GL_POLYGON_OFFSET_FILL, isDecal || IsShadow(view));
    // Negative values pull towards the viewer. The positive ones push what casts a shadow away
    // from the light, or surfaces would shadow themselves in stripes. Outside of shadows the
    // positive pair has no effect, as the offset is then off.
    isDecal ? glPolygonOffset(-0.5f, -8) : glPolygonOffset(1.5f, 2);
    // What one can see through must not hide what is drawn after it.
    glDepthMask(!isDecal && view != MeshList::SeeThrough);
}

// The depth mask matters most: glClear obeys it, so depth would not be cleared if it stayed off.
void ResetRasterState() {
    for (const GLenum what : {GL_CULL_FACE, GL_POLYGON_OFFSET_FILL}) glDisable(what);
    glDepthMask(GL_TRUE);
}

}  // namespace

// The order counts. Shadow maps use a framebuffer of their own and must be ready before the target
// is bound and meshes look them up. Thinned things wait for the solid scene behind them, and marks
// come last without a depth test, so that nothing hides them.
void ScenePass::Draw(const MeshList& list, FrameBuffer& target, const Look& look) {
    look_ = look;
    size_ = target.Size();
    meshes_.ForgetTheDead();
    textures_.ForgetTheDead();
    Upload(list);
    glDisable(GL_BLEND);
    glEnable(GL_DEPTH_TEST);
    // Equal depth must pass, because DrawThinned draws the same triangles twice and the second
    // time meets its own depth.
    glDepthFunc(GL_LEQUAL);
    if (list.From().ShadowPixels > 0) DrawShadows(list);

    target.Bind();
    const std::optional<Color>& background = list.From().Background;
    if (background) glClearColor(background->R, background->G, background->B, background->A);
    // Without a background the colours are left alone, as the sky then fills what no mesh covers.
    glClear(GL_DEPTH_BUFFER_BIT | (background ? GL_COLOR_BUFFER_BIT : 0));
    // Colours come already multiplied by their alpha. This one function serves solid, faded and
    // glowing things, and remains set for the whole draw.
    glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
    DrawOpaque(list);
    glEnable(GL_BLEND);
    DrawThinned(list, Kind::Thinned);
    DrawSeeThrough(list, target);
    // DrawCoarsely may have switched the test off.
    glEnable(GL_DEPTH_TEST);
    DrawThinned(list, Kind::MostlyGone);
    glDisable(GL_DEPTH_TEST);
    DrawCalls(list, MeshList::Eye, Kind::Marks);
    glEnable(GL_DEPTH_TEST);
    TryOpened(list);
    glActiveTexture(GL_TEXTURE0);
}

// What fades as it is widened goes over everything else, and so do the soft rims of holes in walls.
void ScenePass::DrawOpaque(const MeshList& list) {
    // Without widening, one walk takes the slim things and decals too. With it they wait until
    // blending is on.
    DrawCalls(list, MeshList::Eye, look_.WidensSlim ? Kind::Meshes : Kind::All);
    // After the meshes, so that the sky is worked out just for pixels still empty.
    if (!list.From().Background) DrawSky(list);
    glEnable(GL_BLEND);
    if (look_.WidensSlim) DrawCalls(list, MeshList::Eye, Kind::Decals);
    DrawCalls(list, MeshList::Eye, Kind::Rims);
    if (!look_.WidensSlim) return;
    // Last of the solid scene, since their faded borders need the finished picture beneath them.
    for (const Kind kind : {Kind::Panels, Kind::Posts}) DrawCalls(list, MeshList::Eye, kind);
}

// What thins out before the player. Its depth comes first, or one would see its insides. Smoke and fire behind what is mostly
// gone are to be seen, so that is drawn after them.
void ScenePass::DrawThinned(const MeshList& list, Kind kind) {
    // The first walk writes just depth, the second colour where that depth matches. Ending with
    // GL_TRUE also leaves the colour mask open for whatever follows.
    for (const GLboolean hasColor : {GL_FALSE, GL_TRUE}) {
        glColorMask(hasColor, hasColor, hasColor, hasColor);
        DrawCalls(list, MeshList::Eye, kind);
    }
}

void ScenePass::DrawSeeThrough(const MeshList& list, FrameBuffer& target) {
    // As much as one layer over the whole picture.
    constexpr float MuchSmoke = 1;
    const auto isSprite = [](const MeshList::Call& call) { return call.State->IsSprite; };
    // Copying the depth takes time, so it is done just when a sprite is there to read it.
    if (std::ranges::any_of(list.Calls(MeshList::SeeThrough), isSprite)) {
        glActiveTexture(GL_TEXTURE0 + MeshPrograms::DepthUnit);
        target.BindDepthCopy();
    }
    if (!look_.CoarseSmoke || CoverOf(list) < MuchSmoke) return DrawCalls(list, MeshList::SeeThrough);
    // In this view whatever is not a sprite counts as Meshes, so nothing is left out between the
    // two steps.
    DrawCalls(list, MeshList::SeeThrough, Kind::Meshes);
    DrawCoarsely(list, target);
}

// All sprites, which then cover whatever else is see-through. There is no depth buffer: a sprite has no room behind something.
void ScenePass::DrawCoarsely(const MeshList& list, const FrameBuffer& target) {
    // Rounded up, so that the last pixels are covered too: with a Coarseness of 4, 1081 rows need
    // 271.
    const Int2 size = (target.Size() + Coarseness - 1) / Coarseness;
    glActiveTexture(GL_TEXTURE0);
    glBindTexture(GL_TEXTURE_2D, smoke_);
    glBindFramebuffer(GL_FRAMEBUFFER, smokeTarget_);
    // The storage is made again when the size changes. The texture and its framebuffer are already
    // bound at this point, as the calls inside need both.
    if (std::exchange(smokeSize_, size) != size) {
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, size.x, size.y, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
        for (const GLenum filter : {GL_TEXTURE_MIN_FILTER, GL_TEXTURE_MAG_FILTER})
            glTexParameteri(GL_TEXTURE_2D, filter, GL_LINEAR);
        for (const GLenum axis : {GL_TEXTURE_WRAP_S, GL_TEXTURE_WRAP_T}) glTexParameteri(GL_TEXTURE_2D, axis, GL_CLAMP_TO_EDGE);
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, smoke_, 0);
    }
    glViewport(0, 0, size.x, size.y);
    // Starts fully transparent. The sprites gather colour and alpha here, and the copy then lays
    // the sum over the picture with the same blend function.
    glClearColor(0, 0, 0, 0);
    glClear(GL_COLOR_BUFFER_BIT);
    DrawCalls(list, MeshList::SeeThrough, Kind::Sprites);

    // Must also bring back the viewport, which was set to the small size.
    target.Bind();
    glDisable(GL_DEPTH_TEST);
    Program& copy = programs_.Of({.For = Purpose::Copy});
    copy.Use();
    copy.Set("coarseness", static_cast<float>(Coarseness));
    glActiveTexture(GL_TEXTURE0);
    glBindTexture(GL_TEXTURE_2D, smoke_);
    // The core profile wants a vertex array bound even if no attribute is read.
    glBindVertexArray(nothing_);
    // One triangle that reaches beyond the picture covers it without a seam across the middle.
    glDrawArrays(GL_TRIANGLES, 0, 3);
}

// Counts first, then writes, since the buffers need their full size up front. If the first view
// has a call of 3 instances with 4 numbers each and one of 2 without numbers, the second view
// starts at instance 5 and number 12.
void ScenePass::Upload(const MeshList& list) {
    Start end;
    for (int view = 0; view < MeshList::Views; ++view) {
        starts_[static_cast<size_t>(view)] = end;
        for (const MeshList::Call& call : list.Calls(static_cast<MeshList::View>(view))) {
            end.Instance += call.Count;
            end.Number += call.Count * call.State->Numbers();
        }
    }
    Stream<DrawnInstance> instances(GL_ARRAY_BUFFER, instances_, end.Instance);
    Stream<float> numbers(GL_TEXTURE_BUFFER, numbers_, end.Number);
    // The order must be that of the count above and of DrawCalls, or instances would be drawn with
    // the places and numbers of others.
    for (int view = 0; view < MeshList::Views; ++view) {
        for (const MeshList::Call& call : list.Calls(static_cast<MeshList::View>(view))) {
            for (const MeshList::Run& run : call.Runs) {
                instances.Write(run.Instances.data(), run.Instances.size());
                numbers.Write(run.Numbers, run.Instances.size() * call.State->Numbers());
            }
        }
    }
    glActiveTexture(GL_TEXTURE0 + MeshPrograms::NumbersUnit);
    glBindTexture(GL_TEXTURE_BUFFER, numbersTexture_);
    // Shows the numbers to the shaders as a row of single floats. Both streams close on return,
    // before anything is drawn.
    glTexBuffer(GL_TEXTURE_BUFFER, GL_R32F, numbers_);
}

void ScenePass::DrawShadows(const MeshList& list) {
    const int pixels = list.From().ShadowPixels;
    glActiveTexture(GL_TEXTURE0 + MeshPrograms::ShadowUnit);
    // Made anew just when the quality asks for another size.
    if (std::exchange(shadowPixels_, pixels) != pixels) shadowMaps_ = MakeShadowMaps(pixels);
    // Stays bound to its unit, where the mesh programs look it up later.
    glBindTexture(GL_TEXTURE_2D_ARRAY, shadowMaps_);
    glBindFramebuffer(GL_FRAMEBUFFER, shadowTarget_);
    // The framebuffer has depth alone, and without these two calls it could count as incomplete.
    glDrawBuffer(GL_NONE);
    glReadBuffer(GL_NONE);
    glViewport(0, 0, pixels, pixels);
    // Things between the light and the start of its view are flattened onto the near plane instead
    // of cut away, so they still cast shadows.
    glEnable(GL_DEPTH_CLAMP);
    for (int map = 0; map < MeshList::ShadowMaps; ++map) {
        glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, shadowMaps_, 0, map);
        glClear(GL_DEPTH_BUFFER_BIT);
        // The shadow views must follow FirstShadow in the same order as the layers.
        DrawCalls(list, static_cast<MeshList::View>(MeshList::FirstShadow + map));
    }
    glDisable(GL_DEPTH_CLAMP);
}

void ScenePass::DrawSky(const MeshList& list) {
    Program& sky = programs_.Of({.For = Purpose::Sky});
    sky.Use();
    SetDaylight(sky, list.From());
    // Turns points of the picture back into the world, which gives the sky shader its directions.
    sky.Set("toWorld", glm::inverse(list.Matrix(MeshList::Eye)));
    glBindVertexArray(nothing_);
    glDrawArrays(GL_TRIANGLES, 0, 3);
}

// The order of the tests decides: a mark that is thinned remains a mark, and a thinned decal
// counts as thinned. Outside the eye's view just sprites are kept apart.
ScenePass::Kind ScenePass::KindOf(const DrawState& state, MeshList::View view) const {
    if (state.IsSprite) return Kind::Sprites;
    if (view != MeshList::Eye) return Kind::Meshes;
    if (state.Mesh->Shape.Decal >= MarkDecal) return Kind::Marks;
    if (state.IsThinned()) return Kind::Thinned;
    if (state.Mesh->Shape.Decal > 0) return Kind::Decals;
    return state.Mesh->IsSlim && CanBeWidened(state) ? Kind::Posts : Kind::Meshes;
}

// Skinned bodies and crowds come first, because a crowd has a shader piece and CanBeWidened would
// turn it down. A mesh that is not slim can still be a tree, known by leaves without walls, whose
// trunk is widened.
Widening ScenePass::WideningOf(const DrawState& state, MeshList::View view) const {
    if (!look_.WidensSlim || view != MeshList::Eye) return Widening::None;
    const bool isOfCrowd = state.Shader && state.Shader->CountsVertices();
    if (state.Bones > 0 || isOfCrowd) return Widening::Bodies;
    if (!CanBeWidened(state)) return Widening::None;
    if (!state.Mesh->IsSlim) {
        const bool isTree = state.Mesh->Has(Surface::Leaves) && !state.Mesh->Has(Surface::Wall);
        return isTree && state.Mesh->Shape.Decal <= 0 ? Widening::Trunks : Widening::None;
    }
    return state.Mesh->Shape.Decal > 0 ? Widening::Lines : Widening::Posts;
}

// Leaves at their defaults the fields that a purpose does not need, so that draws which differ in
// nothing important share a program. Opened things count as having all surfaces for the same
// reason.
MeshPrograms::Variant ScenePass::VariantOf(const DrawState& state, MeshList::View view) const {
    if (state.IsSprite) return {.For = Purpose::Sprite};
    if (IsShadow(view)) return {.For = Purpose::Shadow, .Piece = state.Shader, .IsSkinned = state.Bones > 0};
    return {.For = view == MeshList::Eye ? Purpose::Opaque : Purpose::SeeThrough,
            .Piece = state.Shader,
            .Surfaces = CostlySurfacesOf(state.IsOpened ? AllSurfaces : state.Mesh->Surfaces),
            .IsTextured = state.Textures[0] != nullptr,
            .HasSoftShadows = look_.SoftShadows,
            .IsSkinned = state.Bones > 0,
            .IsOpened = state.IsOpened,
            .IsThinned = state.IsThinned() && view == MeshList::Eye,
            .Widens = WideningOf(state, view)};
}

// Panels and rims are second draws of calls that also belong to a kind of their own, so they are
// tested before KindOf. Thinned things take part in two walks, which isMostlyGone tells apart. All
// leaves out both marks and thinned things.
bool ScenePass::Includes(Kind wanted, const DrawState& state, MeshList::View view) const {
    if (wanted == Kind::Panels) return look_.WidensSlim && view == MeshList::Eye && HasPanels(state);
    if (wanted == Kind::Rims) return HasHole(state, view);
    const Kind kind = KindOf(state, view);
    if (kind == Kind::Thinned) return wanted == Kind::Thinned || wanted == Kind::MostlyGone;
    return wanted == kind || (wanted == Kind::All && kind != Kind::Marks);
}

void ScenePass::BindFor(Program& program, const DrawState& state, const Start& start) {
    if (state.Textures[0]) textures_.Bind(state.Textures[0]);
    if (state.Numbers() > 0) {
        // Tells the shader where the call's numbers begin and how many belong to an instance.
        // Those of the shader piece come first and the bones after them, hence firstBone.
        program.Set("firstNumber", static_cast<int>(start.Number));
        program.Set("numbersEach", static_cast<int>(state.Numbers()));
        program.Set("firstBone", static_cast<int>(state.PieceNumbers()));
    }
    if (!state.Shader) return;
    // Unit 0 is the mesh's own texture. A piece may have at most MostTextures, or it would take
    // over the unit of the shadow maps.
    for (size_t unit = 1; unit <= state.Shader->Textures().size(); ++unit)
        textures_.Bind(state.Textures[unit], static_cast<int>(unit));
}

// What is in the picture may get into the way to the player.
void ScenePass::ExpectOpened(const DrawState& state, const Start& start, MeshPrograms::Variant closed) {
    // What follows must give the same variant that VariantOf and DrawCalls would choose once the
    // thing is opened. Otherwise a program is tried that nobody uses, and the long frame still
    // comes.
    const bool isPanel = closed.Widens == Widening::Panels;
    MeshPrograms::Variant opened = closed;
    opened.Surfaces = CostlySurfacesOf(AllSurfaces);
    opened.IsOpened = true;
    opened.IsThinned = !state.Mesh->Has(Surface::Wall) && !isPanel;
    if (!isPanel && opened.Widens != Widening::Bodies) opened.Widens = Widening::None;
    // expected_ remembers across frames, so a variant is tried once. The pointer to the state and
    // its start are good for this list and upload alone, which is why TryOpened runs within the
    // same Draw.
    if (expected_.insert(opened).second) untried_.push_back({opened, &state, start});
}

// Drivers compile a program when they first draw with it, and again for each way of blending: a long frame in the middle of
// the game. So it is tried out beforehand, beside the picture.
void ScenePass::TryOpened(const MeshList& list) {
    // Every corner lands at (2, 2, 2), outside the range of -1 to 1, so all triangles are cut
    // away.
    const Mat4 besidePicture(Vec4(0), Vec4(0), Vec4(0), Vec4(2, 2, 2, 1));
    for (const Untried& each : std::exchange(untried_, {})) {
        Program& program = programs_.Of(each.Opened);
        UseFor(program, list, MeshList::Eye, size_);
        // After UseFor, which sets the real matrix. The next UseFor puts it back.
        program.Set("viewProjection", besidePicture);
        BindFor(program, *each.State, each.At);
        SetRasterState(*each.State, MeshList::Eye);
        const auto draw = [&](bool blends, GLboolean hasColor) {
            Switch(GL_BLEND, blends);
            glColorMask(hasColor, hasColor, hasColor, hasColor);
            meshes_.Draw(*each.State->Mesh, instances_, each.At.Instance, 1);
        };
        // Follows the real draws: thinned things write depth and then blend, walls are drawn solid
        // and then blend for their rims, and panels just blend.
        if (each.Opened.IsThinned) draw(/*blends=*/true, GL_FALSE);
        else if (each.Opened.Widens != Widening::Panels) draw(/*blends=*/false, GL_TRUE);
        draw(/*blends=*/true, GL_TRUE);
    }
    ResetRasterState();
}

// Used for every view and kind. Calls that are not wanted are still counted, because their
// instances and numbers lie in the buffers: skipping a call of 3 instances with 4 numbers moves
// the next start by 3 and 12.
void ScenePass::DrawCalls(const MeshList& list, MeshList::View view, Kind kind) {
    Start next = starts_[view];
    const Program* used = nullptr;
    for (const MeshList::Call& call : list.Calls(view)) {
        const DrawState& state = *call.State;
        const Start start = next;
        next.Instance += call.Count;
        next.Number += call.Count * state.Numbers();
        if (!Includes(kind, state, view)) continue;
        MeshPrograms::Variant variant = VariantOf(state, view);
        if (kind == Kind::Panels) variant.Widens = Widening::Panels;
        Program& program = programs_.Of(variant);
        if (view == MeshList::Eye && list.From().OpensFor && !state.IsOpened) ExpectOpened(state, start, variant);
        // The shared uniforms are set again just when the program changes. Comparing addresses
        // works because entries of a std::map stay where they are when others are added.
        if (std::exchange(used, &program) != &program) UseFor(program, list, view, size_);
        // Sprites drawn into the small smoke texture come in a walk for Kind::Sprites. In any
        // other walk they have the full size.
        if (state.IsSprite) program.Set("coarseness", kind == Kind::Sprites ? static_cast<float>(Coarseness) : 1.0f);
        if (variant.IsThinned) program.Set("isMostlyGone", static_cast<int>(kind == Kind::MostlyGone));
        if (HasHole(state, view)) program.Set("isRim", static_cast<int>(kind == Kind::Rims));
        BindFor(program, state, start);
        SetRasterState(state, view);
        using enum CardMeshes::Part;
        // A mesh whose panels get a walk of their own is drawn without them here, or they would
        // appear twice.
        meshes_.Draw(*state.Mesh, instances_, start.Instance, call.Count,
                     kind == Kind::Panels                  ? Panels
                     : Includes(Kind::Panels, state, view) ? WithoutPanels
                                                           : All);
    }
    ResetRasterState();
}

}  // namespace engine
