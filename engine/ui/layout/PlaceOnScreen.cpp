/*
 * Turns the sizes and corners of laid out nodes from units into pixel places, bounds and clips,
 * and hands opacity, pointer and control state down the tree. One pass is enough because parents
 * stand before their children, so a node reads its parent's finished Place, Bounds and Clip. The
 * order within a node counts too: Inherit sets the clip that CutToMask narrows, and Bounds follow
 * from the final Place.
 */
#include "engine/ui/Theme.h"
#include "engine/ui/layout/Sheets.h"

#include <glm/geometric.hpp>

namespace engine::ui {

namespace {

Vec4 Packed(const Area& area) { return {glm::floor(area.Low + 0.5f), glm::floor(area.High + 0.5f)}; }

// The upright box around a place that may be turned. A size of 4 by 2 with X = (0, 1) and Y = (-1,
// 0) reaches (1, 2) from its middle, so the box is 2 by 4.
Area BoundsOf(const FlatPlace& place, Vec2 size) {
    const Vec2 middle = place(size / 2.0f), reach = (glm::abs(place.X) * size.x + glm::abs(place.Y) * size.y) / 2.0f;
    return {middle - reach, middle + reach};
}

bool IsTurnedOrScaled(const Node& node) { return node.Turn != Identity || node.Scale != Vec2(1); }

FlatPlace PlaceIn(const FlatPlace& parent, const Node& node) {
    if (!IsTurnedOrScaled(node)) return parent.At(node.Corner);
    const Vec2 right(node.Turn * Right), up(node.Turn * Up), pivot = node.Size * node.Rules().pivot;
    // The origin is first set on the pivot, then moved back by it along the new axes, so the pivot
    // stays put while the node turns and scales.
    const FlatPlace aroundPivot{parent(node.Corner + pivot), (parent.X * right.x + parent.Y * right.y) * node.Scale.x,
                                (parent.X * up.x + parent.Y * up.y) * node.Scale.y};
    return aroundPivot.At(-pivot);
}

// What is too large for the screen keeps its upper left corner on it.
Vec2 ShiftInto(const Area& room, const Area& bounds) {
    const Vec2 toLow = room.Low - bounds.Low, toHigh = room.High - bounds.High;
    // On x, bounds of 90 to 120 in a room of 0 to 100 move by -20. Bounds of 10 to 130 do not fit
    // and move by -10, as the outer max lets the left edge win; on y the outer min favours the
    // top.
    return {std::max(toLow.x, std::min(toHigh.x, 0.0f)), std::min(toHigh.y, std::max(toLow.y, 0.0f))};
}

void CutToMask(Node& node) {
    const Vec2 half = node.Size * Vec2(glm::length(node.Place.X), glm::length(node.Place.Y)) / 2.0f;
    const Area mask{node.Bounds.Center() - half, node.Bounds.Center() + half};
    node.Clip.Bounds = Packed(node.ClipArea().Within(mask));
    // A mask without round corners leaves the inherited RoundBounds and Radius in force.
    if (node.Masks->corner <= 0) return;
    // Takes the whole mask, not its cut with the outer clip, so the rounding stays at the mask's
    // own corners.
    node.Clip.RoundBounds = Packed(mask);
    node.Clip.Radius = std::min({node.Masks->corner * glm::length(node.Place.X), half.x, half.y});
}

// A scroll view cuts only at its two ends, so that the bar of another one inside it stays in sight.
QuadClip ClipBelow(const Node& parent) {
    QuadClip clip = parent.Clip;
    if (!parent.Scrolls) return clip;
    Area area = parent.ClipArea();
    const int axis = parent.MainAxis();
    area.Low[axis] = std::max(area.Low[axis], parent.Bounds.Low[axis]);
    area.High[axis] = std::min(area.High[axis], parent.Bounds.High[axis]);
    clip.Bounds = Packed(area);
    return clip;
}

void Inherit(Node& node, const Node& parent) {
    const RectRules& rules = node.Rules();
    const bool isDisabled = node.Feels == Mood::Disabled;
    node.Clip = ClipBelow(parent);
    node.Opacity = parent.Opacity * rules.opacity * node.Fade * (isDisabled ? Theme::Current().disabledOpacity : 1);
    node.IsThrough = parent.IsThrough || rules.letsPointerThrough || node.IsLeaving;
    node.IsSteady = parent.IsSteady && !IsTurnedOrScaled(node);
    node.Shows = node.Works ? node.Feels : parent.Shows;
}

}  // namespace

void PlaceOnScreen(std::span<Node> nodes, const CanvasView& view) {
    Node screen;
    screen.Place = {view.Origin, {view.Scale, 0}, {0, view.Scale}};
    for (Node& node : nodes) {
        const Node& parent = node.Parent < 0 ? screen : nodes[node.Parent];
        Inherit(node, parent);
        node.Place = PlaceIn(parent.Place, node);
        if (node.Rules().staysOnScreen) {
            const Area room = WholeScreen().Grown(-Theme::Current().smallGap * view.Scale);
            // Has to come before Bounds and before the children, which build on this Place and so
            // move along.
            node.Place.Origin += ShiftInto(room, BoundsOf(node.Place, node.Size));
        }
        node.Bounds = BoundsOf(node.Place, node.Size);
        if (node.Masks) CutToMask(node);
    }
}

}  // namespace engine::ui
