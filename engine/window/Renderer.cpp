/*
 * Draws a list of meshes into an off-screen target, blends flat shapes over it, and copies the
 * result to the window or into a Picture. Drawing meshes must come first: it sizes the targets,
 * gathers the instances of all batches in one buffer, and renders shadow maps, solid meshes,
 * decals and sky in that order. Showing and reading both go through a second target with one
 * sample a pixel. Inside holds the handles, programs and uploaded meshes. The steps pass OpenGL
 * state on to each other, so moving one can break a later one.
 */
#include "engine/window/Renderer.h"

#include "engine/render/ShapeTriangles.h"
#include "engine/window/Graphics.h"
#include "engine/window/Shaders.h"

#include <cstddef>
#include <unordered_map>

namespace engine {

namespace {

// A mesh in the memory of the graphics card.
struct UploadedMesh {
    VertexArrays Arrays = Make<VertexArrays>(glGenVertexArrays);
    GraphicsBuffer Vertices = Make<GraphicsBuffer>(glGenBuffers), Triangles = Make<GraphicsBuffer>(glGenBuffers);
    GLsizei Corners = 0;
    // Value of Inside::Frame when this was last drawn; meshes that go unused for long are dropped
    // by it.
    uint64_t LastFrame = 0;

    // The vertex array is bound first, because it records the index buffer and the attribute
    // layout that follow. The constructor leaves Vertices bound as the array buffer, so OnCard has
    // to bind the instances again.
    explicit UploadedMesh(const Mesh& mesh) : Corners(static_cast<GLsizei>(mesh.Triangles.size())) {
        glBindVertexArray(Arrays);
        glBindBuffer(GL_ARRAY_BUFFER, Vertices);
        const auto size = [](const auto& list) { return static_cast<GLsizeiptr>(list.size() * sizeof(list[0])); };
        glBufferData(GL_ARRAY_BUFFER, size(mesh.Vertices), mesh.Vertices.data(), GL_STATIC_DRAW);
        glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, Triangles);
        glBufferData(GL_ELEMENT_ARRAY_BUFFER, size(mesh.Triangles), mesh.Triangles.data(), GL_STATIC_DRAW);
        const auto at = [](size_t offset) { return reinterpret_cast<const void*>(offset); };
        constexpr GLsizei Stride = sizeof(MeshVertex);
        glVertexAttribPointer(0, 3, GL_FLOAT, GL_FALSE, Stride, at(offsetof(MeshVertex, Position)));
        // Signed bytes are scaled to the range -1 to 1, so 127 arrives as 1.0. The surface below
        // goes through the integer variant instead, since the shader compares it with whole
        // numbers.
        glVertexAttribPointer(1, 3, GL_BYTE, GL_TRUE, Stride, at(offsetof(MeshVertex, Normal)));
        glVertexAttribIPointer(2, 1, GL_UNSIGNED_BYTE, Stride, at(offsetof(MeshVertex, Surface)));
        glVertexAttribPointer(3, 4, GL_UNSIGNED_BYTE, GL_TRUE, Stride, at(offsetof(MeshVertex, Color)));
        glVertexAttribPointer(4, 3, GL_FLOAT, GL_FALSE, Stride, at(offsetof(MeshVertex, Detail)));
        // Attributes 0 to 4 advance with each corner, 5 to 9 with each instance. The latter get
        // their pointers in Draw, as their place in the buffer changes with each call.
        for (GLuint attribute = 0; attribute < 10; ++attribute) glEnableVertexAttribArray(attribute);
        for (GLuint attribute = 5; attribute < 10; ++attribute) glVertexAttribDivisor(attribute, 1);
    }

