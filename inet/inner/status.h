// How an operation has ended, and what a script is told of it.
#pragma once

#include "inet/inner/texts.h"

namespace inet {

// Scripts see these numbers as the property errorCode.
enum class Outcome : int32_t {
    Ok = 0,
    NoResult = 1,
    Internal = 3,
    NotImplemented = 4,
    SystemError = 5,
    BadPropertyName = 6,
    NotSettable = 7,
    OwnsObjects = 8,
    NoMemory = 9,
    AliasInUse = 10,
    NoSuchAlias = 11,
    BadObjectType = 12,
    BadOwner = 13,
    BadValue = 14,
    NoServerName = 15,
    OwnsFileObject = 16,
    NoCurrentFile = 17,
    UrlNotBuilt = 18,
    Reserved19 = 19,
    Reserved20 = 20,
    WildCards = 21,
    ExistsOnServer = 22,
    Offline = 23,
    AlreadyOpen = 24,
    SeekFromEnd = 25,
    SeekNeedsCache = 26,
    SeekFailed = 27,
    NoUrl = 28,
    LocalFileExists = 29,
    NotOnServer = 30,
    NotAvailable = 31,
    OnlyHttp = 32
};

// Result codes that no outcome stands for.
constexpr int32_t wrongClassCode = -15, noTaskCode = -100, badArgumentCode = -101, notOpenCode = -102;

enum class Reply { Unwanted, Wanted };

// The first failure stays until the record is reset.
struct CINetStatus {
    Outcome status = Outcome::NoResult;
    std::string errorText{};
    uint32_t systemError = 0;
    std::string systemErrorText{};
    uint32_t remoteError = 0;
    std::string remoteErrorText{};
    std::string origin{};  // alias of the object in which a merged failure arose

    bool failed() const { return status != Outcome::Ok && status != Outcome::NoResult; }
    void reset() { *this = {}; }

    // These answer whether all is well afterwards.
    bool succeed() { return set(Outcome::Ok); }
    bool set(Outcome outcome, std::string text = {});
    bool recordError(uint32_t error, uint32_t replyCode = 0, std::string reply = {});
    // Of a call that has failed; with the refusal of an FTP server when that is wanted.
    bool recordLastError(Reply reply = Reply::Unwanted);
    bool merge(const CINetStatus& other, const std::string& aliasOfItsOwner);
};

struct CINetCallResult {
    std::string value{}, message{};
    int32_t code = -1;

    // The value counts only after a success. A message that is given goes before the record's.
    static CINetCallResult of(const CINetStatus& status, std::string value = {}, std::string message = {});
};

}
