// The mapping file:
//
//     Mapping
//         WindowClassStyles, WindowExtendedStyles    Style ...
//         Controls        Control ...     WinClass, VLKIgnore, VLK_DefaultObjectType, [MapAsWinClass], [Styles]
//         Control_Lookup  ControlRef ...  attribute VLK_ObjectType; VLK_ObjectRef
//
// A Style is WIN_Const, Value (a hexadecimal mask), VLK_ObjProperty and VLK_ObjPropertyValue.

#include "capture/inner/mapping.h"

#include "common/types.h"
#include "platform/text.h"
#include "platform/xml.h"

namespace capture {
namespace {

// Reads the mapping file into a table of class styles, extended styles and one mapping per window
// class. LoadMappingFile goes through the controls, and mappingOf finds for each its object
// reference and its styles, which may be borrowed from another class. A missing part or an
// unreadable mask throws a WorkerFailure, so the caller gets a whole table or none.
constexpr char notLoaded[] = "Error loading XML file";
constexpr char allControls[] = "Mapping/Controls/Control";

std::string required(XmlNode parent, std::string_view name)
{
    const XmlNode child = parent.first(name);
    if (!child)
        throw WorkerFailure{notLoaded};
    return child.text();
}

// What follows the digits, such as an "L", doesn't count. But no damage may read as 0, which fits every window.
uint32_t maskOf(const std::string& text)
{
    size_t used = 0;
    const auto mask = uint32_t(IntegerOfText(text, 16, &used, Excess::LowBits));
    // "0L" is a proper 0 and "0G" throws, while "80G" is taken as 0x80. No digits at all throws
    // too.
    if (used == 0 || (mask == 0 && text.find_first_not_of("LlUu \t\r\n", used) != text.npos))
        throw WorkerFailure{notLoaded};
    return mask;
}

void addStyles(StyleMappings& list, const std::vector<XmlNode>& styles, const Watcher& watcher)
{
    for (const XmlNode style : styles) {
        watcher.stopCheck();
        const std::string property = required(style, "VLK_ObjProperty");
        // This comes before the other parts are required, so an ignored style may lack them.
        if (property == "IGNORE")
            continue;
        // The name isn't kept, but a style without one is refused.
        required(style, "WIN_Const");
        list.push_back({maskOf(required(style, "Value")), property, required(style, "VLK_ObjPropertyValue")});
    }
}

std::string objectReferenceOf(XmlNode top, const std::string& windowClass, const std::string& type)
{
    const std::string missing = "Could not find Mapping object for " + windowClass + ":";
    if (type.empty())
        throw WorkerFailure{missing};
    // Entries with an empty reference are passed over, so a later one of the same type can still
    // be found.
    for (const XmlNode entry : top.all("Mapping/Control_Lookup/ControlRef"))
        if (entry.attribute("VLK_ObjectType") == type && !entry.text("VLK_ObjectRef").empty())
            return entry.text("VLK_ObjectRef");
    throw WorkerFailure{"Error: " + missing + type};
}

ControlMapping mappingOf(XmlNode top, XmlNode control, const Watcher& watcher)
{
    // Both elements must be there even for an ignored control, whose type is then not looked up.
    const std::string ignore = required(control, "VLKIgnore"), type = required(control, "VLK_DefaultObjectType");
    ControlMapping mapping;
    mapping.isIgnored = ignore == "TRUE" || ignore == "true" || ignore == "True";
    if (!mapping.isIgnored)
        mapping.objectReference = objectReferenceOf(top, control.text("WinClass"), type);
    // An ignored control borrows nothing, but its own styles are still read, and damage in them
    // still throws.
    const std::string borrowed = mapping.isIgnored ? "" : control.text("MapAsWinClass");
    // Borrowed styles replace the control's own. They come from all controls of that class, in the
    // order of the file; if there are none, the list stays empty. Borrowing goes one step only:
    // the other control's MapAsWinClass isn't followed.
    for (const XmlNode owner : borrowed.empty() ? std::vector{control} : top.all(allControls))
        if (borrowed.empty() || owner.text("WinClass") == borrowed)
            addStyles(mapping.styles, owner.all("Styles/Style"), watcher);
    return mapping;
}

}

MappingTable LoadMappingFile(const std::string& file, const Watcher& watcher)
{
    watcher.stopCheck();
    const XmlDocument document(file);
    if (!document.top().first("Mapping"))
        throw WorkerFailure{notLoaded};
    const XmlNode top = document.top();
    MappingTable table;
    addStyles(table.classStyles, top.first("Mapping/WindowClassStyles").all("Style"), watcher);
    addStyles(table.extendedStyles, top.first("Mapping/WindowExtendedStyles").all("Style"), watcher);
    for (const XmlNode control : top.all(allControls)) {
        watcher.stopCheck();
        const std::string windowClass = required(control, "WinClass");
        table.controls.emplace(windowClass, mappingOf(top, control, watcher));  // the first of a class stays
    }
    return table;
}

}
