#include "city/run/HillTile.h"

#include <array>

namespace city {

namespace {

constexpr float Cell = 3;  // metres; each has two facets
constexpr int Cells = 32;  // along a tile
constexpr int Corners = Cells + 1;
constexpr size_t Facets = 2 * Cells * Cells;

using Facet = std::array<Vec3, 3>;

// A triangle that has been cut by some lines.
class Part {
public:
    Part() = default;
    explicit Part(const FlatTriangle& triangle) {
        for (const Vec2 corner : triangle) Add(corner);
    }

    size_t size() const { return count_; }
    const Vec2* begin() const { return corners_.data(); }
    const Vec2* end() const { return corners_.data() + count_; }
    Vec2 operator[](size_t index) const { return corners_[index]; }

    // What lies to the left of the line: one step of Sutherland and Hodgman's clipping.
    Part CutOff(Vec2 from, Vec2 to) const {
        const auto leftOf = [&](Vec2 place) {
            return (to.x - from.x) * (place.y - from.y) - (to.y - from.y) * (place.x - from.x);
        };
        Part left;
        for (size_t i = 0; i < count_; ++i) {
            const Vec2 here = corners_[i], next = corners_[i + 1 < count_ ? i + 1 : 0];
            const float side = leftOf(here), nextSide = leftOf(next);
            if (side >= 0) left.Add(here);
            if ((side > 0 && nextSide < 0) || (side < 0 && nextSide > 0))
                left.Add(here + (next - here) * (side / (side - nextSide)));
        }
        return left;
    }

private:
    void Add(Vec2 corner) {
        if (count_ < corners_.size()) corners_[count_++] = corner;
    }

    std::array<Vec2, 20> corners_;  // five cuts, of which rounding can make each add half as many again
    size_t count_ = 0;
};

struct Range {
    int First, Last;

    Range Within(const Range& other) const { return {std::max(First, other.First), std::min(Last, other.Last)}; }
};

// Of the squares of a grid, and of those from whose edge it is no farther than `room`.
Range SquaresOf(const Part& part, int axis, float size, float room) {
    float least = INFINITY, most = -INFINITY;
    for (const Vec2 place : part) {
        least = std::min(least, place[axis]);
        most = std::max(most, place[axis]);
    }
    return {static_cast<int>(std::floor((least - room) / size)), static_cast<int>(std::floor((most + room) / size))};
}

// Calls visit(x, y, column) for those that it may touch. Column by column, since a long one may lie aslant.
template <typename Visit>
void EachSquare(const FlatTriangle& triangle, float size, float room, const Range& xs, const Range& ys, const Visit& visit) {
    const Range columns = SquaresOf(Part(triangle), 0, size, room).Within(xs);
    for (int x = columns.First; x <= columns.Last; ++x) {
        const float left = static_cast<float>(x) * size - room, right = left + size + 2 * room;
        const Part column = Part(triangle).CutOff({left, 1}, {left, 0}).CutOff({right, 0}, {right, 1});
        if (column.size() == 0) continue;
        const Range rows = SquaresOf(column, 1, size, room).Within(ys);
        for (int y = rows.First; y <= rows.Last; ++y) visit(x, y, column);
    }
}

Vec3 RaisedTo(const Facet& facet, Vec2 place) {
    const Vec3 normal = Cross(facet[1] - facet[0], facet[2] - facet[0]);
    const Vec2 away = place - FromAbove(facet[0]);
    return AtHeight(place, facet[0].y - (normal.x * away.x + normal.z * away.y) / normal.y);
}

// One short list for each of many places. Nearly all hold one value or none.
template <typename T>
class ShortLists {
public:
    explicit ShortLists(size_t places) : first_(places) { all_.reserve(places); }

    template <typename Visit>
    void Each(size_t place, const Visit& visit) const {
        for (uint32_t at = first_[place]; at; at = all_[at - 1].Next) visit(all_[at - 1].Value);
    }
    template <typename Is>
    const T* Find(size_t place, const Is& is) const {
        for (uint32_t at = first_[place]; at; at = all_[at - 1].Next)
            if (is(all_[at - 1].Value)) return &all_[at - 1].Value;
        return nullptr;
    }
    void Add(size_t place, const T& value) {
        uint32_t* last = &first_[place];
        while (*last) last = &all_[*last - 1].Next;
        *last = static_cast<uint32_t>(all_.size() + 1);
        all_.push_back({value, 0});
    }

private:
    struct Entry {
        T Value;
        uint32_t Next;  // 0: none; else one more than its index
    };
    std::vector<uint32_t> first_;
    std::vector<Entry> all_;
};

// A corner of a cell, counted from the tile's first one.
struct Corner {
    int X, Y;

