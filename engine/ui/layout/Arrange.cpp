// Widths come first, since the height of a wrapped text depends on them. For each axis, one pass from the leaves up finds
// what every element needs, and one from the root down hands out what there is.
#include "engine/ui/Controls.h"
#include "engine/ui/Theme.h"
#include "engine/ui/layout/Sheet.h"

namespace engine::ui {

namespace {

constexpr int X = 0, Y = 1;
constexpr float ShortestCutText = 2, LongestWantedLine = 26;  // ems; a wrapped text asks for no more, but takes it
constexpr float ShortestScrollView = 2;                       // controls

using Nodes = std::span<Node* const>;

// Least is the size below which siblings cannot squeeze an element, and Wanted what it takes when
// there is room. Add serves elements in a line, Cover those side by side across it.
struct Need {
    float Least = 0, Wanted = 0;

    void Add(const Need& other) { Least += other.Least, Wanted += other.Wanted; }
    void Cover(const Need& other) { Least = std::max(Least, other.Least), Wanted = std::max(Wanted, other.Wanted); }
};

Need NeedOf(const Node& node, int axis) { return {node.Least[axis], node.Wanted[axis]}; }
bool Fits(const RectRules& rules, int axis) { return axis == X ? rules.fitsWidth : rules.fitsHeight; }
// Three elements with a gap of 8 need 16. None need 0, not -8.
float Gaps(size_t count, float gap) { return count > 1 ? static_cast<float>(count - 1) * gap : 0; }
// Start and Stretch both give 0.
float OffsetFor(Align align, float spare) { return align == Align::Center ? spare / 2 : align == Align::End ? spare : 0; }

Need Largest(Nodes nodes, int axis) {
    Need need;
    for (const Node* node : nodes) need.Cover(NeedOf(*node, axis));
    return need;
}

Need InARow(Nodes nodes, int axis, float gap) {
    Need need{Gaps(nodes.size(), gap), Gaps(nodes.size(), gap)};
    for (const Node* node : nodes) need.Add(NeedOf(*node, axis));
    return need;
}

Need NeedOfText(const Label& label, int axis, float width) {
    // The height follows from the width, which must be settled by now, and text cannot be squeezed
    // in height.
    if (axis == Y) return {label.Measure(width).y, label.Measure(width).y};
    const float whole = label.Shaped().Width() * label.size;
    if (label.overflow == Overflow::RunsOn) return {whole, whole};
    const float wanted = label.overflow == Overflow::Wrap ? std::min(whole, LongestWantedLine * label.size) : whole;
    // At size 20, a wrapped text 900 long wants 26 * 20 = 520 and needs at least 40; one 30 long
    // has 30 for both.
    return {std::min(whole, ShortestCutText * label.size), wanted};
}

// Water filling: finds the level at which the sizes add up to the room, and sets them.
template <typename SizeAt>
void FillUpTo(Nodes nodes, int axis, float room, float highest, const SizeAt& sizeAt) {
    // Halving works because sizeAt does not shrink as the level rises. After 24 steps the range is
    // far below a pixel, and taking low keeps the sum within the room, unless the least sizes
    // alone exceed it.
    float low = 0, high = highest;
    for (int step = 0; step < 24; ++step) {
        const float level = (low + high) / 2;
        float sum = 0;
        for (const Node* node : nodes) sum += sizeAt(*node, level);
        (sum > room ? high : low) = level;
    }
    for (Node* node : nodes) node->Size[axis] = sizeAt(*node, low);
}

// Those with a share divide what the others leave. When that is not enough, the largest of the others shrink.
void Distribute(Nodes nodes, int axis, float room) {
    const auto shareOf = [axis](const Node& node) { return node.Rules().share[axis]; };
    // An element with a share starts from its least size, so that its wish takes nothing from the
    // others.
    const auto basis = [&](const Node& node) { return shareOf(node) > 0 ? node.Least[axis] : node.Wanted[axis]; };
    float sum = 0, leastShare = INFINITY;
    for (Node* node : nodes) {
        sum += node->Size[axis] = basis(*node);
        if (shareOf(*node) > 0) leastShare = std::min(leastShare, shareOf(*node));
    }
    constexpr float RoundingError = 0.005f;
    if (sum > room + RoundingError) {
        // The level is a common upper limit. Wishes of 100, 200 and 300 in a room of 450 meet at
        // level 175: the first keeps 100 and the others get 175 each. The sum is high enough as a
        // start, as no single wish exceeds it.
        FillUpTo(nodes, axis, room, sum,
                 [&](const Node& node, float level) { return std::max(node.Least[axis], std::min(level, basis(node))); });
    } else if (leastShare < INFINITY) {
        // Here the level is the size per unit of share. In a room of 300 with a fixed 100 and
        // shares of 1 and 3, it becomes 50, giving 50 and 150. Where a maximum stops one element,
        // the level rises further and the rest goes to the others.
        FillUpTo(nodes, axis, room, room / leastShare, [&](const Node& node, float level) {
            return std::max(basis(node), std::min(level * shareOf(node), node.Rules().maxSize[axis]));
        });
    }
}

// Rows and columns count from the left and from the top.
void Put(Node& node, const Node& parent, int axis, float offset) {
    // Corner is the lower left one and y points up, so the offset from the top is turned around.
    // In a parent 100 high, a child of 20 at offset 10 gets 70. Its size must be set before this
    // call.
    node.Corner[axis] = axis == X ? offset : parent.Size.y - offset - node.Size.y;
}

void PutAcross(Node& node, const Node& parent, int axis, float start, float room, Align align) {
    const RectRules& rules = node.Rules();
    // Stretching applies to elements that fit their content; one with a fixed size keeps it and
    // lies at the start.
    const bool stretches = align == Align::Stretch && Fits(rules, axis);
    const float wanted = stretches ? rules.maxSize[axis] : node.Wanted[axis];
    node.Size[axis] = std::max(node.Least[axis], std::min(wanted, room));
    Put(node, parent, axis, start + OffsetFor(align, room - node.Size[axis]));
}

// Places an element that its parent does not arrange. One with a fixed size adds it to the span
// between its anchors: with a parent of 800, anchors 0 and 1, size -40 and pivot 0.5 it becomes
// 760 wide, 20 from the left.
void PutByAnchors(Node& node, const Node& parent, int axis, float canvasSide) {
    const RectRules& rules = node.Rules();
    const float side = parent.Size[axis], span = (rules.anchorMax[axis] - rules.anchorMin[axis]) * side;
    // What stays on the screen may grow beyond a small parent, up to the side of the canvas.
    const float room = rules.staysOnScreen ? canvasSide : side;
    node.Size[axis] = Fits(rules, axis) ? std::max(node.Least[axis], std::min(node.Wanted[axis], room))
                                        : std::max(0.0f, std::min(span + rules.size[axis], rules.maxSize[axis]));
    node.Corner[axis] = rules.anchorMin[axis] * side + (span - node.Size[axis]) * rules.pivot[axis] + rules.position[axis];
}

// Gives the length that the children have, which in a scroll view is at least what they need, and where it starts.
struct Stretch {
    float Start, Length;
};
Stretch RoomInside(const Node& parent, int axis, float least) {
    const float padding = parent.Flows->padding[axis], room = parent.Size[axis] - 2 * padding;
    if (!parent.Scrolls || axis != parent.MainAxis()) return {padding, room};
    constexpr float Unnoticed = 0.5f;
    // An excess of up to half a unit is rounding and makes nothing scroll. With a room of 280 and
    // a need of 500, the range is 220 and the children get 500.
    parent.Scrolls->SetRange(least > room + Unnoticed ? least - room : 0);
    // Read after SetRange, so the offset belongs to the range of this layout.
    return {padding - parent.Scrolls->Offset(), std::max(room, least)};
}

void PutInLine(const Node& parent, Nodes children, int axis) {
    const Arrangement& layout = *parent.Flows;
    const Stretch room = RoomInside(parent, axis, InARow(children, axis, layout.gap).Least);
    if (axis != parent.MainAxis()) {
        for (Node* child : children) PutAcross(*child, parent, axis, room.Start, room.Length, layout.across);
        return;
    }
    float spare = room.Length - Gaps(children.size(), layout.gap);
    Distribute(children, axis, spare);
    // Something is left if no element has a share or those that do reach their maximum; along then
    // decides where it goes.
    for (const Node* child : children) spare -= child->Size[axis];
    // Without the lower limit, centred children that are too long would start before their parent
    // does.
    float offset = room.Start + OffsetFor(layout.along, std::max(spare, 0.0f));
    for (Node* child : children) {
        Put(*child, parent, axis, offset);
        offset += child->Size[axis] + layout.gap;
    }
}

size_t ColumnsOf(const Node& grid, Nodes cells) {
    const Arrangement& layout = *grid.Flows;
    if (layout.columns > 0) return static_cast<size_t>(layout.columns);
    constexpr float MostColumns = 1000;
    const float room = grid.Size.x - 2 * layout.padding.x + layout.gap;
    // A row has one gap fewer than cells, so a gap is added to the room as well: 320 inside with
    // cells of 100 and gaps of 10 give 330 / 110 = 3. The small addition keeps 2.9999 from
    // becoming 2.
    const float fitting = room / (Largest(cells, X).Wanted + layout.gap) + 0.001f;
    // Cells and gaps of 0 would give an infinite number, which must not reach the cast.
    return static_cast<size_t>(fitting >= 1 ? std::min(fitting, MostColumns) : 1);
}

template <typename Visit>
void ForEachRow(const Node& grid, Nodes cells, const Visit& visit) {
    const size_t columns = ColumnsOf(grid, cells);
    // The last row may be shorter than the others.
    for (size_t first = 0; first < cells.size(); first += columns) {
        visit(cells.subspan(first, std::min(columns, cells.size() - first)));
    }
}

Need NeedOfGrid(const Node& grid, Nodes cells, int axis) {
    const Arrangement& layout = *grid.Flows;
    if (cells.empty()) return {};
    if (axis == Y) {
        // Each row adds one gap, one too many in sum. Three rows of 40 with gaps of 8 give -8 + 3
        // * 48 = 136.
        float height = -layout.gap;
        ForEachRow(grid, cells, [&](Nodes row) { height += Largest(row, Y).Wanted + layout.gap; });
        return {height, height};
    }
    const auto widthOf = [&](size_t columns, float cell) {
        return static_cast<float>(columns) * cell + Gaps(columns, layout.gap);
    };
    const Need cell = Largest(cells, X);
    const auto columns = static_cast<size_t>(std::max(layout.columns, 0));
    // Without a set number of columns, a grid can do with one and would like its cells in a single
    // row. Six cells that need 60 and want 100, with gaps of 10, give 60 and 650.
    return {widthOf(columns ? columns : 1, cell.Least), widthOf(columns ? columns : cells.size(), cell.Wanted)};
}

void PutInGrid(const Node& grid, Nodes cells, int axis) {
    const Arrangement& layout = *grid.Flows;
    const Stretch room = RoomInside(grid, axis, NeedOfGrid(grid, cells, axis).Least);
    if (axis == Y) {
        float top = room.Start;
        ForEachRow(grid, cells, [&](Nodes row) {
            const float height = Largest(row, Y).Wanted;
            // Stretch lets fitting cells fill the height of the tallest in their row.
            for (Node* cell : row) PutAcross(*cell, grid, Y, top, height, Align::Stretch);
            top += height + layout.gap;
        });
        return;
    }
    const size_t columns = ColumnsOf(grid, cells);
    // With 320 of room, three columns and gaps of 10, a column can have 100. If the cells want 80,
    // the 60 left over are spare, and centring moves the grid by 30.
    const float widest = (room.Length - Gaps(columns, layout.gap)) / static_cast<float>(columns);
    const float width = layout.across == Align::Stretch ? widest : std::min(widest, Largest(cells, X).Wanted);
    const float left = room.Start + OffsetFor(layout.across, (widest - width) * static_cast<float>(columns));
    for (size_t i = 0; i < cells.size(); ++i) {
        PutAcross(*cells[i], grid, X, left + static_cast<float>(i % columns) * (width + layout.gap), width, Align::Stretch);
    }
}

Need NeedOfChildren(const Node& node, Nodes children, int axis) {
    const Arrangement& layout = *node.Flows;
    Need need = layout.flow == Flow::Grid ? NeedOfGrid(node, children, axis)
                : axis == node.MainAxis() ? InARow(children, axis, layout.gap)
                                          : Largest(children, axis);
    if (node.Scrolls && axis == node.MainAxis()) {
        // The rest can be reached by scrolling, so the view may be squeezed down to two controls.
        // Wanted keeps the whole length.
        need.Least = std::min(need.Least, ShortestScrollView * Theme::Current().controlHeight);
    }
    need.Add({2 * layout.padding[axis], 2 * layout.padding[axis]});
    return need;
}

// For an element that fits its content, the size in the rules is a lower limit; otherwise it is
// the whole need. The maximum goes last and so also beats the least size of the content.
void Measure(Node& node, Nodes children, int axis) {
    const RectRules& rules = node.Rules();
    Need need{rules.size[axis], rules.size[axis]};
    if (Fits(rules, axis) && node.Words) need.Cover(NeedOfText(*node.Words, axis, node.Size.x));
    if (Fits(rules, axis) && node.Flows) need.Cover(NeedOfChildren(node, children, axis));
    node.Least[axis] = std::min(need.Least, rules.maxSize[axis]);
    node.Wanted[axis] = std::min(need.Wanted, rules.maxSize[axis]);
}

}  // namespace

// Expects the nodes in tree order, a parent before its children, with End one past the last node
// below it. Walking backwards thus meets children before their parent, and walking forwards the
// reverse.
void Arrange(std::span<Node> nodes, Vec2 canvasSize) {
    std::vector<Node*> inFlow;
    // The calls share one list, so a span is good only until the next call.
    const auto childrenInFlow = [&](int parent) -> Nodes {
        inFlow.clear();
        // End jumps over what lies below a child, straight to its next sibling.
        for (int child = parent + 1; child < nodes[parent].End; child = nodes[child].End) {
            if (nodes[child].IsInFlowOf(nodes[parent])) inFlow.push_back(&nodes[child]);
        }
        return inFlow;
    };
    const int count = static_cast<int>(nodes.size());
    nodes[0].Size = canvasSize;
    for (const int axis : {X, Y}) {
        // The root is left out, as its size is given.
        for (int i = count - 1; i > 0; --i) Measure(nodes[i], childrenInFlow(i), axis);
        for (int i = 0; i < count; ++i) {
            Node& node = nodes[i];
            // Children in a flow were placed when the loop came to their parent, and must not be
            // moved by their anchors.
            if (i > 0 && !node.IsInFlowOf(nodes[node.Parent])) PutByAnchors(node, nodes[node.Parent], axis, canvasSize[axis]);
            if (node.Flows) (node.Flows->flow == Flow::Grid ? PutInGrid : PutInLine)(node, childrenInFlow(i), axis);
        }
    }
}

}  // namespace engine::ui
