/*
 * Describes how clip assets are written, and turns a clip with keys into a motion sampled at even
 * steps. The first call of Data() runs Make(), adds the events and keeps the result for later
 * calls. For a keyed clip, Make() sorts the keys into one curve per track and then reads every
 * curve at each step, so that Motion::At() finds its values in a plain table.
 */
#include "engine/animation/AnimationClip.h"

#include "engine/animation/Keyframes.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

namespace engine {

RECORD(ClipEvent) {
    field("name", &ClipEvent::Name);
    field("time", &ClipEvent::Time).Range(0, 600).Unit("s");
}

ASSET(AnimationClip) { field("events", &AnimationClip::events).Help("They reach the components beside the animator"); }

RECORD(ClipKey) {
    field("time", &ClipKey::Time).Range(0, 600).Unit("s");
    field("place", &ClipKey::Place).Unit("m");
    field("turn", &ClipKey::Turn).Unit("degrees");
    field("scale", &ClipKey::Scale);
    field("active", &ClipKey::Active);
    field("fields", &ClipKey::Fields).Help("Object:Component.field = one to four numbers");
    field("line", &ClipKey::Line).Hidden();
}

ASSET(KeyedClip) {
    field.Base<AnimationClip>();
    field("seconds", &KeyedClip::seconds).Range(0.01, 600).Unit("s");
    field("loop", &KeyedClip::loop);
    field("eased", &KeyedClip::eased).Help("Off: at an even pace from key to key");
    field("keys", &KeyedClip::keys);
}

namespace {

// Splits at the last colon, so the object's own path may hold colons: "Arm:Light.size" gives the
// object "Arm" and the field "Light.size". Without a colon the object is empty.
Track FieldTrack(const std::string& address) {
    const size_t colon = address.rfind(':');
    if (colon == std::string::npos) return {"", Channel::Field, address};
    return {address.substr(0, colon), Channel::Field, address.substr(colon + 1)};
}

// Numbers past the fourth are dropped, and missing ones keep their defaults: {0.5} becomes (0.5,
// 0, 0, 1).
Vec4 FourOf(const std::vector<float>& numbers) {
    Vec4 value(0, 0, 0, 1);  // a colour is opaque unless said
    std::copy_n(numbers.begin(), std::min<size_t>(numbers.size(), 4), &value.x);
    return value;
}

// Keys may come in any order, since Keyframes::Add() sorts them; of two at the same time on one
// track, the later in the list wins.
Dictionary<Track, Keyframes> SortIntoTracks(const KeyedClip& clip) {
    using enum Keyframes::Between;
    Dictionary<Track, Keyframes> tracks;
    for (const ClipKey& key : clip.keys) {
        if (key.Time > clip.seconds) {
            Log::Warning("{}: the key at {} s lies after the end, and is left out", key.Line.In(clip.Path() + ".asset"),
                         key.Time);
            continue;
        }
        const auto add = [&](const Track& track, const Vec4& value) {
            // There is nothing between active and inactive, so this channel jumps even in an eased
            // clip.
            const auto between = track.Drives == Channel::Activity ? Held : clip.eased ? Eased : Straight;
            if (!tracks.Contains(track))
                tracks[track] = Keyframes(between, clip.loop ? std::optional(clip.seconds) : std::nullopt);
            tracks[track].Add(key.Time, value);
        };
        for (const auto& [object, place] : key.Place) add({object, Channel::Place}, Vec4(place, 0));
        for (const auto& [object, turn] : key.Turn) add({object, Channel::Turn}, Vec4(turn, 0));
        for (const auto& [object, scale] : key.Scale) add({object, Channel::Scale}, Vec4(scale, 0));
        for (const auto& [object, active] : key.Active) add({object, Channel::Activity}, Vec4(active ? 1 : 0));
        for (const auto& [address, numbers] : key.Fields) {
            // FourOf() would turn an empty list into a key at (0, 0, 0, 1).
            if (!numbers.empty()) add(FieldTrack(address), FourOf(numbers));
        }
    }
    return tracks;
}

}  // namespace

const std::shared_ptr<const Motion>& AnimationClip::Data() const {
    if (data_) return data_;
    Motion motion = Make();
    for (const ClipEvent& event : events) {
        if (event.Time <= motion.Seconds) motion.Events.push_back(event);
        else Log::Warning("{}.asset: the event '{}' lies after the end, and is left out", Path(), event.Name);
    }
    return data_ = std::make_shared<const Motion>(std::move(motion));
}

Motion KeyedClip::Make() const {
    const Dictionary<Track, Keyframes> tracks = SortIntoTracks(*this);
    Motion motion{.Seconds = seconds, .Loops = loop};
    // The tracks must stand before the first Append(), which finds a value's track by the count of
    // tracks. Both loops walk the same unchanged dictionary, so values and tracks agree in order.
    for (const auto& [track, frames] : tracks) motion.Tracks.push_back(track);
    // One frame more than there are steps, because Motion::At() hands out a frame together with
    // the next: 30 steps need 31 frames.
    for (int step = 0; step <= motion.Steps(); ++step) {
        for (const auto& [track, frames] : tracks) {
            const Vec4 value = frames.At(seconds * (static_cast<float>(step) / static_cast<float>(motion.Steps())));
            // Turns are mixed as angles and become quaternions only here. A turn from 0 to 360
            // degrees thus goes all the way round, though both ends are the same orientation.
            motion.Append(track.Drives == Channel::Turn ? ValueOf(FromEuler(Vec3(value))) : value);
        }
    }
    return motion;
}

}  // namespace engine
