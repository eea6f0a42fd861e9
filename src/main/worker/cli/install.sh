#!/bin/sh
# Nuvra machine installer. Connects this computer or VM so that your team can run
# Cursor, Claude Code, Codex and OpenCode agents on it.
#
#   curl -fsSL @INSTALLER_URL@ | sh -s -- --token nst_…
#
#   --token nst_…   setup token from Nuvra → Machines → Add machine
#   --server URL    API URL (only for self-hosted / dev servers)
#   --name NAME     machine name shown in Nuvra (default: hostname)
#   --agents LIST   agent CLIs to install (default: @AGENTS@)
#   --no-agents     skip agent CLIs (Nuvra worker only)
#   --no-service    connect but don't install a background service

# Everything is in one function that the last line calls, so a download that was cut runs nothing.
main() {
  set -euf

  # The server fills these in when it hands the script out.
  archive_url=@ARCHIVE_URL@
  archive_sha256=@ARCHIVE_SHA256@
  default_server=@SERVER_URL@
  all_agents=@AGENTS@
  # One tool a line: its id, the address of its vendor's script, the shell for it and its name.
  vendor_scripts=@VENDOR_SCRIPTS@

  token='' server='' name='' agents=$all_agents service=on

  say() { printf '%s\n' "$*"; }
  step() { printf '\n\033[1m==> %s\033[0m\n' "$*"; }
  has() { command -v "$1" >/dev/null 2>&1; }
  fail() {
    printf '\033[31merror:\033[0m %s\n' "$*" >&2
    exit 1
  }

  usage() {
    # Read from a pipe, $0 is the shell and not this file.
    if [ -f "$0" ] && sed -n 2p "$0" | grep -q '^# Nuvra machine installer'; then
      sed -n '2,/^$/s/^# \{0,1\}//p' "$0"
    fi
  }

  read_flags() {
    while [ $# -gt 0 ]; do
      flag=$1
      shift
      case $flag in
        --token | --server | --name | --agents)
          [ $# -gt 0 ] || fail "$flag needs a value"
          flag=$flag=$1
          shift
          ;;
      esac
      case $flag in
        --token=*) token=${flag#*=} ;;
        --server=*) server=${flag#*=} ;;
        --name=*) name=${flag#*=} ;;
        --agents=*) agents=${flag#*=} ;;
        --no-agents) agents='' ;;
        --no-service) service=off ;;
        -h | --help)
          usage
          exit 0
          ;;
        *) fail "unknown option: $flag" ;;
      esac
    done
  }

  refuse_with_hint() {
    say "$1"
    if [ "$system" = Darwin ]; then
      say '  brew install node git'
    elif has apt-get; then
      say '  curl -fsSL https://deb.nodesource.com/setup_22.x | sudo -E bash -'
      say '  sudo apt-get install -y nodejs git'
    elif has dnf; then
      say '  sudo dnf install -y nodejs git'
    else
      say '  Install Node.js 20+ from https://nodejs.org and git from your package manager.'
    fi
    exit 1
  }

  check_machine() {
    step 'Checking this machine'
    system=$(uname -s)
    case $system in
      Linux | Darwin) say "OS: $system ($(uname -m))" ;;
      *) fail 'Only Linux and macOS are supported by this script. On Windows, use the Nuvra app: it connects by itself.' ;;
    esac
    has git || refuse_with_hint 'git is required. Install it with:'
    { has node && has npm; } || refuse_with_hint 'Node.js 20 or newer is required. Install it with:'
    version=$(node -v)
    major=${version#v}
    [ "${major%%.*}" -ge 20 ] || refuse_with_hint "Node.js $version is too old. 20 or newer is required. Upgrade with:"
    say "Node $version, $(git --version)"
  }

  extend_path() {
    step 'Adding ~/.local/bin to PATH'
    mkdir -p "$HOME/.local/bin"
    export PATH="$HOME/.local/bin:$HOME/.opencode/bin:$PATH"
    [ -e "$HOME/.bashrc" ] || : >"$HOME/.bashrc"
    add_to_profiles .local/bin 'export PATH="$HOME/.local/bin:$HOME/.opencode/bin:$PATH"'
    say "PATH includes $HOME/.local/bin"
  }

  # Adds the line to the files that new shells read, except where the text stands already.
  add_to_profiles() {
    for file in "$HOME/.bashrc" "$HOME/.profile" "$HOME/.zshrc"; do
      if [ -f "$file" ] && ! grep -qF "$1" "$file"; then printf '\n%s\n' "$2" >>"$file"; fi
    done
  }

  # Prints a tool's line of the list above, without its id.
  vendor_script() {
    say "$vendor_scripts" | while read -r id script; do
      [ "$id" != "$1" ] || say "$script"
    done
  }

  # Takes the script's address, the shell for it and the tool's name. The script is downloaded whole first: piped into
  # the shell, a failed download would count as installed and a cut one would run half.
  run_vendor_script() {
    if ! { curl -fsSL --proto '=https' -o "$scratch/vendor.sh" "$1" && "$2" "$scratch/vendor.sh" </dev/null; }; then
      shift 2
      say "$* install failed (continuing)"
    fi
  }

  install_agents() {
    [ -n "$agents" ] || return 0
    step "Installing agent CLIs: $agents"
    for agent in $(say "$agents" | tr , ' '); do
      [ "$agent" != claude-code ] || agent=claude
      script=$(vendor_script "$agent")
      if [ -z "$script" ]; then
        say "Skipping unknown agent '$agent' (use $(say "$all_agents" | sed 's/,/, /g'))"
        continue
      fi
      # shellcheck disable=SC2086 # its words are the arguments
      run_vendor_script $script
      if [ "$agent" = cursor ] && has agent && ! has cursor; then
        ln -sf "$(command -v agent)" "$HOME/.local/bin/cursor"
        say "Linked agent → $HOME/.local/bin/cursor (Nuvra looks for cursor)"
      fi
    done
  }

  install_worker() {
    prefix=$(npm prefix -g)
    elevate=''
    # A prefix in the person's home may not exist before its first package.
    mkdir -p "$prefix" 2>/dev/null || true
    if [ ! -w "$prefix/lib" ] && [ ! -w "$prefix" ] && [ "$(id -u)" != 0 ]; then
      has sudo || fail "$prefix isn't writable and sudo isn't available. Set a user prefix: npm config set prefix ~/.npm-global"
      say "$prefix isn't writable by $(id -un); using sudo for global npm installs."
      elevate=sudo
    fi

    step "Installing the Nuvra CLI ($archive_url)"
    archive=$scratch/worker.tar.gz
    curl -fsSL -o "$archive" "$archive_url" || fail "Couldn't download $archive_url. Check that this machine reaches the server."
    sha256=$(node -p 'crypto.createHash("sha256").update(fs.readFileSync(0)).digest("hex")' <"$archive")
    [ "$sha256" = "$archive_sha256" ] || fail "The download doesn't match its checksum, so it was not installed. Run the setup command again."

    folder=$HOME/.local/share/nuvra/worker
    mkdir -p "$folder"
    tar -xzf "$archive" -C "$folder"
    (cd "$folder" && npm install --no-fund --no-audit --no-package-lock --ignore-scripts) ||
      say "Terminal support couldn't be installed (continuing). Agents work without it."
    # A link to the folder, never the archive: "npm update -g" would ask the registry for an archive's name, under which
    # anybody could publish.
    $elevate npm install -g --install-links=false --no-fund --no-audit "$folder"
    if ! has nuvra && [ -x "$prefix/bin/nuvra" ]; then
      # As after following the advice for people without sudo.
      export PATH="$prefix/bin:$PATH"
      add_to_profiles "$prefix/bin" "export PATH=\"$prefix/bin:\$PATH\""
      say "PATH includes $prefix/bin"
    fi
    has nuvra || fail "nuvra isn't on PATH after install. Add $prefix/bin to PATH and re-run."
  }

  connect() {
    step 'Connecting to Nuvra'
    if [ -n "$token" ]; then
      say "Using setup token $(printf '%.7s' "$token")…"
      set -- --token "$token"
      [ -z "$server" ] || set -- "$@" --server "$server"
      [ -z "$name" ] || set -- "$@" --name "$name"
      PLOVE_SERVER_URL=$default_server nuvra connect "$@" ||
        fail "Couldn't connect. Create a new setup token in Nuvra → Machines → Add machine and try again."
    elif [ -s "$HOME/.config/plove/machine.json" ]; then
      say 'Already connected. Keeping the existing machine credential.'
    else
      fail '--token is required. Get one from Nuvra → Machines → Add machine.'
    fi
  }

  enable_linger() {
    user=${SUDO_USER:-$(id -un)}
    lingers="Linger on for $user (worker stays up after logout)."
    if [ "$(id -u)" = 0 ]; then
      if loginctl enable-linger "$user"; then say "$lingers"; fi
    elif sudo -n loginctl enable-linger "$user" >/dev/null 2>&1; then
      say "$lingers"
    else
      say 'Run this so the worker survives SSH logout:'
      say "  sudo loginctl enable-linger $user"
    fi
  }

  install_service() {
    if [ "$service" = off ]; then
      say 'Skipped the service. Start the worker with: nuvra start   (or: nuvra start --daemon)'
      return
    fi
    step 'Installing the background service'
    nuvra service install || fail 'Service install failed. You can run the worker in the foreground with: nuvra start'
    nuvra service status || true
    if [ "$system" = Linux ] && has loginctl; then enable_linger; fi
  }

  read_flags "$@"
  check_machine
  scratch=$(mktemp -d)
  trap 'rm -rf "$scratch"' EXIT
  trap 'exit 1' HUP INT TERM
  extend_path
  install_agents
  install_worker
  connect
  install_service
  step Done
  say 'This machine is connected. Open Nuvra → Machines to see it, rename it, or choose who can use it.'
  say 'Logs: nuvra service logs    Stop: nuvra service uninstall'
}

{ main "$@"; }
