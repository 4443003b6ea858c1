// An instance's client as extensions see it, and their lists of records by instance.

#include "util/extensioninstances.h"

#include "util/extensionentries.h"

ARG CDBIDWrapper::SendInstMsg(Notice notice, ARG first, ARG second) const
{
    return VLSendInst(instance_, notice, first, second, 0);
}

ENVPACKET* CDBIDWrapper::GetEnvPacket() const
{
    return reinterpret_cast<ENVPACKET*>(SendInstMsg(clientNotice::GetEnvPacket));
}

HWND CDBIDWrapper::GetInstanceWindow() const { return HWND(SendInstMsg(clientNotice::GetInstanceWindow)); }

ARG CDBIDWrapper::DeactivateOLESite(int flag) const { return SendInstMsg(clientNotice::DeactivateOleSite, flag); }

ZAOLEINPLACE* CDBIDWrapper::GetOleInPlaceStruct() const
{
    return reinterpret_cast<ZAOLEINPLACE*>(SendInstMsg(clientNotice::GetOleInPlaceRecord));
}

ARG CDBIDWrapper::GetMagScroll(POINT* scroll, uint16_t* magnification) const
{
    POINT toldScroll;
    uint16_t toldMagnification = 1;
    const ARG told = SendInstMsg(clientNotice::GetMapping, reinterpret_cast<ARG>(&toldScroll),
                                 reinterpret_cast<ARG>(&toldMagnification));
    *scroll = told ? toldScroll : POINT();
    *magnification = told ? toldMagnification : 1;
    return told;
}

VLXInstance::VLXInstance(OP object, uint16_t instance)
    : object_(instance ? object : nullptr), instance_(object ? instance : 0)
{
}

int VLXInstance::Initialize()
{
    next_ = GetFirst();
    SetFirst(this);
    return 1;
}

void VLXInstance::SetFirst(VLXInstance* first)
{
    if (object_)
        storeFirst(object_, first);
}

VLXInstance* VLXInstance::Lookup(uint16_t instance)
{
    VLXInstance* record = GetFirst();
    while (record && record->instance_ != instance)
        record = record->next_;
    return record;
}

VLXInstance* VLXInstance::Remove(uint16_t instance)
{
    VLXInstance* const found = Lookup(instance);
    if (found && found == GetFirst())
        SetFirst(found->next_);
    for (VLXInstance* record = GetFirst(); found && record; record = record->next_)
        if (record->next_ == found)
            record->next_ = found->next_;
    return found;
}
