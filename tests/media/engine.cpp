/*
 * Plays clips whose grey values tell the frame number, and compares what the window shows with
 * what the engine reports. ShownClip takes over the clock, opens a clip in a window and lets go of
 * both at the end, so a case just gives commands, lets time pass and reads pixels. Time moves by
 * TestClock alone in these cases, which is why exact positions can be asked for. Two more cases
 * need no clip: one turns times into texts and back, the other runs the effects between two
 * bitmaps.
 */
#include "media/media.h"

#include "media/attention.h"
#include "media/effects.h"
#include "platform/image.h"
#include "platform/input.h"
#include "platform/process.h"
#include "platform/test.h"
#include "platform/window.h"
#include "tests/media/clips.h"

namespace {

// A clip in the top left corner of a window, under the test's clock.
struct ShownClip {
    // The members are ready before this body runs, so block already holds its application when the
    // clip is opened.
    explicit ShownClip(const std::string& path)
    {
        TestClock(0);
        const WNDCLASS description{.lpfnWndProc = DefWindowProc, .lpszClassName = "Stage"};
        RegisterClass(&description);
        window =
            CreateWindowEx(0, "Stage", "", WS_POPUP | WS_VISIBLE | WS_CLIPCHILDREN, 0, 0, 200, 100, 0, 0, 0, nullptr);
        const MPOPENPARMS source{.file = path};
        // Without an open clip the later checks would mean nothing, so the case ends here.
        REQUIRE(mpOpenMedia(&block, &source));
        video.flags = MPVIDEOPARMS::inWindow;
        video.window = window;
        video.rect = {0, 0, 200, 100};
        video.alignment = MPVIDEOPARMS::top | MPVIDEOPARMS::left;
        REQUIRE(mpSetVideoParms(&block, &video));
    }
    ~ShownClip()
    {
        // The application is checked out while the window that its clip plays in still exists.
        mpAppCheckout(block.application);
        DestroyWindow(window);
        TestClock(-1);
    }

    // The default point is the last pixel of a 50 by 32 clip that lies unstretched in the corner.
    // Frame 40 has grey 120, and 119 to 121 all give 40, so a codec may be off by one.
    int frame(POINT at = {49, 31}) const { return frameOfPixel(TestPixels(window).at(at.x, at.y)); }
    // With 0 the clock stands still and just the messages are handled, which is enough after a
    // change of the picture's place.
    static void pass(int milliseconds)
    {
        TestClock(milliseconds);
        TestPump(1000);
    }

    MPMEDIABLOCK block{.application = mpAppCheckin(), .wait = false};
    MPVIDEOPARMS video;
    HWND window = 0;
};

}

TEST_CASE("after a seek the window shows exactly that frame")
{
    // With -bf 2 some frames need later ones to be decoded, and with -g 70 a key frame may lie up
    // to 70 frames back. A seek has to cope with both.
    for (const std::string& path :
         {makeClip("a.avi", "-c:a pcm_u8"), makeClip("a.mpg", "-bf 2"), makeClip("long.mpg", "-g 70"),
          makeClip("a.mp4", "-c:v libx264 -pix_fmt yuv420p -crf 1 -g 30 -bf 2")}) {
        CAPTURE(path);
        ShownClip clip(path);
        REQUIRE(mpSetTimeFormat(&clip.block, TimeFormat::Frames));
        // Three seconds of 25 frames.
        CHECK(mpMediaLength(&clip.block) == 75);
        // Forwards, to the last frame, to the first, and backwards between two others.
        for (const int frame : {40, 74, 0, 66, 13}) {
            CHECK(mpSeekMedia(&clip.block, SeekFrom::Start, uint32_t(frame), true));
            CHECK(clip.frame() == frame);
        }
        CHECK(mpSeekMedia(&clip.block, SeekFrom::Back, 1, true));
        CHECK(clip.frame() == 12);

        // Now the picture has to reach the far corner of the window, where an unstretched one
        // would show nothing of the clip.
        clip.video.stretch = true;
        mpSetVideoParms(&clip.block, &clip.video);
        clip.pass(0);
        CHECK(std::abs(clip.frame({199, 99}) - 12) <= 1);
    }
}

