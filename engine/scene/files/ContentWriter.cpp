#include "engine/base/Log.h"
#include "engine/base/Workers.h"
#include "engine/scene/Assets.h"
#include "engine/scene/FieldTypes.h"
#include "engine/scene/GeneratedBy.h"
#include "engine/scene/Layers.h"
#include "engine/scene/NamedNumbers.h"
#include "engine/scene/files/ContentFile.h"

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <unordered_set>

namespace engine {

namespace {

// From them the rotation is read again to the last bit. ToEuler finds -9 degrees that somebody wrote as 351.00001.
std::optional<Vec3> ExactAngles(const Quat& rotation) {
    constexpr float Parts = 1000, Rough = 2.5e-4f;  // of a degree; degrees
    const Vec3 found = ToEuler(rotation);
    if (FromEuler(found) == rotation) return found;
    Vec3 written;
    for (const int axis : {0, 1, 2}) {
        written[axis] = Round(found[axis] * Parts) / Parts;
        if (std::abs(written[axis] - found[axis]) > Rough) return std::nullopt;
        if (written[axis] > 180) written[axis] -= 360;
    }
    return FromEuler(written) == rotation ? std::optional(written) : std::nullopt;
}

constexpr int DeepestObject = 200;

SceneObject* ObjectOf(Object& target) {
    if (auto* component = dynamic_cast<Component*>(&target)) return &component->Owner();
    return dynamic_cast<SceneObject*>(&target);
}

// ":TypeName", or ":TypeName:1" for the object's second component of that type.
std::string NameAmongComponents(const Component& component) {
    int index = 0;
    for (const Component* other : component.Owner().Components()) {
        if (other == &component) break;
        index += &other->Type() == &component.Type();
    }
    return index ? fmt::format(":{}:{}", component.Type().NameInContent(), index)
                 : fmt::format(":{}", component.Type().NameInContent());
}

}  // namespace

class ContentFile::Writer {
public:
    Writer(std::string_view path, std::string_view ending)
        : name_(fmt::format("{}{}", path.substr(0, 200), ending)), file_(FileName(path, ending)) {
        NameReferences(out_);
    }

    bool Write(std::span<SceneObject* const> roots) { return Compose(roots) && Finish(); }
    bool Compose(std::span<SceneObject* const> roots) {
        for (SceneObject* root : roots) {
            if (!Visit(*root, 1)) return false;
        }
        for (SceneObject* target : referred_) {
            if (!target->contentId_ && objects_.contains(target)) target->contentId_ = ++lastId_;
        }
        Write(roots, out_);
        return true;
    }
    std::string Take() { return out_.Take(); }
    bool Write(const SettingsAsset& asset) {
        out_.Line(asset.Type().NameInContent());
        out_.Indent();
        SaveFields(asset.Type(), &asset, nullptr, out_);
        out_.Unindent();
        return Finish();
    }

private:
    // Finds out who is referred to and needs an id. An id that an object had stays, so that two versions of a file differ
    // only in what was changed.
    bool Visit(SceneObject& object, int depth) {
        if (depth > DeepestObject) {
            Log::Error("{}: '{}' lies too deep in its tree to be stored", name_, object.Name());
            return false;
        }
        objects_.insert(&object);
        if (object.contentId_ && !ids_.insert(object.contentId_).second) object.contentId_ = 0;
        lastId_ = std::max(lastId_, object.contentId_);
        for (Component* component : object.Components()) {
            if (component->hasParts_) {
                Log::Error(
                    "{} is not saved: the {} of '{}' has made its parts, and the next load would make them twice. Save from a stage that edits",
                    name_, component->Type().Name, object.Name());
                return false;
            }
            for (const Field& field : component->Type().Fields()) {
                if (!field.Type->HasReferences()) continue;
                field.Type->MapReferences(field.In(component), [&](Object* target) {
                    if (SceneObject* owner = ObjectOf(*target)) referred_.push_back(owner);
                    return target;
                });
            }
        }
        return std::ranges::all_of(object.Children(), [&](SceneObject* child) { return Visit(*child, depth + 1); });
    }

    void NameReferences(TextWriter& out) const {
        out.SaveReference = [this, &out](Object& target, const detail::ReferenceAccess& access) {
            const std::string name = NameOf(target, access);
            if (name.find_first_of(" \t\"\\") == std::string::npos) out.Word(name);
            else out.Quoted(name);
        };
    }

    // Many at once are written on all threads: the roads of a city are hundreds of objects below one.
    void Write(std::span<SceneObject* const> objects, TextWriter& out) const {
        constexpr size_t Parts = 32;
        if (objects.size() < 2 * Parts) {
            for (const SceneObject* object : objects) Write(*object, out);
            return;
        }
        Layers::NameOf(0);  // their names are read now, and not by several threads at once
        std::array<std::string, Parts> texts;
        Workers::Shared().Run(Parts, [&](int i) {
            TextWriter part(out.Depth());
            NameReferences(part);
            for (size_t o = objects.size() * i / Parts; o < objects.size() * (i + 1) / Parts; ++o) Write(*objects[o], part);
            texts[i] = part.Take();
        });
        out.Lines(texts);
    }

