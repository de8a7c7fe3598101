#pragma once

// Inside the scene room: object trees as text.
//
//     object "Lamp" #3 inactive
//       position 0 4 0
//       angles 0 90 0
//       LightAuthoring
//         brightness 3
//         lamp #3
//       object "Pole"
//
// References name what they mean: #3 is an object of this file, @Props/Lamp.template and @Settings/Light.asset are other
// files. Where the field wants a component, the first one that fits is meant; another is #3:TypeName or #3:TypeName:1.
#include "engine/scene/SceneObject.h"
#include "engine/scene/files/Content.h"

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

namespace engine {

class SceneText;
class SettingsAsset;

class ContentFile {
public:
    // Null, after a log line, when it cannot be read.
    static std::unique_ptr<ContentFile> Open(std::string_view path, std::string_view ending);
    static std::unique_ptr<ContentFile> Read(const SceneText& text, std::string name);  // `name` is for log lines

    // First everything that the file describes is made ...
    std::vector<SceneObject*> MakeObjects();  // the roots, as templates
    SettingsAsset* MakeAsset();               // null when its type is unknown
    // ... then its fields are read, so that references find what they mean.
    void ReadFields();
    void MakeParts();  // of its components, when the files that they name are read too

    // False, after a log line, when nothing was written.
    static bool Save(std::span<SceneObject* const> roots, std::string_view path, std::string_view ending);
    // What such a file would hold. Empty, after a log line, when the objects cannot be stored.
    static SceneText TextOf(std::span<SceneObject* const> roots, std::string_view name, const SceneText& before);
    static bool Save(const SettingsAsset& asset, std::string_view path);
    static SettingsAsset& CopyAsset(const SettingsAsset& original);  // see AssetCopy.h

    static constexpr std::string_view SceneEnding = ".scene", TemplateEnding = ".template", AssetEnding = ".asset";
    // In the content folder; empty when the path would leave it.
    static std::string FileName(std::string_view path, std::string_view ending);

private:
    class Writer;  // ContentWriter.cpp

    ContentFile(std::unique_ptr<char[]> text, size_t size, std::string file);
    void ReadObject(SceneObject& object);
    void ReadComponent(SceneObject& object, std::string_view typeName);
    Object* Find(std::string_view word, const detail::ReferenceAccess& access);
    static SceneObject* FindById(SceneObject& root, int id);
    // The object, or the first of its components, that the reference accepts.
    static Object* FirstFitting(SceneObject& object, const detail::ReferenceAccess& access);

    struct Unread {
        const TypeInfo* Type;
        void* Value;
        TextReader::Mark At;
    };
    std::unique_ptr<char[]> text_;
    TextReader in_;
    std::vector<Unread> unread_;
    std::unordered_map<int, SceneObject*> ids_;
};

}  // namespace engine
