/*
 * Declares the owner of what drawing a MeshList takes on the graphics card: buffers for instances,
 * shadow maps, a smaller picture for smoke, and the programs. Draw() is given the list, the target
 * and the look. None of the private steps has the look as an argument, so look_ is where they can
 * find it. Several steps take a Kind, which picks the part of a list that one run through it is
 * about.
 */
#pragma once

#include "engine/render/MeshList.h"
#include "engine/window/CardTextures.h"
#include "engine/window/drawing/CardMeshes.h"
#include "engine/window/drawing/FrameBuffer.h"
#include "engine/window/drawing/MeshPrograms.h"

#include <set>

namespace engine {

// Draws a finished MeshList: shadows, what is opaque, decals, the sky, what is see-through, and marks over all that.
class ScenePass {
public:
    // Only a reference is kept, so the textures must outlive the pass.
    explicit ScenePass(CardTextures& textures) : textures_(textures) {}

    struct Look {
        bool SoftShadows = false, CoarseSmoke = false;  // see DrawingQuality
        bool WidensSlim = false;  // for a picture with one sample a pixel, in which slim things would blink
    };
    void Draw(const MeshList& list, FrameBuffer& target, const Look& look);
    size_t MeshBytes() const { return meshes_.Bytes(); }

private:
    // Where the instances of a view begin in the buffers.
    struct Start {
        size_t Instance = 0, Number = 0;
    };

    void Upload(const MeshList& list);
    void DrawShadows(const MeshList& list);
    void DrawOpaque(const MeshList& list);
    void DrawSky(const MeshList& list);
    enum class Kind : uint8_t { All, Meshes, Sprites, Decals, Rims, Panels, Posts, Thinned, MostlyGone, Marks };
    void DrawThinned(const MeshList& list, Kind kind);
    void DrawSeeThrough(const MeshList& list, FrameBuffer& target);
    void DrawCoarsely(const MeshList& list, const FrameBuffer& target);
    Kind KindOf(const DrawState& state, MeshList::View view) const;
    bool Includes(Kind wanted, const DrawState& state, MeshList::View view) const;
    void DrawCalls(const MeshList& list, MeshList::View view, Kind kind = Kind::All);
    void BindFor(Program& program, const DrawState& state, const Start& start);
    void ExpectOpened(const DrawState& state, const Start& start, MeshPrograms::Variant closed);
    void TryOpened(const MeshList& list);
    MeshPrograms::Variant VariantOf(const DrawState& state, MeshList::View view) const;
    MeshPrograms::Widening WideningOf(const DrawState& state, MeshList::View view) const;

    CardTextures& textures_;
    CardMeshes meshes_;
    MeshPrograms programs_;
    Look look_;
    Int2 size_{1, 1};  // of the picture

    GraphicsBuffer instances_ = Make<GraphicsBuffer>(glGenBuffers), numbers_ = Make<GraphicsBuffer>(glGenBuffers);
    GraphicsTexture numbersTexture_ = Make<GraphicsTexture>(glGenTextures);
    // One entry for each view of the list, so a View serves as the index.
    std::array<Start, MeshList::Views> starts_;
    struct Untried {
        MeshPrograms::Variant Opened;
        // Not owned: an entry must be used or dropped before the DrawState it points to goes away
        // or moves.
        const DrawState* State;
        Start At;
    };
    // As a set it holds a variant once, however many calls ask for it.
    std::set<MeshPrograms::Variant> expected_;
    std::vector<Untried> untried_;
    // The sky and copy shaders make their corners from gl_VertexID and read no attributes, but a
    // core profile still wants a vertex array bound for such a draw.
    VertexArrays nothing_ = Make<VertexArrays>(glGenVertexArrays);

    int shadowPixels_ = 0;
    GraphicsTexture shadowMaps_;
    DrawTarget shadowTarget_ = Make<DrawTarget>(glGenFramebuffers);

    // Counted along each side: at 2, one pixel of smoke stands for 2 x 2 = 4 of the picture, and
    // 1920 x 1080 shrinks to 960 x 540.
    static constexpr int Coarseness = 2;  // of smoke, in pixels
    Int2 smokeSize_{0, 0};
    GraphicsTexture smoke_ = Make<GraphicsTexture>(glGenTextures);
    DrawTarget smokeTarget_ = Make<DrawTarget>(glGenFramebuffers);
};

}  // namespace engine
