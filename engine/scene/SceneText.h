#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

// Scenes without files, for tools that go back to an earlier state.
namespace engine {

class ContentFile;
class Scene;
class Stage;

// What a scene's file would hold. A city has 40 MB of that, so versions of a scene share the pieces in which they are alike.
class SceneText {
public:
    SceneText() = default;
    explicit SceneText(std::string text);

    bool IsEmpty() const { return pieces_.empty(); }
    size_t Size() const;
    void CopyTo(char* begin) const;
    std::string Whole() const;                        // without the end of its last line
    size_t SizeBeside(const SceneText& other) const;  // of what it does not share with that one

    friend bool operator==(const SceneText& a, const SceneText& b);

private:
    friend ContentFile;
    struct Piece {
        size_t Hash;
        std::string Text;  // without the end of its last line
    };
    using SharedPiece = std::shared_ptr<const Piece>;

    // The pieces of one text, for the next one. Several threads may ask it at once.
    class Finder {
    public:
        explicit Finder(const SceneText& text);
        SharedPiece Find(const std::string& text) const;  // a new one where there is none like that

    private:
        std::unordered_map<size_t, SharedPiece> pieces_;  // by their hashes
    };

    std::vector<SharedPiece> pieces_;
};

// Empty, after a log line, when the scene cannot be stored. `before` is an earlier version of it.
SceneText TextOf(const Scene& scene, const SceneText& before = {});
// As Stage::LoadScene does it.
Scene& LoadSceneText(Stage& stage, const SceneText& text, std::string name);

}  // namespace engine
