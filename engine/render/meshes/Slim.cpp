#include "engine/render/meshes/Slim.h"

#include <algorithm>
#include <numeric>
#include <unordered_map>

namespace engine {

namespace {

using Outline = std::vector<uint32_t>;  // vertices in turn, clockwise seen from the front

// An outline consists of the edges that only one triangle has.
std::vector<Outline> OutlinesOf(const Mesh& mesh) {
    std::unordered_map<uint64_t, bool> isInside;
    const auto keyOf = [](uint32_t from, uint32_t to) { return uint64_t{from} << 32 | to; };
    const auto forEachEdge = [&](const auto& visit) {
        for (size_t i = 0; i < mesh.Triangles.size(); ++i) visit(mesh.Triangles[i], mesh.Triangles[i % 3 == 2 ? i - 2 : i + 1]);
    };
    forEachEdge([&](uint32_t from, uint32_t to) { isInside[keyOf(to, from)] = true; });
    std::vector<uint32_t> next(mesh.Vertices.size(), ~0u);
    forEachEdge([&](uint32_t from, uint32_t to) {
        if (!isInside.contains(keyOf(from, to))) next[from] = to;
    });
    std::vector<Outline> outlines;
    for (uint32_t first = 0; first < next.size(); ++first) {
        Outline outline;
        for (uint32_t at = first; at != ~0u && next[at] != ~0u;)
            outline.push_back(std::exchange(at, std::exchange(next[at], ~0u)));
        if (outline.size() > 2) outlines.push_back(std::move(outline));
    }
    return outlines;
}

// A line is as wide all along. It may bend, and has two ends that are cut off. Its corners learn how far they are off its
// middle, and its triangles reach from side to side. False when the outline is no line.
bool MeasureLine(const Outline& outline, Mesh& mesh, std::vector<uint32_t>& triangles) {
    constexpr float Slim = 0.5f;  // a line is no wider than this share of its length
    constexpr float MostMiter = 3;
    const size_t count = outline.size();
    const auto at = [&](size_t i) -> MeshVertex& { return mesh.Vertices[outline[i % count]]; };
    const auto edge = [&](size_t i) { return at(i + 1).Position - at(i).Position; };
    Vec3 area = Zero;
    float around = 0;
    for (size_t i = 0; i < count; ++i) {
        area += Cross(at(i).Position - at(0).Position, edge(i)) * 0.5f;
        around += Length(edge(i));
    }
    // The width w and the length l solve w * l = area, 2 * (w + l) = around.
    const float quarter = around / 4, width = quarter - std::sqrt(std::max(quarter * quarter - Length(area), 0.0f));
    if (width <= 0 || width > Slim * (2 * quarter - width)) return false;

    const Vec3 front = NormalizedSafe(area);
    const auto along = [&](size_t i) { return NormalizedSafe(edge(i % count)); };
    const auto isEnd = [&](size_t i) {  // the outline turns back
        return Length(edge(i)) < 1.5f * width && Dot(along(i + count - 1), along(i + 1)) < -0.9f &&
               Dot(Cross(along(i + count - 1), along(i)), front) > 0.4f;
    };
    std::vector<size_t> ends;
    for (size_t i = 0; i < count; ++i)
        if (isEnd(i)) ends.push_back(i);
    if (ends.size() != 2) return false;

    for (size_t i = 0; i < count; ++i) {
        Vec3 out = Zero;
        for (const size_t side : {i + count - 1, i})
            if (!isEnd(side % count)) out += Cross(along(side), front);
        // Both sides move by as much, so a corner between them moves further.
        const bool isLast = isEnd(i) || isEnd((i + count - 1) % count);
        at(i).Detail = out * (isLast ? 1 : std::min(2 / std::max(LengthSquared(out), 1e-6f), MostMiter)) * (width / 2);
    }

    // Both sides, from the first end to the second.
    size_t left = ends[0] + 1, right = ends[0] + count;
    const size_t leftEnd = ends[1], rightEnd = ends[1] + 1;
    while (left < leftEnd || right > rightEnd) {
        const bool onLeft = right == rightEnd || (left < leftEnd && Distance(at(left + 1).Position, at(right).Position) <
                                                                        Distance(at(left).Position, at(right - 1).Position));
        for (const size_t corner : {right, left, onLeft ? left + 1 : right - 1}) triangles.push_back(outline[corner % count]);
        onLeft ? ++left : --right;
    }
    return true;
}

}  // namespace

void MeasureLines(Mesh& decal) {
    using Corners = std::array<uint32_t, 3>;
    std::vector<uint32_t> outlineOf(decal.Vertices.size()), triangles;  // an outline is known by its first vertex
    std::iota(outlineOf.begin(), outlineOf.end(), 0u);
    std::vector<bool> isOfLine(decal.Vertices.size());
    for (const Outline& outline : OutlinesOf(decal)) {
        const bool isLine = MeasureLine(outline, decal, triangles);
        for (const uint32_t corner : outline) {
            outlineOf[corner] = outline[0];
            isOfLine[corner] = isLine;
        }
    }
    std::vector<Corners> all;
    for (const auto& [list, ofLines] : {std::pair(&triangles, true), {&decal.Triangles, false}}) {
        for (size_t i = 0; i < list->size(); i += 3)
            if (isOfLine[(*list)[i]] == ofLines) all.push_back({(*list)[i], (*list)[i + 1], (*list)[i + 2]});
    }
    // What was painted later still lies on top.
    std::ranges::stable_sort(all, {}, [&](const Corners& corners) { return outlineOf[corners[0]]; });
    decal.Triangles.clear();
    for (const Corners& corners : all) decal.Triangles.insert(decal.Triangles.end(), corners.begin(), corners.end());
}

bool IsSlim(const Mesh& mesh) {
    const auto isOff = [](const MeshVertex& vertex) { return CanBeSlim(vertex.Surface) && vertex.Detail != Zero; };
    // What panels lie on has to be drawn before them, and posts come last.
    if (!mesh.Bones.empty() || mesh.Panels > 0) return false;
    if (mesh.Decal > 0) return std::ranges::any_of(mesh.Vertices, isOff);
    return std::ranges::count_if(mesh.Vertices, isOff) * 3 > std::ssize(mesh.Vertices);
}

}  // namespace engine
