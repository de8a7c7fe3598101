/*
 * Writes and reads the indented text form of content. The writer tracks depth, and whether a dash
 * was just written, so that an item's first line goes behind it. The reader always knows the next
 * line that has words: FindNextLine looks for it, StartNextLine makes it the present one, and Next
 * compares its column with the block's to tell whether it belongs there. A report gives up the
 * present line, and reading goes on after what lies below it.
 */
#include "engine/scene/files/Text.h"

#include "engine/base/Log.h"
#include "engine/scene/Misfit.h"

#include <cstring>

namespace engine {

namespace {

constexpr int DeepestColumn = 512;  // bounds the recursion of whatever reads a file
constexpr int MostReports = 50;

bool IsBlank(char c) { return c == ' ' || c == '\t' || c == '\r'; }

}  // namespace

void TextWriter::StartLine() {
    // The newline goes before a line, not after it, so the text neither begins nor ends with one.
    if (!text_.empty()) text_ += '\n';
    text_.append(static_cast<size_t>(depth_) * 2, ' ');
}

void TextWriter::Line(std::string_view word) {
    if (afterDash_) return Word(word);
    StartLine();
    text_ += word;
}

void TextWriter::Item() {
    // A list within a list gives "- - 5". Word clears afterDash_, so it has to be set again for
    // the inner item.
    if (afterDash_) return Word("-"), void(afterDash_ = true);
    StartLine();
    text_ += '-';
    afterDash_ = true;
}

void TextWriter::Word(std::string_view word) {
    text_ += ' ';
    text_ += word;
    afterDash_ = false;
}

void TextWriter::Quoted(std::string_view text) {
    static constexpr char Hex[] = "0123456789abcdef";
    std::string quoted = "\"";
    for (const char c : text) {
        if (c == '"' || c == '\\') {
            quoted += '\\';
            quoted += c;
        } else if (c == '\n') {
            quoted += "\\n";
        } else if (static_cast<unsigned char>(c) < 0x20) {
            // A tab, 9, becomes \x09: 9 >> 4 is 0 and 9 & 15 is 9. Bytes from 0x80 up are not
            // escaped, so UTF-8 passes unchanged.
            quoted += "\\x";
            quoted += Hex[c >> 4];
            quoted += Hex[c & 15];
        } else {
            quoted += c;
        }
    }
    quoted += '"';
    Word(quoted);
}

TextReader::TextReader(std::string_view text, std::string file)
    : file_(std::move(file)), end_(text.data() + text.size()), lineStart_(text.data()), at_(lineStart_), lineEnd_(lineStart_) {
    constexpr std::string_view ByteOrderMark = "\xEF\xBB\xBF";  // some editors begin a UTF-8 file with it
    if (text.starts_with(ByteOrderMark)) text.remove_prefix(ByteOrderMark.size());
    FindNextLine(text.data(), 1);
}

// Skips lines that are blank or begin with //, but counts them, so that reports give the right
// line. A tab is one column, like a space.
void TextReader::FindNextLine(const char* start, int line) {
    for (; start < end_; ++line) {
        const char* word = start;
        while (word < end_ && IsBlank(*word)) ++word;
        const bool empty = word == end_ || *word == '\n' || (*word == '/' && word + 1 < end_ && word[1] == '/');
        if (!empty) {
            nextStart_ = start;
            nextLine_ = line;
            // An indent of 9000 is kept as 513, which fits an int and is still too deep for Next.
            nextColumn_ = static_cast<int>(std::min<ptrdiff_t>(word - start, DeepestColumn + 1));
            return;
        }
        const void* newLine = std::memchr(word, '\n', static_cast<size_t>(end_ - word));
        start = newLine ? static_cast<const char*>(newLine) + 1 : end_;
    }
    nextStart_ = nullptr;
}

// Only for a nextStart_ that is not null.
void TextReader::StartNextLine() {
    lineStart_ = nextStart_;
    line_ = nextLine_;
    column_ = nextColumn_;
    at_ = lineStart_ + column_;
    const void* newLine = std::memchr(at_, '\n', static_cast<size_t>(end_ - at_));
    lineEnd_ = newLine ? static_cast<const char*>(newLine) : end_;
    // Must come before the trimming below, which moves lineEnd_ away from the newline.
    FindNextLine(newLine ? lineEnd_ + 1 : end_, line_ + 1);
    while (lineEnd_ > at_ && IsBlank(lineEnd_[-1])) --lineEnd_;
    afterDash_ = skipping_ = false;
}

// Makes the marked line the next one and starts it again, which also restores the look-ahead to
// the lines below it. The column comes from the mark, as Next may have moved it behind a dash.
void TextReader::Return(const Mark& mark) {
    lineStart_ = nextStart_ = mark.LineStart;
    nextLine_ = mark.Line;
    nextColumn_ = mark.Column;
    StartNextLine();
    at_ = mark.At;
}

bool TextReader::Next(Block& block) {
    // For "  - width 3.5" the block's Column is 2, and the first child starts where at_ stands, at
    // column 4. A line "    speed 50" below then has the same column and is the next child.
    if (block.OnSameLine) {
        block.OnSameLine = afterDash_ = false;
        block.Child = column_ = static_cast<int>(at_ - lineStart_);
        return true;
    }
    // A line that was reported or skipped is already at its end, so it gives no second report
    // here.
    if (!AtEnd()) Report("the line should end before '{}'", Rest().substr(0, 40));
    while (nextStart_ && nextColumn_ > block.Column) {
        // With children at column 4, a line at column 6 belongs to a child that did not read it.
        const bool stray = block.Child >= 0 && nextColumn_ > block.Child;
        // Read before StartNextLine clears it. GiveUpLine sets it again, so a run of stray lines
        // gives one report, or none below a line that was already given up.
        const bool silent = skipping_;
        StartNextLine();
        if (stray || column_ > DeepestColumn) {
            if (!silent) Report("{}", stray ? "nothing can lie below the line before" : "nested too deeply");
            GiveUpLine();
            if (!stray) block.Child = DeepestColumn;
            continue;
        }
        block.Child = column_;
        return true;
    }
    return false;
}

bool TextReader::Item() {
    // The dash must stand alone: "-5" is a word, not an item.
    if (at_ == lineEnd_ || *at_ != '-' || (at_ + 1 != lineEnd_ && !IsBlank(at_[1]))) return Misfit(Word(), "an item ('- ...')");
    Word();
    afterDash_ = true;
    return true;
}

std::string_view TextReader::Word() {
    // Tells a quoted empty text from the end of the line, as both give an empty word.
    quoted_ = false;
    afterDash_ = false;
    if (at_ == lineEnd_) return {};
    const char* start = at_;
    std::string_view word;
    if (*at_ == '"') {
        quoted_ = true;
        bool plain = true;
        for (++start, ++at_; at_ < lineEnd_ && *at_ != '"'; ++at_) {
            // Steps over the character behind a backslash, so that \" does not end the text.
            if (*at_ == '\\' && at_ + 1 < lineEnd_) plain = false, ++at_;
        }
        word = {start, static_cast<size_t>(at_ - start)};
        if (at_ == lineEnd_) {
            Report("a text has no closing quote");
        } else {
            ++at_;
        }
        if (!plain) word = Decode(word);
    } else {
        while (at_ < lineEnd_ && !IsBlank(*at_)) ++at_;
        word = {start, static_cast<size_t>(at_ - start)};
    }
    while (at_ < lineEnd_ && IsBlank(*at_)) ++at_;
    return word;
}

// Undoes what Quoted writes: \x41 becomes "A". Without two hex digits, as in \xZ1, only the
// backslash is dropped, which leaves "xZ1". A backslash at the very end stays.
std::string_view TextReader::Decode(std::string_view quoted) {
    decoded_.clear();
    for (size_t i = 0; i < quoted.size(); ++i) {
        if (quoted[i] != '\\' || i + 1 == quoted.size()) {
            decoded_ += quoted[i];
            continue;
        }
        const char code = quoted[++i];
        unsigned byte = 0;
        if (code == 'n') {
            decoded_ += '\n';
        } else if (code == 'x' && i + 2 < quoted.size() &&
                   std::from_chars(&quoted[i + 1], &quoted[i + 1] + 2, byte, 16).ptr == &quoted[i + 1] + 2) {
            decoded_ += static_cast<char>(byte);
            i += 2;
        } else {
            decoded_ += code;
        }
    }
    return decoded_;
}

bool TextReader::Misfit(std::string_view word, std::string_view expected) {
    if (word.empty() && !quoted_) return Report("{} expected", expected);
    return Report("{} expected, not '{}'", expected, word.substr(0, 40));
}

bool TextReader::ReportAt(int line, fmt::string_view format, fmt::format_args arguments) {
    // Comes before the count, so that a line is given up even when its problem is no longer
    // logged. The 50th problem is logged along with the closing notice.
    GiveUpLine();
    if (++problems_ > MostReports) return false;
    const std::string text = fmt::vformat(format, arguments);
    Log::Warning("{}:{}: {}{}{}", file_, line, Field, Field.empty() ? "" : ": ", text);
    if (problems_ == MostReports) Log::Warning("{}: further problems are not listed", file_);
    return false;
}

// The complaint is passed as an argument, not as the format, so braces in it are printed as they
// are.
bool ReportMisfit(TextReader& in, std::string_view complaint) { return in.Report("{}", complaint); }

}  // namespace engine
