/*
 * Lays flat pieces of roads and ground over a square tile of hills, both as a mesh to stand on and
 * as meshes to look at, and answers how high the ground is at a place. Pieces are cut along the
 * tile's regular facets, whose corners get their heights from the roads around them. Lay() stores
 * the firm ground and the bridges through a short-lived Laying, and MakeLook() lays the same
 * pieces again for what is seen. Laying takes a second pass where facets lie above each other,
 * since decks can be told only when all levels are known.
 */
#include "city/run/HillTile.h"

#include "city/ground/CityGround.h"
#include "city/run/Bridges.h"
#include "engine/render/Triangulate.h"

#include <map>

namespace city {

namespace {

constexpr float Cell = 3;  // metres; each has two facets
constexpr int Cells = 32;  // along a tile
// One more than the cells, because the corners on the far edges belong to the tile too: 33 x 33
// corners for 32 x 32 cells, on 96 x 96 metres.
constexpr int Corners = Cells + 1;
constexpr size_t Facets = 2 * Cells * Cells;

// Both ends are included. Within() can return a First above Last, which means that nothing is
// left; loops over it then do not run.
struct Range {
    int First, Last;

    Range Within(const Range& other) const { return {std::max(First, other.First), std::min(Last, other.Last)}; }
};

// Of the squares of a grid, and of those from whose edge it is no farther than `room`.
Range SquaresOf(const FacetPart& part, int axis, float size, float room) {
    // The part needs at least one corner, or these infinities would reach the casts to int. With
    // squares of 3 m and no room, a part from 4 to 10 m covers squares 1 to 3.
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
    const Range columns = SquaresOf(FacetPart(triangle), 0, size, room).Within(xs);
    for (int x = columns.First; x <= columns.Last; ++x) {
        const float left = static_cast<float>(x) * size - room, right = left + size + 2 * room;
        // CutOff() keeps what is left of a line, so the direction of each line matters: the first
        // points down and keeps x >= left, the second points up and keeps x <= right.
        const FacetPart column = FacetPart(triangle).CutOff({left, 1}, {left, 0}).CutOff({right, 0}, {right, 1});
        if (column.size() == 0) continue;
        const Range rows = SquaresOf(column, 1, size, room).Within(ys);
        for (int y = rows.First; y <= rows.Last; ++y) visit(x, y, column);
    }
}

// One short list for each of many places. Nearly all hold one value or none.
template <typename T>
class ShortLists {
public:
    // All lists share one array and are chained by index, which spares an allocation per place.
    // Zero has to mean "none", as first_ starts with zeros, so links count from one. The reserve
    // suffices for one value per place; beyond that, adding can move the values and leaves
    // pointers from Find() dangling.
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
    // Appends at the end of the chain, so that Find() meets values in the order in which they
    // came; KeepFirm() relies on the first. The link is written before push_back, which may move
    // the entry that `last` points into.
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

// Both halves run counterclockwise in the plane, as VisitFacet() needs to cut a piece down to what
// is left of each side. They meet on the diagonal from (x, y) to (x + 1, y + 1), by which
// FacetAt() chooses between them.
std::array<Corner, 3> CornersOf(int x, int y, bool isUpper) {
    const Corner opposite{x + 1, y + 1};
    if (isUpper) return {{{x, y}, opposite, {x, y + 1}}};
    return {{{x, y}, {x + 1, y}, opposite}};
}
// Cell (3, 1) has the facets 70 and 71, the upper one being odd. TakeFirm() goes the other way: 71
// / 2 is cell 35, which is column 3 of row 1.
size_t FacetIndex(int x, int y, bool isUpper) { return static_cast<size_t>(2 * (y * Cells + x) + isUpper); }

}  // namespace

// All pieces that lie on a tile, one after another.
class HillTile::Laying {
public:
    Laying(const HillTile& tile, const RoadSurface& roads, bool isToBeSeen) : tile_(tile), roads_(roads), isSeen_(isToBeSeen) {}

