#pragma once

// For .cpp files that describe networked components. Headers never need it.
#include "engine/net/NetworkComponent.h"
#include "engine/scene/Describe.h"

// Lists what a class adds to its bases. The name is the class's on the wire, and the variables' order is that of their bits.
//
//     NETWORKED(Door, "Door") {
//         net.Variable(&Door::isOpen, &Door::OnOpenChanged);
//         net.Command<&Door::CmdKnock>();
//     }
//
// For private members, let the class say `friend void DescribeNetwork(engine::NetworkList<Door>&);`
#define NETWORKED(Type, wireName) NETWORKED_AS_(Type, wireName, __COUNTER__)
#define NETWORKED_AS_(Type, wireName, number) NETWORKED_NAMED_(Type, wireName, number)
#define NETWORKED_NAMED_(Type, wireName, number)                                                              \
    void DescribeNetwork(engine::NetworkList<Type>& net);                                                     \
    [[maybe_unused]] static const engine::NetworkList<Type> networkedType##number{wireName, DescribeNetwork}; \
    void DescribeNetwork([[maybe_unused]] engine::NetworkList<Type>& net)

namespace engine {

namespace detail {

// A SyncVar is a field like its value.
template <typename T>
struct FieldTypeFor<SyncVar<T>> {
    static const FieldType& Get() { return FieldTypeOf<T>(); }
};

// One variable of a class, whatever its type.
class Variable {
public:
    virtual ~Variable() = default;
    virtual SyncMark& Mark(NetworkComponent& component) const = 0;
    virtual void Write(const NetworkComponent& component, NetWriter& out) const = 0;
    // These two give the old value if the hook is due, and else null.
    virtual std::shared_ptr<void> Read(NetworkComponent& component, NetReader& in) const = 0;
    virtual std::shared_ptr<void> Compare(const NetworkComponent& component, const NetworkComponent& original) const = 0;
    virtual void RunHook(NetworkComponent& component, const void* oldValue) const = 0;
};

template <typename Class, typename T>
class VariableOf final : public Variable {
public:
    using Hook = std::function<void(Class&, const T& oldValue, const T& newValue)>;
    VariableOf(SyncVar<T> Class::*member, Hook hook) : member_(member), hook_(std::move(hook)) {}

    SyncMark& Mark(NetworkComponent& component) const override { return In(component).mark_; }
    void Write(const NetworkComponent& component, NetWriter& out) const override { out.Write(*In(component)); }
    std::shared_ptr<void> Read(NetworkComponent& component, NetReader& in) const override {
        return IfChanged(component, std::exchange(In(component).value_, in.Read<T>()));
    }
    std::shared_ptr<void> Compare(const NetworkComponent& component, const NetworkComponent& original) const override {
        return IfChanged(component, *In(original));
    }
    void RunHook(NetworkComponent& component, const void* oldValue) const override {
        if (hook_) hook_(static_cast<Class&>(component), *static_cast<const T*>(oldValue), T(*In(component)));
    }

private:
    SyncVar<T>& In(NetworkComponent& component) const { return static_cast<Class&>(component).*member_; }
    const SyncVar<T>& In(const NetworkComponent& component) const { return static_cast<const Class&>(component).*member_; }
    std::shared_ptr<void> IfChanged(const NetworkComponent& component, const T& old) const {
        return hook_ && !(old == *In(component)) ? std::make_shared<T>(old) : nullptr;
    }

    SyncVar<T> Class::*member_;
    Hook hook_;
};

// What one NETWORKED says.
struct NetworkClass {
    std::string_view WireName;
    size_t Size = 0;
    bool (*IsBaseOf)(const NetworkComponent&) = nullptr;
    bool IsForOwnerOnly = false;
    std::vector<std::unique_ptr<const Variable>> Variables;
    std::vector<std::function<SyncCollection&(NetworkComponent&)>> Collections;
    std::vector<const RemoteMethod*> Methods;
};
void Register(const NetworkClass& declared);

template <auto Method>
constexpr std::string_view MethodName() {
    constexpr std::string_view text = __PRETTY_FUNCTION__;
    constexpr std::string_view full = text.substr(0, text.find_first_of(";]", text.find("Method = ")));
    return full.substr(full.rfind(':') + 1);
}

}  // namespace detail

template <typename Class>
class NetworkList {
public:
    NetworkList(std::string_view wireName, void (*describe)(NetworkList&)) : declared_{wireName, sizeof(Class), &IsBaseOf} {
        describe(*this);
        detail::Register(declared_);
    }

    // The hook is a method that takes the old and the new value. It runs on clients and on a host, also for a first state that
    // differs from the template's. It may set the variable again, which does not call it anew.
    template <typename T>
    void Variable(SyncVar<T> Class::*member, typename detail::VariableOf<Class, T>::Hook hook = nullptr) {
        declared_.Variables.push_back(std::make_unique<detail::VariableOf<Class, T>>(member, std::move(hook)));
    }
    template <std::derived_from<SyncCollection> T>
    void Collection(T Class::*member) {
        declared_.Collections.push_back(
            [member](NetworkComponent& component) -> SyncCollection& { return static_cast<Class&>(component).*member; });
    }
    void StateToOwnerOnly() { declared_.IsForOwnerOnly = true; }  // of the whole component

    // A method's name on the wire is its own, unless one is given.
    template <auto Method>
    void Command(std::string_view name = detail::MethodName<Method>()) {  // from the owner to the server
        Add<Method>(Kind::Command, name);
    }
    template <auto Method>
    void Call(std::string_view name = detail::MethodName<Method>()) {  // to all clients that see the object
        Add<Method>(Kind::Call, name);
    }
    template <auto Method>
    void CallToOthers(std::string_view name = detail::MethodName<Method>()) {  // to all but the owner
        Add<Method>(Kind::CallToOthers, name);
    }
    template <auto Method>
    void CallToOne(std::string_view name = detail::MethodName<Method>()) {  // by SendTo; Send takes it to the owner
        Add<Method>(Kind::CallToOne, name);
    }

private:
    using Kind = detail::RemoteMethod::Kind;
    static bool IsBaseOf(const NetworkComponent& component) { return dynamic_cast<const Class*>(&component) != nullptr; }

    template <auto Method>
    void Add(Kind kind, std::string_view name) {
        using Remote = detail::Remote<Method>;
        Remote::Info = {kind, name, FunctionHash(declared_.WireName, name), &Remote::Run};
        declared_.Methods.push_back(&Remote::Info);
    }

    detail::NetworkClass declared_;
};

}  // namespace engine
