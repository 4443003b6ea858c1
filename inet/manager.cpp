// The objects of a task by alias: making, finding and destroying them.

#include "inet/inner/task.h"

#include "inet/inner/connections.h"

namespace inet {
namespace {

const std::string defaultSession = "[Default Session]";

}

CINetObjManager::~CINetObjManager()
{
    CINetStatus unheard;
    for (const std::string& alias : sessionAliases())
        destroy(unheard, alias);
}

CINetObject::Pointer CINetObjManager::find(CINetStatus& status, const std::string& alias)
{
    if (alias.empty() && !objects_.contains(defaultSession))
        newObject(status, defaultSession, "", textOf(Word::Session));
    const auto found = objects_.find(alias.empty() ? defaultSession : alias);
    if (found != objects_.end())
        return found->second;
    status.set(Outcome::NoSuchAlias, textOf(Message::NoSuchAlias, alias));
    return nullptr;
}

std::string CINetObjManager::newObject(CINetStatus& status, std::string alias, const std::string& ownerAlias,
                                       const std::string& type)
{
    const bool isSession = isWord(type, Word::Session);
    if (objects_.contains(alias))
        status.set(Outcome::AliasInUse);
    else if (type.empty())
        status.set(Outcome::BadObjectType);
    else if (isSession && !ownerAlias.empty())
        status.set(Outcome::BadOwner);
    const CINetObject::Pointer owner = status.failed() || isSession ? nullptr : find(status, ownerAlias);
    if (objects_.contains(alias))  // the default session, made just now
        status.set(Outcome::AliasInUse);
    if (status.failed())
        return "";

    if (alias.empty())
        alias = makeAlias(isSession ? textOf(Word::Session) : type);
    const CINetObject::Pointer made =
        owner ? owner->CreateOwnedObject(type, alias) : std::make_shared<CINetSession>(alias, delimiters_);
    if (made)
        objects_.emplace(alias, made);
    else
        status.merge(owner->status, owner->alias);
    return alias;
}

void CINetObjManager::destroy(CINetStatus& status, const std::string& alias)
{
    const bool isDefault = alias.empty() || lstrcmpi(alias, defaultSession) == 0;
    if (isDefault && !objects_.contains(defaultSession))
        return;
    if (const CINetObject::Pointer object = find(status, alias))
        destroyTree(status, object);
}

std::vector<std::string> CINetObjManager::sessionAliases() const
{
    std::vector<std::string> aliases;
    for (const auto& [alias, object] : objects_)
        if (object->GetTypeName() == Word::Session)
            aliases.push_back(alias);
    return aliases;
}

// The letters count in base 26, the lowest first.
std::string CINetObjManager::makeAlias(const std::string& type)
{
    constexpr uint32_t letters = 26;
    std::string alias;
    do {
        alias = type + "_";
        uint32_t number = aliasSuffix_++;
        do
            alias += char('A' + number % letters);
        while (number /= letters);
    } while (objects_.contains(alias));
    return alias;
}

void CINetObjManager::destroyTree(CINetStatus& status, const CINetObject::Pointer& object)
{
    // The notifications of closing may make new objects here, or destroy this one first.
    const auto destroyOwned = [&] {
        while (!object->ownedObjects().empty())
            destroyTree(status, object->ownedObjects().front());
    };
    destroyOwned();
    object->destroy();
    status.merge(object->status, object->alias);
    destroyOwned();
    if (const auto entry = objects_.find(object->alias); entry != objects_.end() && entry->second == object)
        objects_.erase(entry);
}

}
