#pragma once

#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace engine::script {

// A line makes no sense.
struct Mistake : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// Takes a line apart from left to right. Blanks part words; a text stands in double quotes, with \" and \\ in it;
// # begins a comment. What is asked for and not there throws a Mistake.
class Words {
public:
    explicit Words(std::string_view line);

    size_t Left() const { return words_.size() - next_; }
    bool IsText() const { return Left() > 0 && words_[next_].IsQuoted; }
    bool Take(std::string_view word);  // only if it comes next

    std::string Word(std::string_view what);  // with or without quotes
    std::string Text(std::string_view what);
    float Number(std::string_view what, float least, float most);
    bool TakePercent();  // takes the sign off the next word, if it ends in one
    void ExpectEnd() const;

private:
    struct One {
        std::string Letters;
        bool IsQuoted = false;
    };
    std::vector<One> words_;
    size_t next_ = 0;
};

}  // namespace engine::script
