// Properties by name, the kinds that several classes have, and those of every object.

#include "inet/inner/object.h"

namespace inet {

std::vector<PropertyTable> CINetObject::propertyTables()
{
    PropertyTable table = notificationProperties();
    table.insert(table.end(),
                 {{Word::Alias, [this] { return alias; }},
                  {Word::SystemError, [this] { return std::to_string(status.systemError); }, {}, true},
                  {Word::ErrorCode, [this] { return std::to_string(int32_t(status.status)); }, {}, true},
                  {Word::ErrorText, [this] { return status.errorText; }, {}, true},
                  {Word::ErrorContext, [this] { return status.origin.empty() ? alias : status.origin; }, {}, true}});
    return {table};
}

std::vector<PropertyTable> CINetObject::allProperties()
{
    std::vector<PropertyTable> tables = propertyTables();
    tables.back().push_back({Word::Properties, [this] { return propertyNames(); }});
    tables.back().push_back({Word::ObjectType, [this] { return textOf(GetTypeName()); }});
    return tables;
}

std::string CINetObject::propertyNames()
{
    std::vector<std::string> names;
    for (const PropertyTable& table : allProperties()) {
        for (const Property& property : table)
            names.push_back(textOf(property.name));
        std::sort(names.end() - std::ssize(table), names.end(),
                  [](auto& a, auto& b) { return AsciiCompare(a, b) < 0; });
    }
    return joined(names, delimiters_.output);
}

std::optional<Property> CINetObject::findProperty(const std::string& name)
{
    for (const PropertyTable& table : allProperties())
        for (const Property& property : table)
            if (isWord(name, property.name))
                return property;
    status = {Outcome::BadPropertyName, textOf(Message::NoSuchProperty, textOf(GetTypeName()), name)};
    return std::nullopt;
}

const CINetStatus& CINetObject::GetProperty(const std::string& name, std::string& value)
{
    static const CINetStatus success{Outcome::Ok};
    const std::optional<Property> property = findProperty(name);
    if (!property)
        return status;
    if (property->showsStatus) {
        value = property->get();
        return success;
    }
    status.reset();
    value = property->get();
    status.succeed();
    return status;
}

void CINetObject::SetProperty(const std::string& name, const std::string& value)
{
    status.reset();
    if (!owned_.empty())
        status.set(Outcome::OwnsObjects);
    else if (const std::optional<Property> property = findProperty(name); property && property->set)
        property->set(value);
    else
        status.set(Outcome::NotSettable);
    status.succeed();
}

Property CINetObject::textProperty(Word name, std::string& text, std::function<void()> changed)
{
    const auto set = [&text, changed](const std::string& value) {
        if (std::exchange(text, value) != value && changed)
            changed();
    };
    return {name, [&text] { return text; }, set};
}

Property CINetObject::flagProperty(Word name, bool& flag, std::function<void()> changed)
{
    const auto set = [this, &flag, changed](const std::string& text) {
        const std::optional<bool> value = flagIn(text);
        if (!value)
            status.set(Outcome::BadValue);
        else if (std::exchange(flag, *value) != *value && changed)
            changed();
    };
    return {name, [&flag] { return flagText(flag); }, set};
}

Property CINetObject::portProperty(Word name, uint16_t& port)
{
    const auto set = [this, &port](const std::string& text) {
        const int64_t number = numberIn(text).value_or(-1);
        if (number < 0 || number > UINT16_MAX)
            status.set(Outcome::BadValue);
        else
            port = uint16_t(number);
    };
    return {name, [&port] { return std::to_string(port); }, set};
}

std::string CINetObject::dateProperty(FILETIME time)
{
    const std::optional<std::string> text = dateText(time);
    if (!text)
        status.recordLastError();
    return text.value_or("");
}

}
