#!/usr/bin/env bash
# Installs what this project builds and tests with, and is silent when all of it is there.
#
# usage: tools/setup.sh [native|cross]
#   native  compiler, CMake, BLAS, LAPACK and GoogleTest for this machine
#   cross   the same libraries for AArch64, its compiler, and the emulator
set -euo pipefail

architecture=$(dpkg --print-architecture)

as_root() { if [ "$(id -u)" -eq 0 ]; then "$@"; else sudo "$@"; fi; }

installed() { dpkg-query -W -f '${db:Status-Abbrev}\n' "$@" 2>/dev/null | grep -c '^ii' || true; }

install_missing() {
  [ "$(installed "$@")" -eq $# ] && return
  echo "installing: $*"
  as_root apt-get update -q >/dev/null
  as_root env DEBIAN_FRONTEND=noninteractive \
    apt-get install -y -q --no-install-recommends "$@" >/dev/null
}

libraries() {  # the libraries for one architecture
  printf '%s:%s ' libopenblas0-openmp "$1" libopenblas-openmp-dev "$1" liblapack-dev "$1" libgtest-dev "$1"
}

case "${1:-native}" in
  native)
    install_missing g++ cmake ninja-build binutils $(libraries "$architecture")
    ;;
  cross)
    [ "$architecture" = arm64 ] && exit 0
    dpkg --print-foreign-architectures | grep -qx arm64 || as_root dpkg --add-architecture arm64
    install_missing g++-aarch64-linux-gnu qemu-user libstdc++6:arm64 $(libraries arm64)
    ;;
esac