    // The instances lie in the bound buffer, from `first` on.
    void Draw(size_t first, size_t count) const {
        // The first instance is put into the pointers as a byte offset, because OpenGL 3.3 has no
        // draw call that takes a starting instance. With first = 3, all five attributes begin
        // three MeshInstance strides into the buffer.
        const auto at = [first](size_t offset) { return reinterpret_cast<const void*>(first * sizeof(MeshInstance) + offset); };
        constexpr GLsizei Stride = sizeof(MeshInstance);
        glBindVertexArray(Arrays);
        glVertexAttribPointer(5, 4, GL_FLOAT, GL_FALSE, Stride, at(offsetof(MeshInstance, Position)));
        glVertexAttribPointer(6, 4, GL_FLOAT, GL_FALSE, Stride, at(offsetof(MeshInstance, Rotation)));
        glVertexAttribPointer(7, 4, GL_UNSIGNED_BYTE, GL_TRUE, Stride, at(offsetof(MeshInstance, Tint)));
        // Two floats are read from WheelTurn on, so the steering angle must lie directly behind it
        // in MeshInstance.
        glVertexAttribPointer(8, 2, GL_FLOAT, GL_FALSE, Stride, at(offsetof(MeshInstance, WheelTurn)));
        glVertexAttribPointer(9, 4, GL_UNSIGNED_BYTE, GL_TRUE, Stride, at(offsetof(MeshInstance, Light)));
        glDrawElementsInstanced(GL_TRIANGLES, Corners, GL_UNSIGNED_INT, nullptr, static_cast<GLsizei>(count));
    }
};

// A shader program that remembers where its uniforms are. The keys are views, so names must
// outlive the program and end in a zero; string literals do both.
struct Program {
    ShaderProgram Id;
    std::unordered_map<std::string_view, GLint> Places;

    GLint operator[](std::string_view name) {
        const auto [known, isNew] = Places.try_emplace(name, -1);
        // The driver is asked once for each name. A uniform the program does not use stays at -1,
        // and OpenGL ignores values set there, which lets one routine set the light for different
        // programs.
        if (isNew) known->second = glGetUniformLocation(Id, name.data());
        return known->second;
    }
    // The Set functions write to whichever program is in use, so glUseProgram with this Id has to
    // come before them.
    void Set(std::string_view name, const Mat4& matrix) { glUniformMatrix4fv((*this)[name], 1, GL_FALSE, &matrix[0][0]); }
    void Set(std::string_view name, const Vec3& value) { glUniform3fv((*this)[name], 1, &value.x); }
    void Set(std::string_view name, float value) { glUniform1f((*this)[name], value); }
};

std::string Text(GLenum name) { return reinterpret_cast<const char*>(glGetString(name)); }

}  // namespace

// What the renderer owns on the graphics card, and the steps Draw, Show and Read are made of. Its
// handles delete their objects when it goes, so the OpenGL context must still be current then.
struct Renderer::Inside {
    DrawingQuality Quality;
    uint64_t Frame = 0;
    // An entry is never refreshed: a mesh whose shape changes needs a new version to be uploaded
    // again.
    std::unordered_map<uint64_t, UploadedMesh> Uploaded;  // by version
    GraphicsBuffer Instances = Make<GraphicsBuffer>(glGenBuffers);
    std::vector<MeshInstance> AllInstances;
    // A vertex array without attributes. The core profile draws nothing unless one is bound, even
    // for the sky, whose corners come from gl_VertexID alone.
    VertexArrays Nothing = Make<VertexArrays>(glGenVertexArrays);

    Program Meshes, Shadow, Sky, Shapes;
    GraphicsTexture ShadowMap = Make<GraphicsTexture>(glGenTextures);
    DrawTarget ShadowTarget = Make<DrawTarget>(glGenFramebuffers);

    // Zero until meshes are first drawn, so any real size makes Resize create the targets.
    Int2 Size{0, 0};
    DrawTarget Target, Smooth;  // with several samples a pixel, and with one
    Renderbuffer TargetColor, TargetDepth, SmoothColor;

    VertexArrays ShapeArrays = Make<VertexArrays>(glGenVertexArrays);
    GraphicsBuffer ShapeCorners = Make<GraphicsBuffer>(glGenBuffers);

