// An object's place in its tree, and its handle.

#include "inet/inner/object.h"

namespace inet {

CINetObject::CINetObject(std::string alias, const Delimiters& delimiters)
    : alias(std::move(alias)), delimiters_(delimiters)
{
}

CINetObject::CINetObject(std::string alias, const Pointer& owner)
    : alias(std::move(alias)),
      delimiters_(owner->delimiters_),
      owner_(owner),
      notifyWindow_(owner->notifyWindow_),
      notifyObject_(owner->notifyObject_),
      enabled_(owner->enabled_)
{
    owner->owned_.push_back(this);
}

// It still has a handle when it was destroyed while that was being opened.
CINetObject::~CINetObject()
{
    if (owner_)
        std::erase(owner_->owned_, this);
    if (handle_)
        InternetCloseHandle(handle_);
}

CINetObject::Pointer CINetObject::CreateOwnedObject(const std::string& type, const std::string& newAlias)
{
    status.reset();
    const Pointer made = makeOwnedObject(type, newAlias);
    status.set(made ? Outcome::Ok : Outcome::BadObjectType);
    return made;
}

void CINetObject::destroy()
{
    status.reset();
    if (GetHandle())
        Close();
    status.succeed();
    notifyWindow_ = 0;
    if (owner_)
        std::erase(owner_->owned_, this);
}

std::vector<CINetObject::Pointer> CINetObject::ownedObjects() const
{
    std::vector<Pointer> objects;
    for (CINetObject* const object : owned_)
        objects.push_back(object->shared_from_this());
    return objects;
}

void CINetObject::attach(HINTERNET handle, uint32_t flags)
{
    // A script that ran while this handle was being opened may have opened another.
    if (const HINTERNET other = std::exchange(handle_, handle)) {
        InternetSetStatusCallback(other, nullptr);
        InternetCloseHandle(other);
    }
    openFlags_ = flags;
    handleType_ = InternetTypeOf(handle);
    state = State::Open;
}

void CINetObject::closeHandle()
{
    const HINTERNET closing = handle_;
    if (!closing)
        return;
    state = State::Closing;
    // A file that was written is refused only now, if at all. A handle goes with its parent.
    if (!InternetCloseHandle(closing) && GetLastError() != ERROR_INVALID_HANDLE)
        status.recordLastError(handleType_ == InternetHandleType::FtpFile ? Reply::Wanted : Reply::Unwanted);
    if (handle_ != closing)
        return;
    handle_ = 0;
    openFlags_ = 0;
    state = State::Closed;
}

void CINetObject::closeOwnedObjects()
{
    for (const Pointer& object : ownedObjects())
        if (object->GetHandle() && object->state != State::Closing)
            delegate(*object, [&] { object->Close(); });
}

bool CINetObject::delegate(CINetObject& other, const std::function<void()>& operation)
{
    other.status.reset();
    operation();
    other.status.succeed();
    return status.merge(other.status, other.alias);
}

}
