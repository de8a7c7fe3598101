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

// Shapes that lie near each other, halved again and again. The shares of one half follow on each other.
std::vector<Share> Divide(Paths shapes) {
    std::vector<std::pair<Extent, Path>> all;
    for (Path& shape : shapes) all.emplace_back(ExtentOf(shape), std::move(shape));
    std::vector<std::span<std::pair<Extent, Path>>> parts{all};
    while (parts[0].size() > MostShapes) {
        std::vector<std::span<std::pair<Extent, Path>>> halves(2 * parts.size());
        engine::Workers::Shared().Run(static_cast<int>(parts.size()), [&](int number) {
            const auto i = static_cast<size_t>(number);
            Extent middles;
            for (const auto& [extent, shape] : parts[i]) middles.Include(extent.Middle());
            const Vec2 size = middles.High - middles.Low;
            const auto half = parts[i].begin() + static_cast<std::ptrdiff_t>(parts[i].size() / 2);
            std::ranges::nth_element(parts[i], half, {},
                                     [axis = size.x > size.y ? 0 : 1](const auto& one) { return one.first.Middle()[axis]; });
            halves[2 * i] = {parts[i].begin(), half};
            halves[2 * i + 1] = {half, parts[i].end()};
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
