/*
 * Turns text into placed glyphs with HarfBuzz, and glyphs into pixels or outlines with FreeType.
 * One shelf holds the library, the fonts, each opened at its first use, and the outlines made so
 * far. ShapeLetters gives glyph indexes and pen positions in ems; RasterizeGlyph and ContoursOf
 * take such an index and load the glyph into the font's slot, then copy out what they need. Each
 * of these calls holds the one lock from start to end, because the slot and the shaping buffer are
 * used anew by each call.
 */
#include "engine/render/text/Fonts.h"

#include "engine/base/Log.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H
#include <hb.h>

#include <map>
#include <mutex>

namespace engine {

namespace {

// By Typeface.
constexpr const char* FontFiles[] = {
    "/usr/share/fonts/opentype/inter/Inter-Regular.otf",
    "/usr/share/fonts/opentype/inter/Inter-SemiBold.otf",
    "/usr/share/fonts/truetype/jetbrains-mono/JetBrainsMono-Regular.ttf",
    "/usr/share/fonts/truetype/material-design-icons-iconfont/MaterialIcons-Regular.ttf",
};
constexpr std::u32string_view BoxIcon = U"check_box_outline_blank";

constexpr float Subpixels = 64;  // FreeType counts in these parts of a pixel
constexpr float RimInEms = 0.08f, ThinnestRimInPixels = 1.25f;

// Makes a deleter without state from a C release function. unique_ptr does not call it for null,
// so an empty Handle releases nothing.
template <auto Release>
struct Releaser {
    void operator()(auto* value) const { Release(value); }
};
template <typename T, auto Release>
using Handle = std::unique_ptr<T, Releaser<Release>>;

class Font {
public:
    Font(FT_Library library, const char* file) : face_(Open(library, file)) {
        // Without a face there is no shaper either, so Shape and Load test face_ before they touch
        // anything else.
        if (!face_) return;
        // HarfBuzz counts references: the font keeps the face and the face keeps the blob, so
        // these two handles may let go at the end of the constructor.
        const Handle<hb_blob_t, hb_blob_destroy> blob(hb_blob_create_from_file(file));
        const Handle<hb_face_t, hb_face_destroy> face(hb_face_create(blob.get(), 0));
        shaper_.reset(hb_font_create(face.get()));
        hb_codepoint_t box = 0;
        hb_font_get_nominal_glyph(shaper_.get(), BoxLetter, &box);
        // Letters that the font lacks are then shaped as the box. The buffer keeps this setting
        // when its contents are cleared, so once is enough.
        hb_buffer_set_not_found_glyph(buffer_.get(), box);
    }

    GlyphRun Shape(std::u32string_view letters, Digits digits) {
        if (!face_) return {};
        Fill(letters);
        // Contextual alternates would turn what a player typed into arrows and other signs.
        const hb_feature_t features[] = {{HB_TAG('c', 'a', 'l', 't'), 0, 0, HB_FEATURE_GLOBAL_END},
                                         {HB_TAG('t', 'n', 'u', 'm'), digits == Digits::OfOneWidth, 0, HB_FEATURE_GLOBAL_END}};
        // Features that are not listed keep HarfBuzz's defaults, so standard ligatures still form.
        hb_shape(shaper_.get(), buffer_.get(), features, std::size(features));

        unsigned count = 0;
        const hb_glyph_info_t* glyphs = hb_buffer_get_glyph_infos(buffer_.get(), &count);
        const hb_glyph_position_t* places = hb_buffer_get_glyph_positions(buffer_.get(), nullptr);
        // The shaper has no scale set, so HarfBuzz counts in font units: 600 units of a font with
        // 1000 per em are 0.6 em.
        const auto ems = [&](int64_t units) { return static_cast<float>(static_cast<double>(units) / face_->units_per_EM); };
        GlyphRun run;
        run.Glyphs.reserve(count);
        int64_t pen = 0;
        // The pen moves on after the body, by the advance of the glyph just placed, and ends at
        // the width of the run. It adds whole font units, so no rounding error builds up along a
        // line.
        for (unsigned i = 0; i < count; pen += places[i++].x_advance) {
            const Vec2 offset(ems(places[i].x_offset), ems(places[i].y_offset));
            run.Glyphs.push_back(
                {.Index = glyphs[i].codepoint, .Letter = glyphs[i].cluster, .Pen = ems(pen), .Offset = offset});
        }
        run.Width = ems(pen);
        return run;
    }

