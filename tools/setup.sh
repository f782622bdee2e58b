#!/usr/bin/env bash
# Installs those packages that are missing, and is silent when there are none.
#
# usage: tools/setup.sh build|native|cross
#   build   what the libraries are built with
#   native  the same, and what measurements and tests need
#   cross   the same for AArch64 on another machine, with its compiler and the emulator
set -euo pipefail

is_installed() { dpkg-query -W -f '${db:Status-Abbrev}' "$1" 2>/dev/null | grep -q '^ii'; }

as_root() {
  if [ "$(id -u)" -eq 0 ]; then "$@"; else command -v sudo >/dev/null && sudo "$@"; fi
}

install_missing() {
  local package missing=
  for package in "$@"; do is_installed "$package" || missing+=" $package"; done
  [ -z "$missing" ] && return
  local command="${before:-}apt-get update && apt-get install -y --no-install-recommends$missing"
  echo "installing$missing"
  as_root env DEBIAN_FRONTEND=noninteractive sh -c "$command" >/dev/null && return
  printf '%s\n' "" "They have to be installed first, by an administrator:" "  $command" >&2
  exit 1
}

case "${1:-native}" in
  build)
    install_missing make g++ cmake ninja-build liblapack-dev
    ;;
  native)
    install_missing make g++ cmake ninja-build liblapack-dev libopenblas0-openmp libgtest-dev
    ;;
  cross)
    before="dpkg --add-architecture arm64 && "
    install_missing g++-aarch64-linux-gnu qemu-user libstdc++6:arm64 liblapack-dev:arm64 \
      libopenblas0-openmp:arm64 libgtest-dev:arm64
    ;;
esac