    void Write(const SceneObject& object, TextWriter& out) const {
        out.Line("object");
        out.Quoted(object.Name());
        if (object.contentId_) out.Word(fmt::format("#{}", object.contentId_));
        if (!object.IsActive()) out.Word("inactive");
        out.Indent();
        const Quat& rotation = object.LocalRotation();
        if (object.LocalPosition() != Zero) Line(out, "position", &object.LocalPosition().x, 3);
        if (rotation != Identity) {
            // Angles are what people read; they are written when nothing is lost by it.
            if (const std::optional<Vec3> angles = ExactAngles(rotation)) Line(out, "angles", &angles->x, 3);
            else Line(out, "rotation", &rotation.x, 4);
        }
        if (object.LocalScale() != Vec3(1, 1, 1)) Line(out, "scale", &object.LocalScale().x, 3);
        if (!object.Tag().empty()) {
            out.Line("tag");
            out.Quoted(object.Tag());
        }
        if (object.Layer()) {
            out.Line("layer");
            WriteNumber(out, Layers::Names, object.Layer());
        }
        for (const Component* component : object.Components()) {
            out.Line(component->Type().NameInContent());
            if (!component->Enabled()) out.Word("disabled");
            out.Indent();
            SaveFields(component->Type(), component, nullptr, out);
            out.Unindent();
        }
        Write(object.Children(), out);
        out.Unindent();
    }
    static void Line(TextWriter& out, std::string_view name, const float* numbers, int count) {
        out.Line(name);
        for (int i = 0; i < count; ++i) out.Number(numbers[i]);
    }

    std::string NameOf(Object& target, const detail::ReferenceAccess& access) const {
        SceneObject* object = ObjectOf(target);
        if (!object) {
            const auto* asset = dynamic_cast<const SettingsAsset*>(&target);
            if (asset && !asset->Path().empty()) return fmt::format("@{}{}", asset->Path(), AssetEnding);
            return Lost(asset ? asset->Name() : "something", "has no file of its own");
        }
        std::string name;
        if (!objects_.contains(object)) {
            const std::string_view path = Assets::TemplatePath(*object);
            if (path.empty()) return Lost(object->Name(), "belongs to another scene, or to a template without a file");
            if (object->Parent() && !object->contentId_) return Lost(object->Name(), "has no id in its template's file");
            name = fmt::format("@{}{}", path, TemplateEnding);
        }
        if (name.empty() || object->Parent()) name += fmt::format("#{}", object->contentId_);
        if (FirstFitting(*object, access) != &target) name += NameAmongComponents(static_cast<const Component&>(target));
        return name;
    }
    std::string Lost(std::string_view target, std::string_view why) const {
        Log::Warning("{}: the reference to '{}' is not stored: it {}", name_, target, why);
        return "none";
    }

    bool Finish() const {
        if (file_.empty()) {
            Log::Error("{} does not lie in {}", name_, Assets::Root());
            return false;
        }
        std::error_code error;
        std::filesystem::create_directories(std::filesystem::path(file_).parent_path(), error);
        // Beside it first: whoever is interrupted here, or reads meanwhile, finds a whole file.
        const std::string fresh = file_ + ".new";
        errno = 0;
        std::ofstream file(fresh, std::ios::binary);
        file << GeneratedBy::FirstLine() << out_.Text() << '\n';
        file.close();
        if (!file) error.assign(errno ? errno : EIO, std::generic_category());
        else std::filesystem::rename(fresh, file_, error);
        if (!error) return true;
        Log::Error("{} cannot be written: {}", name_, error.message());
        std::filesystem::remove(fresh, error);
        return false;
    }

    std::string name_;  // for the log
    std::string file_;
    TextWriter out_;
    std::unordered_set<const SceneObject*> objects_;  // that the file will hold
    std::vector<SceneObject*> referred_;
    std::unordered_set<int> ids_;
    int lastId_ = 0;
};

bool ContentFile::Save(std::span<SceneObject* const> roots, std::string_view path, std::string_view ending) {
    return Writer(path, ending).Write(roots);
}

std::string ContentFile::TextOf(std::span<SceneObject* const> roots, std::string_view name) {
    Writer writer(name, SceneEnding);
    return writer.Compose(roots) ? writer.Take() : std::string();
}

bool ContentFile::Save(const SettingsAsset& asset, std::string_view path) { return Writer(path, AssetEnding).Write(asset); }

}  // namespace engine