    explicit Inside(const DrawingQuality& quality) : Quality(quality) {
        GLint most = 1;
        glGetIntegerv(GL_MAX_SAMPLES, &most);
        // Asking for 8 samples on a card that offers 4 gives 4. Quality() reports the lowered
        // number.
        Quality.Samples = std::min(Quality.Samples, static_cast<int>(most));
        // The define is placed after the header, because #version has to come before everything
        // else in a shader.
        const char* soft = Quality.SoftShadows ? "#define SOFT\n" : "";
        Meshes.Id = MakeProgram({shaders::Header, shaders::MeshCorners}, {shaders::Header, soft, shaders::MeshPixels});
        // Shadows use the same corner shader as the picture, so turned and steered wheels cast the
        // shadow of what is seen.
        Shadow.Id = MakeProgram({shaders::Header, shaders::MeshCorners}, {shaders::Header, shaders::ShadowPixels});
        Sky.Id = MakeProgram({shaders::Header, shaders::SkyCorners}, {shaders::Header, shaders::SkyPixels});
        Shapes.Id = MakeProgram({shaders::Header, shaders::ShapeCorners}, {shaders::Header, shaders::ShapePixels});

        glBindTexture(GL_TEXTURE_2D_ARRAY, ShadowMap);
        // Only reserves memory, one layer for each shadow map; Draw fills them anew each time.
        glTexImage3D(GL_TEXTURE_2D_ARRAY, 0, GL_DEPTH_COMPONENT24, Quality.ShadowPixels, Quality.ShadowPixels,
                     MeshList::ShadowMaps, 0, GL_DEPTH_COMPONENT, GL_FLOAT, nullptr);
        // With comparison on, a lookup returns how much light gets through instead of a depth: 1
        // where the point is no farther from the light than the stored depth. Linear filtering
        // blends neighbouring results.
        const auto set = [](GLenum name, GLint value) { glTexParameteri(GL_TEXTURE_2D_ARRAY, name, value); };
        set(GL_TEXTURE_MIN_FILTER, GL_LINEAR);
        set(GL_TEXTURE_MAG_FILTER, GL_LINEAR);
        set(GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
        set(GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
        set(GL_TEXTURE_COMPARE_MODE, GL_COMPARE_REF_TO_TEXTURE);
        set(GL_TEXTURE_COMPARE_FUNC, GL_LEQUAL);

        glBindVertexArray(ShapeArrays);
        glBindBuffer(GL_ARRAY_BUFFER, ShapeCorners);
        glVertexAttribPointer(0, 4, GL_FLOAT, GL_FALSE, sizeof(ShapeCorner), nullptr);
        glVertexAttribPointer(1, 4, GL_FLOAT, GL_FALSE, sizeof(ShapeCorner),
                              reinterpret_cast<const void*>(offsetof(ShapeCorner, Tint)));
        glEnableVertexAttribArray(0);
        glEnableVertexAttribArray(1);
        // Set once and relied on by later draws: triangles that run clockwise on the screen are
        // front faces.
        glFrontFace(GL_CW);
    }

    // Makes both targets anew when the size changes, which loses the picture in them. Assigning to
    // a handle swaps it with the temporary, whose destructor then frees the old object.
    void Resize(Int2 size) {
        if (size == Size) return;
        Size = size;
        const auto storage = [&](GLenum format, int samples) {
            Renderbuffer buffer = Make<Renderbuffer>(glGenRenderbuffers);
            glBindRenderbuffer(GL_RENDERBUFFER, buffer);
            if (samples > 1) glRenderbufferStorageMultisample(GL_RENDERBUFFER, samples, format, size.x, size.y);
            else glRenderbufferStorage(GL_RENDERBUFFER, format, size.x, size.y);
            return buffer;
        };
        Target = Make<DrawTarget>(glGenFramebuffers);
        // Colour and depth must have the same number of samples, or the framebuffer is incomplete.
        TargetColor = storage(GL_RGBA8, Quality.Samples);
        TargetDepth = storage(GL_DEPTH_COMPONENT32F, Quality.Samples);
        glBindFramebuffer(GL_FRAMEBUFFER, Target);
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, TargetColor);
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER, TargetDepth);
        Smooth = Make<DrawTarget>(glGenFramebuffers);
        // Same format and size as TargetColor, which OpenGL demands when a blit reduces several
        // samples to one.
        SmoothColor = storage(GL_RGBA8, 1);
        glBindFramebuffer(GL_FRAMEBUFFER, Smooth);
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, SmoothColor);
    }

    // All instances in a row. Returns where those of each batch and view begin.
    std::vector<size_t> Upload(const MeshList& meshes) {
        std::vector<size_t> firsts;
        AllInstances.clear();
        for (const auto& batch : meshes.Batches()) {
            for (const auto& instances : batch.Instances) {
                // Empty lists get an entry too, so the start for a batch and view is always at
                // batch * Views + view. Lists of 3, 0 and 2 instances begin at 0, 3 and 3, and the
                // next one at 5.
                firsts.push_back(AllInstances.size());
                AllInstances.insert(AllInstances.end(), instances.begin(), instances.end());
            }
        }
        // This binding must last through the mesh passes, since UploadedMesh::Draw points its
        // attributes into the bound buffer.
        glBindBuffer(GL_ARRAY_BUFFER, Instances);
        glBufferData(GL_ARRAY_BUFFER, static_cast<GLsizeiptr>(AllInstances.size() * sizeof(MeshInstance)), AllInstances.data(),
                     GL_STREAM_DRAW);
        return firsts;
    }

    // Gives the uploaded form of a mesh, uploading it at first use. The reference stays valid
    // while others are added, as an unordered_map does not move its elements.
    const UploadedMesh& OnCard(const Meshes::Entry& mesh) {
        auto found = Uploaded.find(mesh.Version);
        if (found == Uploaded.end()) {
            found = Uploaded.emplace(mesh.Version, mesh.Shape).first;
            glBindBuffer(GL_ARRAY_BUFFER, Instances);
        }
        found->second.LastFrame = Frame;
        return found->second;
    }

    // Draws the batches of one view that have the given decal level; 0 means solid meshes. The
    // list must be the one `firsts` was made from.
    void DrawBatches(const MeshList& meshes, std::span<const uint32_t> order, const std::vector<size_t>& firsts, int view,
                     int decal) {
        for (const uint32_t index : order) {
            const MeshList::Batch& batch = meshes.Batches()[index];
            const auto& instances = batch.Instances[static_cast<size_t>(view)];
            // Emptiness is tested first, so a batch without a mesh is skipped before Mesh is
            // followed.
            if (instances.empty() || batch.Mesh->Shape.Decal != decal) continue;
            OnCard(*batch.Mesh).Draw(firsts[index * MeshList::Views + static_cast<size_t>(view)], instances.size());
        }
    }

    // Expects corners in clip space and a blend function already set by the mesh drawing. It
    // leaves culling and the depth test off, and the mesh drawing turns them on again.
    void DrawShapes(const std::vector<ShapeCorner>& corners) {
        glBindFramebuffer(GL_FRAMEBUFFER, Target);
        glViewport(0, 0, Size.x, Size.y);
        glUseProgram(Shapes.Id);
        glDisable(GL_CULL_FACE);
        glDisable(GL_DEPTH_TEST);
        glEnable(GL_BLEND);
        glBindVertexArray(ShapeArrays);
        glBindBuffer(GL_ARRAY_BUFFER, ShapeCorners);
        glBufferData(GL_ARRAY_BUFFER, static_cast<GLsizeiptr>(corners.size() * sizeof(ShapeCorner)), corners.data(),
                     GL_STREAM_DRAW);
        glDrawArrays(GL_TRIANGLES, 0, static_cast<GLsizei>(corners.size()));
        glDisable(GL_BLEND);
    }

    // One sample a pixel, as files and windows want it.
    void Resolve() {
        glBindFramebuffer(GL_READ_FRAMEBUFFER, Target);
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, Smooth);
        glBlitFramebuffer(0, 0, Size.x, Size.y, 0, 0, Size.x, Size.y, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        // Both Show and Read take their pixels from the framebuffer bound for reading.
        glBindFramebuffer(GL_READ_FRAMEBUFFER, Smooth);
    }
};

