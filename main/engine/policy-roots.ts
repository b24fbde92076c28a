import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';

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
];

/** What stands in these starts by itself, with the next shell or at the next login. */
const LINUX_STARTUP_FOLDERS = [
  '.config/autostart',
  '.config/systemd',
  '.config/environment.d',
  '.config/fish',
  '.config/plasma-workspace',
  '.local/share/systemd',
  '.local/share/dbus-1',
];
const LINUX_STARTUP = [
  ...LINUX_STARTUP_FOLDERS,
  '.profile',
  '.bashrc',
  '.bashrc.d',
  '.bash_profile',
  '.bash_login',
  '.bash_logout',
  '.bash_aliases',
  '.zshenv',
  '.zprofile',
  '.zshrc',
  '.zlogin',
  '.zlogout',
  '.xprofile',
  '.xinitrc',
  '.xsession',
  '.xsessionrc',
  '.pam_environment',
];

/** The application's data and its key, which lies beside them, so that a copy of that folder opens nothing. */
export function applicationPlaces(userDataPath: string): string[] {
  return [userDataPath, `${userDataPath}.key`];
}

const below = (homePath: string, places: readonly string[]) =>
  places.map((place) => path.join(homePath, ...place.split('/')));

/** Where keychains, browsers and command-line tools keep credentials: an agent needs approval to touch them. */
export function userProtectedRoots(homePath: string): string[] {
  return below(homePath, [...PROTECTED_FOLDERS, ...LINUX_LOGINS]);
}

/** What a sandbox keeps commands from on Linux. */
export function linuxPlaces(homePath: string) {
  const session = `/run/user/${process.getuid?.()}`;
  return {
    logins: below(homePath, LINUX_LOGINS),
    startup: below(homePath, LINUX_STARTUP),
    /** They start programs and open key rings for whoever asks. */
    services: [path.join(session, 'bus'), path.join(session, 'systemd')],
  };
}

/** What does not exist cannot be closed to a command, and an empty folder starts nothing. */
export async function makeStartupFolders(homePath: string): Promise<void> {
  if (!existsSync(homePath)) return;
  const folders = below(homePath, LINUX_STARTUP_FOLDERS);
  await Promise.all(folders.map((folder) => mkdir(folder, { recursive: true }).catch(() => undefined)));
}