    // The glyph lies in the font's one slot until the next call. Null when it cannot be read.
    FT_GlyphSlot Load(const GlyphForm& form, float pixelsPerEm, FT_Int32 hinting) {
        // At 72 dots per inch a point is one pixel, so 16 pixels per em are passed as 1024. A
        // width of 0 means the same as the height.
        if (!face_ || FT_Set_Char_Size(face_.get(), 0, std::lround(pixelsPerEm * Subpixels), 72, 72) != 0) return nullptr;
        if (FT_Load_Glyph(face_.get(), form.Index, FT_LOAD_NO_BITMAP | hinting) != 0) return nullptr;
        if (form.IsRim) {
            // At 12 pixels per em, 0.08 em is only 0.96 pixels, so the least rim of 1.25 pixels is
            // taken, which is 80 parts. At 20 it is 1.6 pixels, or 102 parts.
            const FT_Pos rim = std::lround(std::max(pixelsPerEm * RimInEms, ThinnestRimInPixels) * Subpixels);
            FT_Outline_Embolden(&face_->glyph->outline, 2 * rim);  // grows to the right and up only
            FT_Outline_Translate(&face_->glyph->outline, -rim, -rim);
        }
        return face_->glyph;
    }

private:
    static FT_Face Open(FT_Library library, const char* file) {
        FT_Face face = nullptr;
        if (FT_New_Face(library, file, 0, &face) == 0) return face;
        Log::Error("The font {} cannot be read, so its texts stay empty. tools/setup installs it.", file);
        return nullptr;
    }

    void Fill(std::u32string_view letters) {
        // Clearing also drops the content type, direction, language and script, so they are set
        // again for each text.
        hb_buffer_clear_contents(buffer_.get());
        hb_buffer_set_content_type(buffer_.get(), HB_BUFFER_CONTENT_TYPE_UNICODE);
        for (unsigned i = 0; i < letters.size(); ++i) {
            const bool isBlank = letters[i] == '\n' || letters[i] == '\r' || letters[i] == '\t';
            // Line breaks and tabs become spaces and other control characters a box, so none
            // vanishes. The index i goes along as the cluster, which Shape hands out as Letter; a
            // ligature carries the lowest index of its letters.
            hb_buffer_add(buffer_.get(), isBlank ? U' ' : letters[i] < U' ' ? BoxLetter : letters[i], i);
        }
        hb_buffer_set_direction(buffer_.get(), HB_DIRECTION_LTR);  // the fonts have no script that runs the other way
        hb_buffer_set_language(buffer_.get(), english_);
        // Fills in only what is still unset, here the script.
        hb_buffer_guess_segment_properties(buffer_.get());
    }

    Handle<FT_FaceRec, FT_Done_Face> face_;
    Handle<hb_font_t, hb_font_destroy> shaper_;
    Handle<hb_buffer_t, hb_buffer_destroy> buffer_{hb_buffer_create()};
    hb_language_t english_ = hb_language_from_string("en", -1);
};

// Shared by all peers: nothing in it depends on which of them asks.
struct FontShelf {
    // Declared before the fonts so that it is destroyed after them: their faces must be released
    // while the library still lives.
    Handle<FT_LibraryRec_, FT_Done_FreeType> Library;
    std::optional<Font> Fonts[std::size(FontFiles)];
    std::map<std::tuple<Typeface, uint32_t, bool>, std::vector<Contour>> Contours;

    Font& operator[](Typeface face) {
        std::optional<Font>& font = Fonts[static_cast<size_t>(face)];
        // A font whose file could not be read also fills its place, so it is neither opened nor
        // reported a second time.
        if (font) return *font;
        if (FT_Library library = nullptr; !Library && FT_Init_FreeType(&library) == 0) Library.reset(library);
        return font.emplace(Library.get(), FontFiles[static_cast<size_t>(face)]);
    }
};

// Hold this around each use of Shelf() and of what it returns. It cannot be locked twice by one
// thread, so functions that lock it must not call each other.
std::mutex shelfLock;
FontShelf& Shelf() {
    static FontShelf shelf;
    return shelf;
}

// Turns the curves of an outline into short straight pieces.
struct Flattener {
    static constexpr float PixelsPerEm = 512;
    static constexpr int PiecesOfACurve = 6;
    std::vector<Contour> Contours;

