// The controls of a dialog by their numbers.

#include "platform/control.h"

#include <charconv>

namespace platform {

// Finds a dialog's controls by number and passes text, numbers and check marks to and from them as
// window messages. GetDlgItem does the search for the others: it walks the direct children in
// window order and returns the first match, so of two controls with one number the later is never
// found. Without a match it returns 0, which the functions that read turn into an empty answer.
HWND GetDlgItem(HWND dialog, int id)
{
    for (HWND child = GetWindow(dialog, GW_CHILD); child; child = GetWindow(child, GW_HWNDNEXT))
        if (GetDlgCtrlID(child) == id)
            return child;
    return 0;
}

int GetDlgCtrlID(HWND control) { return int(GetWindowLong(control, GWL_ID)); }

bool SetDlgItemText(HWND dialog, int id, const char* text) { return SetWindowText(GetDlgItem(dialog, id), text); }

int GetDlgItemText(HWND dialog, int id, char* buffer, int size)
{
    const HWND control = GetDlgItem(dialog, id);
    // With no control the caller still gets an ended string, if there is room for one byte.
    if (!control && buffer && size > 0)
        *buffer = 0;
    return control ? GetWindowText(control, buffer, size) : 0;
}

std::string GetDlgItemText(HWND dialog, int id)
{
    const HWND control = GetDlgItem(dialog, id);
    return control ? GetWindowText(control) : "";
}

bool SetDlgItemInt(HWND dialog, int id, uint32_t value, bool isSigned)
{
    // The same 32 bits read two ways: 0xFFFFFFFF becomes "-1" if signed, else "4294967295".
    return SetDlgItemText(dialog, id, (isSigned ? std::to_string(int32_t(value)) : std::to_string(value)).c_str());
}

uint32_t GetDlgItemInt(HWND dialog, int id, bool* translated, bool isSigned)
{
    const std::string text = GetDlgItemText(dialog, id);
    // Text that is empty or all blanks gives begin == end, which from_chars refuses.
    const char* const begin = text.c_str() + std::min(text.find_first_not_of(' '), text.size());
    const char* const end = text.c_str() + text.size();
    int32_t number = 0;
    uint32_t positive = 0;
    // A minus sign passes only if isSigned, and a number too big for its type is an error.
    const auto [behind, error] = isSigned ? std::from_chars(begin, end, number) : std::from_chars(begin, end, positive);
    // "12 cm" is no number, but blanks behind one do no harm.
    const bool good = error == std::errc()
        && std::string_view(behind, size_t(end - behind)).find_first_not_of(' ') == std::string_view::npos;
    if (translated)
        *translated = good;
    return good ? (isSigned ? uint32_t(number) : positive) : 0;
}

LRESULT SendDlgItemMessage(HWND dialog, int id, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    const HWND control = GetDlgItem(dialog, id);
    return control ? SendMessage(control, message, wParam, lParam) : 0;
}

bool CheckDlgButton(HWND dialog, int id, uint32_t check)
{
    const HWND control = GetDlgItem(dialog, id);
    if (control)
        SendMessage(control, BM_SETCHECK, check, 0);
    return control != 0;
}

bool CheckRadioButton(HWND dialog, int first, int last, int id)
{
    // With numbers 10 to 12 and id 11, the three get 0, 1, 0.
    for (HWND child = GetWindow(dialog, GW_CHILD); child; child = GetWindow(child, GW_HWNDNEXT))
        if (const int number = GetDlgCtrlID(child); number >= first && number <= last)
            SendMessage(child, BM_SETCHECK, number == id, 0);
    return GetDlgItem(dialog, id) != 0;
}

uint32_t IsDlgButtonChecked(HWND dialog, int id) { return uint32_t(SendDlgItemMessage(dialog, id, BM_GETCHECK, 0, 0)); }

}
