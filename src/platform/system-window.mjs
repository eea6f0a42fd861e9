// Plain JavaScript: the browser may be missing before there is anything to build with.
import { spawn } from 'node:child_process';

/** Each desktop has one of these. Their text comes as `$2`. */
const ON_LINUX = `
has() { command -v "$1" >/dev/null; }
has zenity && exec zenity --error --no-markup --width=480 --title="$1" --text="$2"
has kdialog && exec kdialog --title "$1" --error "$2"
has notify-send && notify-send --urgency=critical "$1" "$2" && exit
printf '%s\\n' "$2" | fold -s -w 80 | exec xmessage -center -file -`;

const ON_MAC = ['on run {caption, reason}', 'display alert caption message reason as critical', 'end run'];

const ON_WINDOWS =
  'Add-Type -AssemblyName PresentationFramework; [System.Windows.MessageBox]::Show($env:NUVRA_TEXT, $env:NUVRA_TITLE)';

function commandFor(title, text) {
  if (process.platform === 'win32') return ['powershell', '-NoProfile', '-Command', ON_WINDOWS];
  if (process.platform === 'darwin') return ['osascript', ...ON_MAC.flatMap((line) => ['-e', line]), title, text];
  return ['/bin/sh', '-c', ON_LINUX, 'sh', title, text];
}

/**
 * Shows a text in a window of the system's own, for when no browser can. It outlives this process. Whoever started that
 * in a terminal reads it there.
 */
export function showInSystemWindow(title, text) {
  if (process.stderr.isTTY) return;
  const [program, ...args] = commandFor(title, text);
  const env = { ...process.env, NUVRA_TITLE: title, NUVRA_TEXT: text };
  const child = spawn(program, args, { env, detached: true, stdio: 'ignore', windowsHide: true });
  // Then nothing is left to say it with.
  child.on('error', () => {});
  child.unref();
}