    bool IsOfTile() const { return X >= 0 && Y >= 0 && X < Corners && Y < Corners; }
    size_t Index() const { return static_cast<size_t>(Y * Corners + X); }
};

std::array<Corner, 3> CornersOf(int x, int y, bool isUpper) {
    const Corner opposite{x + 1, y + 1};
    if (isUpper) return {{{x, y}, opposite, {x, y + 1}}};
    return {{{x, y}, {x + 1, y}, opposite}};
}
size_t FacetIndex(int x, int y, bool isUpper) { return static_cast<size_t>(2 * (y * Cells + x) + isUpper); }

}  // namespace

// All pieces that lie on a tile, one after another.
class HillTile::Laying {
public:
    Laying(const HillTile& tile, const RoadSurface& roads, bool isToBeSeen) : tile_(tile), roads_(roads), isSeen_(isToBeSeen) {}

    void Add(const Cover& cover, const FlatTriangle& piece) {
        const int x = tile_.x_ * Cells, y = tile_.y_ * Cells;
        build_[static_cast<size_t>(cover.In)].SetColor(cover.Tint, cover.Is);
        // Cells around the tile, too: the first piece to touch a corner says how high it is.
        EachSquare(piece, Cell, 0, {x - 1, x + Cells}, {y - 1, y + Cells}, [&](int cellX, int cellY, const Part& column) {
            for (const bool isUpper : {false, true}) AddOnFacet(cover, column, cellX - x, cellY - y, isUpper);
        });
    }

    TileLook TakeLook() {
        TileLook look;
        for (size_t coat = 0; coat < look.size(); ++coat)
            look[coat] = build_[coat].Take(/*decal=*/coat == static_cast<size_t>(Coat::Asphalt) ? 1 : 0);
        return look;
    }

    // The ground below all that has been laid. Shapes overlap and end anywhere, so their own triangles would be many times as
    // many, and each costs every car that stands on it.
    CollisionMesh TakeFirm(std::vector<uint32_t>& ends) const {
        CollisionMesh firm;
        std::vector<uint32_t> known(Corners * Corners, UINT32_MAX);  // the last vertex at each corner
        for (size_t index = 0; index < Facets; ++index) {
            const int cell = static_cast<int>(index / 2);
            const std::array<Corner, 3> corners = CornersOf(cell % Cells, cell / Cells, index % 2);
            facets_.Each(index, [&](const Facet& facet) {
                for (const size_t i : {0, 2, 1}) {
                    uint32_t& vertex = known[corners[i].Index()];
                    if (vertex == UINT32_MAX || firm.Vertices[vertex] != facet[i]) {
                        vertex = static_cast<uint32_t>(firm.Vertices.size());
                        firm.Vertices.push_back(facet[i]);
                    }
                    firm.Triangles.push_back(vertex);
                }
            });
            ends.push_back(static_cast<uint32_t>(firm.Triangles.size()));
        }
        firm.Vertices.shrink_to_fit();
        firm.Triangles.shrink_to_fit();
        return firm;
    }

private:
    struct Height {
        float Level, Metres;
    };
    static constexpr int Patch = 8;  // cells that look up the roads around them together

    Vec2 PlaceOf(const Corner& corner) const {
        return Vec2(static_cast<float>(tile_.x_ * Cells + corner.X), static_cast<float>(tile_.y_ * Cells + corner.Y)) * Cell;
    }

    void AddOnFacet(const Cover& cover, Part part, int x, int y, bool isUpper) {
        const std::array<Corner, 3> corners = CornersOf(x, y, isUpper);
        const FlatTriangle base{PlaceOf(corners[0]), PlaceOf(corners[1]), PlaceOf(corners[2])};
        for (size_t i = 0; i < 3 && part.size() > 0; ++i) part = part.CutOff(base[i], base[(i + 1) % 3]);
        if (part.size() < 3) return;
        Facet facet{};
        for (size_t i = 0; i < 3; ++i)
            if (corners[i].IsOfTile()) facet[i] = AtHeight(base[i], HeightOf(cover, corners[i]));
        if (x < 0 || y < 0 || x >= Cells || y >= Cells) return;
        KeepFirm(cover, FacetIndex(x, y, isUpper), facet);
        for (size_t i = 2; isSeen_ && i < part.size(); ++i) {
            build_[static_cast<size_t>(cover.In)].Triangle(RaisedTo(facet, part[i]), RaisedTo(facet, part[i - 1]),
                                                           RaisedTo(facet, part[0]));
        }
    }

    // Roads may lie above each other.
    void KeepFirm(const Cover& cover, size_t index, Facet facet) {
        constexpr float Same = 0.5f;  // metres
        if (facets_.Find(index, [&](const Facet& other) { return std::abs(other[0].y - facet[0].y) < Same; })) return;
        constexpr float BelowBridge = 0.3f;  // metres, or wheels on the bridge would catch on the wall that it rests on
        const bool isBelowBridge = cover.Points.empty() && facets_.Find(index, [](const Facet&) { return true; });
        if (isBelowBridge) std::ranges::for_each(facet, [](Vec3& corner) { corner.y -= BelowBridge; });
        facets_.Add(index, facet);
    }

