#include "engine/scene/SourceLine.h"

#include "engine/scene/files/Text.h"

namespace engine {

namespace {

class LineNumber final : public FieldType {
public:
    LineNumber() : FieldType(Kind::Integer, "line") {}

    void Save(const void*, const void*, TextWriter&) const override {}
    bool Load(void*, TextReader& in) const override { return in.Report("it is not for files to say"); }
    bool Equal(const void*, const void*) const override { return true; }
    void Assign(void* target, const void* source) const override {
        *static_cast<SourceLine*>(target) = *static_cast<const SourceLine*>(source);
    }
};

}  // namespace

std::string SourceLine::In(std::string_view file) const {
    return Number == 0 ? std::string(file) : fmt::format("{}:{}", file, Number);
}

const FieldType& detail::SourceLineType() {
    static const LineNumber type;
    return type;
}

}  // namespace engine
