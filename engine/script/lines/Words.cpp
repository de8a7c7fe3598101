/*
 * Splits a line into words at once and then hands them out from left to right. Each word remembers
 * whether it was quoted, which is how a text is told from a verb or a number. Errors leave as a
 * Mistake, which Script::Add logs with the place of the line.
 */
#include "engine/script/lines/Words.h"

#include <fmt/core.h>

#include <charconv>

namespace engine::script {

namespace {

constexpr std::string_view Blanks = " \t";

std::string TakeQuoted(std::string_view& line) {
    std::string text;
    for (size_t i = 1; i < line.size(); ++i) {
        if (line[i] == '"') {
            // The closing quote goes too, and no blank need follow it: "a"b gives two words.
            line.remove_prefix(i + 1);
            return text;
        }
        // The sign after a backslash is taken as it is, so an escaped quote does not end the text.
        if (line[i] == '\\' && i + 1 < line.size()) ++i;
        text += line[i];
    }
    throw Mistake("the closing quote is missing");
}

std::string TakeBare(std::string_view& line) {
    const size_t end = std::min(line.find_first_of(Blanks), line.size());
    return std::string(std::exchange(line, line.substr(end)).substr(0, end));
}

}  // namespace

Words::Words(std::string_view line) {
    while (true) {
        line.remove_prefix(std::min(line.find_first_not_of(Blanks), line.size()));
        // Only at the start of a word: a#b is one word, and a # in quotes is text.
        if (line.empty() || line.front() == '#') return;
        const bool isQuoted = line.front() == '"';
        words_.push_back({isQuoted ? TakeQuoted(line) : TakeBare(line), isQuoted});
    }
}

bool Words::Take(std::string_view word) {
    const bool isNext = Left() > 0 && !IsText() && words_[next_].Letters == word;
    next_ += isNext;
    return isNext;
}

std::string Words::Word(std::string_view what) {
    if (Left() == 0) throw Mistake(fmt::format("{} is missing", what));
    return words_[next_++].Letters;
}

std::string Words::Text(std::string_view what) {
    if (Left() > 0 && !IsText()) throw Mistake(fmt::format("{} must stand in double quotes", what));
    return Word(what);
}

float Words::Number(std::string_view what, float least, float most) {
    const std::string word = Word(what);
    float number = 0;
    const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), number);
    // All of the word must be used, so 12px is refused. The range is tested in the negative
    // because from_chars accepts nan, which fails both comparisons.
    if (error != std::errc() || end != word.data() + word.size() || !(number >= least && number <= most))
        throw Mistake(fmt::format("{} must be a number from {} to {}, not \"{}\"", what, least, most, word));
    return number;
}

bool Words::TakePercent() {
    if (Left() == 0 || !words_[next_].Letters.ends_with('%')) return false;
    // The word stays next in line, now without its sign: 50% becomes 50 for Number to read.
    words_[next_].Letters.pop_back();
    return true;
}

void Words::ExpectEnd() const {
    if (Left() > 0) throw Mistake(fmt::format("\"{}\" is one word too many", words_[next_].Letters));
}

}  // namespace engine::script
