#include "engine/render/Font.h"

namespace engine {
namespace {

// Each glyph is drawn on a grid. Strokes are separated by spaces, points are two digits (0-9, a-g), x and y.
// Capitals reach from 4 to g, small letters to c, tails down to 0.
// A plain stroke has corners; ~ starts a curve that is drawn towards its inner points, o a closed one.
// A point given twice is a corner within a curve.
constexpr std::string_view Drawings[] = {
    /*   */ "",
    /* ! */ "0g08 0405",
    /* " */ "0g0d 3g3d",
    /* # */ "2g14 6g54 0c7c 0878",
    /* $ */ "~7d7g0g0a7a740407 4g44",
    /* % */ "058f o0c3c3g0g o54848858",
    /* & */ "~841c1g6g6c09045489",
    /* ' */ "0g0d",
    /* ( */ "~3g0d0633",
    /* ) */ "~0g3d3603",
    /* * */ "3g3a 0e6c 0c6e",
    /* + */ "0969 363c",
    /* , */ "1502",
    /* - */ "0959",
    /* . */ "0405",
    /* / */ "036g",
    /* 0 */ "o04747g0g",
    /* 1 */ "1d4g44 1474",
    /* 2 */ "~0d0g7g7b040474",
    /* 3 */ "~0e0g7g7a3a ~3a7a740406",
    /* 4 */ "5g07 0777 5g54",
    /* 5 */ "6g1g0a ~0a2b7b740406",
    /* 6 */ "o04747b0b ~6g0f08",
    /* 7 */ "0g7g 7g24",
    /* 8 */ "o1a6a6g1g o04747a0a",
    /* 9 */ "o09797g0g ~7c7514",
    /* : */ "0405 0a0b",
    /* ; */ "1502 1a1b",
    /* < */ "6c0864",
    /* = */ "0b6b 0767",
    /* > */ "0c6804",
    /* ? */ "~0d0g6g6b3a38 3435",
    /* @ */ "o48888c4c ~8c8878c8cg0g04a4",
    /* A */ "044g 4g84 1878",
    /* B */ "040g ~0g4g7g7a4a0a ~0a4a8a844404",
    /* C */ "~8d7g0g047487",
    /* D */ "040g ~0g3g8g843404",
    /* E */ "7g0g0474 0a6a",
    /* F */ "7g0g04 0a6a",
    /* G */ "~8d7g0g0484898959",
    /* H */ "040g 848g 0a8a",
    /* I */ "040g",
    /* J */ "~6g69640407",
    /* K */ "040g 7g08 2a74",
    /* L */ "0g0464",
    /* M */ "040g 0g58 58ag aga4",
    /* N */ "040g 0g84 848g",
    /* O */ "o04949g0g",
    /* P */ "040g ~0g4g8g894909",
    /* Q */ "o04949g0g 6793",
    /* R */ "040g ~0g4g8g894909 4984",
    /* S */ "~7d7g0g0a7a740407",
    /* T */ "0g8g 4g44",
    /* U */ "~0g090484898g",
    /* V */ "0g44 448g",
    /* W */ "0g34 346e 6e94 94cg",
    /* X */ "0g84 048g",
    /* Y */ "0g498g 4944",
    /* Z */ "0g8g 8g04 0484",
    /* [ */ "3g0g0333",
    /* \ */ "0g63",
    /* ] */ "0g3g3303",
    /* ^ */ "0c3g6c",
    /* _ */ "0272",
    /* ` */ "0g2d",
    /* a */ "~0b2c6c6864 ~693909044466",
    /* b */ "0g04 o04747c0c",
    /* c */ "~6a6c0c046466",
    /* d */ "7g74 o04747c0c",
    /* e */ "~0878787c0c046476",
    /* f */ "~5g2g2b24 0c5c",
    /* g */ "o04747c0c ~7c74701001",
    /* h */ "0g04 ~080c6c6964",
    /* i */ "0c04 0f0g",
    /* j */ "~2c242000 2f2g",
    /* k */ "0g04 6c07 2964",
    /* l */ "~0g060424",
    /* m */ "0c04 ~080c5c5954 ~585caca9a4",
    /* n */ "0c04 ~080c6c6964",
    /* o */ "o04747c0c",
    /* p */ "0c00 o04747c0c",
    /* q */ "7c70 o04747c0c",
    /* r */ "0c04 ~080c4c",
    /* s */ "~6a6c0c0868640406",
    /* t */ "~2f272454 0c5c",
    /* u */ "~0c07046468 6c64",
    /* v */ "0c34 346c",
    /* w */ "0c34 345b 5b74 74ac",
    /* x */ "0c64 046c",
    /* y */ "0c34 6c20",
    /* z */ "0c6c 6c04 0464",
    /* { */ "4g2g2b0a292343",
    /* | */ "0g02",
    /* } */ "0g2g2b4a292303",
    /* ~ */ "~090b3b39696b",
    /* ? */ "04747g0g04",
};

float Digit(char c) { return static_cast<float>(c <= '9' ? c - '0' : c - 'a' + 10); }

std::vector<Vec2> Curve(const std::vector<Vec2>& points, bool closed) {
    constexpr int Steps = 5;
    std::vector<Vec2> curve;
    const size_t count = points.size();
    const auto bend = [&](Vec2 from, Vec2 towards, Vec2 to) {
        for (int step = 0; step < Steps; ++step) {
            const float t = static_cast<float>(step) / Steps;
            curve.push_back((1 - t) * (1 - t) * from + 2 * t * (1 - t) * towards + t * t * to);
        }
    };
    if (closed) {
        for (size_t i = 0; i < count; ++i) {
            const Vec2 before = points[(i + count - 1) % count], after = points[(i + 1) % count];
            bend((before + points[i]) * 0.5f, points[i], (points[i] + after) * 0.5f);
        }
        curve.push_back(curve.front());
    } else {
        for (size_t i = 1; i + 1 < count; ++i) {
            const Vec2 from = i == 1 ? points[0] : (points[i - 1] + points[i]) * 0.5f;
            bend(from, points[i], i + 2 == count ? points[i + 1] : (points[i] + points[i + 1]) * 0.5f);
        }
        curve.push_back(points.back());
    }
    curve.erase(std::unique(curve.begin(), curve.end()), curve.end());
    return curve;
}

Glyph Read(std::string_view drawing) {
    Glyph glyph;
    while (!drawing.empty()) {
        std::string_view stroke = drawing.substr(0, drawing.find(' '));
        drawing.remove_prefix(std::min(drawing.size(), stroke.size() + 1));
        const char kind = stroke[0];
        if (kind == '~' || kind == 'o') stroke.remove_prefix(1);
        std::vector<Vec2> points;
        for (size_t i = 0; i + 1 < stroke.size(); i += 2) {
            points.push_back(Vec2(Digit(stroke[i]), Digit(stroke[i + 1]) - 4) / 12.0f);
            glyph.Width = std::max(glyph.Width, points.back().x);
        }
        glyph.Strokes.push_back(kind == '~' || kind == 'o' ? Curve(points, kind == 'o') : points);
    }
    if (glyph.Strokes.empty()) glyph.Width = 0.3f;
    return glyph;
}

}  // namespace

const Glyph& GlyphOf(char letter) {
    static const std::vector<Glyph> glyphs = [] {
        std::vector<Glyph> all;
        for (const std::string_view drawing : Drawings) all.push_back(Read(drawing));
        return all;
    }();
    const auto index = static_cast<size_t>(static_cast<unsigned char>(letter) - ' ');
    return glyphs[std::min(index, glyphs.size() - 1)];
}

float TextWidth(std::string_view text) {
    float width = text.empty() ? 0 : -GlyphGap;
    for (const char letter : text) width += GlyphOf(letter).Width + GlyphGap;
    return width;
}

}  // namespace engine
