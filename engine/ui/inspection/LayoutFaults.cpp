/*
 * Lists what looks wrong in the current layout: texts too large for their boxes, children outside
 * their parents, things off the screen and things that overlap. CheckCanvas reports the faults of
 * single elements and gathers what a player can see; LayoutFaults then compares the gathered
 * things in pairs. The canvases have to come from back to front, because a node that covers the
 * screen discards what was gathered before it.
 */
#include "engine/ui/OnScreen.h"
#include "engine/ui/inspection/Names.h"
#include "engine/ui/layout/Sheets.h"
#include "engine/ui/painting/Brush.h"

namespace engine::ui {

namespace {

constexpr float Tolerance = 1;  // pixels

// What a player would see as one thing: a text, a control or a plate.
struct Thing {
    const SceneObject* Object;
    Area Covers;
    int Order;
};

// Cutting inner to the grown outer area changes it only if some part sticks out by more than the
// tolerance.
bool Leaves(const Area& inner, const Area& outer) { return inner.Within(outer.Grown(Tolerance)) != inner; }

Area AreaOfText(const Node& node) {
    const Label& label = *node.Words;
    const TextBlock& block = label.Lines(node.Size.x);
    const Vec2 size = block.Size * label.size;
    // The widest line gives the left edge. There must be a line, and with just two corners placed
    // the result holds for upright text; hasText checks for both.
    const Vec2 low(StartOfLine(label, std::ranges::max(block.Lines, {}, &TextLine::Width), node.Size.x),
                   (node.Size.y - size.y) / 2);
    return {node.Place(low), node.Place(low + size)};
}

// The children of a scroll view may reach beyond its ends.
bool LeavesItsParent(const Node& node, const Node& parent) {
    Area room = parent.Bounds;
    // Only the direction of scrolling is opened, so a child too wide for a column that scrolls is
    // still a fault.
    if (parent.Scrolls) room.Low[parent.MainAxis()] = -INFINITY, room.High[parent.MainAxis()] = INFINITY;
    return node.IsInFlowOf(parent) && node.IsSteady && Leaves(node.Bounds, room);
}

void CheckCanvas(const Canvas& canvas, std::vector<std::string>& faults, std::vector<Thing>& things) {
    const std::span<const Node> nodes = canvas.GetSheet().Nodes();
    // The first node is the root, which has no parent to compare with.
    for (const Node& node : nodes.subspan(1)) {
        const auto fault = [&](std::string_view what) {
            faults.push_back(fmt::format("\"{}\" {}", NameFor(*node.Object), what));
        };
        const bool hasText = node.Words && !node.Words->text.empty() && node.Place.IsUpright();
        if (hasText && Leaves(AreaOfText(node), node.Bounds)) fault("does not fit its box");
        if (LeavesItsParent(node, nodes[node.Parent])) {
            fault(fmt::format("reaches out of \"{}\"", NameFor(*nodes[node.Parent].Object)));
        }

        if (node.CoversScreen()) things.clear();
        // A picture counts as a plate when it also arranges children; a bare picture may lie under
        // other things.
        const bool isSolid = node.Works || (node.Picture && node.Flows);
        if (canvas.isInWorld || node.Opacity <= 0 || !(isSolid || hasText)) continue;
        // Parts that are scrolled or masked away cannot leave the screen or overlap.
        const Area covers = (isSolid ? node.Bounds : AreaOfText(node)).Within(node.ClipArea());
        if (covers.IsEmpty()) continue;
        if (Leaves(covers, WholeScreen())) fault("leaves the screen");
        if (!node.IsThrough) things.push_back({node.Object, covers, canvas.order});
    }
}

// A canvas with a higher order is meant to cover the others, and so is what lets the pointer through.
bool Overlap(const Thing& a, const Thing& b) {
    // Shrinking the shared area lets neighbours pass that touch or share a sliver from rounding.
    const bool share = a.Order == b.Order && !a.Covers.Within(b.Covers).Grown(-Tolerance / 2).IsEmpty();
    // A text on its own button is no overlap.
    return share && !a.Object->IsBelow(*b.Object) && !b.Object->IsBelow(*a.Object);
}

}  // namespace

std::vector<std::string> LayoutFaults() {
    std::vector<std::string> faults;
    std::vector<Thing> things;
    for (const Canvas* canvas : LaidOutCanvases()) CheckCanvas(*canvas, faults, things);
    for (auto thing = things.begin(); thing != things.end(); ++thing) {
        // Looking just at earlier things meets a pair once, and a thing is reported with the first
        // one it overlaps.
        const auto other = std::find_if(things.begin(), thing, [&](const Thing& earlier) { return Overlap(earlier, *thing); });
        if (other == thing) continue;
        faults.push_back(fmt::format("\"{}\" overlaps \"{}\"", NameFor(*thing->Object), NameFor(*other->Object)));
    }
    return faults;
}

}  // namespace engine::ui
