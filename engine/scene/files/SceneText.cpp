/*
 * Keeps the text of a scene as a row of shared, constant pieces, so that two texts can own the
 * same piece. A Finder built from an earlier text hands its pieces out again where the text
 * matches. TextOf and LoadSceneText lead from a scene to its text and back, both by way of
 * ContentFile.
 */
#include "engine/scene/SceneText.h"

#include "engine/base/Guarded.h"
#include "engine/scene/Stage.h"
#include "engine/scene/files/ContentFile.h"

#include <algorithm>
#include <unordered_set>

namespace engine {

SceneText::SceneText(std::string text) {
    if (!text.empty()) pieces_.push_back(Finder({}).Find(text));
}

size_t SceneText::Size() const {
    size_t size = 0;
    for (const SharedPiece& piece : pieces_) size += piece->Text.size() + 1;
    return size;
}

// Needs room for Size() characters, as a newline follows the last piece too.
void SceneText::CopyTo(char* begin) const {
    for (const SharedPiece& piece : pieces_) {
        begin = std::ranges::copy(piece->Text, begin).out;
        *begin++ = '\n';
    }
}

// Pieces "ab" and "c" have a Size() of 3 + 2 = 5; without the last newline, 4 characters remain.
std::string SceneText::Whole() const {
    std::string whole(Size(), '\n');
    CopyTo(whole.data());
    if (!whole.empty()) whole.pop_back();
    return whole;
}

// Compares pointers, not text: an equal piece that is not shared still counts. Newlines are left
// out.
size_t SceneText::SizeBeside(const SceneText& other) const {
    const std::unordered_set<SharedPiece> shared(other.pieces_.begin(), other.pieces_.end());
    size_t size = 0;
    for (const SharedPiece& piece : pieces_) size += shared.contains(piece) ? 0 : piece->Text.size();
    return size;
}

bool operator==(const SceneText& a, const SceneText& b) {
    return std::ranges::equal(a.pieces_, b.pieces_, [](const auto& one, const auto& other) {
        return one == other || (one->Hash == other->Hash && one->Text == other->Text);
    });
}

SceneText::Finder::Finder(const SceneText& text) {
    for (const SharedPiece& piece : text.pieces_) pieces_.emplace(piece->Hash, piece);
}

SceneText::SharedPiece SceneText::Finder::Find(const std::string& text) const {
    const size_t hash = std::hash<std::string>()(text);
    const auto known = pieces_.find(hash);
    // Two texts can have the same hash, so the text itself decides.
    if (known != pieces_.end() && known->second->Text == text) return known->second;
    return std::make_shared<const Piece>(hash, text);
}

SceneText TextOf(const Scene& scene, const SceneText& before) {
    return ContentFile::TextOf(scene.Roots(), scene.Name(), before);
}

Scene& LoadSceneText(Stage& stage, const SceneText& text, std::string name) {
    const auto file = ContentFile::Read(text, name);
    // The name is moved only when the scene is created, because Read needs it first. Listeners
    // hear of the scene after its objects were woken.
    const std::vector<SceneObject*> roots = file->MakeObjects();
    file->ReadFields();
    file->MakeParts();
    Scene& scene = stage.CreateScene(std::move(name));
    stage.Wake(scene, roots);
    RunGuarded("A listener to OnSceneLoaded", [&] { stage.OnSceneLoaded(scene); });
    return scene;
}

}  // namespace engine
