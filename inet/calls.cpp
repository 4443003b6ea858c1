// The exported functions, and the frame that they share: find the task and the object, check
// the arguments, run, remember the result and pack it.

#include "inet/inet.h"

#include "inet/inner/files.h"
#include "inet/inner/task.h"
#include "platform/memory.h"
#include "util/scriptresults.h"

using namespace inet;

namespace {

// Ends a call with a code that no status stands for.
struct Refusal {
    int32_t code;
    std::string message;
};

struct Call {
    CINetTask& task;
    CINetStatus status{};
    std::string value = textOf(Word::Ok);
    std::string message{};  // in place of the status record's
};

std::string given(const char* text) { return std::string(orEmpty(text)); }

OSSTRING32 pack(const CINetCallResult& result)
{
    return OSSTRING32_Create(result.value.c_str(), uint16_t(result.code), result.message.c_str());
}

OSSTRING32 serve(const std::function<void(Call&)>& work)
{
    CINetTask* const task = findTask();
    if (!task)
        return pack({.code = noTaskCode});
    try {
        Call call{*task};
        CINetCallResult result;
        try {
            work(call);
            call.status.succeed();
            result = CINetCallResult::of(call.status, call.value, call.message);
        } catch (const Refusal& refusal) {
            result = {{}, refusal.message, refusal.code};
        }
        task->lastStatus = call.status;
        task->lastResultCode = result.code;
        task->lastResultText = result.message;
        return pack(result);
    } catch (const std::bad_alloc&) {
        return pack(CINetCallResult::of({Outcome::NoMemory}));
    } catch (const std::exception&) {
        return pack(CINetCallResult::of({Outcome::Internal}));
    }
}

template<class T> T& objectAs(CINetObject& object)
{
    if (T* const wanted = dynamic_cast<T*>(&object))
        return *wanted;
    throw Refusal{wrongClassCode, textOf(Message::WrongClass, textOf(object.GetTypeName()))};
}

// The operation answers the call's value, or nothing.
template<class T> OSSTRING32 serveObject(const char* alias, const auto& operation)
{
    return serve([&](Call& call) {
        const CINetObject::Pointer held = call.task.objectManager.find(call.status, given(alias));
        if (!held)
            return;
        T& object = objectAs<T>(*held);
        object.status.reset();
        if constexpr (std::is_void_v<decltype(operation(object))>)
            operation(object);
        else
            call.value = operation(object);
        object.status.succeed();
        call.status.merge(object.status, object.alias);
    });
}

OSSTRING32 serveCommand(const char* alias, const std::function<bool(HINTERNET)>& command)
{
    return serveObject<CINetFtpConnection>(alias, [&](auto& ftp) { ftp.command(command); });
}

OSSTRING32 serveLastResult(std::string (*read)(const CINetTask&))
{
    const CINetTask* const task = findTask();
    return pack(task ? CINetCallResult{read(*task), {}, 0} : CINetCallResult());
}

// Parameters have the numbers that messages have always given them, not always those of their places.
[[noreturn]] void refuseArgument(int parameter, std::string_view text)
{
    throw Refusal{badArgumentCode, textOf(Message::BadParameter, parameter, text)};
}

bool flagArgument(int parameter, const char* text)
{
    const std::optional<bool> flag = flagIn(orEmpty(text));
    if (!flag)
        refuseArgument(parameter, orEmpty(text));
    return *flag;
}

Overwrite overwriteArgument(const char* text) { return Overwrite(flagArgument(4, text)); }

std::string& delimiterArgument(int parameter, CINetTask& task, const char* direction)
{
    if (isWord(orEmpty(direction), Word::Output))
        return task.delimiters.output;
    if (!isWord(orEmpty(direction), Word::Input))
        refuseArgument(parameter, orEmpty(direction));
    return task.delimiters.input;
}

uint32_t originArgument(const char* text)
{
    for (const auto& [word, from] :
         {std::pair(Word::Beginning, FILE_BEGIN), {Word::Current, FILE_CURRENT}, {Word::End, FILE_END}})
        if (isWord(orEmpty(text), word))
            return from;
    refuseArgument(3, orEmpty(text));
}

// A notification may free the block, so transfers work on a copy.
std::span<char> bufferArgument(Addr32 buffer, uint32_t bytes)
{
    if (bytes != 0 && !InHeapBlock(buffer, bytes))
        refuseArgument(2, std::to_string(buffer));
    return {static_cast<char*>(PtrOf(buffer)), bytes};
}

}

