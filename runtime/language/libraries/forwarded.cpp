// Functions of the four libraries for scripts, and the file services of the utilities, as words of the language.
// Each is a row that names the routine and the function; their types come from routines.def and the library's header,
// and must fit. A library is loaded when a script first needs it, and stays.

#include "ext/cbt/cbt.h"
#include "ext/dlg/dlg.h"
#include "ext/reg/reg.h"
#include "ext/win/win.h"
#include "pcode/routinecalls.h"
#include "platform/module.h"
#include "platform/text.h"
#include "runtime/language/subject.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/needs.h"
#include "util/ellipsis.h"
#include "util/scriptdialogs.h"
#include "util/scriptfiles.h"
#include "util/scriptresults.h"

using namespace pcode;

namespace runtime {
namespace {

// The answer of a function that was never called. No library gives it.
constexpr int16_t notCalled = -43;

struct Library {
    const char* file;
    HMODULE module = 0;
};

Library cbt{"VLCBT.DLL"}, dlg{"VLDLG.DLL"}, win{"VLWIN.DLL"}, reg{"VLREG.DLL"};
Library utilities{"VLUTIL.DLL"};

void blame(const Library& library) { raiseError(SeverityText, ScriptError::CannotLoadLibrary, library.file); }

// Null with a script error.
void* findFunction(Library& library, const char* name)
{
    if (!library.module)
        library.module = LoadLibrary(library.file);
    void* const function = library.module ? GetProcAddress(library.module, name) : nullptr;
    if (!function)
        blame(library);
    return function;
}

// A failure shows in sysError only, and the script goes on.
VALUE ExtResultToVALUE(OSSTRING32 result, const Library& library)
{
    const auto [text, error] = takeResult(result);
    if (error == notCalled)
        blame(library);
    else if (error)
        setSystemError(integerValue(error), uint16_t(error));
    return textValue(text);
}

// The C++ type that stands for a type of routines.def.
template<int Type> struct Native;
// clang-format off
template<> struct Native<type::String>   { using T = VALUE; };
template<> struct Native<-type::String>  { using T = const char*; };
template<> struct Native<-type::Int>     { using T = int16_t; };
template<> struct Native<-type::Word>    { using T = uint16_t; };
template<> struct Native<-type::Long>    { using T = int32_t; };
template<> struct Native<-type::Dword>   { using T = uint32_t; };
template<> struct Native<-type::Pointer> { using T = Addr32; };
template<> struct Native<-type::Double>  { using T = double; };
// clang-format on

// The machine has an empty text as null. To the libraries that would be an argument that nobody gave.
constexpr const char* neverMissing(const char* text) { return text ? text : ""; }
template<class T> constexpr T neverMissing(T other) { return other; }

template<size_t size> struct ExportName {
    constexpr ExportName(const char (&name)[size]) { std::copy_n(name, size, text); }
    char text[size];
};

template<Routine routine, Library& library, ExportName name, class Function,
         class = std::make_index_sequence<getCfun(routine).declared>>
struct Forwarder;

template<Routine routine, Library& library, ExportName name, class R, class... Parameters, size_t... i>
struct Forwarder<routine, library, name, R(Parameters...), std::index_sequence<i...>> {
    using Answer = typename Native<getCfun(routine).result>::T;