    // The order of the pieces counts: the first to reach a corner sets its height, and the first
    // facet at an index is the one that later ground is kept below. Bridges come last, because no
    // facet may be added once their addresses serve as keys in roadsOn_.
    void AddAll(std::span<const Cover> covers, std::span<const FlatPiece> pieces) {
        for (const uint32_t number : tile_.pieces_) {
            const auto& [corners, of] = pieces[number];
            const Cover& cover = covers[of];
            build_[static_cast<size_t>(cover.In)].SetColor(cover.Tint, cover.Is);
            EachFacet(cover, corners, [&](size_t index, const Facet& facet, const FacetPart& part) {
                KeepFirm(cover, index, facet);
                if (isSeen_ && cover.Seen == SeenAt::AllPlaces) Show(cover, index, facet, part);
            });
        }
        if (hasBridges_) AddBridges(covers, pieces);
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
        // Neighbouring facets share a vertex if its position is exactly the same. Where levels lie
        // above each other only the latest is remembered, which can repeat a vertex but never
        // joins two levels.
        std::vector<uint32_t> known(Corners * Corners, UINT32_MAX);  // the last vertex at each corner
        for (size_t index = 0; index < Facets; ++index) {
            const int cell = static_cast<int>(index / 2);
            const std::array<Corner, 3> corners = CornersOf(cell % Cells, cell / Cells, index % 2);
            facets_.Each(index, [&](const Facet& facet) {
                if (IsDeck(index, facet)) return;  // it is only as wide as its road
                // Turns the triangle round, as ShowRing() does too. RaisedTo() gives the same
                // height either way, since the sign of the normal cancels out.
                for (const size_t i : {0, 2, 1}) {
                    uint32_t& vertex = known[corners[i].Index()];
                    if (vertex == UINT32_MAX || firm.Vertices[vertex] != facet[i]) {
                        vertex = static_cast<uint32_t>(firm.Vertices.size());
                        firm.Vertices.push_back(facet[i]);
                    }
                    firm.Triangles.push_back(vertex);
                }
            });
            // Facet `index` owns the corners from the previous entry up to this one. A facet
            // without ground repeats the previous number, so that EachGroundAt() visits nothing
            // there.
            ends.push_back(static_cast<uint32_t>(firm.Triangles.size()));
        }
        // Added behind the last entry of `ends`, so cars can stand on decks while EachGroundAt()
        // does not find them. HeightUnder() gets the decks from FindDecks() instead.
        for (const auto* part : {&bridges_.Decks, &bridges_.Parapets}) {
            for (const Facet& triangle : *part) {
                for (const Vec3& corner : triangle) {
                    firm.Triangles.push_back(static_cast<uint32_t>(firm.Vertices.size()));
                    firm.Vertices.push_back(corner);
                }
            }
        }
        firm.Vertices.shrink_to_fit();
        firm.Triangles.shrink_to_fit();
        return firm;
    }

    // The undersides are moved out, so this can be called once. The parapets are copied and stay.
    std::vector<Facet> TakeBridgesFromBelow() {
        std::ranges::copy(bridges_.Parapets, std::back_inserter(bridges_.Undersides));
        return std::move(bridges_.Undersides);
    }

    std::vector<Deck> FindDecks() const {
        std::vector<Deck> decks;
        // Going through the facets in rising order leaves the decks sorted by facet, which the
        // binary search in DecksAbove() depends on.
        for (size_t index = 0; index < Facets && hasBridges_; ++index) {
            facets_.Each(index, [&](const Facet& facet) {
                if (IsDeck(index, facet)) decks.push_back({static_cast<uint32_t>(index), facet});
            });
        }
        return decks;
    }

private:
    struct Height {
        float Level, Metres;
    };
    struct Covered {
        size_t Facet;
        city::Facet On;
        Ring Outline;
    };
    static constexpr int Patch = 8;      // cells that look up the roads around them together
    static constexpr float Same = 0.5f;  // metres between facets that are one
    static constexpr Color Concrete = Rgb(0xA5A29A);

