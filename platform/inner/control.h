// What the standard controls have in common.
#pragma once

#include "platform/control.h"
#include "platform/font.h"

#include <memory>

namespace platform {

// One object for each window of a control class. It outlives its window while one
// of its messages is at work: a notice may make the program destroy the window.
class Control {
public:
    explicit Control(HWND owner) : window(owner) {}
    virtual ~Control() = default;
    Control(const Control&) = delete;
    Control& operator=(const Control&) = delete;

    virtual LRESULT handle(uint32_t message, WPARAM wParam, LPARAM lParam) = 0;

    const HWND window;
    HFONT font = 0;

protected:
    uint32_t style() const { return uint32_t(GetWindowLong(window, GWL_STYLE)); }
    bool has(uint32_t bits) const { return (style() & bits) == bits; }
    bool isEnabled() const { return IsWindowEnabled(window); }
    uint32_t number() const { return uint32_t(GetWindowLong(window, GWL_ID)); }
    RECT client() const;
    void repaint() const { InvalidateRect(window, nullptr, false); }
    // As WM_COMMAND.
    LRESULT notify(int code) const;
    virtual HWND listener() const { return GetParent(window); }
    // Font, enabling, erasing: what all classes do alike.
    LRESULT handleOthers(uint32_t message, WPARAM wParam, LPARAM lParam);
};

template<class T> LRESULT controlProcedure(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (message == WM_NCCREATE)
        SetWindowLong(window, 0, reinterpret_cast<intptr_t>(new std::shared_ptr<Control>(std::make_shared<T>(window))));
    auto* const held = reinterpret_cast<std::shared_ptr<Control>*>(GetWindowLong(window, 0));
    if (!held)
        return DefWindowProc(window, message, wParam, lParam);
    const std::shared_ptr<Control> control = *held;
    if (message == WM_NCDESTROY) {
        SetWindowLong(window, 0, 0);
        delete held;
    }
    return control->handle(message, wParam, lParam);
}

// Registers a class of controls; each lives in its own file.
template<class T> ATOM controlClass(const char* name, HCURSOR cursor, uint32_t style = 0)
{
    const WNDCLASS description{.style = CS_DBLCLKS | CS_HREDRAW | CS_VREDRAW | CS_GLOBALCLASS | style,
                               .lpfnWndProc = controlProcedure<T>,
                               .cbWndExtra = 4,
                               .hCursor = cursor,
                               .lpszClassName = name};
    return RegisterClass(&description);
}

// A context to draw a control with: its font is selected, and the parent has
// chosen text colour, background colour and brush.
class ControlContext {
public:
    enum class For { Paint, Drawing };

    ControlContext(HWND window, HFONT font, uint32_t colourMessage, For use = For::Paint);
    ~ControlContext();
    ControlContext(const ControlContext&) = delete;
    ControlContext& operator=(const ControlContext&) = delete;

    operator HDC() const { return dc_; }
    HBRUSH ground() const { return ground_; }
    void erase(RECT r) const { FillRect(dc_, &r, ground_); }

private:
    const HWND window_;
    const For use_;
    PAINTSTRUCT paint_;
    HDC dc_ = 0;
    HFONT fontBefore_ = 0;
    HBRUSH ground_ = 0;
};

// In the colours of the system.
void fill(HDC dc, RECT r, int colour);
// With mnemonics underlined, and grey when disabled.
void drawLabel(HDC dc, RECT r, const std::string& text, uint32_t format, bool enabled);
SIZE textSize(HDC dc, const std::string& text, uint32_t format);

inline POINT pointIn(LPARAM packed) { return {int16_t(LOWORD(uintptr_t(packed))), int16_t(HIWORD(uintptr_t(packed)))}; }
template<class T> T* at(LPARAM address) { return reinterpret_cast<T*>(address); }

}
