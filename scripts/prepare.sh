# Sourced by ./run and ./test: sets $root and $build, and offers `prepare` and `exec_with_https_port`.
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

# Becomes the command, which may then start the stand-in service on port 443. Most machines let a
# user have that port in a network namespace; elsewhere sudo grants this one right, and no other.
exec_with_https_port() {
  if (cd "$root" && python3 -B -m tests.service.namespace); then
    exec "$@"
  fi
  exec sudo --preserve-env setpriv --reuid "$EUID" --regid "$(id -g)" --init-groups \
    --inh-caps +net_bind_service --ambient-caps +net_bind_service -- "$@"
}