    Vec2 PlaceOf(const Corner& corner) const {
        return Vec2(static_cast<float>(tile_.x_ * Cells + corner.X), static_cast<float>(tile_.y_ * Cells + corner.Y)) * Cell;
    }

    // Calls visit(index, facet, part) for all facets of this tile on which a piece lies.
    template <typename Visit>
    void EachFacet(const Cover& cover, const FlatTriangle& piece, const Visit& visit) {
        const int x = tile_.x_ * Cells, y = tile_.y_ * Cells;
        // Cells around the tile, too: the first piece to touch a corner says how high it is.
        EachSquare(piece, Cell, 0, {x - 1, x + Cells}, {y - 1, y + Cells}, [&](int cellX, int cellY, const FacetPart& column) {
            for (const bool isUpper : {false, true}) VisitFacet(cover, column, {cellX - x, cellY - y}, isUpper, visit);
        });
    }
    template <typename Visit>
    void VisitFacet(const Cover& cover, FacetPart part, const Corner& cell, bool isUpper, const Visit& visit) {
        const std::array<Corner, 3> corners = CornersOf(cell.X, cell.Y, isUpper);
        const FlatTriangle base{PlaceOf(corners[0]), PlaceOf(corners[1]), PlaceOf(corners[2])};
        // Two cuts by the column and three by the sides of the facet are the five that FacetPart
        // has room for. A remainder of fewer than three corners has no area.
        for (size_t i = 0; i < 3 && part.size() > 0; ++i) part = part.CutOff(base[i], base[(i + 1) % 3]);
        if (part.size() < 3) return;
        Facet facet{};
        // Corners outside the tile stay zero. That does no harm, because only facets inside it are
        // visited, but a facet outside still settles the height of the corners that it shares with
        // the tile.
        for (size_t i = 0; i < 3; ++i)
            if (corners[i].IsOfTile()) facet[i] = AtHeight(base[i], HeightOf(cover, corners[i]));
        if (cell.X >= 0 && cell.Y >= 0 && cell.X < Cells && cell.Y < Cells)
            visit(FacetIndex(cell.X, cell.Y, isUpper), facet, part);
    }

    void Show(const Cover& cover, size_t index, const Facet& facet, const FacetPart& part) {
        // A cover without Points follows the ground, not a road. Where it belongs to a street and
        // a higher facet is already known, its ground waits for ShowBridges() and its other coats
        // are not drawn.
        const bool isBelow = cover.IsStreet && cover.Points.empty() && IsBelowBridge(index, facet);
        if (!isBelow) ShowRing(build_[static_cast<size_t>(cover.In)], facet, part);
        else if (cover.In == Coat::Ground) belowBridges_.push_back({index, facet, {part.begin(), part.end()}});
    }
    template <typename Corners>
    static void ShowRing(MeshBuilder& build, const Facet& facet, const Corners& part) {
        // A fan around the first corner, which fits only convex outlines: five corners make three
        // triangles. ShowBridges() therefore triangulates its pieces first.
        for (size_t i = 2; i < part.size(); ++i)
            build.Triangle(RaisedTo(facet, part[i]), RaisedTo(facet, part[i - 1]), RaisedTo(facet, part[0]));
    }

    // A wall can begin where a bridge ends, so all corners count.
    static bool IsSame(const Facet& facet, const Facet& other) {
        // Only heights are compared, because facets at one index have the same corners seen from
        // above.
        return std::ranges::equal(facet, other, [](const Vec3& a, const Vec3& b) { return std::abs(a.y - b.y) < Same; });
    }
    static float MiddleOf(const Facet& facet) { return (facet[0].y + facet[1].y + facet[2].y) / 3; }
    const Facet* KeptAs(size_t index, const Facet& facet) const {
        return facets_.Find(index, [&](const Facet& other) { return IsSame(other, facet); });
    }
    const Facet* LowestOn(size_t index) const {
        const Facet* lowest = nullptr;
        facets_.Each(index, [&](const Facet& facet) {
            if (!lowest || MiddleOf(facet) < MiddleOf(*lowest)) lowest = &facet;
        });
        return lowest;
    }
    bool IsBelowBridge(size_t index, const Facet& facet) const {
        return facets_.Find(index,
                            [&](const Facet& other) { return MiddleOf(other) > MiddleOf(facet) && !IsSame(other, facet); });
    }

