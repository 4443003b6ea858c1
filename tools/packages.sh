# Debian packages that building and testing need; sourced by the scripts of the
# project's root.

build_packages=(
    g++ cmake ninja-build ccache lld pkg-config bison
    qt6-base-dev libbenchmark-dev libcurl4-openssl-dev libffi-dev libgsf-1-dev libsodium-dev libsqlite3-dev libxcb1-dev libxcb-xfixes0-dev libxml2-dev zlib1g-dev
    libavcodec-dev libavformat-dev libpulse-dev libswresample-dev libswscale-dev ffmpeg
    fonts-dejavu-core fonts-liberation dpkg-dev file
)
test_packages=(
    clang-format-16 doctest-dev xvfb xdotool wmctrl x11-utils x11-xserver-utils xclip openbox imagemagick poppler-utils
    weston qt6-wayland
    pulseaudio pulseaudio-utils libxml2-utils
    curl openssl python3-pyftpdlib libgsf-bin
    desktop-file-utils shared-mime-info libglib2.0-bin
)

# Asks the package manager only when something is missing.
install_packages() {
    local package missing=()
    for package; do
        [ "$(dpkg-query -W -f '${db:Status-Status}' "$package" 2>/dev/null)" = installed ] || missing+=("$package")
    done
    [ ${#missing[@]} -eq 0 ] && return
    local root=()
    if [ "$(id -u)" -ne 0 ]; then
        # Debian installs none where root has a password.
        if ! command -v sudo >/dev/null; then
            printf 'Packages are missing. Install them as root, then start this again:\n\n    apt install %s\n' "${missing[*]}" >&2
            return 1
        fi
        root=(sudo)
    fi
    "${root[@]}" apt-get -o DPkg::Lock::Timeout=300 update -qq
    "${root[@]}" env DEBIAN_FRONTEND=noninteractive \
        apt-get -o DPkg::Lock::Timeout=300 install -y -qq --no-install-recommends "${missing[@]}"
}
