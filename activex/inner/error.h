// What went wrong with an automation object or a control. Nothing here throws: an operation fails, and
// leaves the reason in such a record, which then tells a script or the user.
#pragma once

#include "common/types.h"
#include "platform/dispatch.h"

namespace base {
struct ENVPACKET;
}

namespace activex {

// Scripts see 16000 more.
enum class Failure : uint32_t {
    NoContainer = 0,
    None = 1,
    InObject = 2,
    Fatal = 3,
    NoObject = 4,
    CannotCall = 5,
    UnknownName = 6,
    NoMemory = 7,
    UnknownMember = 8,
    ParameterMissing = 9,
    TypeMismatch = 10,
    Exception = 11,
    OutOfRange = 12,
    BadIndex = 13,
    ParameterCount = 14,
    NoCollection = 15,
    CannotActivateServer = 16,
    CannotLoadFile = 17,
    ServerNotFound = 18,
    ServerExited = 19,
    NoServerForFile = 20,
    NotRegistered = 22,
    IndexCount = 23,
    NotGettableNow = 25,
    NotSettableNow = 26,
    NotGettable = 27,
    NotSettable = 28,
};

constexpr uint32_t captionText = 1140;  // of this library's boxes

struct CAutomationError {
    static constexpr uint32_t noPosition = 0xFFFF;

    // With Failure::None the record is as new, but for its environment.
    void SetCode(Failure failure)
    {
        if (failure == Failure::None && (code != failure || lastResult || !text.empty()))
            *this = {.environment = environment};
        code = failure;
    }
    // The text is what the message names: a member, a file.
    void SetCodeAndText(Failure failure, std::string_view about);
    // True: it is a failure.
    bool SetFromHResult(HRESULT result, const EXCEPINFO* exception, std::string_view member,
                        uint32_t position = noPosition);

    // "" for Failure::None.
    std::string GetMessageText() const;
    // As a script error; the record stays. False: it couldn't be told.
    bool Report(ENVPACKET* packet, uint16_t instance) const;
    // Without a packet, to the client of the site's view.
    bool ReportForSite(ENVPACKET* packet, uint16_t view);
    ENVPACKET* GetEnvironment(uint16_t view);

    Failure code = Failure::None;
    int32_t lastResult = 0;
    std::string text = {}, source = {}, description = {};
    uint32_t argumentPosition = noPosition;
    ENVPACKET* environment = nullptr;
};

// Whether a call that ended so has done nothing, and may be tried in another way.
bool wasRefused(HRESULT result);

}