    // A routine receives the script's last argument first.
    static Answer call(typename Native<getCfun(routine).types[i]>::T... received)
    {
        const auto function = reinterpret_cast<R (*)(Parameters...)>(findFunction(library, name.text));
        [[maybe_unused]] const std::tuple arguments{neverMissing(received)...};
        const auto run = [&] {
            return function(static_cast<Parameters>(std::get<sizeof...(i) - 1 - i>(arguments))...);
        };
        if constexpr (std::is_same_v<Answer, VALUE>)
            return function ? ExtResultToVALUE(run(), library) : emptyValue;
        else
            return function ? Answer(run()) : Answer(notCalled);
    }
};

// Without a buffer the library would tell the size instead, which reads like a number of bytes copied.
int32_t getBinaryKey(uint16_t size, Addr32 buffer, const char* name, const char* path)
{
    constexpr int32_t badBuffer = -16;
    using Plain =
        Forwarder<Routine::RegistryGetBinaryKey32, reg, "RegistryGetBinaryKey", decltype(::RegistryGetBinaryKey)>;
    return buffer ? Plain::call(size, buffer, name, path) : badBuffer;
}

}

#define FORWARD_AS(routine, library, function, exported) \
    BUILTIN(routine, (Forwarder<Routine::routine, library, exported, decltype(::function)>::call))
#define FORWARD(routine, library, function) FORWARD_AS(routine, library, function, #function)
#define FILE_SERVICE(routine, function) FORWARD(routine, utilities, function)

FORWARD(CreateEncryptedFile, cbt, CreateEncryptedFile)
FORWARD(CreateEncryptedFileEX, cbt, CreateEncryptedFileEX)
FORWARD(Decrypt, cbt, Decrypt)
FORWARD(DecryptEX, cbt, DecryptEX)
FORWARD(DecryptFile, cbt, VlkDecryptFile)
FORWARD(EllipsizeFileName, cbt, EllipsizeFileName)
FORWARD(Encrypt, cbt, Encrypt)
FORWARD(EncryptEX, cbt, EncryptEX)
FORWARD(FileToPrinter, cbt, FileToPrinter)
FORWARD(ItemContains, cbt, ItemContains)
FORWARD(ItemOffset, cbt, ItemOffset)
FORWARD(KeyedPasswordEncrypt, cbt, KeyedPasswordEncrypt)
FORWARD(KeyedPasswordEncryptEX, cbt, KeyedPasswordEncryptEX)
FORWARD(MakeKeyedPassword, cbt, MakeKeyedPassword)
FORWARD(MakeKeyedPasswordEX, cbt, MakeKeyedPasswordEX)
FORWARD_AS(ModalPopText, cbt, PopText, "ModalPopText")
FORWARD(PathOfFile, cbt, PathOfFile)
FORWARD(ReadEncryptedFile, cbt, ReadEncryptedFile)
FORWARD(ShortFileName, cbt, ShortFileName)
FORWARD(TextToPrinter, cbt, TextToPrinter)
FORWARD(TextlineContains, cbt, TextlineContains)
FORWARD(TextlineOffset, cbt, TextlineOffset)
FORWARD(WriteEncryptedFile, cbt, WriteEncryptedFile)
FORWARD_AS(MmYieldApp, cbt, mmYieldApp, "_mmYieldApp@0")
FORWARD_AS(PopText, cbt, PopText, "_PopText@12")
FORWARD_AS(PopTextGetBounds, cbt, PopTextGetBounds, "_PopTextGetBounds@12")
FORWARD_AS(YieldApp, cbt, YieldApp, "_YieldApp@0")

FORWARD(ChooseColorDlg, dlg, ChooseColorDlg)
FORWARD(ChooseFontDlg, dlg, ChooseFontDlg)
FORWARD(ColorPaletteDlg, dlg, ColorPaletteDlg)
FORWARD(GetCustomColors, dlg, GetCustomColors)
FORWARD(GetFileListDlg, dlg, getFileListDlg)
FORWARD(GetFileListDlgFilterIndex, dlg, getFileListDlgFilterIndex)
FORWARD(ListToTextline, dlg, listToTextline)
FORWARD(OpenMultiFileDlg, dlg, openMultiFileDlg)
FORWARD(SetCustomColors, dlg, SetCustomColors)
FORWARD(SortList, dlg, SortList)
FORWARD(SortTextlines, dlg, SortTextlines)
FORWARD(TextlineToList, dlg, TextlineToList)

FORWARD(DisplayAspectX, win, DisplayAspectX)
FORWARD(DisplayAspectXY, win, DisplayAspectXY)
FORWARD(DisplayAspectY, win, DisplayAspectY)
FORWARD(DisplayBitsPerPixel, win, DisplayBitsPerPixel)
FORWARD(DisplayColorPlanes, win, DisplayColorPlanes)
FORWARD(DisplayFonts, win, DisplayFonts)
FORWARD(DisplayLogPixelsX, win, DisplayLogPixelsX)
FORWARD(DisplayLogPixelsY, win, DisplayLogPixelsY)
FORWARD(GetIniFilePathname, win, GetIniFilePathname)
FORWARD(GetIniVar, win, GetIniVar)
FORWARD(GetModuleList, win, GetModuleList)
FORWARD(GetModulePath, win, GetModulePath)
FORWARD(GetWininiVar, win, GetWininiVar)
FORWARD(HLStoRGB, win, HLStoRGB)
FORWARD(HorizontalDisplayRes, win, HorizontalDisplayRes)
FORWARD(HorizontalDisplaySize, win, HorizontalDisplaySize)
FORWARD(PopMenu, win, PopMenu)
FORWARD(PrinterFonts, win, PrinterFonts)
FORWARD(RGBtoHLS, win, RGBtoHLS)
FORWARD(SendKeys, win, SendKeys)
FORWARD(SetIniVar, win, SetIniVar)
FORWARD(SetWininiVar, win, SetWininiVar)
FORWARD(VerticalDisplayRes, win, VerticalDisplayRes)
FORWARD(VerticalDisplaySize, win, VerticalDisplaySize)
FORWARD(XPixelsFromUnits, win, xPixelsFromUnits)
FORWARD(XUnitsFromPixels, win, xUnitsFromPixels)
FORWARD(YPixelsFromUnits, win, yPixelsFromUnits)
FORWARD(YUnitsFromPixels, win, yUnitsFromPixels)

FORWARD(RegistryGetKey, reg, RegistryGetKey)
FORWARD(RegistryGetValueSize, reg, RegistryGetValueSize)
FORWARD(RegistryGetValueType, reg, RegistryGetValueType)
FORWARD(RegistryKeyList, reg, RegistryKeyList)
FORWARD(RegistryRemoveKey, reg, RegistryRemoveKey)
FORWARD(RegistryRemoveValue, reg, RegistryRemoveValue)
FORWARD(RegistrySetBinaryKey32, reg, RegistrySetBinaryKey)
FORWARD(RegistrySetKey, reg, RegistrySetKey)
FORWARD(RegistryValueList, reg, RegistryValueList)
BUILTIN(RegistryGetBinaryKey32, getBinaryKey)

FILE_SERVICE(ChooseDirectoryDlg, ChooseDirectoryDlg32)
FILE_SERVICE(CopyFile, CopyFile32)
FILE_SERVICE(CreateDirectory, CreateDirectory32)
FILE_SERVICE(FileExists, FileExists32)
FILE_SERVICE(GetCDDriveList, GetCDDriveList32)
FILE_SERVICE(GetCurrentDirectory, GetCurrentDirectory32)
FILE_SERVICE(GetCurrentDrive, GetCurrentDrive32)
FILE_SERVICE(GetDirectoryOnlyList, GetDirectoryOnlyList32)
FILE_SERVICE(GetDOSEnvironmentString, GetDOSEnvironmentString32)
FILE_SERVICE(GetDriveKind, GetDriveKind32)
FILE_SERVICE(GetDriveList, GetDriveList32)
FILE_SERVICE(GetEllipsisByCharCount32, GetEllipsisByCharCount32)
FILE_SERVICE(GetEllipsisByFont32, GetEllipsisByFont32)
FILE_SERVICE(GetFileAttributes, GetFileAttributes32)
FILE_SERVICE(GetFileDate, GetFileDate32)
FILE_SERVICE(GetFileDateEx32, GetFileDateEx32)
FILE_SERVICE(GetFileList, GetFileList32)
FILE_SERVICE(GetFileOnlyList, GetFileOnlyList32)
FILE_SERVICE(GetFileSize, GetFileSize32)
FILE_SERVICE(GetFileVersion, GetFileVersion32)
FILE_SERVICE(GetFreeDiskSpace, GetFreeDiskSpace32)
FILE_SERVICE(GetLongFileName, GetLongFileName32)
FILE_SERVICE(GetOpenFileDlgFilterIndex, GetOpenFileDlgFilterIndex32)
FILE_SERVICE(GetSaveAsDlgFilterIndex, GetSaveAsDlgFilterIndex32)
FILE_SERVICE(GetShortFileName32, GetShortFileName32)
FILE_SERVICE(GetVolumeName, GetVolumeName32)
FILE_SERVICE(IsCDDrive, IsCDDrive32)
FILE_SERVICE(IsDOSDrive32, IsDOSDrive32)
FILE_SERVICE(MoveFile, MoveFile32)
FILE_SERVICE(OpenFileDlg, OpenFileDlg32)
FILE_SERVICE(RemoveDirectory, RemoveDirectory32)
FILE_SERVICE(RemoveFile, RemoveFile32)
FILE_SERVICE(SaveAsDlg, SaveAsDlg32)
FILE_SERVICE(SetCurrentDirectory, SetCurrentDirectory32)
FILE_SERVICE(SetCurrentDrive, SetCurrentDrive32)
FILE_SERVICE(SetFileAttributes, SetFileAttributes32)
FILE_SERVICE(SetFileDate, SetFileDate32)
FILE_SERVICE(SetSystemCursor32, SetSystemCursor32)
FILE_SERVICE(SetSystemDate, SetSystemDate32)
FILE_SERVICE(SetSystemTime, SetSystemTime32)
FILE_SERVICE(ValidateForDOS32, ValidateForDOS32)

}