OSSTRING32 INetNewObject(const char* alias, const char* ownerAlias, const char* type)
{
    return serve([&](Call& call) {
        call.value = call.task.objectManager.newObject(call.status, given(alias), given(ownerAlias), given(type));
        const Outcome outcome = call.status.status;
        call.message = outcome == Outcome::BadObjectType
            ? textOf(Message::BadObjectType, orEmpty(type))
            : textOf(outcome == Outcome::AliasInUse ? Message::AliasInUse : Message::UnknownError);
    });
}

OSSTRING32 INetDestroyObject(const char* alias)
{
    return serve([&](Call& call) { call.task.objectManager.destroy(call.status, given(alias)); });
}

OSSTRING32 INetClose(const char* alias)
{
    return serveObject<CINetObject>(alias, [&](CINetObject& object) {
        if (!object.GetHandle())
            throw Refusal{notOpenCode, textOf(Message::NotOpen, orEmpty(alias))};
        object.Close();
    });
}

OSSTRING32 INetGetProperty(const char* alias, const char* name)
{
    return serve([&](Call& call) {
        if (const CINetObject::Pointer object = call.task.objectManager.find(call.status, given(alias)))
            call.status.merge(object->GetProperty(given(name), call.value), object->alias);
    });
}

OSSTRING32 INetSetProperty(const char* alias, const char* name, const char* value)
{
    return serve([&](Call& call) {
        const CINetObject::Pointer object = call.task.objectManager.find(call.status, given(alias));
        if (!object)
            return;
        object->SetProperty(given(name), given(value));
        call.status.merge(object->status, object->alias);
        if (call.status.status == Outcome::BadValue && call.status.errorText.empty())
            call.message = textOf(Message::BadValue, orEmpty(value), orEmpty(name));
    });
}

OSSTRING32 INetGetSessionList()
{
    return serve(
        [](Call& call) { call.value = joined(call.task.objectManager.sessionAliases(), call.task.delimiters.output); });
}

OSSTRING32 INetGetListDelimiter(const char* direction)
{
    return serve([&](Call& call) { call.value = delimiterArgument(1, call.task, direction); });
}

OSSTRING32 INetSetListDelimiter(const char* delimiter, const char* direction)
{
    return serve([&](Call& call) { delimiterArgument(2, call.task, direction) = orEmpty(delimiter); });
}

OSSTRING32 INetGetLastErrorCode()
{
    return serveLastResult([](const CINetTask& task) { return std::to_string(task.lastResultCode); });
}

OSSTRING32 INetGetLastErrorText()
{
    return serveLastResult([](const CINetTask& task) { return task.lastResultText; });
}

OSSTRING32 INetGetSystemErrorCode()
{
    return serveLastResult([](const CINetTask& task) { return std::to_string(task.lastStatus.systemError); });
}

OSSTRING32 INetGetRemoteErrorCode()
{
    return serveLastResult([](const CINetTask& task) { return std::to_string(task.lastStatus.remoteError); });
}

OSSTRING32 INetGetCurrentFile(const char* alias, const char* localFile, const char* overwrite)
{
    return serveObject<CINetConnection>(alias, [&](CINetConnection& connection) {
        const Overwrite mayOverwrite = overwriteArgument(overwrite);
        auto* const ftp = dynamic_cast<CINetFtpConnection*>(&connection);
        if (!ftp)
            objectAs<CINetUrlConnection>(connection).GetFile(given(localFile), mayOverwrite);
        else if (ftp->hasCurrentFile())
            ftp->getFile(std::string(ftp->currentFile()), given(localFile), mayOverwrite);
    });
}

OSSTRING32 INetGetRelativeUrl(const char* alias, const char* relativeUrl)
{
    return serveObject<CINetUrlConnection>(alias, [&](auto& url) { return url.relativeUrl(given(relativeUrl)); });
}

