/*
 * Turns a stage, or a ready list of meshes, into a picture that can be shown in the window or read
 * back. DrawStage first fills the textures that other cameras, portraits and the backdrop draw
 * into, then draws the main scene into Scene, and puts debug layers and overlays on top.
 * Inside::Copied moves the scene into Picture when something first needs it there, and IsCopied
 * tells which of the two is on top until the next DrawScene. Everything here needs a current
 * OpenGL context.
 */
#include "engine/window/Renderer.h"

#include "engine/base/Guarded.h"
#include "engine/entities/World.h"
#include "engine/render/Backdrop.h"
#include "engine/render/DebugLayers.h"
#include "engine/render/Portrait.h"
#include "engine/render/SceneCamera.h"
#include "engine/render/SceneView.h"
#include "engine/scene/Stage.h"
#include "engine/ui/OneFrame.h"
#include "engine/window/OverlayPass.h"
#include "engine/window/ShapePass.h"
#include "engine/window/drawing/QuadPass.h"
#include "engine/window/drawing/ScenePass.h"

#include <thread>

namespace engine {

namespace {

// A static within the function, because an Entry may itself be a static object elsewhere and
// register before the variables of this file are set up.
std::vector<std::unique_ptr<OverlayPass> (*)()>& OverlayMakers() {
    static std::vector<std::unique_ptr<OverlayPass> (*)()> makers;
    return makers;
}

// Without a graphics card all cores fill pixels.
DrawingQuality QualityOfTheMachine() {
    constexpr unsigned ManyCores = 6;
    // The standard lets hardware_concurrency return 0 when the number is unknown, which ends up at
    // level 0 here.
    if (Renderer::IsSoftware()) DrawingQuality::SuggestLevel(std::thread::hardware_concurrency() >= ManyCores ? 1 : 0);
    return DrawingQuality::OfLevel(DrawingQuality::Level());
}

// The result holds bare pointers to the objects left out, so it must not outlive them. References
// whose object is gone are dropped.
Viewpoint ViewpointOf(const SceneCamera& camera, int shadowPixels, float coarseness) {
    std::vector<const SceneObject*> leavesOut;
    for (const Ref<const SceneObject>& each : camera.leavesOut)
        if (each) leavesOut.push_back(each.Get());
    return {.Eyes = camera.View(),
            .Layers = camera.cullingMask,
            .Background = camera.background,
            .ShadowPixels = shadowPixels,
            .Coarseness = coarseness,
            .OpensFor = camera.Player(),
            .LeavesOut = std::move(leavesOut),
            .SeesPastHousesTo = camera.seesPastHousesTo,
            .IsMain = !camera.target,
            .Time = camera.GetStage().Time.Now().Elapsed};
}

// For what lies on top of a picture.
void BindFlat(const FrameBuffer& target) {
    target.Bind();
    glDisable(GL_DEPTH_TEST);
    glEnable(GL_BLEND);
    // Alpha has factors of its own, so that an opaque target stays opaque: half-transparent paint
    // gives 0.5 + 1 * 0.5 = 1. With the factors for colour it would be 0.25 + 0.5 = 0.75.
    glBlendFuncSeparate(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
}

}  // namespace

OverlayPass::Entry::Entry(std::unique_ptr<OverlayPass> (*make)()) { OverlayMakers().push_back(make); }

// Textures stands before Scenes, which is built with a reference to it. SideList is scratch space:
// each side picture fills it and draws it before the next one does.
struct Renderer::Inside {
    DrawingQuality Quality;
    // The quality then follows the current level at each DrawStage, even if no level was chosen.
    bool IsOfTheMachine = false;
    CardTextures Textures;
    ScenePass Scenes{Textures};
    ShapePass Shapes;
    QuadPass Texts;
    std::vector<std::unique_ptr<OverlayPass>> Overlays;

    SceneView View;
    MeshList List, SideList;  // of the main camera, and of the others

    // The scene is drawn with several samples a pixel, or smaller. Then it is copied into the picture. Without several samples,
    // which drivers may not resolve into a window, that one is the picture.
    FrameBuffer Scene, Picture;
    bool IsCopied = false, IsForWindow = false;
    // With one sample Picture stands for the window itself, so the copy from Scene already lands
    // there. With more, Picture is a buffer of its own that Show copies onwards.
    bool IsInWindow() const { return IsForWindow && Quality.Samples <= 1; }
    bool KnowsEffects = false;
    std::vector<FrameBuffer> Sides;  // one for each camera with a target
    DrawTarget IntoTexture = Make<DrawTarget>(glGenFramebuffers);

    void DrawScene(const MeshList& meshes, Int2 sceneSize, Int2 size) {
        // A buffer needs at least one pixel in each direction, which a small window times a scale
        // below 1 could miss.
        Scene.Reset({.Size = glm::max(sceneSize, Int2(1)), .Samples = Quality.Samples, .HasDepth = true});
        size = glm::max(size, Int2(1));
        if (IsInWindow()) Picture = FrameBuffer::OfWindow(size);
        else Picture.Reset({.Size = size});
        Scenes.Draw(meshes, Scene, {Quality.SoftShadows, Quality.CoarseSmoke, /*WidensSlim=*/Quality.Samples <= 1});
        // Whatever Picture held belongs to the frame before, so the next Copied has to copy again.
        IsCopied = false;
    }

