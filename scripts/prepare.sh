# Sourced by ./run and ./test: sets $root and $build, and offers `prepare [target…]`.
# PRESET chooses one of CMakePresets.json.

root=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd)
preset=${PRESET:-default}
build=$root/build/$preset

install_missing_packages() {
  local missing as_root=()
  mapfile -t missing < <(comm -23 \
    <(grep -Ev '^(#|$)' "$root/packages.txt" | sort) \
    <(dpkg-query -W -f '${db:Status-Status} ${Package}\n' | sed -n 's/^installed //p' | sort))
  ((${#missing[@]})) || return 0

  echo "Installing ${missing[*]}"
  ((EUID == 0)) || as_root=(sudo)
  # One unreachable repository among the machine's must not stop us; installing tells what counts.
  "${as_root[@]}" apt-get -qq update || true
  "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive \
    apt-get -qq -y --no-install-recommends install "${missing[@]}"
}

# Installs what is missing and builds the targets, or everything. Standard input and output are
# left to the program that runs afterwards.
prepare() {
  install_missing_packages
  [[ -f $build/build.ninja ]] || cmake -S "$root" --preset "$preset" --log-level WARNING
  cmake --build "$build" --target "${@:-all}"
} </dev/null >&2
