/*
 * Turns the look of an image or a label into shapes and glyphs in a quad list, placed by the
 * brush's Place and faded by its Opacity. An image is painted as one kind of thing, chosen in a
 * fixed order, while a label goes line by line and then by stretches of one colour. Rims are added
 * before the letters or icons they belong to, so that they lie beneath them.
 */
#include "engine/ui/painting/Brush.h"

#include "engine/ui/Theme.h"
#include "engine/ui/painting/ModelPictures.h"

#include <glm/common.hpp>

namespace engine::ui {

namespace {

std::span<const Glyph> GlyphsOfIcon(const std::string& name) {
    static PerPeer<std::unordered_map<std::string, TextBlock>> icons;
    // Shapes a name only the first time it is asked for. The returned span points into the map,
    // whose entries stay where they are when it grows.
    const auto [icon, isNew] = icons->try_emplace(name);
    if (isNew) icon->second = ShapedText(DecodeUtf8(name), Typeface::Icons).Arrange();
    return icon->second.Glyphs;
}

// Calls with each stretch of a line that has one colour.
template <typename Visit>
void ForEachColor(std::span<const Glyph> glyphs, std::span<const ColorChange> colors, const Visit& visit) {
    // Both spans must be sorted by Letter. With changes at 3 and 6, letters 0 to 8 come as 0 to 2
    // without a colour, 3 to 5 and 6 to 8. As the next change lies beyond the front letter, each
    // round uses up at least one glyph and the loop ends.
    while (!glyphs.empty()) {
        const auto next = std::ranges::upper_bound(colors, glyphs.front().Letter, {}, &ColorChange::Letter);
        const auto end =
            next == colors.end() ? glyphs.end() : std::ranges::lower_bound(glyphs, next->Letter, {}, &Glyph::Letter);
        visit(std::span(glyphs.begin(), end), next == colors.begin() ? std::nullopt : std::prev(next)->To);
        glyphs = {end, glyphs.end()};
    }
}

}  // namespace

float StartOfLine(const LabelLook& label, const TextLine& line, float width) {
    // Line widths count in text sizes: a width of 4 at size 20 leaves 20 of 100, so a centred line
    // starts at 10. For a line that is too wide this is negative, and it overhangs on both sides
    // when centred.
    const float spare = width - line.Width * label.size;
    return label.align == Align::Center ? spare / 2 : label.align == Align::End ? spare : 0;
}

// The first source that is set wins: model, texture, icon, then the plain shape.
void Brush::Paint(const ImageLook& image) const {
    if (image.model) return PaintTexture(image, PictureOf(*image.model));
    if (image.texture) return PaintTexture(image, *image.texture);
    if (!image.icon.empty()) return PaintIcon(image);
    if (!image.hasShape) return;
    Quads.AddShape(Place, Size, {WithOpacity(image.color, Opacity), image.corner, image.ring, {image.fill, image.fillWay}});
}

void Brush::PaintTexture(const ImageLook& image, const Texture& texture) const {
    // An empty texture would make the scales below divide by zero.
    if (texture.Size().x == 0 || texture.Size().y == 0) return;
    const Vec2 pixels(texture.Size()), scales = Size / pixels;
    // A texture of 200 by 100 in a square of 100 has scales 0.5 and 1. Covering takes 1 and crops
    // a quarter off the left and right; otherwise 0.5 shows it whole at 100 by 50, centred.
    const Vec2 whole = pixels * (image.covers ? std::max(scales.x, scales.y) : std::min(scales.x, scales.y));
    const Vec2 shown = glm::min(whole, Size), cropped = (1.0f - shown / whole) / 2.0f;
    Quads.AddShape(Place.At((Size - shown) / 2.0f), shown,
                   {.Tint = WithOpacity(image.color, Opacity),
                    .Radius = image.corner,
                    .Fill = {image.fill, image.fillWay},
                    .Picture = &texture,
                    .Uv = {cropped.x, 1 - cropped.y, 1 - cropped.x, cropped.y}});
}

void Brush::PaintIcon(const ImageLook& image) const {
    const float side = std::min({Size.x, Size.y, image.iconSize});
    const FlatPlace place = Place.At((Size - side) / 2.0f, side);
    const auto add = [&](const Color& color, bool isRim) {
        Quads.AddGlyphs(place, GlyphsOfIcon(image.icon),
                        {Typeface::Icons, WithOpacity(color, Opacity), isRim, IsSteady, {image.fill, image.fillWay}});
    };
    if (image.hasRim) add(WithOpacity(Theme::Current().rim, image.color.A), /*isRim=*/true);
    add(image.color, /*isRim=*/false);
}

void Brush::Paint(const LabelLook& label, const TextBlock& lines, std::span<const ColorChange> colors, float bottom,
                  float top) const {
    for (size_t row = 0; row < lines.Lines.size(); ++row) {
        const TextLine& line = lines.Lines[row];
        const Vec2 start(StartOfLine(label, line, Size.x), Size.y / 2 + lines.BaseOf(row) * label.size);
        const FlatPlace place = Place.At(start, label.size);
        // Skips lines well outside bottom and top, with two text sizes allowed above the base line
        // and one below. Heights can be compared like this only while the place is upright, so
        // turned lines are painted regardless.
        if (place.IsUpright() && (place({0, 2}).y < bottom || place({0, -1}).y > top)) continue;

        const float opacity = Opacity * label.color.A;
        if (label.hasRim) {
            const GlyphLook rim{lines.Face, WithOpacity(Theme::Current().rim, opacity), /*IsRim=*/true, IsSteady};
            Quads.AddGlyphs(place, lines.GlyphsOf(line), rim);
        }
        ForEachColor(lines.GlyphsOf(line), colors, [&](std::span<const Glyph> glyphs, const std::optional<Color>& marked) {
            // A marked colour takes on the label's alpha as well. The label's own colour already
            // has it and gets just the brush's Opacity, or its alpha would count twice.
            const Color color = marked ? WithOpacity(*marked, opacity) : WithOpacity(label.color, Opacity);
            Quads.AddGlyphs(place, glyphs, {.Face = lines.Face, .Tint = color, .IsSteady = IsSteady});
        });
    }
}

}  // namespace engine::ui
