// The text of a type library. Each line says one thing, and "#" begins a comment:
//
//     library Counters {...} 1.0 1033          name, version, and a language if it has one
//     enum Direction {...}                     an identifier in braces may be left out everywhere
//         value Up 0
//     alias Amount long
//     interface ICounter {...}
//         variable 1 Step long readonly        number, name, type, marks
//         get 2 Item string (index short)      number, name, type of the result, parameters, marks
//         put 2 Item void (index short, value string)          also putref
//         method 3 Add long (amount Amount, times variant optional) hidden
//     interface CounterEvents {...}
//         method 1 Changed void (value long, cancel bool*)     a star: by reference
//     class Counter {...}
//         implements ICounter default
//         implements CounterEvents default source
//
// A type is one of simpleTypes, "color", "font", "picture", or any that the text names.
// The line of a library, a type, a variable or a function may end with a help string in quotes.

#include "platform/inner/typelibrary.h"
#include "platform/text.h"

#include <charconv>
#include <optional>
#include <ranges>

namespace platform {
namespace {

template<class T> using Named = std::pair<std::string_view, T>;

constexpr Named<VARTYPE> simpleTypes[] = {
    // clang-format off
    {"void", VT_VOID},     {"short", VT_I2},      {"long", VT_I4},         {"float", VT_R4},       {"double", VT_R8},
    {"currency", VT_CY},   {"date", VT_DATE},     {"string", VT_BSTR},     {"object", VT_DISPATCH}, {"error", VT_ERROR},
    {"bool", VT_BOOL},     {"variant", VT_VARIANT}, {"unknown", VT_UNKNOWN}, {"char", VT_I1},       {"byte", VT_UI1},
    {"ushort", VT_UI2},    {"ulong", VT_UI4},     {"int64", VT_I8},        {"uint64", VT_UI8},     {"int", VT_INT},
    {"uint", VT_UINT},     {"array", VT_SAFEARRAY},
    // clang-format on
};
constexpr Named<TYPEKIND> typeKinds[] = {
    {"enum", TKIND_ENUM}, {"alias", TKIND_ALIAS}, {"interface", TKIND_DISPATCH}, {"class", TKIND_COCLASS}};
constexpr Named<INVOKEKIND> functionKinds[] = {{"method", DISPATCH_METHOD},
                                               {"get", DISPATCH_PROPERTYGET},
                                               {"put", DISPATCH_PROPERTYPUT},
                                               {"putref", DISPATCH_PROPERTYPUTREF}};
constexpr Named<uint16_t> memberMarks[] = {{"restricted", MEMBERFLAG_RESTRICTED},
                                           {"readonly", MEMBERFLAG_READONLY},
                                           {"hidden", MEMBERFLAG_HIDDEN},
                                           {"nonbrowsable", MEMBERFLAG_NONBROWSABLE}};
constexpr Named<uint16_t> parameterMarks[] = {
    {"in", PARAMFLAG_FIN}, {"out", PARAMFLAG_FOUT}, {"optional", PARAMFLAG_FOPT}};
constexpr Named<uint16_t> interfaceMarks[] = {{"default", IMPLTYPEFLAG_FDEFAULT}, {"source", IMPLTYPEFLAG_FSOURCE}};

// The words of one line. Reading what isn't there marks it as wrong, and goes on.
class Line {
public:
    explicit Line(std::string_view text) : rest_(text) {}

    bool isAtEnd() { return peek().empty(); }
    bool isRight() { return !wrong_ && isAtEnd(); }
    void refuse() { wrong_ = true; }

    std::string_view word()
    {
        const std::string_view next = peek();
        rest_.remove_prefix(next.size());
        wrong_ |= next.empty();
        return next;
    }
    bool take(std::string_view wanted) { return peek() == wanted && !word().empty(); }

    template<class T, size_t count> std::optional<T> take(const Named<T> (&table)[count])
    {
        for (const auto& [name, value] : table)
            if (take(name))
                return value;
        return {};
    }
    template<size_t count> uint16_t marks(const Named<uint16_t> (&table)[count])
    {
        uint16_t all = 0;
        while (const auto mark = take(table))
            all |= *mark;
        return all;
    }
    int32_t number()
    {
        const std::string_view text = word();
        int32_t value = 0;
        const auto [end, error] = std::from_chars(text.begin(), text.end(), value);
        wrong_ |= error != std::errc() || end != text.end();
        return value;
    }
    std::string help()
    {
        const size_t end = peek().starts_with('"') ? rest_.find('"', 1) : rest_.npos;
        if (end == rest_.npos)
            return "";
        return std::string(std::exchange(rest_, rest_.substr(end + 1)).substr(1, end - 1));
    }
    bool isAtNumber() { return !isAtEnd() && peek()[0] >= '0' && peek()[0] <= '9'; }
    GUID guid() { return IsGuidText(peek()) ? GuidOfText(word()) : GUID(); }

private:
    std::string_view peek()
    {
        rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t\r"), rest_.size()));
        if (rest_.starts_with('#'))
            rest_ = {};
        return rest_.substr(0, std::max<size_t>(rest_.find_first_of(" \t\r(),*.#"), 1));
    }

