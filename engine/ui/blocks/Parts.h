#pragma once

#include "engine/ui/Blocks.h"

// What blocks are put together from.
namespace engine::ui {

inline constexpr Color Invisible{1, 1, 1, 0};

SceneObject& AddCanvas(SceneObject& parent, std::string name, int order);
Rect& AddRect(SceneObject& parent, std::string name);              // fills its parent, or is empty in a layout
Rect& AddFitting(SceneObject& parent, std::string name);           // as large as its content
Rect& AddFixed(SceneObject& parent, std::string name, Vec2 size);  // in its parent's middle
SceneObject& AddGroup(SceneObject& parent, std::string name, const Arrangement& arrangement);
SceneObject& AddScrollView(SceneObject& parent, std::string name, const Arrangement& arrangement);
Arrangement InRow(float padding = 0);  // centred in its height, with small gaps

Image& AddShape(SceneObject& object, const Color& color);  // with the theme's corners
Image& AddPill(SceneObject& object, const Color& color);   // with round ends
Label& AddLabel(SceneObject& parent, std::string text, float size, Tone tone, Typeface face = Typeface::Regular);

// The accent's stroke along one side of what is chosen. It is inactive.
enum class MarkSide : uint8_t { Below, Left };
SceneObject& AddMark(SceneObject& parent, MarkSide side, float inset);
SceneObject& AddRing(SceneObject& parent);  // the same all around it

bool StandsBeforeScene(const SceneObject& element);  // on no panel

// The fixed places of a page or dialog.
struct Frame final : Component {
    Ref<SceneObject> header, footer;
};

// Gives the image on its object the picture behind pages, once somebody looks.
struct ShowsBackdrop final : Widget {
    void Present() override;
};

// Keeps a note active while a list has no active row.
struct EmptyNote final : Widget {
    Ref<SceneObject> list, note;
    void Present() override;
};

// Shows its parts while its label has a text, and turns its spinner. Otherwise it takes no room.
struct Notice final : Widget {
    Ref<Label> label;
    Ref<SceneObject> spinner;
    void Present() override;
};

}  // namespace engine::ui
