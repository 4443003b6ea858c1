// What each calling thread has for itself: its objects by alias, its delimiters, its last result.
#pragma once

#include "inet/inner/object.h"
#include "util/resultblocks.h"

#include <map>

namespace inet {

// The status record is that of the running call. Calls nest through notifications, so each brings its own.
class CINetObjManager {
public:
    explicit CINetObjManager(const Delimiters& delimiters) : delimiters_(delimiters) {}
    ~CINetObjManager();

    // An empty alias is the default session, which is made when it is missing.
    CINetObject::Pointer find(CINetStatus& status, const std::string& alias);
    // Answers the alias; an empty one is made up.
    std::string newObject(CINetStatus& status, std::string alias, const std::string& ownerAlias,
                          const std::string& type);
    // With all that it owns.
    void destroy(CINetStatus& status, const std::string& alias);
    std::vector<std::string> sessionAliases() const;

private:
    struct AliasOrder {
        bool operator()(const std::string& a, const std::string& b) const { return lstrcmpi(a, b) < 0; }
    };

    std::string makeAlias(const std::string& type);
    void destroyTree(CINetStatus& status, const CINetObject::Pointer& object);

    const Delimiters& delimiters_;
    std::map<std::string, CINetObject::Pointer, AliasOrder> objects_;
    uint32_t aliasSuffix_ = 0;
};

struct CINetTask {
    Delimiters delimiters;
    CINetObjManager objectManager{delimiters};
    CINetStatus lastStatus;
    std::string lastResultText;
    int32_t lastResultCode = -1;
};

// Null for a thread that was running before the library was loaded, unless it did the loading.
CINetTask* findTask();

// The result of a call whose argument lies where nothing can be read.
OSSTRING32 refuseAddress(int parameter, Addr32 address);

}
