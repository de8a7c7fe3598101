/*
 * Turns object trees or one settings asset into text and writes it as a file. Compose divides the
 * trees into shares in file order, gives ids to the objects that are referred to, and then writes
 * the shares on several threads, each into a piece of its own. Names of references come from
 * NameOf, the counterpart of ContentFile::Find, and must be such that Find gets back to the same
 * target. Finish writes the pieces one after the other beside the old file and then renames.
 * TextOf stops after Compose and returns the pieces.
 */
#include "engine/base/Log.h"
#include "engine/base/Workers.h"
#include "engine/scene/Assets.h"
#include "engine/scene/FieldTypes.h"
#include "engine/scene/GeneratedBy.h"
#include "engine/scene/Layers.h"
#include "engine/scene/NamedNumbers.h"
#include "engine/scene/SceneText.h"
#include "engine/scene/files/ContentFile.h"

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <unordered_map>
#include <unordered_set>

namespace engine {

namespace {

// From them the rotation is read again to the last bit. ToEuler finds -9 degrees that somebody wrote as 351.00001.
std::optional<Vec3> ExactAngles(const Quat& rotation) {
    // Each angle is rounded to a thousandth and must move by at most Rough: 89.99999 becomes 90,
    // but 12.3456 would become 12.346, which is 0.0004 away, so there is no result. The caller
    // then writes the four numbers of the rotation.
    constexpr float Parts = 1000, Rough = 2.5e-4f;  // of a degree; degrees
    const Vec3 found = ToEuler(rotation);
    if (FromEuler(found) == rotation) return found;
    Vec3 written;
    for (const int axis : {0, 1, 2}) {
        written[axis] = Round(found[axis] * Parts) / Parts;
        if (std::abs(written[axis] - found[axis]) > Rough) return std::nullopt;
        // Brings 351 to -9, which is the same turn.
        if (written[axis] > 180) written[axis] -= 360;
    }
    // Being near is not enough: the angles count only if they give back the very same rotation.
    return FromEuler(written) == rotation ? std::optional(written) : std::nullopt;
}

// Bounds the recursion here. EachObject still visits the first object beyond it, so that
// ObstacleIn can report it.
constexpr int DeepestObject = 200;

// Null for what is neither an object nor a component, such as settings.
SceneObject* ObjectOf(Object& target) {
    if (auto* component = dynamic_cast<Component*>(&target)) return &component->Owner();
    return dynamic_cast<SceneObject*>(&target);
}

// ":TypeName", or ":TypeName:1" for the object's second component of that type.
std::string NameAmongComponents(const Component& component) {
    // Counts the components of the same type that come before, which FindNamed counts down again.
    // The first has 0, which is left out.
    int index = 0;
    for (const Component* other : component.Owner().Components()) {
        if (other == &component) break;
        index += &other->Type() == &component.Type();
    }
    return index ? fmt::format(":{}:{}", component.Type().NameInContent(), index)
                 : fmt::format(":{}", component.Type().NameInContent());
}

// Ids that are taken. Those of a file lie close together.
class IdSet {
public:
    // True when the id was free. Id 2050 is place 2 in block 2; a block that is new to the map
    // starts with all false.
    bool Insert(int id) { return !std::exchange(taken_[id / Together][static_cast<size_t>(id % Together)], true); }

private:
    static constexpr int Together = 1024;
    std::unordered_map<int, std::array<bool, Together>> taken_;
};

}  // namespace

// Good for one file: Compose adds to roots_ and shares_ and does not clear them.
class ContentFile::Writer {
public:
    // The file name may come out empty. Only Finish minds that, so TextOf can pass a name that is
    // no path.
    Writer(std::string_view path, std::string_view ending)
        : name_(fmt::format("{}{}", path.substr(0, 200), ending)), file_(FileName(path, ending)) {}

    bool Write(std::span<SceneObject* const> roots) { return Compose(roots) && Finish(); }
    // The pieces that are as in `before` are the same ones.
    bool Compose(std::span<SceneObject* const> roots, const SceneText& before = {}) {
        roots_.insert(roots.begin(), roots.end());
        for (SceneObject* root : roots) Divide(*root, 1);
        // What is made on first use is made now, and not by several threads at once: descriptions of types, names of layers.
        TypeInfo::All();
        Layers::NameOf(0);
        if (!GiveIds()) return false;
        // Looks up pieces by their text, so a share that came out the same as before is not stored
        // a second time.
        const SceneText::Finder known(before);
        // Sized before the threads start. Each of them then writes only to its own indices, which
        // needs no lock.
        text_.pieces_.resize(shares_.size());
        EachPart([&](size_t first, size_t end) {
            TextWriter out;
            NameReferences(out);
            for (size_t i = first; i < end; ++i) {
                // Depth counts from 1, so a root starts without indentation.
                out.Begin(shares_[i].Depth - 1);
                Write(shares_[i], out);
                text_.pieces_[i] = known.Find(out.Text());
            }
        });
        return true;
    }
    SceneText Take() { return std::move(text_); }
    // Needs no shares and no ids. With roots_ empty, an object that it refers to counts as lying
    // outside and must belong to a template with a path.
    bool Write(const SettingsAsset& asset) {
        TextWriter out;
        NameReferences(out);
        out.Line(asset.Type().NameInContent());
        out.Indent();
        SaveFields(asset.Type(), &asset, nullptr, out);
        out.Unindent();
        text_.pieces_.push_back(SceneText::Finder({}).Find(out.Text()));
        return Finish();
    }

private:
    // What one thread does at a time, in the order of the file: an object with all below it. Where much lies below an object,
    // such as the roads of a city, it is alone, and what lies below it has shares of its own.
    struct Share {
        SceneObject* Top;
        // 1 for a root.
        int Depth;
        bool IsAlone;
    };

