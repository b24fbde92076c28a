import { existsSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { browserFolders, ownBrowserFolders } from '../support/browser-folders.ts';
import { PRIVATE_FILE_MODE, PRIVATE_FOLDER_MODE } from '../support/private-file.ts';
import { StartupWatch } from '../support/startup-watch.ts';
import { homeTrashFolder } from '../support/trash.ts';

/** Where browsers, mail programs and key rings of macOS and Windows keep logins, and command-line tools theirs. */
const PROTECTED_FOLDERS = [
  'Library/Keychains',
  'Library/Application Support/Google/Chrome',
  'Library/Application Support/Firefox',
  'Library/Safari',
  '.config/gcloud',
  '.config/gh',
  'Library/Application Support/Microsoft Edge',
  'Library/Application Support/BraveSoftware',
  'AppData/Local/Microsoft/Edge/User Data',
  'AppData/Local/Google/Chrome/User Data',
  'AppData/Roaming/Mozilla/Firefox',
];

/** The same of Linux. No command-line tool needs them, so commands do not see them. */
const LINUX_LOGINS = [
  '.config/google-chrome',
  '.config/google-chrome-beta',
  '.config/google-chrome-unstable',
  '.config/chromium',
  '.config/microsoft-edge',
  '.config/microsoft-edge-beta',
  '.config/microsoft-edge-dev',
  '.config/BraveSoftware',
  '.config/mozilla',
  '.mozilla',
  '.thunderbird',
  'snap/chromium',
  'snap/brave',
  'snap/firefox',
  'snap/thunderbird',
  '.var/app/com.google.Chrome',
  '.var/app/org.chromium.Chromium',
  '.var/app/com.microsoft.Edge',
  '.var/app/com.brave.Browser',
  '.var/app/org.mozilla.firefox',
  '.var/app/org.mozilla.Thunderbird',
  '.var/app/org.mozilla.thunderbird',
  '.local/share/keyrings',
  '.local/share/kwalletd',
  '.password-store',
  // With these, programs see the screen, type and click.
  '.Xauthority',
  '.ICEauthority',
];

/**
 * What stands in these starts by itself or is loaded into other programs: with the next shell, at the next login, or
 * whenever a program of the desktop starts. Desktops and browsers make these folders anyway.
 */
const LINUX_STARTUP_FOLDERS = [
  '.config/autostart',
  '.config/systemd',
  '.config/environment.d',
  '.config/fish',
  '.config/plasma-workspace',
  '.config/dconf',
  '.config/gtk-3.0',
  '.config/gtk-4.0',
  '.config/pulse',
  '.local/share/systemd',
  '.local/share/dbus-1',
  '.local/share/gnome-shell',
  // Browsers load the libraries that are named in these, and trust the authorities.
  '.pki',
  '.config/vulkan',
  '.local/share/vulkan',
  '.config/alsa',
];
/** The same for files. They are made empty, which changes nothing for the programs that read them. */
const LINUX_STARTUP_FILES = [
  '.ssh/authorized_keys',
  '.ssh/authorized_keys2',
  '.asoundrc',
  // The agent for keys starts what these name, at the request of any program.
  '.gnupg/gpg-agent.conf',
  '.gnupg/scdaemon.conf',
  '.gnupg/dirmngr.conf',
];
const LINUX_STARTUP = [
  ...LINUX_STARTUP_FOLDERS,
  ...LINUX_STARTUP_FILES,
  // Shells.
  '.profile',
  '.bashrc',
  '.bashrc.d',
  '.bash_profile',
  '.bash_login',
  '.bash_logout',
  '.bash_aliases',
  '.bash_completion',
  '.config/bash_completion',
  '.inputrc',
  '.zshenv',
  '.zprofile',
  '.zshrc',
  '.zlogin',
  '.zlogout',
  '.config/zsh',
  '.local/share/fish/vendor_conf.d',
  '.kshrc',
  '.mkshrc',
  '.config/nushell',
  '.config/powershell',
  '.config/elvish',
  '.config/xonsh',
  '.xonshrc',
  '.yashrc',
  '.yash_profile',
  '.cshrc',
  '.tcshrc',
  '.login',
  // Sessions.
  '.xprofile',
  '.xinitrc',
  '.xserverrc',
  '.xsession',
  '.xsessionrc',
  '.Xsession',
  '.Xclients',
  '.xinputrc',
  '.config/imsettings',
  '.config/locale.conf',
  '.config/containers/systemd',
  '.local/share/flatpak/exports/share/dbus-1',
  '.gnomerc',
  '.pam_environment',
  '.config/user-dirs.dirs',
  '.config/user-tmpfiles.d',
  '.local/share/user-tmpfiles.d',
  '.config/autostart-scripts',
  // Desktops and window managers.
  '.config/xfce4',
  '.config/lxqt',
  '.config/lxsession',
  '.config/openbox',
  '.config/i3',
  '.i3',
  '.config/sway',
  '.config/hypr',
  '.config/labwc',
  '.config/niri',
  '.config/awesome',
  '.config/bspwm',
  '.config/sxhkd',
  '.config/qtile',
  '.config/herbstluftwm',
  '.config/river',
  '.config/wayfire.ini',
  '.xmonad',
  '.config/xmonad',
  '.kde/Autostart',
  '.fluxbox',
  '.icewm',
  '.vnc/xstartup',
  '.local/share/cinnamon',
  '.local/share/plasma',
  '.local/share/kwin',
  '.local/share/nautilus-python',
  '.local/share/nemo-python',
  '.local/share/caja-python',
  '.local/share/thumbnailers',
  // Libraries that load others.
  '.gtkrc-2.0',
  '.config/gtk-2.0',
  '.gtk-2.0',
  '.gtk-3.0',
  '.gstreamer-1.0',
  '.local/share/gstreamer-1.0',
  '.config/pipewire',
  '.config/wireplumber',
  '.local/share/pki',
  // What arriving mail runs.
  '.forward',
  '.procmailrc',
  // What connections run.
  '.ssh/rc',
  '.ssh/environment',
  '.ssh/config',
  '.gnupg/gpg.conf',
  '.gnupg/gpgsm.conf',
];

/** Of what runs for the member's session, command-line tools use keys, containers and the files of other computers. */
const LINUX_SESSION_TOOLS = [
  'gnupg',
  'gcr',
  'keyring/ssh',
  'keyring/.ssh',
  'openssh_agent',
  'ssh-agent.socket',
  'docker.sock',
  'podman',
  'gvfs',
];

/** The application's data and its key, which lies beside them, so that a copy of that folder opens nothing. */
export function applicationPlaces(userDataPath: string): string[] {
  return [userDataPath, `${userDataPath}.key`];
}

/** Where the sandbox notes which startup files the member did not have when a command began. */
export function startupRecord(userDataPath: string): string {
  return path.join(userDataPath, 'harness', 'startup-files.json');
}

/** Goes on over these files where the program that ran the command was killed. */
export function startupWatchAfterwards(userDataPath: string, homePath: string): StartupWatch {
  return new StartupWatch({ record: startupRecord(userDataPath), trash: homeTrashFolder(homePath, {}) });
}

const below = (homePath: string, places: readonly string[]) =>
  places.map((place) => path.join(homePath, ...place.split('/')));

/** Where keychains, browsers and command-line tools keep credentials: an agent needs approval to touch them. */
export function userProtectedRoots(homePath: string): string[] {
  return below(homePath, [...PROTECTED_FOLDERS, ...LINUX_LOGINS]);
}

/** What a sandbox keeps commands from on Linux. */
export function linuxPlaces(homePath: string, environment: NodeJS.ProcessEnv = process.env) {
  const user = process.getuid?.();
  const session = `/run/user/${user}`;
  return {
    logins: [
      ...below(homePath, LINUX_LOGINS),
      ...[environment['XAUTHORITY'] ?? ''].filter((file) => path.isAbsolute(file)),
    ],
    startup: below(homePath, LINUX_STARTUP),
    /** Whoever gets there has programs outside the sandbox act: the desktop, open terminals and editors, services. */
    session: [
      session,
      ...busPaths(environment['DBUS_SESSION_BUS_ADDRESS']),
      '/tmp/.ICE-unix',
      ...[tmpdir(), '/tmp'].map(browserFolders),
      '/run/screen',
      '/dev/uinput',
    ],
    /** Where the system keeps the memory of programs that crashed, a browser's with its logins among them. */
    crashes: ['/var/lib/systemd/coredump', '/var/lib/apport/coredump', '/var/crash'],
    sessionTools: below(session, LINUX_SESSION_TOOLS),
    /** The same, but commands also start such programs themselves: terminals that stay, and displays for tests. */
    sockets: { terminals: `/tmp/tmux-${user}`, displays: '/tmp/.X11-unix' },
  };
}

/** A bus without a file cannot be closed to commands. */
function busPaths(addresses = ''): string[] {
  const paths = addresses.split(';').map((address) => /^unix:(?:.*,)?path=([^,]+)/.exec(address)?.[1]);
  const unescaped = (text: string) =>
    text.replaceAll(/%([\da-f]{2})/gi, (_, code: string) => String.fromCodePoint(Number.parseInt(code, 16)));
  return paths.filter((found) => found !== undefined).map(unescaped);
}

/** What does not exist cannot be closed to a command. */
export async function makeStartupPlaces(userDataPath: string, homePath: string): Promise<void> {
  if (!existsSync(homePath)) return;
  const folders = below(homePath, LINUX_STARTUP_FOLDERS);
  const files = below(homePath, LINUX_STARTUP_FILES);
  // With the rights that a terminal asks for, which would otherwise make it later.
  const { terminals } = linuxPlaces(homePath).sockets;
  await mkdir(terminals, { mode: PRIVATE_FOLDER_MODE }).catch(() => undefined);
  ownBrowserFolders('/tmp');
  const watch = startupWatchAfterwards(userDataPath, homePath);
  await watch.resume();
  await watch.allow([...folders, ...files]);
  await Promise.allSettled([
    ...folders.map((folder) => mkdir(folder, { recursive: true })),
    ...files.map(async (file) => {
      await mkdir(path.dirname(file), { recursive: true, mode: PRIVATE_FOLDER_MODE });
      await writeFile(file, '', { flag: 'wx', mode: PRIVATE_FILE_MODE });
    }),
  ]);
}
