// A script as authors write them, for all that measures the compiler.
#pragma once

#include <regex>
#include <string>

// So many times in one script, under names that differ.
inline std::string sourceToCompile(int copies)
{
    static constexpr char source[] = R"(to get countLong txt, minLen
    local int n
    step i from 1 to wordCount(txt)
        if charCount(word i of txt) >= minLen
            increment n
        end if
    end step
    return n
end countLong

to handle refresh changed
    -- shows how much there is, and keeps the rest for later
    local long total
    total = 0
    while total < 100 and changed
        total = total + countLong(text of field "log", 4)
        if total > 50 then
            text of field "state" of this page = "many: " & total
            break while
        else
            put total * 2 + 1 into rest
        end if
    end while
    fillColor of self = red
    send update rest, total to this page
end refresh
)";
    std::string all;
    for (int copy = 1; copy <= copies; copy++)
        all += std::regex_replace(source, std::regex("countLong|refresh"), "$&" + std::to_string(copy));
    return all;
}