    // Outlines come in 64ths of a pixel at 512 pixels per em, so 16384 becomes 0.5 em.
    static Vec2 InEms(const FT_Vector* point) { return Vec2(point->x, point->y) / (PixelsPerEm * Subpixels); }
    int Begin(const FT_Vector* point) {
        Contours.push_back({InEms(point)});
        return 0;
    }
    // De Casteljau's algorithm, from the last point of the contour.
    int Curve(std::initializer_list<const FT_Vector*> controls) {
        // A copy, as the push_back below may move the points of the contour. `controls` ends with
        // the target, so one point means a straight line, two a quadratic and three a cubic curve.
        const Vec2 start = Contours.back().back();
        const int pieces = controls.size() == 1 ? 1 : PiecesOfACurve;
        for (int piece = 1; piece <= pieces; ++piece) {
            // Filled anew for each piece, since the loop below overwrites it.
            std::array<Vec2, 4> points{start};
            std::ranges::transform(controls, &points[1], InEms);
            const float along = static_cast<float>(piece) / static_cast<float>(pieces);
            // Each round blends neighbours and leaves one point fewer. Halfway along a quadratic
            // curve with the heights 0, 1, 1 the first round gives 0.5, 1 and the second 0.75.
            for (size_t left = controls.size(); left > 0; --left) {
                for (size_t i = 0; i < left; ++i) points[i] += (points[i + 1] - points[i]) * along;
            }
            Contours.back().push_back(points[0]);
        }
        return 0;
    }
};

std::vector<Contour> Flatten(FT_Outline& outline) {
    using Point = const FT_Vector*;
    // FreeType takes plain function pointers, so the lambdas capture nothing and get the Flattener
    // as `self`. The shift and delta left out are zero, which passes coordinates on unchanged.
    const FT_Outline_Funcs steps{
        .move_to = [](Point to, void* self) { return static_cast<Flattener*>(self)->Begin(to); },
        .line_to = [](Point to, void* self) { return static_cast<Flattener*>(self)->Curve({to}); },
        .conic_to =
            [](Point a, Point to, void* self) {
                return static_cast<Flattener*>(self)->Curve({a, to});
            },
        .cubic_to =
            [](Point a, Point b, Point to, void* self) {
                return static_cast<Flattener*>(self)->Curve({a, b, to});
            },
    };
    Flattener flattener;
    FT_Outline_Decompose(&outline, &steps, &flattener);
    // A member of a local is not moved by itself on return; without this the contours would be
    // copied.
    return std::move(flattener.Contours);
}

}  // namespace

GlyphRun ShapeLetters(std::u32string_view letters, Typeface face, Digits digits) {
    const std::scoped_lock lock(shelfLock);
    Font& font = Shelf()[face];
    GlyphRun run = font.Shape(letters, digits);
    const bool isUnknownIcon = face == Typeface::Icons && run.Glyphs.size() > 1;  // a known name is one ligature
    return isUnknownIcon ? font.Shape(BoxIcon, digits) : run;
}

GlyphImage RasterizeGlyph(const GlyphForm& form, float pixelsPerEm, float shift) {
    const std::scoped_lock lock(shelfLock);
    const FT_Int32 hinting = form.Face == Typeface::Icons ? FT_LOAD_NO_HINTING : FT_LOAD_TARGET_LIGHT;
    const FT_GlyphSlot glyph = Shelf()[form.Face].Load(form, pixelsPerEm, hinting);
    if (!glyph) return {};
    // Must come between loading, which hints the outline, and rendering. A shift of a third of a
    // pixel is 21 parts.
    FT_Outline_Translate(&glyph->outline, std::lround(shift * Subpixels), 0);
    // A blank such as the space has no pixels and gives an empty image, just as a failure does.
    if (FT_Render_Glyph(glyph, FT_RENDER_MODE_NORMAL) != 0 || !glyph->bitmap.buffer) return {};

    const FT_Bitmap& bitmap = glyph->bitmap;
    GlyphImage image{.Size = Int2(bitmap.width, bitmap.rows), .UpperLeft = {glyph->bitmap_left, glyph->bitmap_top}};
    for (int row = 0; row < image.Size.y; ++row) {
        // Rows may be padded, so they lie `pitch` bytes apart and are copied one at a time. The
        // bitmap belongs to the slot and would not outlast the next load.
        const uint8_t* first = bitmap.buffer + row * bitmap.pitch;
        image.Coverage.insert(image.Coverage.end(), first, first + image.Size.x);
    }
    return image;
}

const std::vector<Contour>& ContoursOf(const GlyphForm& form) {
    const std::scoped_lock lock(shelfLock);
    // Nodes of a map stay where they are when others are added, so the reference outlives the
    // lock; an entry is not changed after this call. A glyph that cannot be read is kept as an
    // empty list.
    const auto [entry, isNew] = Shelf().Contours.try_emplace({form.Face, form.Index, form.IsRim});
    if (!isNew) return entry->second;
    // The key has no size, so one outline serves them all and is not hinted for any. At 512 pixels
    // per em the least rim does not matter: 0.08 em is already about 41 pixels.
    const FT_GlyphSlot glyph = Shelf()[form.Face].Load(form, Flattener::PixelsPerEm, FT_LOAD_NO_HINTING);
    if (glyph) entry->second = Flatten(glyph->outline);
    return entry->second;
}

int LoadedFontCount() {
    const std::scoped_lock lock(shelfLock);
    // Counts the places filled by a first use, and opens nothing itself.
    return static_cast<int>(std::ranges::count_if(Shelf().Fonts, [](const auto& font) { return font.has_value(); }));
}

}  // namespace engine
