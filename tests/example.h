// A script of a button that uses most of the language.
//
// "-- a is b" tells what holds behind a line. "-- needs a reader" marks what can't
// run without windows and more pages.
#pragma once

#include <string_view>

// The literal is raw, so quotes and line ends stand as they are, and the first closing parenthesis
// followed by a quote ends it: the script must not contain that pair. The values noted behind the
// lines build on each other. n goes 9, 6, 3 in the while loop, 10 after the do loop, 11, then 22,
// so a changed statement shifts the later notes too. The first is 7 div 2 = 3 plus 7 mod 4 * 2 =
// 6. The powers group from the right: 2 ^ 9 = 512. The question must be answered with Bob, not its
// default Ann, or who differs.
inline constexpr std::string_view exampleScript = R"(-- counts the long words of a text
to get countLong txt, minLen
    local int n
    step i from 1 to wordCount(txt)
        if charCount(word i of txt) >= minLen
            increment n
        end if
    end step
    return n
end countLong

to set shade to newColor
    fillColor of self = newColor
end

notifyAfter keyChar code
    system long hits
    hits = hits + 1
end keyChar

to handle buttonClick
    local long array grid[3][4]
    local stack names
    local who
    put 7 div 2 + 7 mod 4 * 2 into n                        -- n is 9
    put 2 ^ 3 ^ 2 & "x" into s                              -- s is 512x
    put "a,b,c" into lst
    who = item 2 of lst                                     -- who is b
    put "z" into item 5 of lst                              -- lst is a,b,c,,z
    put "Mr " before first item of lst                      -- lst is Mr a,b,c,,z
    put chars 1 to 2 of lst && last item of lst into s      -- s is Mr z
    clear item 2 of lst                                     -- lst is Mr a,c,,z
    if s is "mr Z" and "C" is in lst
        s = "same"
    end if                                                  -- s is same
    grid[2][3] = 5                                          -- grid[2, 3] is 5
    fill grid with 1                                        -- grid[2][3] is 1
    push "new" onto names                                   -- names is new
    pop names into who                                      -- who is new
    ask "Your name?" with "Ann"
    put it into who                                         -- who is Bob
    if it is null or who = "" then
        request "No name." with "Stop" or "Go on"
        if it is "Stop"
            break
        end
    end if
    conditions
        when who contains "ann"
        when who is "Eve"
            text of field "log" = "known"
        when charCount(who) > 20
            put CRLF & who after text of field "log" of this page
        else
            put who into name of self
    end conditions
    while n > 0
        decrement n by 3
        if n = 6
            continue while
        end if
        if n < 4
            break while
        end if
    end while                                               -- n is 3
    do
        n = n + 1
    until n >= 10                                           -- n is 10
    get countLong("one three seven", 4)                     -- it is 2
    shade of self = red
    put not (n = 3) and n > 2 into flag                     -- flag is true
    send refresh n, "a" to page 2 of this book              -- needs a reader
    send tick to self when idle                             -- needs a reader
    in viewer "side"                                        -- needs a reader
        go to next page                                     -- needs a reader
    end in                                                  -- needs a reader
    execute "n = n + 1"                                     -- n is 11
    put evaluate("n * 2") into n                            -- n is 22
    put -n into k                                           -- k is -22
    linkDLL "mylib"
        LONG addTwo = sum2(LONG, LONG)
    end linkDLL
    get addTwo(3, 4)                                        -- it is 7
    format number n as "0.00"                               -- n is 22.00
    forward                                                 -- needs a reader
end buttonClick
)";
