/*
 * Turns the shapes of a DrawList into what a camera's view shows: TrianglesInWorld gives flat
 * triangles, TextsInWorld gives glyph quads. Points are projected to pixels first, and widths are
 * worked out there, so that lines keep a least thickness however far away they are. Both go
 * through the layers in the list's order, which thus is the order of the output. Texts are left
 * out of the triangles, so a caller that wants everything needs both functions.
 */
#include "engine/render/ShapeTriangles.h"

#include "engine/render/Triangulate.h"

#include <optional>

namespace engine {

namespace {

constexpr float ThinnestLine = 1.5f, LabelHeight = 11, DotRadius = 3;  // pixels

// A point of the picture, and how many pixels a metre takes there.
struct Spot {
    Vec2 At;
    float Scale;
};

class Flattener {
public:
    explicit Flattener(Int2 size) : size_(size) {}
    std::vector<ShapeCorner> Corners;

    void Triangle(Vec2 a, Vec2 b, Vec2 c, const Color& color) {
        // From pixels with y downwards to clip space with y upwards: the upper left pixel corner
        // (0, 0) becomes (-1, 1).
        for (const Vec2 corner : {a, b, c})
            Corners.push_back({{corner.x / size_.x * 2 - 1, 1 - corner.y / size_.y * 2, 0, 1}, color});
    }
    // Each end has its own width, so a line narrows with distance.
    void Stroke(Vec2 from, Vec2 to, float fromWidth, float toWidth, const Color& color) {
        const Vec2 way = to - from;
        const float length = std::sqrt(Dot(way, way));
        if (length < 1e-3f) return;
        // Half a unit long, so that a width spreads evenly over both sides: a width of 4 moves the
        // corners 2 pixels each way. The check above keeps the length from being 0.
        const Vec2 side = Vec2(-way.y, way.x) / (2 * length);
        const Vec2 a = from - side * fromWidth, b = from + side * fromWidth, c = to + side * toWidth, d = to - side * toWidth;
        Triangle(a, b, c, color);
        Triangle(a, c, d, color);
    }
    void Disc(Vec2 center, Vec2 radius, const Color& color) {
        constexpr int Sides = 20;
        const auto rim = [&](int i) {
            const float angle = 2 * Pi * static_cast<float>(i) / Sides;
            return center + Vec2(std::cos(angle), std::sin(angle)) * radius;
        };
        for (int i = 0; i < Sides; ++i) Triangle(center, rim(i), rim(i + 1), color);
    }