std::string Renderer::DriverName() { return Text(GL_RENDERER); }
// Looks for the names of Mesa's software rasterizers anywhere in the driver's name.
bool Renderer::IsSoftware() {
    const std::string name = DriverName();
    return name.find("llvmpipe") != std::string::npos || name.find("softpipe") != std::string::npos;
}

Renderer::Renderer()
    : Renderer(IsSoftware() ? DrawingQuality{.Samples = 1, .ShadowPixels = 1024, .SoftShadows = false, .Scale = 0.75f}
                            : DrawingQuality()) {}
Renderer::Renderer(const DrawingQuality& quality) : inside_(std::make_unique<Inside>(quality)) {}
// Defined here because unique_ptr can only delete Inside where the type is complete.
Renderer::~Renderer() = default;

const DrawingQuality& Renderer::Quality() const { return inside_->Quality; }

void Renderer::Draw(const MeshList& meshes, Int2 size) {
    Inside& in = *inside_;
    ++in.Frame;
    in.Resize(size);
    const std::vector<size_t> firsts = in.Upload(meshes);
    const std::vector<uint32_t> order = meshes.FromNearToFar();
    const Daylight& light = meshes.Light();

    glEnable(GL_DEPTH_TEST);
    glEnable(GL_CULL_FACE);
    // Less or equal, because the sky lies at depth 1, exactly the value the buffer is cleared to.
    // Plain less would reject it.
    glDepthFunc(GL_LEQUAL);
    glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);

    glBindFramebuffer(GL_FRAMEBUFFER, in.ShadowTarget);
    // This target has no colour attachment, so drawing and reading colour are switched off to keep
    // it complete.
    glDrawBuffer(GL_NONE);
    glReadBuffer(GL_NONE);
    glViewport(0, 0, in.Quality.ShadowPixels, in.Quality.ShadowPixels);
    glUseProgram(in.Shadow.Id);
    // Casters in front of the near plane are flattened onto it instead of cut away, so they still
    // throw a shadow.
    glEnable(GL_DEPTH_CLAMP);
    glEnable(GL_POLYGON_OFFSET_FILL);
    // Pushes stored depths away from the light, more so on slopes, so that lit surfaces do not
    // shade themselves.
    glPolygonOffset(1.5f, 2);
    for (int map = 0; map < MeshList::ShadowMaps; ++map) {
        glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, in.ShadowMap, 0, map);
        glClear(GL_DEPTH_BUFFER_BIT);
        in.Shadow.Set("viewProjection", meshes.Matrix(MeshList::FirstShadow + map));
        in.DrawBatches(meshes, order, firsts, MeshList::FirstShadow + map, 0);
    }
    glDisable(GL_POLYGON_OFFSET_FILL);
    glDisable(GL_DEPTH_CLAMP);

    glBindFramebuffer(GL_FRAMEBUFFER, in.Target);
    glViewport(0, 0, size.x, size.y);
    // Colour needs no clearing: the sky fills each pixel that no mesh has covered.
    glClear(GL_DEPTH_BUFFER_BIT);
    const Vec3 sun(light.Sun.R, light.Sun.G, light.Sun.B);
    // Uniforms belong to one program, so meshes and sky each need their own copy. It leaves the
    // program in use for the Set calls that follow.
    const auto setLight = [&](Program& program) {
        glUseProgram(program.Id);
        program.Set("eye", meshes.Eyes().Position);
        program.Set("toSun", Normalized(light.ToSun));
        program.Set("sunColor", sun * light.SunStrength);
        program.Set("hazeDistance", light.HazeDistance);
    };
    setLight(in.Meshes);
    in.Meshes.Set("viewProjection", meshes.Matrix(MeshList::Eye));
    in.Meshes.Set("shadowPixel", 1.0f / static_cast<float>(in.Quality.ShadowPixels));
    // Reads all the shadow matrices from the address of the first, so they must lie next to each
    // other in the MeshList.
    glUniformMatrix4fv(in.Meshes["shadowMatrices"], MeshList::ShadowMaps, GL_FALSE,
                       &meshes.Matrix(MeshList::FirstShadow)[0][0]);
    // Two entries, like the arrays in the shader; ShadowMaps must agree with both.
    const float reaches[] = {meshes.ShadowReach(0), meshes.ShadowReach(1)};
    glUniform1fv(in.Meshes["shadowReaches"], MeshList::ShadowMaps, reaches);
    glBindTexture(GL_TEXTURE_2D_ARRAY, in.ShadowMap);
    in.DrawBatches(meshes, order, firsts, MeshList::Eye, 0);

    // Flat on the ground: never behind it, and later ones cover earlier ones.
    int decals = 0;
    for (const auto& batch : meshes.Batches()) {
        if (batch.Mesh) decals = std::max(decals, batch.Mesh->Shape.Decal);
    }
    glEnable(GL_POLYGON_OFFSET_FILL);
    glPolygonOffset(-2, -8);
    // Decals are tested against the solid meshes but store no depth, so level 2 covers level 1
    // where they overlap.
    glDepthMask(GL_FALSE);
    for (int decal = 1; decal <= decals; ++decal) in.DrawBatches(meshes, order, firsts, MeshList::Eye, decal);
    // Has to be on again before the next picture, because glClear leaves depth alone while the
    // mask is off.
    glDepthMask(GL_TRUE);
    glDisable(GL_POLYGON_OFFSET_FILL);

    setLight(in.Sky);
    in.Sky.Set("toWorld", glm::inverse(meshes.Matrix(MeshList::Eye)));
    glBindVertexArray(in.Nothing);
    // The sky's triangle runs counterclockwise, which counts as a back face here, so culling would
    // remove it.
    glDisable(GL_CULL_FACE);
    glDrawArrays(GL_TRIANGLES, 0, 3);

    // A mesh last drawn in frame 100 is kept through frame 700 and freed in 701. If it appears
    // again, OnCard uploads it anew.
    std::erase_if(in.Uploaded, [&](const auto& mesh) { return mesh.second.LastFrame + 600 < in.Frame; });
}

