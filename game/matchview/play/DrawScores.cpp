#include "engine/base/Screen.h"
#include "engine/ui/OnScreen.h"
#include "engine/ui/OneFrame.h"
#include "engine/ui/Theme.h"
#include "game/matchview/play/MPScoreBoard.h"

namespace game {

namespace {

// Places count from the upper left, in canvas units.
class Board {
public:
    const ui::Theme& Theme = ui::Theme::Current();
    const Vec2 Pixels{Screen::Size()};
    const float Scale = ui::ScreenScale();
    const Vec2 Size = Pixels / Scale;

    void Fill(Vec2 at, Vec2 size, const Color& color) const {
        const Vec2 low(at.x, Size.y - at.y - size.y);
        ui::ShowImage({low * Scale, (low + size) * Scale}, {.color = color});
    }
    // In the middle of a line that begins there.
    void Write(Vec2 at, const std::string& text, float size, float pivot, ui::Tone tone = ui::Tone::Text) const {
        ui::ShowLabel(Vec2(at.x, Size.y - at.y - LineHeight() / 2) * Scale,
                      {.text = text, .color = Theme.Of(tone), .size = size}, {pivot, 0.5f});
    }
    float LineHeight() const { return Theme.iconSize + Theme.smallGap; }
};

void DrawTable(const Board& board, Vec2 at, float width, const ScoreTable& table, const std::vector<std::string>& statNames) {
    const ui::Theme& theme = board.Theme;
    const float line = board.LineHeight(), left = at.x + theme.gap, right = at.x + width - theme.gap;
    const float column = (width - theme.fieldWidth) / static_cast<float>(std::max<size_t>(statNames.size(), 1));
    const auto cellEnd = [&](size_t cell) { return right - column * static_cast<float>(statNames.size() - cell); };
    if (!table.Team.empty()) {
        constexpr float Dark = 0.35f;
        const Color& color = table.TeamColor;
        board.Fill(at, {width, 1.5f * line}, {color.R * Dark, color.G * Dark, color.B * Dark, 0.75f});
        const float middle = at.y + line / 4, isOdd = static_cast<float>(table.TeamNumber % 2);
        // The scores of two teams stand side by side.
        board.Write({isOdd ? left : right, middle}, table.Team, theme.headingSize, 1 - isOdd);
        if (!table.Standing.empty()) board.Write({at.x + width / 2, middle}, table.Standing, theme.textSize, 0.5f);
        if (table.Score) board.Write({isOdd ? right : left, middle}, std::to_string(*table.Score), theme.titleSize, isOdd);
        at.y += 1.5f * line;
    }
    board.Fill(at, {width, board.Size.y - at.y - theme.largeGap}, ui::WithOpacity(theme.panel, 0.5f));
    board.Write({left, at.y}, "Name", theme.noteSize, 0, ui::Tone::Note);
    for (size_t i = 0; i < statNames.size(); ++i)
        board.Write({cellEnd(i + 1), at.y}, statNames[i], theme.noteSize, 1, ui::Tone::Note);
    for (const ScoreRow& row : table.Rows) {
        at.y += line;
        board.Fill(at, {width, line}, ui::WithOpacity(row.IsLocal ? theme.blue : theme.control, row.IsEven ? 0.3f : 0.5f));
        for (size_t i = 0; i < row.Cells.size(); ++i)
            board.Write({i == 0 ? left : cellEnd(i), at.y}, row.Cells[i], theme.textSize, i == 0 ? 0.0f : 1.0f);
    }
}

}  // namespace

void DrawScores(const std::vector<ScoreTable>& tables, const std::vector<std::string>& statNames) {
    const Board board;
    const ui::Theme& theme = board.Theme;
    const float all = std::min(board.Size.x, theme.widestPage) - 2 * theme.largeGap, count = static_cast<float>(tables.size());
    const float width = (all - theme.gap * (count - 1)) / count;
    const float top = theme.mapSize + 2 * theme.largeGap;  // below the clock and the map
    Vec2 at{(board.Size.x - all) / 2, top};
    for (const ScoreTable& table : tables) {
        DrawTable(board, at, width, table, statNames);
        at.x += width + theme.gap;
    }
}

}  // namespace game