TEST_CASE("a photo that is made smaller for its stage keeps its colours")
{
    // Red and blue columns, one pixel wide.
    ShownClip clip(makeClip(
        "stripes.png", "-map 1 -frames:v 1 -vf \"scale=400:200,geq=r='255*mod(X\\,2)':g=0:b='255*mod(X+1\\,2)'\""));
    clip.video.stretch = true;
    mpSetVideoParms(&clip.block, &clip.video);
    CHECK(mpShowWithFX(&clip.block));
    clip.pass(0);
    const uint32_t shown = TestPixels(clip.window).at(100, 50);
    // 400 columns go into 200 pixels, so a red and a blue one share each pixel and both colours
    // come to about 255 / 2 = 127. Leaving out columns would give 0 or 255.
    CHECK(std::abs(int(shown >> 16 & 0xFF) - 127) < 20);
    CHECK(std::abs(int(shown & 0xFF) - 127) < 20);
}

TEST_CASE("on a scaled screen a film has more pixels")
{
    // Black and white columns, two for each pixel that a program counts.
    ShownClip clip(makeClip("columns.avi", "-an -c:v ffv1 -vf \"scale=400:200,geq=255*mod(X\\,2):128:128\"", 1));
    clip.video.stretch = true;
    mpSetVideoParms(&clip.block, &clip.video);
    CHECK(mpShowWithFX(&clip.block));
    clip.pass(0);
    const TestPicture seen = TestScreenPixels(clip.window);
    // Screen pixels for each pixel that a program counts; the window is 200 of these wide.
    const int scale = seen.width / 200;
    const int step = std::abs(int(seen.at(101, 50) & 0xFF) - int(seen.at(100, 50) & 0xFF));
    // At scale 1 a black and a white column mix in one pixel and neighbours look alike. From 2 on
    // they have pixels of their own, and the step is nearly 255.
    CHECK((step > 200) == (scale > 1));
}

TEST_CASE("frames keep up with the clock over 20 seconds, also after a pause")
{
    ShownClip clip(makeClip("20.avi", "-c:a pcm_u8", 21));
    mpPlayMedia(&clip.block, noMediaTime, noMediaTime, false);
    // 130 ms is no multiple of a frame's 40, so the looks fall on changing places within a frame.
    for (int played = 130; played <= 20'000; played += 130) {
        clip.pass(130);
        REQUIRE(mpMediaPosition(&clip.block) == played);
        // The greys begin again after 80 frames: at 6500 ms it is frame 162, which looks like
        // frame 2.
        REQUIRE(clip.frame() == played / 40 % 80);
        if (played == 6500) {
            mpPauseMedia(&clip.block);
            // These 777 ms must not count: the next position asked for is 6630.
            clip.pass(777);
            mpResumeMedia(&clip.block);
        }
    }
    // The clip goes on without its window: 19,890 ms are played, and 1500 more lead past its end
    // at 21,000.
    DestroyWindow(clip.window);
    clip.pass(1500);
    CHECK(mpMediaStatus(&clip.block) == MediaState::Stopped);
}

TEST_CASE("the window that takes over from a clip's own may close the clip")
{
    ShownClip clip(makeClip("a.avi", "-c:a pcm_u8"));
    // Static, because a window procedure can't capture anything.
    static MPMEDIABLOCK closing;
    closing = clip.block;
    // Without inWindow the clip gets a window of its own.
    const MPVIDEOPARMS alone;
    mpSetVideoParms(&clip.block, &alone);
    mpPlayMedia(&clip.block, noMediaTime, 100, false);
    const HWND own = mpMediaWindow(&clip.block);
    SetActiveWindow(own);
    const WNDPROC closeWhenActive = [](HWND window, uint32_t message, WPARAM wParam, LPARAM lParam) {
        if (message == WM_ACTIVATE && wParam)
            mpCloseMedia(&closing);
        return DefWindowProc(window, message, wParam, lParam);
    };
    SetWindowLong(clip.window, GWL_WNDPROC, reinterpret_cast<intptr_t>(closeWhenActive));
    // Playing ends at 100 ms. The clip's own window goes, the stage becomes active and closes the
    // clip in the middle of this.
    clip.pass(200);
    CHECK_FALSE(IsWindow(own));
    CHECK(mpMediaStatus(&clip.block) == MediaState::NotReady);
}

