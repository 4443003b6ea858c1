// What sessions, connections and files have in common.
//
// A notification runs a script in the middle of an operation, and that script may use, close
// or destroy any object. So whoever works on an object holds it, an object holds its owner,
// and an object that has been destroyed lives on, closed and silent, until all have let go.
#pragma once

#include "inet/inner/status.h"
#include "platform/inet.h"

#include <functional>
#include <memory>

namespace inet {

struct Delimiters {
    std::string output = ", ", input = ",";
};

// Neither function need say that it went well.
struct Property {
    Word name;
    std::function<std::string()> get;
    std::function<void(const std::string&)> set{};
    bool showsStatus = false;  // reading it leaves the status record alone
};
using PropertyTable = std::vector<Property>;

// The number of the row in the table of notifications.
enum class Notification : uint8_t {
    ResolvingName,
    NameResolved,
    Connecting,
    Connected,
    Sending,
    Sent,
    Receiving,
    ReceivedResponse,
    ConnectionClosing,
    ConnectionClosed,
    RequestComplete,
    CopyProgress,
    CopyComplete,
    Count
};

class CINetObject : public std::enable_shared_from_this<CINetObject> {
public:
    using Pointer = std::shared_ptr<CINetObject>;
    enum class State { Open, Closing, Closed };

    CINetObject(std::string alias, const Delimiters& delimiters);
    CINetObject(std::string alias, const Pointer& owner);
    virtual ~CINetObject();

    virtual Word GetTypeName() const = 0;
    virtual HINTERNET GetHandle() const { return handle_; }
    virtual uint32_t GetOpenFlags() const { return openFlags_; }
    virtual void Close() = 0;

    // Null, with the reason in the status record.
    Pointer CreateOwnedObject(const std::string& type, const std::string& newAlias);
    // Closes it, and takes it from its owner.
    void destroy();
    // In the order of their making.
    std::vector<Pointer> ownedObjects() const;

    // The record that tells how it went: a fixed success for the properties that show the object's own.
    const CINetStatus& GetProperty(const std::string& name, std::string& value);
    void SetProperty(const std::string& name, const std::string& value);

    const std::string alias;
    CINetStatus status;
    State state = State::Closed;

protected:
    virtual Pointer makeOwnedObject(const std::string& type, const std::string& newAlias) = 0;
    // One table for each class, the base's first. "properties" and "objectType" join the last.
    virtual std::vector<PropertyTable> propertyTables();
    // What the notifications "sending" and "receivedResponse" pass besides the alias.
    virtual std::string detailsOf(HINTERNET, const InternetEvent&) { return ""; }

    void attach(HINTERNET handle, uint32_t flags);
    void closeHandle();
    void closeOwnedObjects();
    // For the internet client: the call-back, and the context that it needs.
    static void onStatus(HINTERNET handle, void* context, const InternetEvent& event);
    void* context() { return this; }
    void notifyCopy(Notification which, std::initializer_list<uint64_t> numbers);

    // Runs an operation of another object, and takes over its outcome.
    bool delegate(CINetObject& other, const std::function<void()>& operation);
    // `changed` runs after a new value has been stored.
    Property textProperty(Word name, std::string& text, std::function<void()> changed = {});
    Property flagProperty(Word name, bool& flag, std::function<void()> changed = {});
    Property portProperty(Word name, uint16_t& port);
    template<class T> Property choiceProperty(Word name, T& value, std::vector<std::pair<Word, T>> choices,
                                              std::function<void()> changed = {});
    std::string dateProperty(FILETIME time);
    std::function<void()> closer()
    {
        return [this] { closeForSetting(); };
    }
    // What was changed holds from the next opening on.
    virtual void closeForSetting() { Close(); }
    // Ten times a second, while an operation waits for the server.
    virtual void tellWaiting() {}

    const Delimiters& delimiters_;
    const Pointer owner_;
    InternetHandleType handleType_ = InternetHandleType::None;  // of the last handle

private:
    void OnStatus(HINTERNET handle, const InternetEvent& event);
    bool wants(Notification which) const;
    void notify(Notification which, const std::string& furtherArguments);
    PropertyTable notificationProperties();
    std::string notificationNames(uint32_t mask) const;
    void enableNotifications(const std::string& names);
    void setNotifyWindow(const std::string& number);
    std::optional<Property> findProperty(const std::string& name);
    std::string propertyNames();
    std::vector<PropertyTable> allProperties();

    std::vector<CINetObject*> owned_;
    HINTERNET handle_ = 0;
    uint32_t openFlags_ = 0;
    HWND notifyWindow_ = 0;
    std::string notifyObject_;
    uint32_t enabled_ = 0, current_ = 0;  // a bit for each Notification
};

template<class T> Property CINetObject::choiceProperty(Word name, T& value, std::vector<std::pair<Word, T>> choices,
                                                       std::function<void()> changed)
{
    const auto get = [&value, choices] {
        return textOf(std::ranges::find(choices, value, &std::pair<Word, T>::second)->first);
    };
    const auto set = [this, &value, choices, changed](const std::string& text) {
        const auto chosen =
            std::ranges::find_if(choices, [&](const auto& choice) { return isWord(text, choice.first); });
        if (chosen == choices.end())
            status.set(Outcome::BadValue);
        else if (std::exchange(value, chosen->second) != chosen->second && changed)
            changed();
    };
    return {name, get, set};
}

}