OSSTRING32 INetSetRelativeUrl(const char* alias, const char* relativeUrl)
{
    return serveObject<CINetUrlConnection>(alias, [&](auto& url) { url.setRelativeUrl(given(relativeUrl)); });
}

OSSTRING32 INetSetUrlFromParts(const char* alias)
{
    return serveObject<CINetUrlConnection>(alias, [](auto& url) { url.setUrlFromParts(); });
}

OSSTRING32 INetUrlPost(const char* alias, const char* formData)
{
    return serveObject<CINetUrlConnection>(alias, [&](auto& url) { return url.post(given(formData)); });
}

OSSTRING32 INetGetFile(const char* alias, const char* remoteFile, const char* localFile, const char* overwrite)
{
    return serveObject<CINetFtpConnection>(
        alias, [&](auto& ftp) { ftp.getFile(given(remoteFile), given(localFile), overwriteArgument(overwrite)); });
}

OSSTRING32 INetPutFile(const char* alias, const char* localFile, const char* remoteFile)
{
    return serveObject<CINetFtpConnection>(alias, [&](auto& ftp) { ftp.putFile(given(localFile), given(remoteFile)); });
}

OSSTRING32 INetPutCurrentFile(const char* alias, const char* localFile)
{
    return serveObject<CINetFtpConnection>(alias, [&](auto& ftp) {
        if (ftp.hasCurrentFile())
            ftp.putFile(given(localFile), std::string(ftp.currentFile()));
    });
}

OSSTRING32 INetIsFileCurrent(const char* alias, const char* remoteFile, const char* localFile)
{
    return serveObject<CINetFtpConnection>(
        alias, [&](auto& ftp) { return flagText(ftp.isFileCurrent(given(remoteFile), given(localFile))); });
}

OSSTRING32 INetGetDirectoryList(const char* alias, const char* pattern, const char* includeHidden)
{
    return serveObject<CINetFtpConnection>(alias, [&](auto& ftp) {
        return ftp.list(given(pattern),
                        FILE_ATTRIBUTE_DIRECTORY | (flagArgument(3, includeHidden) ? FILE_ATTRIBUTE_HIDDEN : 0));
    });
}

OSSTRING32 INetCreateDirectory(const char* alias, const char* directory)
{
    return serveCommand(alias, [name = given(directory)](HINTERNET ftp) { return FtpCreateDirectory(ftp, name); });
}

OSSTRING32 INetRemoveDirectory(const char* alias, const char* directory)
{
    return serveCommand(alias, [name = given(directory)](HINTERNET ftp) { return FtpRemoveDirectory(ftp, name); });
}

OSSTRING32 INetDeleteFile(const char* alias, const char* file)
{
    return serveCommand(alias, [name = given(file)](HINTERNET ftp) { return FtpDeleteFile(ftp, name); });
}

OSSTRING32 INetRenameFile(const char* alias, const char* oldName, const char* newName)
{
    return serveCommand(
        alias, [from = given(oldName), to = given(newName)](HINTERNET ftp) { return FtpRenameFile(ftp, from, to); });
}

OSSTRING32 INetRead(const char* alias, Addr32 buffer, uint32_t bytes)
{
    return serveObject<CINetFile>(alias, [&](CINetFile& file) {
        std::vector<char> copy(bufferArgument(buffer, bytes).size());
        copy.resize(file.read(copy));
        std::ranges::copy(copy, bufferArgument(buffer, bytes).begin());
        return std::to_string(copy.size());
    });
}

OSSTRING32 INetWrite(const char* alias, Addr32 buffer, uint32_t bytes)
{
    return serveObject<CINetFtpFile>(alias, [&](CINetFtpFile& file) {
        const std::span<char> block = bufferArgument(buffer, bytes);
        return std::to_string(file.write(std::vector(block.begin(), block.end())));
    });
}

OSSTRING32 INetSeek(const char* alias, const char* origin, int32_t distance)
{
    return serveObject<CINetFile>(alias, [&](CINetFile& file) { file.seek(distance, originArgument(origin)); });
}

OSSTRING32 inet::refuseAddress(int parameter, Addr32 address)
{
    return serve([&](Call&) { refuseArgument(parameter, std::to_string(address)); });
}
