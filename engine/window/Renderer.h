#pragma once

#include "engine/render/MeshList.h"
#include "engine/render/Picture.h"

#include <memory>
#include <string>

namespace engine {

class DrawList;

// How much a picture may cost.
struct DrawingQuality {
    int Samples = 4;  // per pixel: smooth borders
    int ShadowPixels = 2048;
    bool SoftShadows = true;
    float Scale = 1;  // of a picture's width and height to those of the window
};

// Draws with the graphics card, or what the machine has in place of one. Needs a Window, hidden or not.
class Renderer {
public:
    Renderer();  // chooses the quality by what draws
    explicit Renderer(const DrawingQuality& quality);
    ~Renderer();

    const DrawingQuality& Quality() const;
    static std::string DriverName();
    static bool IsSoftware();  // no graphics card: the processor draws

    // A new picture of that size, with its sky, the meshes and what they are lit by.
    void Draw(const MeshList& meshes, Int2 size);
    // On top of it: shapes in the world ...
    void Draw(const DrawList& shapes, const Camera& camera);
    // ... or on the glass, in pixels: x from the left, y from the top.
    void DrawOnGlass(const DrawList& shapes);

    void Show(Int2 window);  // in the window, which may be larger or smaller
    Picture Read();

private:
    struct Inside;
    std::unique_ptr<Inside> inside_;
};

}  // namespace engine