    // `spots` are a shape's points in the picture.
    void Add(const DrawShape& shape, std::span<const Spot> spots, float flatness) {
        const auto width = [&](const Spot& spot) { return std::max(ThinnestLine, shape.Size * spot.Scale); };
        switch (shape.Kind) {
            case ShapeKind::Arrow: {
                const Spot& tip = spots.back();
                const Vec2 way = tip.At - spots[0].At;
                const float length = std::sqrt(Dot(way, way));
                if (length < 1e-3f) return;
                // A shaft 1.5 pixels wide gets a head of 7, since three widths are only 4.5. In an
                // arrow shorter than its head, the head takes the full length and Stroke drops the
                // empty shaft.
                const float head = std::min(std::max(7.0f, width(tip) * 3), length);
                const Vec2 neck = tip.At - way / length * head, side = Vec2(-way.y, way.x) / length * head * 0.45f;
                Stroke(spots[0].At, neck, width(spots[0]), width(tip), shape.Tint);
                Triangle(tip.At, neck + side, neck - side, shape.Tint);
                break;
            }
            case ShapeKind::Line:
                for (size_t i = 1; i < spots.size(); ++i)
                    Stroke(spots[i - 1].At, spots[i].At, width(spots[i - 1]), width(spots[i]), shape.Tint);
                break;
            case ShapeKind::Polygon: {
                std::vector<Vec2> outline;
                for (const Spot& spot : spots) outline.push_back(spot.At);
                const std::vector<uint32_t> corners = Triangulate(outline);
                for (size_t i = 0; i < corners.size(); i += 3)
                    Triangle(outline[corners[i]], outline[corners[i + 1]], outline[corners[i + 2]], shape.Tint);
                break;
            }
            case ShapeKind::Disc: {
                // Size 0 asks for a dot that has the same radius in pixels at any distance. Other
                // discs shrink with distance and are squeezed in height by `flatness`, but keep at
                // least a pixel.
                const float radius = shape.Size > 0 ? std::max(shape.Size * spots[0].Scale, 1.0f) : DotRadius;
                Disc(spots[0].At, {radius, shape.Size > 0 ? std::max(radius * flatness, 1.0f) : radius}, shape.Tint);
                break;
            }
            case ShapeKind::Text:  // see TextsInWorld
                break;
        }
    }

private:
    Vec2 size_;
};

void AddText(QuadList& quads, const FlatPlace& middle, std::string_view text, GlyphLook look) {
    const TextBlock block = ShapedText(DecodeUtf8(text), look.Face).Arrange();
    const Color color = look.Tint;
    const bool isLight = 0.3f * color.R + 0.6f * color.G + 0.1f * color.B > 0.5f;
    // The rims of all rows go first, so that none covers a letter of a neighbouring row.
    for (const bool isRim : {true, false}) {
        look.IsRim = isRim;
        look.Tint = isRim ? Rgb(isLight ? 0x101418 : 0xFFFFFF, 0.7f * color.A) : color;
        for (size_t row = 0; row < block.Lines.size(); ++row) {
            quads.AddGlyphs(middle.At(block.StartAroundMiddle(row)), block.GlyphsOf(block.Lines[row]), look);
        }
    }
}

float PixelsPerMetreAtOneMetre(const Camera& camera, Int2 size) {
    // A view 1080 pixels high with a field of 90 degrees gives 540 pixels at one metre, and so 54
    // at ten.
    return static_cast<float>(size.y) / (2 * std::tan(camera.FieldOfView * DegreesToRadians / 2));
}

}  // namespace

std::vector<ShapeCorner> TrianglesInWorld(const DrawList& shapes, const Camera& camera, Int2 size) {
    Flattener flat(size);
    const Mat4 matrix = camera.ViewProjection();
    const float scale = PixelsPerMetreAtOneMetre(camera, size);
    const auto spotOf = [&](const Vec4& seen) {
        return Spot{{(seen.x / seen.w + 1) * 0.5f * static_cast<float>(size.x),
                     (1 - seen.y / seen.w) * 0.5f * static_cast<float>(size.y)},
                    scale / seen.w};
    };
    std::vector<Spot> spots;
    for (const auto& [layer, list] : shapes.Layers()) {
        for (const DrawShape& shape : list) {
            spots.clear();
            // Starts anew with each shape, so that no cut is made between the points of two
            // shapes.
            std::optional<Vec4> last;
            for (const Vec3& point : shapes.Points(shape)) {
                const Vec4 seen = matrix * Vec4(point, 1);
                // Where a line comes from behind the camera, or goes there, it is cut.
                if (last && (last->w < camera.Near) != (seen.w < camera.Near))
                    spots.push_back(spotOf(*last + (seen - *last) * ((camera.Near - last->w) / (seen.w - last->w))));
                if (seen.w >= camera.Near) spots.push_back(spotOf(seen));
                last = seen;
            }
            const bool isLine = shape.Kind == ShapeKind::Line || shape.Kind == ShapeKind::Arrow;
            if (spots.size() < (isLine ? 2 : shape.Kind == ShapeKind::Polygon ? 3 : 1)) continue;
            // The vertical part of the direction to the shape: 1 from straight above, where a disc
            // looks round, and 0 from its own height, where it looks like a line.
            const Vec3 toShape = Normalized(shapes.Points(shape)[0] - camera.Position);
            flat.Add(shape, spots, std::abs(toShape.y));
        }
    }
    // A member is not moved on return by itself; without this the corners would be copied.
    return std::move(flat.Corners);
}

QuadList TextsInWorld(const DrawList& shapes, const Camera& camera, Int2 size) {
    constexpr Typeface Face = Typeface::SemiBold;
    QuadList quads;
    for (const auto& [layer, list] : shapes.Layers()) {
        for (const DrawShape& shape : list) {
            if (shape.Kind != ShapeKind::Text) continue;
            const Vec3 seen = camera.ToViewport(shapes.Points(shape)[0]);
            // The view spans 0 to 1, but middles from -0.5 to 1.5 pass, since a long text can
            // reach into view from outside.
            if (seen.z < camera.Near || std::abs(seen.x - 0.5f) > 1 || std::abs(seen.y - 0.5f) > 1) continue;
            const float height = shape.Size > 0 ? shape.Size * PixelsPerMetreAtOneMetre(camera, size) / seen.z : LabelHeight;
            AddText(quads, FlatPlace().At(Vec2(seen) * Vec2(size), height / CapitalHeightOf(Face)), shapes.Text(shape),
                    {.Face = Face, .Tint = shape.Tint, .IsSteady = shape.Size == 0});
        }
    }
    return quads;
}

}  // namespace engine
