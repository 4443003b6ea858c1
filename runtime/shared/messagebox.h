// The runtime's texts by number, and the boxes that show them. Only one such box is
// open at a time: whoever asks for a second one gets IDNO, and nobody has seen it.
#pragma once

#include "common/types.h"
#include "platform/choose.h"
#include "platform/control.h"
#include "platform/text.h"

#include <initializer_list>
#include <optional>

namespace runtime {

// Texts that are neither statuses of the store nor script errors.
enum class RuntimeText : uint16_t {
    Inches = 1011,
    Centimetres = 1012,
    HeaderLabel = 1031,
    FooterLabel = 1032,
    BookPattern = 1037,
    BookFilter = 1038,
    EnterPassword = 1049,
    ToAuthor = 1050,
    ToSave = 1051,
    ToOpen = 1052,
    Find = 1053,
    FindNext = 1054,
    ThisBook = 1056,
    PasswordTitle = 1080,
    SaveAsTitle = 1140,
    SaveAsFilter = 1141,
    BookExtension = 1142,
    ProductName = 1143,
    SaveAsProgramTitle = 1144,
    ProgramFilter = 1145,
    ProgramExtension = 1146,
    Close = 1156,
    ChooseOfType = 1159,
    PageUnitsName = 1173,
    InchesName = 1174,
    CentimetresName = 1175,
    TextFilter = 1176,
    ImportFilter = 1177,
    ReplaceResourceTitle = 1193,
    ImportResourceTitle = 1194,
    ExportResourceTitle = 1195,
    RunFilter = 1237,
    NoComparison = 1242,
    RunTitle = 1245,
    BadPageRange = 1250,
    SystemBookExtension = 1252,
    CacheNever = 1284,
    CacheTemporary = 1285,
    CachePermanent = 1286,
    CacheMinimal = 1287,
    CachePreferred = 1288,
    CacheExtended = 1289,
    PercentFree = 1294,
    KilobytesFree = 1295,
    DevicePrefix = 1301,
    CursorType = 1302,
    BitmapType = 1303,
    IconType = 1304,
    MenuBarType = 1305,
    PaletteType = 1306,
    FontType = 1307,
    SharedScriptType = 1324,
    ClipType = 1328,
    AddSystemBookTitle = 1336,
    SystemBookPattern = 1337,
    SystemBookFilter = 1338,

    ImportTitle = 1341,
    ExportTitle = 1343,

    BadFileName = 4001,
    CannotFindFile = 4002,
    WrongPassword = 4003,
    RemovePageWithBackground = 4006,
    DeleteRecordFields = 4008,
    NotANumber = 4010,
    UngroupLosesScript = 4013,
    MemoryLow = 4014,
    MemoryTooLow = 4015,
    NoFontChosen = 4022,
    CannotLoadCursor = 4024,
    MissingText = 4029,
    NoPrinter = 4030,
    BadCondition = 4033,
    NoPagesMatch = 4034,
    PrinterHasNoBitmaps = 4036,
    StartFailed = 4040,
    BadPasswordCharacters = 4041,