    // True for 64 children or more, or when such an object lies below, looked for down to depth 3.
    // Take a root with 10 children, one of which has 100: root and child are alone, the other 9
    // and the 100 are whole shares, 111 in all.
    static bool IsAboveMany(const SceneObject& object, int depth) {
        constexpr size_t Many = 64;
        constexpr int Deepest = 3;
        return object.Children().size() >= Many ||
               (depth < Deepest && std::ranges::any_of(object.Children(), [&](const SceneObject* child) {
                    return IsAboveMany(*child, depth + 1);
                }));
    }

    // An object comes before what lies below it, so the shares joined in order are the text of the
    // file.
    void Divide(SceneObject& object, int depth) {
        const bool isAlone = IsAboveMany(object, depth);
        shares_.push_back({&object, depth, isAlone});
        if (!isAlone) return;
        for (SceneObject* child : object.Children()) Divide(*child, depth + 1);
    }

    // Calls the work for some shares at a time: from the first one up to before the other. Many are done on all threads.
    template <typename Work>
    void EachPart(const Work& work) const {
        constexpr size_t MostParts = 32;
        // Fewer than 64 shares are done in one go. Otherwise each part ends where the next begins:
        // 100 shares give 0 to 3, 3 to 6 and so on, the last 96 to 100.
        const size_t parts = shares_.size() < 2 * MostParts ? 1 : MostParts;
        Workers::Shared().Run(static_cast<int>(parts),
                              [&](int i) { work(shares_.size() * i / parts, shares_.size() * (i + 1) / parts); });
    }

    template <typename Visit>
    static void EachObject(const Share& share, const Visit& visit) {
        EachObject(*share.Top, share.Depth, share.IsAlone, visit);
    }
    template <typename Visit>
    static void EachObject(SceneObject& object, int depth, bool isAlone, const Visit& visit) {
        visit(object, depth);
        // The test comes after the visit, so an object at depth 201 is still seen, but nothing
        // below it.
        if (isAlone || depth > DeepestObject) return;
        for (SceneObject* child : object.Children()) EachObject(*child, depth + 1, /*isAlone=*/false, visit);
    }

    // Whoever is referred to needs an id. One that an object had stays, so that two versions of a file differ only in what was
    // changed.
    bool GiveIds() {
        // One list for each share: threads do not meet in them, and read in order they follow the
        // file, so the ids do not depend on which thread was faster.
        std::vector<std::vector<SceneObject*>> named(shares_.size()), nameless(shares_.size());
        std::vector<std::string> obstacles(shares_.size());
        EachPart([&](size_t first, size_t end) {
            for (size_t i = first; i < end; ++i) {
                EachObject(shares_[i], [&](SceneObject& object, int depth) {
                    if (object.contentId_) named[i].push_back(&object);
                    if (obstacles[i].empty()) obstacles[i] = ObstacleIn(object, depth);
                });
            }
        });
        // The first in file order is reported, and nothing is written.
        for (const std::string& obstacle : obstacles) {
            if (obstacle.empty()) continue;
            Log::Error("{}", obstacle);
            return false;
        }
        IdSet ids;
        int lastId = 0;
        for (const std::vector<SceneObject*>& objects : named) {
            for (SceneObject* object : objects) {
                lastId = std::max(lastId, object->contentId_);
                // Of two objects with the same id the earlier keeps it. The other gets a new one
                // below, but only if something refers to it, which is why the nameless are looked
                // for after this.
                if (!ids.Insert(object->contentId_)) object->contentId_ = 0;
            }
        }
        EachPart([&](size_t first, size_t end) {
            for (size_t i = first; i < end; ++i)
                EachObject(shares_[i], [&](const SceneObject& object, int) { FindNameless(object, nameless[i]); });
        });
        for (const std::vector<SceneObject*>& objects : nameless) {
            for (SceneObject* object : objects)
                if (!object->contentId_) object->contentId_ = ++lastId;
        }
        return true;
    }

    std::string ObstacleIn(const SceneObject& object, int depth) const {
        if (depth > DeepestObject) return fmt::format("{}: '{}' lies too deep in its tree to be stored", name_, object.Name());
        const auto parts = std::ranges::find_if(object.Components(), [](const Component* part) { return part->hasParts_; });
        if (parts == object.Components().end()) return {};
        return fmt::format(
            "{} is not saved: the {} of '{}' has made its parts, and the next load would make them twice. Save from a stage that edits",
            name_, (*parts)->Type().Name, object.Name());
    }