    // Roads may lie above each other.
    void KeepFirm(const Cover& cover, size_t index, Facet facet) {
        if (KeptAs(index, facet)) return;
        constexpr float BelowBridge = 0.3f;  // metres, or wheels on the bridge would catch on the wall that it rests on
        if (const Facet* other = facets_.Find(index, [](const Facet&) { return true; })) {
            hasBridges_ = true;
            // Pushes ground, but not roads, below the first facet found here. With that at 10 m,
            // ground corners at 9.9, 9.4 and 8 m become 9.7, 9.4 and 8 m. `facet` is a copy, so
            // the caller still draws the height it had.
            for (size_t i = 0; i < 3 && cover.Points.empty(); ++i)
                facet[i].y = std::min(facet[i].y, (*other)[i].y - BelowBridge);
        }
        facets_.Add(index, facet);
    }

    // Once it is known which roads lie above others.
    void AddBridges(std::span<const Cover> covers, std::span<const FlatPiece> pieces) {
        std::vector<RoadTriangle> roads;
        for (const uint32_t number : tile_.pieces_) {
            const auto& [corners, of] = pieces[number];
            const Cover& cover = covers[of];
            if (!cover.IsStreet || cover.Points.empty()) continue;
            RoadTriangle& road = roads.emplace_back(RoadTriangle{corners, cover.Points, {}});
            build_[static_cast<size_t>(cover.In)].SetColor(cover.Tint, cover.Is);
            EachFacet(cover, corners, [&](size_t index, const Facet& facet, const FacetPart& part) {
                // Where a facet is the only one at its index there is no bridge, and nothing needs
                // to be noted. The pointer stays valid as a key, since this pass adds heights but
                // no facets.
                const Facet* on = KeptAs(index, facet);
                if (!on || !facets_.Find(index, [&](const Facet& other) { return &other != on; })) return;
                const bool isDeck = on != LowestOn(index);
                if (cover.Seen == SeenAt::OnBridges && !isDeck) return;
                roadsOn_[on].emplace_back(part.begin(), part.end());
                if (isDeck) road.Above.push_back(*on);
                // Covers seen at all places were drawn in the first pass and would otherwise be
                // drawn twice.
                if (isSeen_ && cover.Seen != SeenAt::AllPlaces) Show(cover, index, facet, part);
            });
        }
        // Needs the outlines of all roads on a facet, so it waits for the loop above. Undersides
        // and parapets must be complete before ShowBridges() draws them.
        for (size_t index = 0; index < Facets; ++index) {
            facets_.Each(index, [&](const Facet& facet) {
                if (IsDeck(index, facet)) bridges_.AddDeck(facet, roadsOn_.at(&facet));
            });
        }
        bridges_.AddParapets(roads);
        if (isSeen_) ShowBridges();
    }
    // A deck carries a street and has another facet below it. High ground without a street is
    // none, and neither is the lowest road.
    bool IsDeck(size_t index, const Facet& facet) const { return roadsOn_.contains(&facet) && &facet != LowestOn(index); }

