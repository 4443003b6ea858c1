// The program folder once more, below the temporary folder, for tests that install
// something beside the programs. Other tests run at the same time.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <stdexcept>
#include <string>

class Installation {
public:
    // With one program to start; its libraries are found beside it.
    explicit Installation(const std::filesystem::path& program)
    {
        namespace fs = std::filesystem;
        std::string made = fs::temp_directory_path() / "vellumia-installed-XXXXXX";
        if (!mkdtemp(made.data()))
            throw std::runtime_error("no temporary folder");
        folder = made;
        for (const auto& entry : fs::directory_iterator(program.parent_path())) {
            // The folder is where these two really lie.
            const fs::path name = entry.path().filename();
            if (name == program.filename() || name == "libvlplatform.so")
                fs::copy_file(entry, folder / name);
            else if (name.extension() == ".so")
                fs::create_symlink(fs::canonical(entry), folder / name);
        }
    }
    ~Installation()
    {
        std::error_code ignored;
        std::filesystem::remove_all(folder, ignored);
    }
    Installation(const Installation&) = delete;
    Installation& operator=(const Installation&) = delete;

    std::filesystem::path folder;
};
