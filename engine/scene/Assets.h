#pragma once

#include "engine/scene/SceneObject.h"

#include <string>
#include <string_view>

namespace engine {

// Settings that designers edit and many objects share: content/<path>.asset. Derive, and name the type in its .cpp:
//
//     ASSET(CullConfig) { field("maxDistance", &CullConfig::maxDistance).Range(0, 9999).Unit("m"); }
class SettingsAsset : public Object {
public:
    const std::string& Name() const { return name_; }
    void SetName(std::string name) { name_ = std::move(name); }
    const std::string& Path() const { return path_; }  // empty when it was made by code
    const TypeInfo& Type() const { return *type_; }

private:
    friend class Assets;
    friend class ContentFile;
    std::string name_;
    std::string path_;
    const TypeInfo* type_ = nullptr;
};

// Content that was loaded once and is then shared within a peer, until its stage ends. Paths are relative to the content
// folder, without the ending.
class Assets {
public:
    static void SetRoot(std::string folder);  // "content" unless said
    static const std::string& Root();

    // Null, after one log line that names the file, when it is missing or of another type.
    template <typename T>
    static T* Load(std::string_view path) {
        SettingsAsset* asset = LoadAsset(path);
        T* wanted = dynamic_cast<T*>(asset);
        if (asset && !wanted) ReportType(*asset, TypeName<T>);
        return wanted;
    }
    static SceneObject* LoadTemplate(std::string_view path);
    // True when a file is there; says nothing when it is not.
    static bool Exists(std::string_view path);

    // The new asset has no file until it is saved under a path.
    template <typename T>
    static T& Create(std::string name) {
        T* asset = static_cast<T*>(CreateAsset(TypeInfo::Of<T>()));
        asset->SetName(std::move(name));
        return *asset;
    }
    // From then on it is what the path means, and references to it can be stored. False, after a log line, when the file
    // cannot be written.
    static bool Save(SettingsAsset& asset, std::string_view path);
    static bool SaveTemplate(SceneObject& root, std::string_view path);
    // Of the template that the object lies in; empty when that has no file.
    static std::string_view TemplatePath(const SceneObject& object);
    static void Clear();  // forgets all; references read as none

private:
    friend class ContentFile;
    static SettingsAsset* LoadAsset(std::string_view path);
    static SettingsAsset* CreateAsset(const TypeInfo& type);
    static void ReportType(const SettingsAsset& asset, std::string_view wanted);
};

}  // namespace engine
