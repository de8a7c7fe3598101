#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/scene/Describe.h"
#include "engine/ui/Elements.h"
#include "game/civilians/CsvReaderDialogue.h"
#include "game/civilians/Pedestrian.h"
#include "game/civilians/PedestrianDialogueManager.h"
#include "game/civilians/PedestrianModelSelector.h"
#include "game/generator/FindInScene.h"
#include "game/generator/Pick.h"
#include "game/screens/WorldLabel.h"

#include <fstream>
#include <iterator>

namespace game {

COMPONENT(CsvReaderDialogue) {
    field("dialogueCsvs", &CsvReaderDialogue::dialogueCsvs)
        .Help("Files of the content folder. After a header, each line is: speaker,addressee,category,what is said");
}

COMPONENT(PedestrianDialogueManager) {
    using T = PedestrianDialogueManager;
    field("dialogue", &T::dialogue).Help("The speech bubble. It is inactive while nothing is said");
    field("dialogueTimer", &T::dialogueTimer).Range(0, 60).Unit("s").Help("How long a line stays");
    field("dialogueCooldown", &T::dialogueCooldown).Range(0, 600).Unit("s").Help("Until the next one may come");
}

namespace {

std::string_view Trimmed(std::string_view text) {
    constexpr std::string_view Blanks = " \t\r\n\v\f";
    const size_t first = text.find_first_not_of(Blanks);
    return first == std::string_view::npos ? std::string_view() : text.substr(first, text.find_last_not_of(Blanks) - first + 1);
}

std::vector<std::string_view> Split(std::string_view text, char at) {
    std::vector<std::string_view> parts;
    for (size_t end = 0; end != std::string_view::npos; text.remove_prefix(std::min(end + 1, text.size()))) {
        end = text.find(at);
        parts.push_back(text.substr(0, end));
    }
    return parts;
}

}  // namespace

void CsvReaderDialogue::OnStart() {
    for (size_t i = 0; i < dialogueCsvs.size(); ++i) {
        std::ifstream file(Assets::Root() + "/" + dialogueCsvs[i], std::ios::binary);
        if (file) LoadDialogueFromCsv(std::string(std::istreambuf_iterator<char>(file), {}));
        else Log::Error("There was an issue with the CSV at index {}: {} can't be read", i, dialogueCsvs[i]);
    }
}

void CsvReaderDialogue::LoadDialogueFromCsv(std::string_view text) {
    const std::vector<std::string_view> rows = Split(text, '\n');
    for (const std::string_view row : std::span(rows).subspan(1)) {
        const std::vector<std::string_view> fields = Split(row, ',');
        if (fields.size() < 4) continue;
        lines_[fmt::format("{},{},{}", Trimmed(fields[0]), Trimmed(fields[1]), Trimmed(fields[2]))].emplace_back(
            Trimmed(fields[3]));
    }
}

std::optional<std::string> CsvReaderDialogue::GetRandomDialogue(std::string_view speaker, std::string_view addressee,
                                                                std::string_view category) {
    const auto& [found, isUnheardOf] = lines_.try_emplace(fmt::format("{},{},{}", speaker, addressee, category));
    if (isUnheardOf) Log::Error("{} speak to {} - {} - No Dialogue Found", speaker, addressee, category);
    if (found->second.empty()) return std::nullopt;
    // Two who speak at once don't say the same, if they know anything else.
    constexpr size_t AtOnce = 4;
    const auto isNew = [&](const std::string& line) { return std::ranges::find(lately_, line) == lately_.end(); };
    while (lately_.size() > AtOnce || std::ranges::none_of(found->second, isNew)) lately_.pop_front();
    std::vector<std::string> fresh;
    std::ranges::copy_if(found->second, std::back_inserter(fresh), isNew);
    return lately_.emplace_back(PickFrom(fresh, SharedRandom()));
}

void PedestrianDialogueManager::StartDialogue(RaceCategory speaker, RaceCategory addressee, std::string_view category) {
    if (isSpeaking_ || isOnCooldown_) return;
    const Ref<CsvReaderDialogue> reader = FindFirstInScene<CsvReaderDialogue>(*this);
    std::optional<std::string> line =
        reader ? reader->GetRandomDialogue(NameOf(speaker), NameOf(addressee), category) : std::nullopt;
    if (line) StartRoutine(Say(std::move(*line)));
}

Routine PedestrianDialogueManager::Say(std::string line) {
    const Pedestrian* self = Owner().Get<Pedestrian>();
    isSpeaking_ = true;
    if (dialogue && self && self->isVisible) {
        dialogue->label->text = line;
        dialogue->Owner().SetActive(true);
    }
    co_await Seconds(dialogueTimer);
    if (dialogue) dialogue->Owner().SetActive(false);
    isSpeaking_ = false;
    isOnCooldown_ = true;
    co_await Seconds(dialogueCooldown);
    isOnCooldown_ = false;
}

void PedestrianDialogueManager::OnDisable() {
    StopRoutines();
    isSpeaking_ = isOnCooldown_ = false;
    if (dialogue) dialogue->Owner().SetActive(false);
}

}  // namespace game
