// What the runtime reads of the member's computer and session, raised by the development port where Linux offers nothing.
import { execFile } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { ListenerSet } from '../../main/contracts/values/listeners.ts';
import { ignoreMissing } from '../../main/support/missing-file.ts';
import { programEnvironment } from '../../main/support/program-path.ts';
import type {
  LoginItemPort,
  Menu,
  MenuPort,
  NoticesPort,
  PermissionsPort,
  PowerEvent,
  PowerPort,
  ThemePort,
} from '../ports.ts';
import type { DevelopmentPort } from './development-port.ts';
import type { Panel } from './panel.ts';

const POWER_EVENTS: readonly PowerEvent[] = ['suspend', 'resume', 'unlock-screen'];
const KEPT_NOTICES = 50;
const SLEEP_BLOCKERS: Partial<Record<NodeJS.Platform, readonly string[]>> = {
  linux: ['systemd-inhibit', '--what=idle', '--who=Ostrel', '--why=Recording'],
  darwin: ['/usr/bin/caffeinate', '-i'],
};

const CLOCK_WATCH_MS = 5_000;
const MIN_CLOCK_JUMP_MS = 10_000;

/** Nothing here announces a wake. But the wall clock runs on during sleep, and the process' own clock does not. */
export function watchClockJumps(onJump: () => void, offset = () => Date.now() - performance.now()): void {
  let known = offset();
  setInterval(() => {
    const before = known;
    known = offset();
    if (Math.abs(known - before) >= MIN_CLOCK_JUMP_MS) onJump();
  }, CLOCK_WATCH_MS).unref();
}

export function createPower(development: DevelopmentPort): PowerPort {
  const listeners = new Map(POWER_EVENTS.map((event) => [event, new ListenerSet<void>()]));
  let idleSeconds = 0;
  development.add('power', ({ event }) => {
    const hearing = listeners.get(event as PowerEvent);
    if (hearing === undefined) throw new Error(`The power events are ${POWER_EVENTS.join(', ')}.`);
    hearing.notify();
  });
  watchClockJumps(() => listeners.get('resume')?.notify());
  development.add('idle', ({ seconds }) => {
    const wanted = Math.floor(Number(seconds));
    if (Number.isNaN(wanted)) throw new Error('Say for how long, such as seconds=600.');
    idleSeconds = wanted;
  });
  return {
    on: (event, listener) => listeners.get(event)!.add(listener),
    idleSeconds: () => idleSeconds,
    preventSleep,
  };
}

/** The block lasts as long as "cat" has its input, so it also ends when this process is killed. */
function preventSleep(): () => void {
  const [program, ...words] = SLEEP_BLOCKERS[process.platform] ?? [];
  if (program === undefined) return () => {};
  // Without the program the computer may sleep, which callers must expect anyway.
  const blocker = execFile(program, [...words, 'cat'], { env: programEnvironment(process.env) }, () => {});
  return () => void blocker.stdin?.destroy();
}

export function createPermissions(development: DevelopmentPort): PermissionsPort {
  const states = { microphone: 'granted', screen: 'granted', accessibility: 'granted' };
  development.add('permission', ({ name, state }) => {
    if (typeof name !== 'string' || !Object.hasOwn(states, name)) {
      throw new Error(`The permissions are ${Object.keys(states).join(', ')}.`);
    }
    states[name as keyof typeof states] = String(state);
  });
  // Asking settles a question that is still open, as the system's own dialog does.
  const ask = (name: 'microphone' | 'screen') => {
    if (states[name] === 'not-determined') states[name] = 'granted';
    return states[name] === 'granted';
  };
  return {
    microphone: () => states.microphone,
    screen: () => states.screen,
    accessibilityTrusted: () => states.accessibility === 'granted',
    askMicrophone: async () => ask('microphone'),
    askScreen: async () => void ask('screen'),
  };
}

export function createNotices(
  development: DevelopmentPort,
  panel: Pick<Panel, 'addNotice' | 'open'>,
): NoticesPort {
  const shown: { title: string; body: string }[] = [];
  development.add('notices', () => shown);
  return {
    show({ title, body }) {
      shown.push({ title, body });
      if (shown.length > KEPT_NOTICES) shown.shift();
      panel.addNotice({ title, body });
      // Where the desktop shows no notices, the panel does.
      const env = programEnvironment(process.env);
      execFile('notify-send', ['--', title, body], { env }, (error) => error && panel.open());
    },
  };
}

export function createTheme(development: DevelopmentPort): ThemePort {
  const changed = new ListenerSet<void>();
  let trayIsDark = false;
  development.add('theme', ({ dark }) => {
    if (typeof dark !== 'boolean') throw new Error('Say dark=true or dark=false.');
    trayIsDark = dark;
    changed.notify();
  });
  return { trayIsDark: () => trayIsDark, onChanged: (listener) => changed.add(listener) };
}

/** Windows have no menu bar here: the page's own shortcuts serve, and the installed menus can be looked at. */
export function createMenu(development: DevelopmentPort): MenuPort {
  let installed: readonly Menu[] = [];
  development.add('menus', () => installed);
  return { install: (menus) => void (installed = menus) };
}

/** Kept in a file of this run; a developer's real session starts nothing at login. */
export function createLoginItem(dataFolder: () => string): LoginItemPort {
  const file = () => path.join(dataFolder(), 'login-item.json');
  return {
    read() {
      let openAtLogin = false;
      try {
        openAtLogin = JSON.parse(readFileSync(file(), 'utf8')) === true;
      } catch (error) {
        ignoreMissing(error);
      }
      return { openAtLogin, status: openAtLogin ? 'enabled' : 'not-registered' };
    },
    write: (openAtLogin) => writeFileSync(file(), JSON.stringify(openAtLogin), { mode: 0o600 }),
  };
}