    void ShowBridges() {
        MeshBuilder& build = build_[static_cast<size_t>(Coat::Ground)];
        // The streets on the bridge have no ground of their own below it.
        const auto [tint, surface] = LookOf(AreaKind::Country);
        build.SetColor(tint, surface);
        for (const auto& [index, facet, outline] : belowBridges_) {
            const auto found = roadsOn_.find(LowestOn(index));
            if (found == roadsOn_.end()) ShowRing(build, facet, outline);
            else {
                // Streets on the lowest level have been drawn with their own ground, so their
                // outlines are cut out of what was put off, and the remainder is filled with the
                // look of open country.
                for (const Ring& piece : Region::Of(outline).Without(Region::Of(found->second)).Pieces()) {
                    const std::vector<uint32_t> corners = Triangulate(piece);
                    for (size_t i = 0; i < corners.size(); i += 3)
                        ShowRing(build, facet, Ring{piece[corners[i]], piece[corners[i + 1]], piece[corners[i + 2]]});
                }
            }
        }
        build.SetColor(Concrete);
        for (const auto* part : {&bridges_.Undersides, &bridges_.Parapets})
            for (const Facet& triangle : *part) build.Triangle(triangle[0], triangle[1], triangle[2]);
    }

    float HeightOf(const Cover& cover, const Corner& corner) {
        constexpr float Same = 1.5f;  // metres
        const float level = LevelOf(cover, corner);
        const auto isSame = [&](const Height& height) { return std::abs(height.Level - level) < Same; };
        // Pieces whose levels at a corner differ by less than 1.5 m share one height, so that no
        // gap opens between them. After a level of 10 m, one of 11.2 m takes over the first
        // height, while 15 m gets its own, as a road on a bridge should.
        if (const Height* known = heights_.Find(corner.Index(), isSame)) return known->Metres;
        const float height = cover.Points.empty() ? level : RoadsAround(corner).HeightOnRoad(PlaceOf(corner), level);
        heights_.Add(corner.Index(), {level, height});
        return height;
    }

    float LevelOf(const Cover& cover, const Corner& corner) {
        const Vec2 place = PlaceOf(corner);
        if (cover.Points.empty()) {
            // NAN marks a corner whose ground has not been worked out yet; it is found once and
            // then reused for all covers.
            float& height = groundHeights_[corner.Index()];
            if (std::isnan(height)) height = RoadsAround(corner).HeightOfGround(place);
            return height;
        }
        return RoadHeightNear(cover.Points, place);
    }