    // Before the first picture of a game, or the first shot would wait until the driver has compiled what smoke needs: for a
    // little and for much of it.
    void PrepareEffects(const Viewpoint& from, Int2 sceneSize, Int2 size) {
        if (std::exchange(KnowsEffects, true)) return;
        // With coarse smoke, ScenePass picks its way by how much of the picture is covered. The
        // tiny sprite stays far below its limit, and one that fills the picture reaches it.
        for (const float width : {0.01f, 10.0f}) {
            // One unit beyond the near plane, as sprites in front of that plane are not counted as
            // cover.
            const Vec3 before = from.Eyes.Position + from.Eyes.Rotation * Forward * (from.Eyes.Near + 1);
            SideList.Begin({.Eyes = from.Eyes, .ShadowPixels = 0});
            SideList.AddSprites({{{.Place = Placement::Of(before, from.Eyes.Rotation, Vec3(width))}}}, before);
            SideList.Finish();
            // The result is not kept: DrawStage draws the real scene over it afterwards.
            DrawScene(SideList, sceneSize, size);
        }
    }

    // Copies at most once for a scene. A second copy would wipe out what has been drawn on top in
    // the meantime.
    FrameBuffer& Copied() {
        if (!std::exchange(IsCopied, true)) Scene.CopyTo(Picture);
        return Picture;
    }
    const FrameBuffer& Top() const { return IsCopied ? Picture : Scene; }

    // At the picture's full size, so that letters are sharp.
    void DrawTexts(const QuadList& texts) {
        // Leaves before Copied, so that an empty list does not force the copy.
        if (texts.Quads().empty()) return;
        BindFlat(Copied());
        Texts.Draw(texts, Picture.Size(), Textures);
    }

    // Through a buffer of its own, so that the texture may be seen in its own picture.
    void DrawSideList(const Texture& texture, FrameBuffer& buffer, int samples) {
        buffer.Reset({.Size = texture.Size(), .Samples = samples, .HasDepth = true});
        Scenes.Draw(SideList, buffer, {});
        glBindFramebuffer(GL_FRAMEBUFFER, IntoTexture);
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, Textures.BindToDrawInto(texture), 0);
        buffer.CopyTo(IntoTexture, texture.Size(), /*upsideDown=*/true);
        // Taken off again, so that the texture is not still attached to a framebuffer when a later
        // draw samples it. IntoTexture must still be bound for drawing at this point.
        glFramebufferTexture2D(GL_DRAW_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, 0, 0);
    }

    void DrawBackdrop() {
        const std::unique_ptr<Backdrop> backdrop = Backdrop::TakeOrder();
        // Nothing was ordered, so the picture from before stays.
        if (!backdrop) return;
        const Texture& picture = *Backdrop::Picture();
        FrameBuffer once;
        backdrop->Fill(SideList, static_cast<float>(picture.Size().x) / static_cast<float>(picture.Size().y));
        DrawSideList(picture, once, Quality.Samples);
    }