    void FindNameless(const SceneObject& object, std::vector<SceneObject*>& nameless) const {
        for (Component* component : object.Components()) {
            for (const Field& field : component->Type().Fields()) {
                // Used only to look: the target is returned unchanged.
                field.Type->MapReferences(field.In(component), [&](Object* target) {
                    SceneObject* owner = ObjectOf(*target);
                    // Objects outside keep what they have; their ids belong to their own file.
                    if (owner && !owner->contentId_ && IsInFile(*owner)) nameless.push_back(owner);
                    return target;
                });
            }
        }
    }

    // Walks up to the nearest ancestor that is one of the roots being written.
    bool IsInFile(const SceneObject& object) const {
        const SceneObject* above = &object;
        while (above && !roots_.contains(above)) above = above->Parent();
        return above != nullptr;
    }

    void NameReferences(TextWriter& out) const {
        // The lambda keeps a reference to the writer, so the writer must not move while it is in
        // use.
        out.SaveReference = [this, &out](Object& target, const detail::ReferenceAccess& access) {
            const std::string name = NameOf(target, access);
            // A name such as "@Street props/Lamp.template" would otherwise be read as two words.
            if (name.find_first_of(" \t\"\\") == std::string::npos) out.Word(name);
            else out.Quoted(name);
        };
    }

    void Write(const Share& share, TextWriter& out) const {
        WriteAlone(*share.Top, out);
        if (!share.IsAlone) WriteBelow(*share.Top, out);
    }
    void WriteBelow(const SceneObject& object, TextWriter& out) const {
        out.Indent();
        for (const SceneObject* child : object.Children()) {
            WriteAlone(*child, out);
            WriteBelow(*child, out);
        }
        out.Unindent();
    }

    // Leaves out what a new object has anyway: no id, active, at zero, unturned, scale 1, no tag,
    // layer 0.
    void WriteAlone(const SceneObject& object, TextWriter& out) const {
        out.Line("object");
        out.Quoted(object.Name());
        if (object.contentId_) out.Word(fmt::format("#{}", object.contentId_));
        if (!object.IsActive()) out.Word("inactive");
        out.Indent();
        const Quat& rotation = object.LocalRotation();
        // Reads the numbers through the address of x, which relies on them lying next to each
        // other.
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
            // Without a basis, values are compared with the type's default.
            SaveFields(component->Type(), component, nullptr, out);
            out.Unindent();
        }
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
        if (!IsInFile(*object)) {
            const std::string_view path = Assets::TemplatePath(*object);
            if (path.empty()) return Lost(object->Name(), "belongs to another scene, or to a template without a file");
            // The root is found by the path alone; an object below it needs an id, and giving one
            // here would not put it into the template's file.
            if (object->Parent() && !object->contentId_) return Lost(object->Name(), "has no id in its template's file");
            name = fmt::format("@{}{}", path, TemplateEnding);
        }
        // In this file an id is needed even for a root. A template's root goes without.
        if (name.empty() || object->Parent()) name += fmt::format("#{}", object->contentId_);
        // A bare id means the first that fits, so the component is named only when that is another
        // one. FirstFitting tries the object itself first; what still differs is a component,
        // which makes the cast right.
        if (FirstFitting(*object, access) != &target) name += NameAmongComponents(static_cast<const Component&>(target));
        return name;
    }
    // The save goes on; only this one reference is given up, with a warning.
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
        // Cleared so that an old error is not taken for one of this write.
        errno = 0;
        std::ofstream file(fresh, std::ios::binary);
        file << GeneratedBy::FirstLine();
        for (const auto& piece : text_.pieces_) file << piece->Text << '\n';
        if (text_.IsEmpty()) file << '\n';
        // Closed before the state is looked at, since buffered text may fail to be written only
        // now, and before the file is renamed.
        file.close();
        // The stream itself gives no reason; EIO stands in when errno was not set.
        if (!file) error.assign(errno ? errno : EIO, std::generic_category());
        else std::filesystem::rename(fresh, file_, error);
        if (!error) return true;
        Log::Error("{} cannot be written: {}", name_, error.message());
        // The message is out, so the error may be overwritten. The half-written file goes and the
        // old one is untouched.
        std::filesystem::remove(fresh, error);
        return false;
    }

    std::string name_;  // for the log
    std::string file_;
    std::unordered_set<const SceneObject*> roots_;
    std::vector<Share> shares_;
    SceneText text_;
};

bool ContentFile::Save(std::span<SceneObject* const> roots, std::string_view path, std::string_view ending) {
    return Writer(path, ending).Write(roots);
}

SceneText ContentFile::TextOf(std::span<SceneObject* const> roots, std::string_view name, const SceneText& before) {
    // The name and ending serve only for messages, as Finish is not called.
    Writer writer(name, SceneEnding);
    return writer.Compose(roots, before) ? writer.Take() : SceneText();
}

bool ContentFile::Save(const SettingsAsset& asset, std::string_view path) { return Writer(path, AssetEnding).Write(asset); }

}  // namespace engine