    const RoadSurface::Around& RoadsAround(const Corner& corner) {
        const int x = corner.X / Patch, y = corner.Y / Patch;
        // Made on first use, for 8 cells or 24 m each way. Corner 32 falls into a fifth patch,
        // hence the one more per side. Corners must be of the tile, as HeightOf() is asked for no
        // others.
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
    std::vector<float> groundHeights_ = std::vector<float>(Corners * Corners, NAN);
    std::array<std::optional<RoadSurface::Around>, (Cells / Patch + 1) * (Cells / Patch + 1)> around_;
    std::array<MeshBuilder, static_cast<size_t>(Coat::Count)> build_;
    bool hasBridges_ = false;
    std::map<const Facet*, std::vector<Ring>> roadsOn_;  // facets that lie above or below another one
    Bridges bridges_;
    std::vector<Covered> belowBridges_;  // ground of streets, of which some only lie above it
};

std::pair<int, int> HillTile::IndexAt(Vec2 place) {
    const auto of = [](float metres) {  // from the cell, or rounding could name a neighbour
        const int cell = static_cast<int>(std::floor(metres / Cell));
        // Division rounds towards zero, so negative cells are shifted to round down: -1 m is in
        // cell -1, and (-1 - 32 + 1) / 32 gives tile -1, not 0.
        return (cell < 0 ? cell - Cells + 1 : cell) / Cells;
    };
    return {of(place.x), of(place.y)};
}

void HillTile::EachAround(const FlatTriangle& triangle, const std::function<void(int x, int y)>& visit) {
    // One less than the largest int, so that the ++ after the last square cannot overflow.
    constexpr Range All{INT32_MIN, INT32_MAX - 1};
    // Tiles up to one cell away are visited too, because EachFacet() looks at a ring of cells
    // around its tile. A triangle from 97 to 98 m along x reaches tiles 0 and 1, and both can
    // settle the corners on their common edge at 96 m.
    EachSquare(triangle, Cells * Cell, Cell, All, All, [&](int x, int y, const FacetPart&) { visit(x, y); });
}

void HillTile::Lay(std::span<const Cover> covers, std::span<const FlatPiece> pieces, const RoadSurface& roads) {
    Laying laying(*this, roads, /*isToBeSeen=*/false);
    laying.AddAll(covers, pieces);
    // TakeFirm() appends to ends_ without clearing it, so a tile is to be laid once.
    ends_.reserve(Facets);
    if (CollisionMesh firm = laying.TakeFirm(ends_); !firm.Triangles.empty()) firm_ = PhysicsShape::Mesh(std::move(firm));
    decks_ = laying.FindDecks();
    bridgesFromBelow_ = laying.TakeBridgesFromBelow();
}

// Lays everything afresh and leaves the tile as it is; heights come out as in Lay() if it gets the
// same covers, pieces and roads.
TileLook HillTile::MakeLook(std::span<const Cover> covers, std::span<const FlatPiece> pieces, const RoadSurface& roads) const {
    Laying laying(*this, roads, /*isToBeSeen=*/true);
    laying.AddAll(covers, pieces);
    return laying.TakeLook();
}

template <typename Visit>
void HillTile::EachGroundAt(Vec2 place, const Visit& visit) const {
    const CollisionMesh* firm = firm_.Mesh();
    if (!firm) return;
    // The place must lie on this tile, since FacetAt() checks no bounds and the result is used as
    // an index into ends_.
    const size_t index = FacetAt(place);
    for (uint32_t i = index ? ends_[index - 1] : 0; i < ends_[index]; i += 3) {
        const auto at = [&](uint32_t corner) { return firm->Vertices[firm->Triangles[i + corner]]; };
        visit(RaisedTo({at(0), at(1), at(2)}, place).y);
    }
}

// The lowest level, so under a bridge it is the ground there and not the deck. Empty where nothing
// firm has been laid.
std::optional<float> HillTile::HeightAt(Vec2 place) const {
    std::optional<float> lowest;
    EachGroundAt(place, [&](float height) { lowest = std::min(lowest.value_or(height), height); });
    return lowest;
}

std::optional<float> HillTile::HeightUnder(const Vec3& feet) const {
    constexpr float Waist = 1;  // metres. Where a bridge begins, the ground runs on closely below it, and nobody fits in there
    const Vec2 place = FromAbove(feet);
    // Measured from the waist, the higher of two close levels wins. With feet at 4.9 m, ground at
    // 4.8 and a deck at 5.1, the waist at 5.9 is 1.1 from the ground and 0.8 from the deck, so the
    // deck is chosen; from the feet it would be the ground.
    const float waist = feet.y + Waist;
    std::optional<float> nearest;
    const auto consider = [&](float height) {
        if (!nearest || std::abs(height - waist) < std::abs(*nearest - waist)) nearest = height;
    };
    EachGroundAt(place, consider);
    for (const Deck& deck : DecksAbove(FacetAt(place))) consider(RaisedTo(deck.On, place).y);
    return nearest;
}

bool HillTile::HasBridge(Vec2 place) const { return !DecksAbove(FacetAt(place)).empty(); }

// The span looks into decks_ and holds only as long as that is unchanged. It is empty where no
// deck lies above.
std::span<const HillTile::Deck> HillTile::DecksAbove(size_t facet) const {
    const auto above = std::ranges::equal_range(decks_, static_cast<uint32_t>(facet), {}, &Deck::Above);
    return {above.begin(), above.end()};
}

size_t HillTile::FacetAt(Vec2 place) const {
    const Vec2 cell(std::floor(place.x / Cell), std::floor(place.y / Cell)), within = place - cell * Cell;
    // On tile (0, 0), the place (10, 5) is in cell (3, 1), 1 m and 2 m from its corner. As 1 < 2
    // it is on the upper facet, number 71. A place on the diagonal counts as lower.
    return FacetIndex(static_cast<int>(cell.x) - x_ * Cells, static_cast<int>(cell.y) - y_ * Cells,
                      /*isUpper=*/within.x < within.y);
}

}  // namespace city