TEST_CASE("a notification is kept while the application is busy")
{
    ShownClip clip(makeClip("a.avi", "-c:a pcm_u8"));
    static bool isBusy = true;
    static int told = 0;
    mpSetAttention(clip.block.application, {.isBusy = [] { return isBusy; }});
    clip.block.notify = [](MediaCommand, RequestState, MPMEDIA, uint32_t, void*) { ++told; };
    mpPlayMedia(&clip.block, noMediaTime, 100, false);
    // Playing has long ended at 100 ms, but the notification has to wait.
    clip.pass(500);
    CHECK(told == 0);
    isBusy = false;
    clip.pass(100);
    CHECK(told == 1);
}

TEST_CASE("times as texts")
{
    using enum TimeFormat;
    // The first part of a time lies in the lowest byte: 01:02:03 is 0x030201. In MSMS the
    // milliseconds take the upper half, 999 being 0x3E7. Too many parts, a part above 255 and
    // trailing letters are refused.
    const struct {
        TimeFormat format;
        std::string text;
        uint32_t time;
    } cases[] = {{Milliseconds, "70000", 70000},    {HMS, "01:02:03", 0x030201},  {TMSF, "01:02:03:74", 0x4A030201},
                 {MSMS, "02:03:999", 0x3E70302},    {MS, "1:2:3", noMediaTime},   {HMS, "256:0:0", noMediaTime},
                 {Milliseconds, "-1", noMediaTime}, {Frames, "12x", noMediaTime}, {MSF, "", noMediaTime},
                 {TimeFormat(9), "1", noMediaTime}};
    for (const auto& c : cases) {
        CAPTURE(c.text);
        CHECK(mpParseTimeString(c.text, c.format) == c.time);
        CHECK(mpFormatTimeString(c.time, c.format) == (c.time == noMediaTime ? "" : c.text));
    }
}

TEST_CASE("every effect is half done in the middle of its time, and whole at the end")
{
    constexpr SIZE size = {120, 90};
    const HDC screen = CreateCompatibleDC(0), picture = CreateCompatibleDC(0);
    const HBITMAP bitmaps[] = {CreateBitmap(size.cx, size.cy, 1, 32, nullptr),
                               CreateBitmap(size.cx, size.cy, 1, 32, nullptr)};
    SelectObject(screen, bitmaps[0]);
    SelectObject(picture, bitmaps[1]);
    PatBlt(picture, 0, 0, size.cx, size.cy, WHITENESS);
    // The old picture is black and the new one white, so the lowest byte of a pixel tells which of
    // them it shows.
    const auto percentNew = [&] {
        std::vector<uint32_t> pixels(size.cx * size.cy);
        GetBitmapBits(bitmaps[0], size.cx * size.cy * 4, pixels.data());
        return std::ranges::count_if(pixels, [](uint32_t pixel) { return pixel & 0xFF; }) * 100 / std::ssize(pixels);
    };

    TestClock(0);
    for (const std::string kind : {"wipe", "dissolve", "zoom", "split", "iris", "spiral", "rain", "blinds", "turnPage"})
        for (const std::string way : {"", " top", " in", " left"}) {
            CAPTURE(kind + way);
            PatBlt(screen, 0, 0, size.cx, size.cy, BLACKNESS);
            const uint32_t start = GetTickCount();
            int64_t halfWay = 0;
            // Sleeps call the test once a look for messages has found none.
            const auto look = [&] {
                for (MSG message; PeekMessage(&message, 0, 0, 0, PM_REMOVE);)
                    DispatchMessage(&message);
                // Keeps the last share seen up to 160 ms, half of the 320 that a fast effect
                // takes.
                halfWay = GetTickCount() - start <= 160 ? percentNew() : halfWay;
            };
            look();
            TestWhenIdle(look);
            showEffect(parseEffect(kind + way + " fast").value(), screen, picture, size);
            // look refers to variables of this round, so it must not stay behind.
            TestWhenIdle(nullptr);
            CHECK((halfWay >= 20 && halfWay <= 80));
            CHECK(percentNew() == 100);
            CHECK(GetTickCount() - start == 320);
        }
    TestClock(-1);
    DeleteDC(screen);
    DeleteDC(picture);
    // A bitmap can't be deleted while it is selected into a device context, so the contexts go
    // first.
    std::ranges::for_each(bitmaps, DeleteObject);
}