    float HeightOf(const Cover& cover, const Corner& corner) {
        constexpr float Same = 1.5f;  // metres
        const float level = LevelOf(cover, corner);
        const auto isSame = [&](const Height& height) { return std::abs(height.Level - level) < Same; };
        if (const Height* known = heights_.Find(corner.Index(), isSame)) return known->Metres;
        const float height = RoadsAround(corner).HeightAt(PlaceOf(corner), level);
        heights_.Add(corner.Index(), {level, height});
        return height;
    }

    float LevelOf(const Cover& cover, const Corner& corner) {
        const Vec2 place = PlaceOf(corner);
        if (cover.Points.empty()) {
            float& level = groundLevels_[corner.Index()];
            if (std::isnan(level)) level = RoadsAround(corner).LevelBeside(place);
            return level;
        }
        Vec3 nearest = cover.Points.front();
        for (size_t i = 1; i < cover.Points.size(); ++i) {
            const Vec3 other = RoadSurface::Piece{cover.Points[i - 1], cover.Points[i]}.NearestTo(place);
            if (LengthOf(FromAbove(other) - place) < LengthOf(FromAbove(nearest) - place)) nearest = other;
        }
        return nearest.y;
    }

    const RoadSurface::Around& RoadsAround(const Corner& corner) {
        const int x = corner.X / Patch, y = corner.Y / Patch;
        std::optional<RoadSurface::Around>& around = around_[static_cast<size_t>(y * (Cells / Patch + 1) + x)];
        if (!around) {
            const Vec2 low = PlaceOf({x * Patch, y * Patch});
            around.emplace(roads_, Extent{low, low + Patch * Cell});
        }
        return *around;
    }

    const HillTile& tile_;
    const RoadSurface& roads_;
    bool isSeen_;
    ShortLists<Height> heights_{Corners * Corners};
    ShortLists<Facet> facets_{Facets};
    std::vector<float> groundLevels_ = std::vector<float>(Corners * Corners, NAN);
    std::array<std::optional<RoadSurface::Around>, (Cells / Patch + 1) * (Cells / Patch + 1)> around_;
    std::array<MeshBuilder, static_cast<size_t>(Coat::Count)> build_;
};

std::pair<int, int> HillTile::IndexAt(Vec2 place) {
    const auto of = [](float metres) {  // from the cell, or rounding could name a neighbour
        const int cell = static_cast<int>(std::floor(metres / Cell));
        return (cell < 0 ? cell - Cells + 1 : cell) / Cells;
    };
    return {of(place.x), of(place.y)};
}

void HillTile::EachAround(const FlatTriangle& triangle, const std::function<void(int x, int y)>& visit) {
    constexpr Range All{INT32_MIN, INT32_MAX - 1};
    EachSquare(triangle, Cells * Cell, Cell, All, All, [&](int x, int y, const Part&) { visit(x, y); });
}

void HillTile::Lay(std::span<const Cover> covers, std::span<const FlatPiece> pieces, const RoadSurface& roads) {
    Laying laying(*this, roads, /*isToBeSeen=*/false);
    for (const uint32_t number : pieces_) laying.Add(covers[pieces[number].Of], pieces[number].Corners);
    ends_.reserve(Facets);
    if (CollisionMesh firm = laying.TakeFirm(ends_); !firm.Triangles.empty()) firm_ = PhysicsShape::Mesh(std::move(firm));
}

TileLook HillTile::MakeLook(std::span<const Cover> covers, std::span<const FlatPiece> pieces, const RoadSurface& roads) const {
    Laying laying(*this, roads, /*isToBeSeen=*/true);
    for (const uint32_t number : pieces_) laying.Add(covers[pieces[number].Of], pieces[number].Corners);
    return laying.TakeLook();
}

std::optional<float> HillTile::HeightAt(Vec2 place) const {
    const CollisionMesh* firm = firm_.Mesh();
    if (!firm) return std::nullopt;
    const Vec2 cell(std::floor(place.x / Cell), std::floor(place.y / Cell)), within = place - cell * Cell;
    const size_t index = FacetIndex(static_cast<int>(cell.x) - x_ * Cells, static_cast<int>(cell.y) - y_ * Cells,
                                    /*isUpper=*/within.x < within.y);
    std::optional<float> lowest;
    for (uint32_t i = index ? ends_[index - 1] : 0; i < ends_[index]; i += 3) {
        const auto at = [&](uint32_t corner) { return firm->Vertices[firm->Triangles[i + corner]]; };
        const float height = RaisedTo({at(0), at(1), at(2)}, place).y;
        lowest = std::min(lowest.value_or(height), height);
    }
    return lowest;
}

}  // namespace city
