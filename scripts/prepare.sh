# Sourced by ./run and ./test: sets $root and $build, and offers the functions below.
# PRESET chooses one of CMakePresets.json.

root=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd)
preset=${PRESET:-default}
build=$root/build/$preset

# Prints the packages of these sections of packages.txt. [NAME/12] is the part of [NAME] for Debian 12.
packages_of() {
  local release
  release=$(. /etc/os-release && echo "${VERSION_ID-}")
  awk -v wanted=" $* ${*/%//$release} " \
    '/^\[/ { taken = index(wanted, " " substr($0, 2, length - 2) " "); next }
     taken && /^[^#]/' "$root/packages.txt"
}

# Installs what these sections of packages.txt name and the machine lacks.
install_packages() {
  local missing as_root=()
  mapfile -t missing < <(comm -23 <(packages_of "$@" "preset/$preset" | sort -u) \
    <(dpkg-query -W -f '${db:Status-Status} ${Package}\n' | sed -n 's/^installed //p' | sort))
  ((${#missing[@]})) || return 0

  echo "Installing ${missing[*]}"
  ((EUID == 0)) || as_root=(sudo)
  # One unreachable repository among the machine's must not stop us; installing tells what counts.
  "${as_root[@]}" apt-get -qq update || true
  "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive \
    apt-get -qq -y --no-install-recommends install "${missing[@]}"
} </dev/null >&2

# Unpacks these packages into $build/peers, unless that is done. They are servers: installed, they
# would be started for the whole machine.
unpack_peers() {
  [[ -d $build/peers ]] && return 0
  echo "Fetching $*"
  local work=$build/peers.partial package
  rm -rf "$work"
  mkdir -p "$work"/{lists/partial,cache,unpacked}
  # The machine's package lists may be empty or old, and renewing them takes root. Our own do not.
  local apt=(apt-get -qq -o "APT::Sandbox::User=$(id -un)")
  local own_lists=(-o "Dir::State::Lists=$work/lists" -o "Dir::Cache=$work/cache")
  if ! (cd "$work" && "${apt[@]}" download "$@" 2>/dev/null); then
    "${apt[@]}" "${own_lists[@]}" update || true
    (cd "$work" && "${apt[@]}" "${own_lists[@]}" download "$@") || return
  fi
  for package in "$work"/*.deb; do
    dpkg-deb -x "$package" "$work/unpacked" || return
  done
  mv "$work/unpacked" "$build/peers" && rm -rf "$work"
} </dev/null >&2

# Unpacks the libraries for ARM into the build folder. Not all of them can be installed beside the
# machine's own, so apt gets a state of its own here, in which nothing is installed.
unpack_arm64_libraries() {
  [[ ! -d $build/sysroot ]] || return 0
  local state=$build/apt unpacked=$build/apt/unpacked libraries archive link
  local apt=(apt-get -qq -o APT::Architecture=arm64 -o APT::Architectures=arm64
    -o Dir::State="$state" -o Dir::State::status="$state/status" -o Dir::Cache="$state")
  mkdir -p "$state/lists/partial" "$state/archives/partial" "$unpacked"
  touch "$state/status"
  mapfile -t libraries < <(packages_of build test | grep -e '-dev$' -e '^libengine-')
  "${apt[@]}" update || true
  "${apt[@]}" -y --download-only --no-install-recommends install libstdc++-12-dev "${libraries[@]}"
  for archive in "$state"/archives/*.deb; do dpkg-deb -x "$archive" "$unpacked"; done
  while read -r link; do
    ln -sfnr "$unpacked$(readlink "$link")" "$link"
  done < <(find "$unpacked" -lname '/*')
  mv "$unpacked" "$build/sysroot"
  rm -r "$state"
}

# Builds the targets, or everything, with what is installed by now. Standard input and output are
# left to the program that runs afterwards.
prepare() {
  [[ $preset != arm64 ]] || unpack_arm64_libraries
  cmake -S "$root" --preset "$preset" --log-level WARNING >/dev/null
  cmake --build "$build" --target "${@:-all}"
} </dev/null >&2

# Becomes the command, which may then start the stand-in service on port 443. Most machines let a
# user have that port in a network namespace; elsewhere sudo grants this one right, and no other.
exec_with_https_port() {
  if (cd "$root" && python3 -B -m tests.service.namespace); then
    exec "$@"
  fi
  exec sudo --preserve-env setpriv --reuid "$EUID" --regid "$(id -g)" --init-groups \
    --inh-caps +net_bind_service --ambient-caps +net_bind_service -- "$@"
}
