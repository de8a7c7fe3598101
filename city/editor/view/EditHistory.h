#pragma once

#include <optional>
#include <string>
#include <vector>

namespace city {

// The scene before each change, as its file would have had it.
class EditHistory {
public:
    void Remember(std::string scene);  // a change begins
    // What the scene goes back to, or forward again. None when there is nothing. `now` is what it is.
    std::optional<std::string> Undo(const std::string& now) { return Step(before_, after_, now); }
    std::optional<std::string> Redo(const std::string& now) { return Step(after_, before_, now); }

    std::optional<std::string> GiveUp();  // the last change, for good

private:
    using Scenes = std::vector<std::string>;
    static std::optional<std::string> Step(Scenes& from, Scenes& to, const std::string& now);

    Scenes before_, after_;
};

}  // namespace city