    std::string_view rest_;
    bool wrong_ = false;
};

class Reader {
public:
    explicit Reader(TypeLibraryData& library) : library_(library)
    {
        library.types = {
            {"color", GUID_COLOR, TKIND_ALIAS, {VT_UI4}}, {"font", IID_IFontDisp}, {"picture", IID_IPictureDisp}};
        library.builtInCount = next_ = library.types.size();
    }

    // First, so that a type may be used above its own lines.
    void noteType(Line line)
    {
        if (const auto kind = line.take(typeKinds))
            library_.types.push_back({std::string(line.word()), line.guid(), *kind});
    }

    bool read(Line line)
    {
        if (line.isAtEnd())
            return true;
        if (line.take("library"))
            readHead(line);
        else if (line.take(typeKinds))
            beginType(line);
        else if (current_)
            readMember(line);
        return line.isRight();
    }

private:
    void readHead(Line& line)
    {
        library_.attributes = {std::string(line.word()), line.guid(), uint16_t(line.number())};
        if (line.take("."))
            library_.attributes.wMinorVerNum = uint16_t(line.number());
        if (line.isAtNumber())
            library_.attributes.lcid = uint32_t(line.number());
        library_.attributes.help = line.help();
    }

    void beginType(Line& line)
    {
        current_ = &library_.types[next_++];
        line.word();
        line.guid();
        if (current_->typekind == TKIND_ALIAS)
            readAlias(line);
        current_->help = line.help();
    }

    // Of a type above it only, so that no alias leads back to itself.
    void readAlias(Line& line)
    {
        const TYPEDESC* meant = &(current_->tdescAlias = readType(line));
        while (meant->lptdesc)
            meant = meant->lptdesc;
        if (meant->vt == VT_USERDEFINED && meant->hreftype + 1 >= next_)
            line.refuse();
    }

    void readMember(Line& line)
    {
        const TYPEKIND kind = current_->typekind;
        if (kind == TKIND_ENUM && line.take("value")) {
            const auto id = DISPID(current_->variables.size());
            current_->variables.push_back(
                {std::string(line.word()), id, {VT_I4}, MEMBERFLAG_READONLY, 0, line.number()});
        } else if (kind == TKIND_COCLASS && line.take("implements")) {
            const HREFTYPE type = findType(line);
            current_->interfaces.push_back({type, line.marks(interfaceMarks)});
            if (library_.types[type].typekind != TKIND_DISPATCH)
                line.refuse();
        } else if (kind == TKIND_DISPATCH && line.take("variable")) {
            const DISPID id = line.number();
            current_->variables.push_back({std::string(line.word()), id, readType(line), line.marks(memberMarks),
                                           line.marks(parameterMarks), 0, line.help()});
        } else if (const auto how = kind == TKIND_DISPATCH ? line.take(functionKinds) : std::nullopt) {
            const DISPID id = line.number();
            current_->functions.push_back({std::string(line.word()), id, *how, readType(line), readParameters(line),
                                           line.marks(memberMarks), line.help()});
        }
    }

    std::vector<PARAMDESC> readParameters(Line& line)
    {
        std::vector<PARAMDESC> parameters;
        if (!line.take("(") || line.take(")"))
            return parameters;
        do
            parameters.push_back({std::string(line.word()), readType(line), line.marks(parameterMarks)});
        while (line.take(","));
        if (!line.take(")"))
            line.refuse();
        return parameters;
    }

    TYPEDESC readType(Line& line)
    {
        const auto simple = line.take(simpleTypes);
        TYPEDESC type = simple ? TYPEDESC{*simple} : TYPEDESC{VT_USERDEFINED, nullptr, findType(line)};
        while (line.take("*"))
            type = {VT_PTR, &library_.pointedTo.emplace_back(type)};
        return type;
    }

    HREFTYPE findType(Line& line)
    {
        const auto found = std::ranges::find(library_.types, line.word(), &TYPEATTR::name);
        if (found != library_.types.end())
            return HREFTYPE(found - library_.types.begin());
        line.refuse();
        return 0;
    }

    TypeLibraryData& library_;
    TYPEATTR* current_ = nullptr;
    size_t next_ = 0;
};

}

bool readTypeText(std::string_view text, TypeLibraryData& library)
{
    std::vector<Line> lines;
    for (size_t at = 0; at < text.size();) {
        const size_t end = std::min(text.find('\n', at), text.size());
        lines.emplace_back(text.substr(at, end - at));
        at = end + 1;
    }
    Reader reader(library);
    for (const Line& line : lines)
        reader.noteType(line);
    return std::ranges::all_of(lines, [&](const Line& line) { return reader.read(line); })
        && !library.attributes.name.empty();
}

}