// The corners are computed for the size of the last mesh picture; shapes fit that picture only if
// the camera is the same.
void Renderer::Draw(const DrawList& shapes, const Camera& camera) {
    inside_->DrawShapes(TrianglesInWorld(shapes, camera, inside_->Size));
}

void Renderer::DrawOnGlass(const DrawList& shapes) { inside_->DrawShapes(TrianglesOnGlass(shapes, inside_->Size)); }

void Renderer::Show(Int2 window) {
    inside_->Resolve();
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
    const Int2 size = inside_->Size;
    // Equal sizes copy pixel for pixel; otherwise the picture is stretched with smoothing.
    const GLenum how = size == window ? GL_NEAREST : GL_LINEAR;
    glBlitFramebuffer(0, 0, size.x, size.y, 0, 0, window.x, window.y, GL_COLOR_BUFFER_BIT, how);
}

Picture Renderer::Read() {
    inside_->Resolve();
    const Int2 size = inside_->Size;
    Picture picture(size.x, size.y, {});
    const std::span<uint32_t> pixels = picture.Pixels();
    glReadPixels(0, 0, size.x, size.y, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
    const auto width = static_cast<size_t>(size.x);
    // OpenGL delivers the bottom row first, so rows are swapped from both ends inwards. Of five
    // rows, 0 and 4 then 1 and 3 change places, and 2 stays.
    for (size_t top = 0, bottom = static_cast<size_t>(size.y) - 1; top < bottom; ++top, --bottom)
        std::swap_ranges(&pixels[top * width], &pixels[top * width] + width, &pixels[bottom * width]);
    return picture;
}

}  // namespace engine
