// The way from a control object of the store to the library that hosts its control, which is loaded
// with the first call.
#pragma once

#include "common/types.h"
#include "platform/variant.h"

#include <optional>
#include <span>

namespace platform {
struct MSG;
}
struct OcxSite;  // the library's partner of one control
enum class Property : uint16_t;
namespace base {
struct DRAWPASS;
struct ENVPACKET;
struct XFERSTREAM;
}

// Second argument of StoreMessage::LoadControlPicture.
struct OcxPicture {
    enum Type : int16_t { File = -1, Bitmap = 1, Icon = 2 };

    int16_t type = File;
    std::span<const std::byte> data;  // of a resource, with its header; or the file's name, with its NUL
};

#pragma GCC visibility push(default)

// Each command of controlcommands.def is a member that is called like a method:
//     GetOCXInterface32(record)->DoCmdSave(status, 0, site)
// Every call has an object of its own, for a control may cause further calls.
class OcxInterface {
public:
    enum class Command : uint8_t {
#define CONTROL(name, ...) name,
#include "util/controlcommands.def"
#undef CONTROL
    };

    explicit OcxInterface(OP object) : object_(object) {}

    // The number that the class's own data hold.
    static int DoCmdUnloadClass(STATUS* status, uint32_t descriptor);

#define CONTROL(name, result, ...) \
    template<class... A> result name(A... arguments) const \
    { \
        return reinterpret_cast<result (*)(OP, __VA_ARGS__)>(find(Command::name))(object_, arguments...); \
    }
#include "util/controlcommands.def"
#undef CONTROL

private:
    static void* find(Command command);

    OP object_;
};

// None: the library is missing, or lacks a command.
std::optional<OcxInterface> GetOCXInterface32(OP object);
// There is no such interface: an internal error, and null.
void* GetOCXInterface16(ARG);

// Where the menu lies that authors get with the right button; 0 without the library.
HMODULE DoGetOCXDLLInstance();
uint32_t DoGetOCXRightClickMenuResourceName();
uint32_t DoGetOCXRightClickMenuResourceId();
uint32_t DoGetOCXRightClickCommandsName();
uint32_t DoGetOCXRightClickCommandsId();
uint32_t DoGetOCXRightClickMenuId();

// A window procedure whose work is done by whoever has entered himself; before that it answers 0.
using TransMsgCallback = LRESULT (*)(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);
int SetTransMsg32Callback(TransMsgCallback callback);
TransMsgCallback GetTransMsgWinProc();
LRESULT TransMsgWinProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);

#pragma GCC visibility pop
