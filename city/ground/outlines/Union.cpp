#include "city/ground/outlines/Union.h"

#include "city/ground/Outline.h"
#include "engine/base/Workers.h"

namespace city {

namespace {

using ClipperLib::Path;
using ClipperLib::Paths;
using ClipperLib::PolyNode;

constexpr size_t MostShapes = 2000;  // that are united at once

Extent ExtentOf(const Path& path) {
    Extent extent;
    for (const ClipperLib::IntPoint& point : path) extent.Include({static_cast<float>(point.X), static_cast<float>(point.Y)});
    return extent;
}

struct Share {
    Paths Shapes;
    Paths Holes;  // that no other share reaches into
    Extent Bounds;
};

using Placed = std::pair<Extent, Path>;

// Two halves of about the same size. Each order of uniting shapes rounds their crossings in its own way, and a block must not
// move by a millimetre when a street is drawn elsewhere. So the border is no median, but a round number beside it.
size_t Halve(std::span<Placed> shapes) {
    constexpr float Step = 50'000;    // millimetres
    constexpr float Squarish = 1.1f;  // a square town is still cut the same way when it grows a little
    if (shapes.empty()) return 0;
    Extent middles;
    for (const auto& [extent, shape] : shapes) middles.Include(extent.Middle());
    const Vec2 size = middles.High - middles.Low;
    const int axis = size.x > Squarish * size.y ? 0 : 1;
    std::vector<float> places;
    for (const auto& [extent, shape] : shapes) places.push_back(extent.Middle()[axis]);
    const auto median = places.begin() + static_cast<std::ptrdiff_t>(places.size() / 2);
    std::ranges::nth_element(places, median);
    const float border = std::round(*median / Step) * Step;
    const auto isBefore = [&](const Placed& shape) { return shape.first.Middle()[axis] < border; };
    return static_cast<size_t>(std::stable_partition(shapes.begin(), shapes.end(), isBefore) - shapes.begin());
}

// Shapes that lie near each other, halved again and again. The shares of one half follow on each other.
std::vector<Share> Divide(Paths shapes) {
    std::vector<Placed> all;
    for (Path& shape : shapes) all.emplace_back(ExtentOf(shape), std::move(shape));
    std::vector<std::span<Placed>> parts{all};
    for (size_t size = all.size(); size > MostShapes; size /= 2) {
        std::vector<std::span<Placed>> halves(2 * parts.size());
        engine::Workers::Shared().Run(static_cast<int>(parts.size()), [&](int number) {
            const auto i = static_cast<size_t>(number);
            const size_t half = Halve(parts[i]);
            halves[2 * i] = parts[i].first(half);
            halves[2 * i + 1] = parts[i].subspan(half);
        });
        parts = std::move(halves);
    }
    std::vector<Share> shares(parts.size());
    for (size_t i = 0; i < parts.size(); ++i) {
        for (auto& [extent, shape] : parts[i]) {
            shares[i].Bounds.Include(extent);
            shares[i].Shapes.push_back(std::move(shape));
        }
    }
    return shares;
}

void AddTree(const PolyNode& node, Paths& paths) {
    paths.push_back(node.Contour);
    for (const PolyNode* child : node.Childs) AddTree(*child, paths);
}

// Into paths, or a tree.
void Unite(const Paths& shapes, auto& result) {
    ClipperLib::Clipper clipper;
    clipper.AddPaths(shapes, ClipperLib::ptSubject, true);
    clipper.Execute(ClipperLib::ctUnion, result, ClipperLib::pftNonZero);
}

void Unite(std::vector<Share>& shares, size_t number) {
    Share& share = shares[number];
    ClipperLib::PolyTree tree;
    Unite(share.Shapes, tree);
    share.Shapes.clear();
    for (const PolyNode* outline : tree.Childs) {
        share.Shapes.push_back(outline->Contour);
        for (const PolyNode* hole : outline->Childs) {
            const Extent extent = ExtentOf(hole->Contour);
            bool isReached = false;
            for (size_t other = 0; other < shares.size(); ++other)
                isReached |= other != number && shares[other].Bounds.Touches(extent);
            AddTree(*hole, isReached ? share.Shapes : share.Holes);
        }
    }
}

Share Join(Share a, Share b) {
    std::ranges::move(b.Shapes, std::back_inserter(a.Shapes));
    std::ranges::move(b.Holes, std::back_inserter(a.Holes));
    a.Bounds.Include(b.Bounds);
    return a;
}

}  // namespace

// The time of a union grows faster than its shapes. So neighbours are united first, on all cores, and the holes that nobody
// else reaches are left out of what follows: most blocks of a city.
Paths UnionOf(Paths shapes) {
    if (shapes.size() <= MostShapes) {
        Paths result;
        Unite(shapes, result);
        return result;
    }
    std::vector<Share> shares = Divide(std::move(shapes));
    for (;;) {
        engine::Workers::Shared().Run(static_cast<int>(shares.size()),
                                      [&](int number) { Unite(shares, static_cast<size_t>(number)); });
        if (shares.size() == 1) break;
        std::vector<Share> joined;
        for (size_t i = 0; i < shares.size(); i += 2) joined.push_back(Join(std::move(shares[i]), std::move(shares[i + 1])));
        shares = std::move(joined);
    }
    std::ranges::move(shares[0].Holes, std::back_inserter(shares[0].Shapes));
    return std::move(shares[0].Shapes);
}

}  // namespace city
