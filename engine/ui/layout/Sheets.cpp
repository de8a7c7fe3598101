#include "engine/ui/layout/Sheets.h"

#include "engine/base/Screen.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Theme.h"

namespace engine::ui {

namespace {

bool IsShown(const Component& canvas) { return canvas.IsActiveAndEnabled() && !canvas.Owner().IsTemplate(); }

// Orders objects as a walk through all scenes meets them.
std::vector<int> PlaceInStage(const SceneObject& object) {
    std::vector<int> path;
    for (const SceneObject* at = &object; at; at = at->Parent()) path.push_back(at->SiblingIndex());
    const auto scenes = object.GetStage().Scenes();
    const auto scene = std::ranges::find(scenes, object.GetScene(), &std::unique_ptr<Scene>::get);
    path.push_back(static_cast<int>(scene - scenes.begin()));
    std::ranges::reverse(path);
    return path;
}

bool LiesBehind(const Canvas* a, const Canvas* b) {
    const auto layerOf = [](const Canvas* canvas) {
        return std::tuple(!canvas->isInWorld, canvas->order, -canvas->GetSheet().View().Depth.value_or(0));
    };
    if (layerOf(a) != layerOf(b)) return layerOf(a) < layerOf(b);
    return PlaceInStage(a->Owner()) < PlaceInStage(b->Owner());
}

bool Update(Canvas& canvas) {
    const std::optional<CanvasView> view = IsShown(canvas) ? ViewOf(canvas) : std::nullopt;
    if (!view) return false;
    const bool isNew = canvas.GetSheet().Nodes().empty();
    canvas.GetSheet().Update(canvas.Owner(), *view);
    return !isNew || ViewOf(canvas);  // see IsMereWords
}

// With the buttons around them.
Area WordsOf(const Canvas& canvas) {
    Area words;
    for (const Node& node : canvas.GetSheet().Nodes()) {
        const Area seen = (node.Words || node.Works) && node.Opacity > 0 ? node.Visible() : Area();
        if (seen.IsEmpty()) continue;
        words = words.IsEmpty() ? seen : Area{glm::min(words.Low, seen.Low), glm::max(words.High, seen.High)};
    }
    return words;
}

// A choice, or the keys of a prompt, stays wherever it stands and whatever lies over it. Before the first layout nobody knows.
bool IsMereWords(const Canvas& canvas) {
    const auto nodes = canvas.GetSheet().Nodes();
    return canvas.order == Canvas::ViewOrder && !nodes.empty() && std::ranges::none_of(nodes, &Node::Works);
}

// What somebody says goes with him when he leaves the picture. One who stands near may have his head above it.
bool IsSeen(Vec2 place) {
    constexpr float Overhead = 0.25f;  // of the height
    const Vec2 size = WholeScreen().Size();
    return place.x >= 0 && place.x <= size.x && place.y >= 0 && place.y <= size.y * (1 + Overhead);
}

// How far it has to move to lie whole on the screen. Its size is that of the last layout.
Vec2 WayOntoScreen(const Canvas& canvas, const CanvasView& view) {
    const Sheet& sheet = canvas.GetSheet();
    Vec2 way(0);
    for (const Node& node : sheet.Nodes()) {
        if (!node.Works) continue;
        const Vec2 moved = view.Origin - sheet.View().Origin, low = node.Bounds.Low + moved, high = node.Bounds.High + moved;
        way = glm::max(glm::min(way, WholeScreen().High - high), WholeScreen().Low - low);
    }
    return glm::round(way);
}

// The plates on the screen, behind which the world goes on.
std::vector<Area> PlatesOf(std::span<Canvas* const> canvases) {
    constexpr float Solid = 0.5f;
    std::vector<Area> plates;
    for (const Canvas* canvas : canvases) {
        for (const Node& node : canvas->isInWorld ? std::span<const Node>() : canvas->GetSheet().Nodes()) {
            const bool isSolid = node.Picture && node.Picture->hasShape && node.Picture->color.A * node.Opacity > Solid;
            if (isSolid && !node.CoversScreen()) plates.push_back(node.Visible());
        }
    }
    return plates;
}

// Words of which a plate would leave only a part.
bool IsCutOff(const Canvas& canvas, const Area& words, std::span<const Area> plates) {
    constexpr float Unnoticed = 0.1f;
    if (!IsMereWords(canvas)) return false;
    const auto sizeOf = [](const Area& area) { return area.IsEmpty() ? 0 : area.Size().x * area.Size().y; };
    return std::ranges::any_of(plates,
                               [&](const Area& plate) { return sizeOf(plate.Within(words)) > Unnoticed * sizeOf(words); });
}

// The words of two who walk side by side would take turns. So those that are being read count as much nearer than they are,
// and others need some room around them.
void LeaveOutCovered(std::vector<Canvas*>& fromTheBack) {
    constexpr float Reading = 0.5f, Room = 0.5f;  // shares of the distance, and of the height of the words
    std::vector<Canvas*> fromTheFront;
    std::ranges::copy_if(std::views::reverse(fromTheBack), std::back_inserter(fromTheFront), &Canvas::givesWay);
    if (fromTheFront.empty()) return;
    std::ranges::stable_sort(fromTheFront, {}, [&](const Canvas* canvas) {
        const bool isBeingRead = canvas->GetSheet().hadWords && IsMereWords(*canvas);
        return std::pair(-canvas->order, canvas->GetSheet().View().Depth.value_or(0) * (isBeingRead ? Reading : 1));
    });
    const std::vector<Area> plates = PlatesOf(fromTheBack);
    std::vector<Area> taken;
    for (const Canvas* canvas : fromTheFront) {
        const Area words = WordsOf(*canvas);
        bool& hadWords = canvas->GetSheet().hadWords;
        const Area around = hadWords || !IsMereWords(*canvas) ? words : words.Grown(words.Size().y * Room);
        const bool isFree = std::ranges::all_of(taken, [&](const Area& nearer) { return nearer.Within(around).IsEmpty(); });
        const bool isShown = isFree && !IsCutOff(*canvas, words, plates);
        if (isShown) taken.push_back(words);
        else std::erase(fromTheBack, canvas);
        hadWords = isShown && !words.IsEmpty();
    }
}

}  // namespace

Area WholeScreen() { return {{0, 0}, Vec2(Screen::Size())}; }

bool IsUpright() { return Screen::Size().x < Screen::Size().y; }

// Or nobody could read it in a narrow window.
float ScreenScale() {
    const Theme& theme = Theme::Current();
    const Vec2 size = WholeScreen().Size(), scales = size / theme.smallestCanvas;
    const float upright = std::min(size.x / theme.narrowestCanvas, size.y / theme.smallestCanvas.x);
    return std::min(std::max(scales.x, upright), scales.y);
}

std::optional<CanvasView> ViewOf(const Canvas& canvas) {
    CanvasView view{.Size = WholeScreen().Size() / ScreenScale(), .Scale = ScreenScale()};
    if (!canvas.isInWorld) return view;

    const SceneCamera* main = SceneCamera::Main(canvas.GetStage());
    if (!main) return std::nullopt;
    const Vec3 seen = main->ToScreen(canvas.Owner().Position());
    if (!(seen.z > main->nearPlane && std::isfinite(seen.x + seen.y))) return std::nullopt;
    // Whole pixels and a few steps of size keep its letters sharp while the camera moves.
    constexpr float SizeSteps = 32;
    const float scale =
        std::max(canvas.worldScaleRange.x, std::min(canvas.fullSizeDistance / seen.z, canvas.worldScaleRange.y));
    view.Scale *= std::round(scale * SizeSteps) / SizeSteps;
    view.Origin = glm::round(Vec2(seen)) - view.Size * view.Scale / 2.0f;
    view.Depth = seen.z;
    if (IsMereWords(canvas) && !IsSeen(Vec2(seen))) return std::nullopt;
    if (canvas.givesWay) view.Origin += WayOntoScreen(canvas, view);
    return view;
}

std::vector<Canvas*> LaidOutCanvases() {
    std::vector<Canvas*> shown;
    for (Component* component : *TypeInfo::Of<Canvas>().Living) shown.push_back(static_cast<Canvas*>(component));
    std::erase_if(shown, [](Canvas* canvas) {
        const bool isSeen = Update(*canvas);
        canvas->GetSheet().hadWords &= isSeen;
        return !isSeen;
    });
    std::ranges::sort(shown, LiesBehind);
    LeaveOutCovered(shown);
    return shown;
}

Canvas* LaidOutCanvasOf(const SceneObject& object) {
    Canvas* canvas = object.IsActiveInHierarchy() ? object.GetInParents<Canvas>() : nullptr;
    return canvas && Update(*canvas) ? canvas : nullptr;
}

const Node* LaidOut(const SceneObject& object) {
    const Canvas* canvas = LaidOutCanvasOf(object);
    return canvas ? canvas->GetSheet().Find(object) : nullptr;
}

}  // namespace engine::ui
