#pragma once

#include "engine/net/Wire.h"
#include "engine/scene/Object.h"

// References on the wire: to a networked component, to a NetworkIdentity, or to its SceneObject. Arguments and the fields of
// messages may be plain pointers or Refs. What the receiver does not know, or the sending client may not see, reads as none.
namespace engine {

class NetworkComponent;

namespace detail {

struct NetAddress {
    uint32_t Id = 0;                   // of the object; 0: none
    std::optional<uint8_t> Component;  // among its networked ones; none: the whole object

    friend bool operator==(const NetAddress&, const NetAddress&) = default;
    void WriteTo(NetWriter& out) const;
    static NetAddress Of(const Object* target);
    static NetAddress Read(NetReader& in, bool isOfComponent);
    Object* Find(bool wantsIdentity) const;
};

}  // namespace detail

class SceneObject;

// The reference for variables, lists and dictionaries. It keeps the target's id, so it finds a target that arrives later.
template <typename T>
class NetRef {
public:
    NetRef() = default;
    NetRef(T* target) : here_(target) {}

    T* Get() const { return here_ ? here_.Get() : dynamic_cast<T*>(received_.Find(!std::is_same_v<T, SceneObject>)); }
    T* operator->() const { return &*Ref<T>(Get()); }  // throws NoneReference
    explicit operator bool() const { return Get() != nullptr; }
    friend bool operator==(const NetRef& a, const NetRef& b) { return a.Get() == b.Get() && a.Address() == b.Address(); }

    void WriteTo(NetWriter& out) const { out.Write(Address()); }
    void ReadFrom(NetReader& in) {
        here_ = nullptr;
        received_ = detail::NetAddress::Read(in, std::is_base_of_v<NetworkComponent, T>);
    }

private:
    detail::NetAddress Address() const { return here_ ? detail::NetAddress::Of(here_.Get()) : received_; }

    Ref<T> here_;
    detail::NetAddress received_;
};

inline void WriteReference(NetWriter& out, const Object* target) { out.Write(detail::NetAddress::Of(target)); }
template <typename T>
void WriteReference(NetWriter& out, const Ref<T>& target) {
    WriteReference(out, target.Get());
}
template <typename T>
void ReadReference(NetReader& in, T*& target) {
    target = in.Read<NetRef<std::remove_const_t<T>>>().Get();
}
template <typename T>
void ReadReference(NetReader& in, Ref<T>& target) {
    target = in.Read<T*>();
}

}  // namespace engine
