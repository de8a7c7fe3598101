#include "engine/entities/QueryScope.h"

namespace engine {
namespace {

QueryScope* current = nullptr;

}  // namespace

QueryScope* QueryScope::Current() { return current; }

QueryScope::Binding::Binding(QueryScope& scope) : outer_(current) { current = &scope; }
QueryScope::Binding::~Binding() { current = outer_; }

}  // namespace engine