    void DrawIntoTextures(const DrawnScene& scene) {
        RunGuarded("The picture behind pages", [this] { DrawBackdrop(); });
        for (const Portrait& portrait : Portrait::TakeOrders()) {
            FrameBuffer once;
            portrait.Fill(SideList);
            DrawSideList(*portrait.Into, once, /*samples=*/4);
        }
        const std::vector<SceneCamera*> cameras = SceneCamera::WithTarget(scene.Objects);
        // These buffers are kept from frame to frame by position in the list. When there are fewer
        // cameras, the surplus is released.
        Sides.resize(cameras.size());
        for (size_t i = 0; i < cameras.size(); ++i) {
            // An empty target is skipped, but keeps its place in Sides.
            if (cameras[i]->target->IsEmpty()) continue;
            View.Fill(SideList, ViewpointOf(*cameras[i], /*shadowPixels=*/0, Quality.Coarseness), scene);
            DrawSideList(*cameras[i]->target, Sides[i], Quality.Samples);
        }
    }
};

std::string Renderer::DriverName() { return reinterpret_cast<const char*>(glGetString(GL_RENDERER)); }
bool Renderer::IsSoftware() {
    const std::string name = DriverName();
    // Mesa's two renderers that work on the processor.
    return name.find("llvmpipe") != std::string::npos || name.find("softpipe") != std::string::npos;
}

// Inside starts with the level for this machine and keeps following it. A renderer given its
// quality keeps that until a level is chosen.
Renderer::Renderer() : Renderer(QualityOfTheMachine()) { inside_->IsOfTheMachine = true; }
Renderer::Renderer(const DrawingQuality& quality) : inside_(std::make_unique<Inside>()) {
    inside_->Quality = quality;
    // Overlays are made here once, so an Entry registered later is missing from this renderer.
    for (const auto make : OverlayMakers()) inside_->Overlays.push_back(make());
}
Renderer::~Renderer() = default;

const DrawingQuality& Renderer::Quality() const { return inside_->Quality; }

void Renderer::Draw(Stage& stage, Int2 size) {
    inside_->IsForWindow = false;
    DrawStage(stage, size);
}

void Renderer::DrawStage(Stage& stage, Int2 size) {
    Inside& in = *inside_;
    // Asked anew for each frame, so that a changed level applies at once.
    if (in.IsOfTheMachine || DrawingQuality::ChosenLevel()) in.Quality = DrawingQuality::OfLevel(DrawingQuality::Level());
    size = glm::max(size, Int2(1));
    const DrawnScene scene = DrawnScene::Of(stage);
    for (const auto& overlay : in.Overlays) overlay->Prepare();
    // Before the main scene, whose meshes may show these textures. It also leaves SideList free
    // for PrepareEffects.
    in.DrawIntoTextures(scene);

    const SceneCamera* camera = SceneCamera::Main(stage);
    // Without a main camera the layer mask is 0 and there are no shadows, but overlays are still
    // drawn.
    Viewpoint viewpoint = camera ? ViewpointOf(*camera, in.Quality.ShadowPixels, in.Quality.Coarseness)
                                 : Viewpoint{.Layers = 0, .ShadowPixels = 0};
    // Taken from the full size, since the scene's own is cut to whole pixels: 1366 by 768 at a
    // scale of 0.75 becomes 1024 by 576.
    viewpoint.Eyes.Aspect = static_cast<float>(size.x) / static_cast<float>(size.y);
    const Int2 sceneSize(Vec2(size) * in.Quality.Scale);
    if (camera) in.PrepareEffects(viewpoint, sceneSize, size);
    in.View.Fill(in.List, viewpoint, scene);
    in.DrawScene(in.List, sceneSize, size);

    LayerCanvas canvas;
    for (const DebugLayer& layer : DebugLayers()) {
        if (layer.IsOn && World::FindDefault()) layer.Draw(canvas, World::Default(), viewpoint.Eyes);
    }
    if (!canvas.Shapes.IsEmpty()) Draw(canvas.Shapes, viewpoint.Eyes);
    if (!canvas.Lines.empty()) in.DrawTexts(ui::PaintNotes(canvas.Lines));
    for (const auto& overlay : in.Overlays) {
        // Bound again for each overlay, as the one before may have left other state behind.
        BindFlat(in.Copied());
        overlay->Draw({stage, size, viewpoint.Eyes, in.Textures});
    }
}

void Renderer::Draw(const MeshList& meshes, Int2 size) {
    inside_->IsForWindow = false;
    inside_->DrawScene(meshes, size, size);
}

// Triangles go into whichever buffer is on top. Before the copy that is Scene, where they share
// its samples. After it, anything drawn into Scene would not be seen.
void Renderer::Draw(const DrawList& shapes, const Camera& camera) {
    BindFlat(inside_->Top());
    inside_->Shapes.Draw(TrianglesInWorld(shapes, camera, inside_->Top().Size()));
    inside_->DrawTexts(TextsInWorld(shapes, camera, inside_->Picture.Size()));
}

void Renderer::Show(Stage& stage, Int2 size) {
    inside_->IsForWindow = true;
    DrawStage(stage, size);
    FrameBuffer& picture = inside_->Copied();
    // Framebuffer 0 is the window. If Picture already is the window, nothing is left to copy.
    if (!inside_->IsInWindow()) picture.CopyTo(0, picture.Size());
    glFlush();
}

Picture Renderer::Read() {
    inside_->Copied().Bind();
    const Int2 size = inside_->Picture.Size();
    Picture picture(size.x, size.y, {});
    const std::span<uint32_t> pixels = picture.Pixels();
    glReadPixels(0, 0, size.x, size.y, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
    const auto width = static_cast<size_t>(size.x);
    // OpenGL gives the lowest row first, and a Picture starts at the top. Of five rows, 0 changes
    // places with 4 and 1 with 3, while 2 stays.
    for (size_t top = 0, bottom = static_cast<size_t>(size.y) - 1; top < bottom; ++top, --bottom)
        std::swap_ranges(&pixels[top * width], &pixels[top * width] + width, &pixels[bottom * width]);
    return picture;
}

Picture Renderer::Read(const Texture& texture) {
    const Int2 size = texture.IsEmpty() ? Int2(1) : texture.Size();
    Picture picture(size.x, size.y, {});
    // glGetTexImage reads from the active texture unit, so Bind must leave the unit it used
    // active.
    inside_->Textures.Bind(&texture);
    glGetTexImage(GL_TEXTURE_2D, 0, GL_RGBA, GL_UNSIGNED_BYTE, picture.Pixels().data());
    return picture;
}

size_t Renderer::BytesOnCard() const { return inside_->Scenes.MeshBytes() + inside_->Textures.Bytes(); }

}  // namespace engine