    ObjectFormat = 5001,
    PageAndBackgroundFormat = 5002,
    PageFormat = 5003,
    WindowFormat = 5004,
    TextFormat = 5005,
    NativeFormat = 5006,
    OwnerLinkFormat = 5007,
    ObjectLinkFormat = 5008,
    RichTextFormat = 5009,
    PictureFormat = 5010,
    BitmapFormat = 5011,
    DibFormat = 5012,
    PlainTextFormat = 5013,
    ErrorTitle = 5026,
    TitlePrefix = 5029,
    ExecuteMessage = 5032,
    EvaluateMessage = 5033,
    Background = 5035,
    DefaultExtension = 5036,
    Untitled = 5037,
    PageOfCount = 5039,
    Ok = 5040,
    GoToPage = 5041,
    NormalScript = 5043,
    Superscript = 5044,
    Subscript = 5045,
    InsertGraphicItem = 5048,
    GraphicItem = 5049,
    UndoItem = 5060,
    RedoItem = 5061,
    CannotUndoItem = 5062,
    PreviewTitle = 5065,
    CannotQuitInBox = 5089,
    MailLibrary = 5107,
    MailFunction = 5108,
    PageOfBook = 5491,
    OnPort = 5500,
    PrintersSection = 5501,
    Operators = 5503,
    ReplaceCondition = 5504,
    TopMargin = 5506,
    BottomMargin = 5507,
    LeftMargin = 5508,
    RightMargin = 5509,
    ColumnGutter = 5510,
    RowGutter = 5511,
    LabelWidth = 5512,
    GroupHeight = 5513,
    FieldWidth = 5514,
    AsText = 5516,
    AsNumber = 5517,
    AsDate = 5518,
    AsName = 5519,
    PrintedSheet = 5522,
    FirstSheet = 5523,
    ConditionPrefix = 5524,
    MeasureKey = 5624,
    DecimalKey = 5632,
    CountrySection = 5640,
    CharacterTitle = 5641,
    NoResource = 5650,
    GraphicTitle = 5657,
    StoredImageLine = 5724,
    StoredImageLineDetailed = 5725,
    StatusBarFace = 5740,
    DefaultFace = 5742,
    ToHandle = 5746,
    ToGet = 5747,
    ToSet = 5748,
    NotifyAfter = 5749,
    NotifyBefore = 5750,
    NewButtonCaption = 5751,
    NotASystemBook = 5767,
    AuthorPassword = 5769,
    OpenPassword = 5770,
    SavePassword = 5771,
    ProxyKeyDownMessage = 5773,
    ProxyRespondMessage = 5774,
    BookPathMessage = 5876,

    SaveChanges = 7001,
    ReplaceFile = 7003,
    OnlyPage = 7006,
    CannotUndo = 7007,
    KeepMargins = 7008,
    NewFileStarted = 7012,
    ReadOnlyNotSaved = 7013,
    MovedToFirstPage = 7015,
    ConvertAndSaveChanges = 7019,
    NoMemoryToMagnify = 7021,
    NoMemoryToPreview = 7022,
    SystemBookNotFound = 7030,
    UseCustomMargins = 7048,
    RemoteNotSaved = 7051,
    LettersMissing = 7052,
    StopWindows = 7054,
    ReadAlong = 7055,
    NoRightToRead = 7056,
    SecureNotSaved = 7057,
};

// The number of any text of the system.
struct TextNumber {
    constexpr TextNumber(RuntimeText text) : value(uint16_t(text)) {}
    constexpr TextNumber(ScriptError error) : value(uint16_t(error)) {}
    constexpr TextNumber(Status status) : value(uint16_t(status)) {}
    // The code of a pending script error, which may be any of these.
    constexpr explicit TextNumber(uint16_t code) : value(code) {}

    uint16_t value;
};

using TextArguments = std::initializer_list<FormatArg>;

// Whether a script's box shows while a script runs above the loop that waits for the user.
enum class InScript : bool { Hide, Show };

#pragma GCC visibility push(default)

// Nothing: the text is missing, which the user has been told.
std::optional<std::string> LoadRuntimeString(TextNumber number);
std::optional<std::string> formatRuntimeString(TextNumber number, TextArguments arguments);
void ReportMissingString(TextNumber number);

// Both reset the script error first. They answer the button, IDNO when no box was shown,
// 0 when its text is missing. The first bears the book's title. The second is titled
// "Error", doesn't show while scripts are being aborted, and ends the running script.
int RuntimeMessageBox(TextNumber number, uint32_t flags, TextArguments arguments = {});
int ScriptMessageBox(TextNumber number, uint32_t flags, InScript inScript, TextArguments arguments = {});

// Shows the pending script error, and goes on as if there had been none.
void complainOfScriptError();

bool isMessageBoxOpen();

#pragma GCC visibility pop

// "" for a text that is missing.
inline std::string runtimeText(TextNumber number, TextArguments arguments = {})
{
    return (arguments.size() ? formatRuntimeString(number, arguments) : LoadRuntimeString(number)).value_or("");
}

}
