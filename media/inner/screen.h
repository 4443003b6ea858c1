// Where a media's picture shows: a child of somebody's window, or a window of its own.
#pragma once

#include "media/media.h"

#include <functional>

namespace media {

class Screen {
public:
    // A context that holds the picture, in the wanted size if it can.
    struct Picture {
        HDC context = 0;
        SIZE size;
    };
    using Source = std::function<Picture(SIZE wanted)>;
    enum class WithEffect : bool { No, Yes };

    Screen(SIZE size, std::string title, Source source, std::function<void()> closedByUser);
    ~Screen();
    Screen(const Screen&) = delete;
    Screen& operator=(const Screen&) = delete;

    SIZE size() const { return size_; }
    const MPVIDEOPARMS& parameters() const { return parameters_; }
    void setParameters(const MPVIDEOPARMS& parameters);
    // 0 when the window that it is to lie in has gone.
    HWND ensureWindow();
    void show(WithEffect effect);
    void hide(WithEffect effect);
    // There is a new picture.
    void redraw();
    // What lies in its place in a window, in another one of any size. False: nothing does.
    bool copyTo(HDC context, const RECT& place);

private:
    static LRESULT procedure(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);

    bool isChild() const { return parameters_.flags == MPVIDEOPARMS::inWindow; }
    void dropWindow();
    RECT pictureRect() const;
    RECT windowRect() const;
    void draw(HDC context);
    void drawPicture(HDC context, const RECT& place, SIZE wanted);
    void playEffect(const std::string& description);

    const SIZE size_;
    const std::string title_;
    const Source source_;
    const std::function<void()> closedByUser_;
    MPVIDEOPARMS parameters_;
    HWND window_ = 0;
    bool isShown_ = false;
};

}
