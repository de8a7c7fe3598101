#pragma once

#include "engine/scene/Component.h"
#include "game/Game.h"

#include <deque>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace game {

// The lines that civilians say, from files of the content folder. After a header, each line of a file is
//
//     speaker,addressee,category,what is said
class CsvReaderDialogue final : public Component {
public:
    std::vector<std::string> dialogueCsvs;  // with their endings

    void LoadDialogueFromCsv(std::string_view text);
    // None when there is nothing to say, which the log hears once.
    std::optional<std::string> GetRandomDialogue(std::string_view speaker, std::string_view addressee,
                                                 std::string_view category);

    void OnStart() override;

private:
    std::map<std::string, std::vector<std::string>> lines_;  // by the first three fields, with commas between them
    std::deque<std::string> lately_;                         // what others may still be saying
};

}  // namespace game
