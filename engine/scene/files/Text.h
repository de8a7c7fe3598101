#pragma once

#include <charconv>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>

#include <fmt/core.h>

// The text form of content: one thing a line, what belongs to it below and indented. Nothing opens or closes, so that a
// broken line costs only itself and what lies below it.
//
//     maxSpeed 60
//     lanes
//       - width 3.5
//         speed 50
//       -
//     name "High Street"
namespace engine {

class Object;
namespace detail {
struct ReferenceAccess;
}

class TextWriter {
public:
    void Begin(int depth) { text_.clear(), depth_ = depth; }  // another text, with the depth of its first line

    // Writes the word that names the target, or says why it cannot and writes "none".
    std::function<void(Object& target, const detail::ReferenceAccess& access)> SaveReference;

    // Starts a line.
    void Line(std::string_view word);
    // An item of a list: a dash, and the item's first line behind it.
    void Item();
    void EndItem() { afterDash_ = false; }
    // Further words of the line.
    void Word(std::string_view word);
    void Quoted(std::string_view text);
    template <typename T>
    void Number(T value) {
        char digits[32];
        const auto end = std::to_chars(digits, digits + sizeof digits, value).ptr;
        Word({digits, static_cast<size_t>(end - digits)});
    }
    void Indent() { ++depth_; }
    void Unindent() { --depth_; }
    const std::string& Text() const { return text_; }
    std::string Take() { return std::move(text_); }

private:
    void StartLine();
    std::string text_;
    int depth_ = 0;
    bool afterDash_ = false;
};

class TextReader {
public:
    // Null, after a report, when nothing has that name.
    std::function<Object*(std::string_view word, const detail::ReferenceAccess& access)> FindReference;

    // `file` names the text in log lines. The text must outlive the reader.
    TextReader(std::string_view text, std::string file);

    // The lines directly below the present one:   for (auto lines = in.Below(); in.Next(lines);) ...
    // Whatever a visitor leaves unread of a line, or below it, is reported and skipped.
    struct Block {
        int Column;       // of the line that they belong to
        int Child = -1;   // of the present one
        bool OnSameLine;  // the first follows a dash
    };
    Block Below() const { return {column_, -1, afterDash_ && !AtEnd()}; }
    Block Everything() const { return {-1, -1, false}; }
    bool Next(Block& block);
    bool Item();  // reads the dash of an item; reports when there is none

    // The next word of the line, without its quotes; empty at the end. Good until the next call.
    std::string_view Word();
    std::string_view Rest() const { return {at_, static_cast<size_t>(lineEnd_ - at_)}; }  // of the line, not yet read
    bool AtEnd() const { return at_ == lineEnd_; }
    void Skip() { GiveUpLine(); }  // what is left of the line, and what lies below it, in silence

    template <typename T>
    bool Number(T& value, std::string_view expected) {
        const std::string_view word = Word();
        T read{};
        const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), read);
        if (error != std::errc() || end != word.data() + word.size() || quoted_ || word.empty()) return Misfit(word, expected);
        value = read;
        return true;
    }

    // Remembers a line, to read what lies below it later.
    struct Mark {
        const char* LineStart;
        const char* At;
        const char* LineEnd;
        int Line;
        int Column;
    };
    Mark Here() const { return {lineStart_, at_, lineEnd_, line_, column_}; }
    void Return(const Mark& mark);

    // Logs file, line and field, and gives up the rest of the line. After too many, the rest is only counted.
    // Always false, for `return in.Report(...)`.
    template <typename... Arguments>
    bool Report(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
        return ReportAt(line_, format, fmt::make_format_args(arguments...));
    }
    bool ReportAt(int line, fmt::string_view format, fmt::format_args arguments);
    bool Misfit(std::string_view word, std::string_view expected);
    std::string_view Field;  // being read, for log lines
    int Line() const { return line_; }

private:
    void FindNextLine(const char* start, int line);
    void StartNextLine();
    std::string_view Decode(std::string_view quoted);
    void GiveUpLine() { at_ = lineEnd_, skipping_ = true; }

    std::string file_;
    const char* end_;
    const char* lineStart_;
    const char* at_;                   // the next word of the present line
    const char* lineEnd_;              // without trailing blanks
    const char* nextStart_ = nullptr;  // the next line that has words; null when there is none
    int line_ = 0, nextLine_ = 0;
    int column_ = -1, nextColumn_ = -1;
    bool afterDash_ = false;
    bool quoted_ = false;
    bool skipping_ = false;  // the present line was given up
    int problems_ = 0;
    std::string decoded_;
};

}  // namespace engine
