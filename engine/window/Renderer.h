#pragma once

#include "engine/render/DrawingQuality.h"
#include "engine/render/MeshList.h"
#include "engine/render/Picture.h"

#include <memory>
#include <string>

namespace engine {

class DrawList;
class Stage;

// Draws with the graphics card, or what the machine has in place of one. Needs a Window, hidden or not.
//
//     renderer.Draw(stage, Screen::Size());
//     renderer.Read().Save("picture.png");
class Renderer {
public:
    // The quality holds until the game chooses a level. Without one it is what suits the machine.
    Renderer();
    explicit Renderer(const DrawingQuality& quality);
    ~Renderer();

    const DrawingQuality& Quality() const;
    static std::string DriverName();
    static bool IsSoftware();  // no graphics card: the processor draws

    // A new picture of a stage and the default world, through the main camera; without one, of the sky. Cameras with a
    // target and portraits are drawn before it. Over it lie the debug layers that are on, and the overlays.
    void Draw(Stage& stage, Int2 size);

    // A new picture of a finished list, at exactly that size.
    void Draw(const MeshList& meshes, Int2 size);
    // On top of the picture: shapes in the world.
    void Draw(const DrawList& shapes, const Camera& camera);

    // The same for the window, which has that size. Window::Show then shows it.
    void Show(Stage& stage, Int2 size);
    Picture Read();
    Picture Read(const Texture& texture);  // as it is on the card, with what a camera drew into it

    size_t BytesOnCard() const;  // of meshes and textures

private:
    void DrawStage(Stage& stage, Int2 size);

    struct Inside;
    std::unique_ptr<Inside> inside_;
};

}  // namespace engine
