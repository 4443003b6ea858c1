// The library's words and messages, and how values are written as text.
#pragma once

#include "common/types.h"
#include "platform/text.h"
#include "platform/time.h"

#include <optional>
#include <vector>

namespace inet {

// Of resources/strings.txt. Words are the same in every language.
enum class Word : uint16_t {
    Alias = 100,
    SystemError = 101,
    UserName = 102,
    NotifyWindow = 103,
    ObjectType = 104,
    Session = 105,
    Ok = 116,
    AccessType = 119,
    Direct = 120,
    Registry = 121,
    Proxy = 122,
    Password = 123,
    ProxyServerList = 125,
    ProxyBypassList = 126,
    NotifyObject = 127,
    OwningSession = 128,
    EnabledNotifications = 131,
    DisabledNotifications = 132,
    Status = 134,
    ConnectionList = 135,
    CurrentDirectory = 136,
    FtpConnection = 138,
    ServerName = 145,
    Port = 146,
    DirectoryList = 149,
    FileList = 150,
    LogFileName = 151,
    TransferMethod = 153,
    Ascii = 154,
    Binary = 155,
    IsPassiveMode = 156,
    Properties = 157,
    Connection = 158,
    CurrentOffset = 159,
    IsInCache = 160,
    StoreInCache = 161,
    DontUseCachedVersion = 162,
    CachedVersionSize = 164,
    CachedVersionDate = 165,
    FtpFile = 166,
    RemoteVersionSize = 169,
    RemoteVersionDate = 170,
    CurrentFile = 171,
    Always = 173,
    Never = 174,
    SystemDefault = 175,
    CurrentUrl = 178,
    ErrorCode = 179,
    ErrorText = 180,
    ErrorContext = 181,
    Reading = 190,
    Writing = 191,
    Beginning = 194,
    Current = 195,
    End = 196,
    ResolvingName = 199,
    NameResolved = 200,
    Connecting = 201,
    Connected = 202,
    Sending = 203,
    Sent = 204,
    Receiving = 205,
    ReceivedResponse = 206,
    ConnectionClosing = 207,
    ConnectionClosed = 208,
    RequestComplete = 209,
    Output = 212,
    Input = 213,
    Open = 215,
    Closing = 216,
    Closed = 217,
    UrlConnection = 218,
    Url = 219,
    UrlScheme = 220,
    UrlHost = 221,
    UrlPort = 222,
    UrlUserName = 223,
    UrlPassword = 224,
    UrlPath = 225,
    UrlExtraInfo = 226,
    UrlFile = 227,
    DecodeEscapeChars = 228,
    EncodeUnsafeChars = 229,
    CopyProgress = 232,
    CopyComplete = 233,
    BufferSize = 234,
    Long = 235,
    Short = 236,
    FileListFormat = 237,
    Secure = 238,
    FileObject = 239,
    ConnectTimeout = 242,
    ReceiveTimeout = 243,
    SendTimeout = 244,
    ConnectRetryInterval = 245,
};

enum class Message : uint16_t {
    None = 0,
    UnknownError = 106,
    InternalError = 107,
    AliasInUse = 108,
    NoMemory = 109,
    BadPropertyName = 110,
    NoSuchProperty = 111,
    NotSettable = 112,
    OwnsObjects = 114,
    NoSuchAlias = 115,
    BadObjectType = 117,
    BadOwner = 118,
    BadValue = 124,
    NotImplemented = 137,
    SystemLabel = 141,
    NoExplanation = 142,
    SystemErrorForm = 144,
    NoServerName = 147,
    WrongClass = 148,
    BadParameter = 152,
    OwnsFileObject = 167,
    NoCurrentFile = 172,
    UrlNotBuilt = 177,
    ConnectFailed = 182,
    NoCacheEntry = 183,
    WildCards = 184,
    NotOnServer = 186,
    Offline = 187,
    LoggingFailed = 188,
    AlreadyOpen = 189,
    SeekFromEnd = 192,
    SeekNeedsCache = 193,
    NotOpen = 197,
    SeekFailed = 198,
    BadNotifications = 214,
    LocalFileExists = 231,
    NotAvailable = 240,
    OnlyHttp = 241,
    NoUrl = 246,
};

extern HMODULE ownModule;

std::string textOf(Word word);
bool isWord(std::string_view text, Word word);
std::string patternOf(Message message);
std::string textOf(Message message, const auto&... inserts) { return FormatMessage(patternOf(message), inserts...); }

// Decimal, "0x" hexadecimal or "0" octal, up to white space; empty is 0. Clamped to the range.
std::optional<int64_t> numberIn(const std::string& text, int64_t least = INT32_MIN, int64_t most = INT32_MAX);
std::optional<bool> flagIn(std::string_view text);
std::string flagText(bool flag);
// "3/7/1999 14:5:9.0", in UTC.
std::optional<std::string> dateText(FILETIME time);

std::string joined(const std::vector<std::string>& items, std::string_view delimiter);
// Trimmed; an empty first one is left out.
std::vector<std::string> itemsOf(std::string_view text, std::string_view delimiter);
std::string replaced(std::string text, std::string_view find, std::string_view by);

// For script texts: headers with "***" for what authorises.
std::string withoutAuthorization(std::string_view headers);

}
