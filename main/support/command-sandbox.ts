// Keeps the commands of agents to their places. Only Linux has a way so far.
import { constants } from 'node:fs';
import { access, mkdir, stat } from 'node:fs/promises';
import path from 'node:path';
import type { SandboxGap } from '../contracts/agents/approval-card.ts';
import { runProcess } from './child-process.ts';
import { confined, FILE_DESCRIPTOR } from './confined-processes.ts';
import { isWithin } from './contained-path.ts';
import { entriesAt } from './entry-kinds.ts';
import { keepLimitFilter } from './limit-filter.ts';
import { linkTrail } from './link-trail.ts';
import { once } from './once.ts';
import { PRIVATE_FOLDER_MODE } from './private-file.ts';
import { sshSettings } from './ssh-settings.ts';
import { StartupWatch } from './startup-watch.ts';

/** The member's own search path is no place to look: an agent may have put a program there. */
const BUBBLEWRAP = ['/usr/bin/bwrap', '/usr/local/bin/bwrap', '/run/current-system/sw/bin/bwrap'];
const PROBE_TIMEOUT_MS = 5_000;

/**
 * A user namespace of its own keeps a command from the memory and environment of every other program. The processes
 * stay in one list, so that a later command can stop what an earlier one left running.
 */
const NAMESPACE = ['--unshare-user', '--cap-drop', 'ALL', '--dev-bind', '/', '/'];

/** What a command finds of the member's files. Of two places, the inner one decides; all others are open. */
export interface CommandReach {
  /** Open folders that stay where they are. */
  readonly fixed: readonly string[];
  /** These do not exist for the command. */
  readonly hidden: readonly string[];
  readonly readable: readonly string[];
  readonly writable: readonly string[];
  /** Files that run by themselves. Where there is none, none may appear. */
  readonly startup: readonly string[];
}

export interface CommandSandbox {
  gap(): Promise<SandboxGap | null>;
  /** The words to put before a program and its arguments. `ended` has to follow. */
  launcher(reach: CommandReach): Promise<readonly string[]>;
  /** The same for a program of the application's own, which counts as no command. Empty when there is a gap. */
  ownLauncher(reach: Pick<CommandReach, 'hidden' | 'writable'>): Promise<readonly string[]>;
  /** Returns the startup files that were taken away from the command. */
  ended(): Promise<readonly string[]>;
  /** The member lets an agent's tool write these. */
  allow(files: readonly string[]): Promise<void>;
}

export interface SandboxOptions {
  readonly kind: 'bubblewrap';
  /** In place of the system's own. */
  readonly program?: string | undefined;
  /** Out of every command's reach. */
  readonly privateFolder: string;
  /** The member's. */
  readonly trash: string;
  /** Where the watch over startup files keeps what it watches; no command sees it either. */
  readonly startupRecord: string;
  /** Where programs of the member's session are reached, and the folder that commands find there instead. */
  readonly sockets: readonly { readonly place: string; readonly own: string }[];
}

export function commandSandbox(options: SandboxOptions): CommandSandbox {
  switch (options.kind) {
    case 'bubblewrap':
      return new Bubblewrap(options);
  }
}

class Bubblewrap implements CommandSandbox {
  readonly #programs: readonly string[];
  readonly #limitFilter: string;
  readonly #sshSettings: () => Promise<readonly string[]>;
  readonly #startup: StartupWatch;
  readonly #sockets: SandboxOptions['sockets'];
  #program: string | undefined;

  constructor({ program, privateFolder, trash, startupRecord, sockets }: SandboxOptions) {
    this.#programs = program === undefined ? BUBBLEWRAP : [program];
    this.#startup = new StartupWatch({ trash, record: startupRecord });
    this.#sockets = sockets;
    this.#limitFilter = path.join(privateFolder, 'limits.bpf');
    this.#sshSettings = once(() => sshSettings(path.join(privateFolder, 'ssh-settings')));
  }

  /** A gap is looked at again each time, since the member may have closed it. */
  async gap(): Promise<SandboxGap | null> {
    if (this.#program !== undefined) return null;
    const program = await firstProgram(this.#programs);
    if (program === undefined) return 'missing';
    const [shell, ...words] = [...this.#start(program), '--', '/bin/sh', '-c', ':'];
    const trial = await keepLimitFilter(this.#limitFilter)
      .then(() => runProcess(shell, words, { env: {}, timeoutMs: PROBE_TIMEOUT_MS }))
      .catch(() => null);
    if (trial?.code !== 0) return 'forbidden';
    this.#program = program;
    return null;
  }

  async launcher(reach: CommandReach): Promise<readonly string[]> {
    if ((await this.gap()) !== null || this.#program === undefined) {
      // The member has allowed this very command.
      await this.#startup.begin([]);
      return [];
    }
    const { mounts, startupLinks } = await planMounts(reach);
    const words = [
      ...this.#start(this.#program),
      ...mounts,
      ...(await ownSockets(this.#sockets)),
      ...(await this.#sshSettings()),
      '--',
    ];
    await this.#startup.begin([...reach.startup, ...startupLinks]);
    return words;
  }

  #start(program: string): readonly string[] {
    return [...confined(this.#limitFilter), program, '--seccomp', String(FILE_DESCRIPTOR), ...NAMESPACE];
  }

  async ownLauncher(reach: Pick<CommandReach, 'hidden' | 'writable'>): Promise<readonly string[]> {
    if ((await this.gap()) !== null || this.#program === undefined) return [];
    const { mounts } = await planMounts({ fixed: [], readable: [], startup: [], ...reach });
    return [this.#program, ...NAMESPACE, ...mounts, '--'];
  }

  ended(): Promise<readonly string[]> {
    return this.#startup.end();
  }

  allow(files: readonly string[]): Promise<void> {
    return this.#startup.allow(files);
  }
}

async function ownSockets(sockets: SandboxOptions['sockets']): Promise<readonly string[]> {
  const entries = await entriesAt(sockets.map(({ place }) => place));
  const words = sockets.map(async ({ place, own }) => {
    // The sandbox would make a missing one for everybody.
    if (entries.get(place)?.kind !== 'folder') return [];
    await mkdir(own, { recursive: true, mode: PRIVATE_FOLDER_MODE });
    return ['--bind', own, place];
  });
  return (await Promise.all(words)).flat();
}

async function firstProgram(candidates: readonly string[]): Promise<string | undefined> {
  for (const candidate of candidates) {
    const isProgram = await access(candidate, constants.X_OK).then(
      () => true,
      () => false,
    );
    if (isProgram) return candidate;
  }
  return undefined;
}

type PlaceKind = 'fixed' | 'hidden' | 'readable' | 'writable';

interface MountPlan {
  readonly mounts: readonly string[];
  /** The links by which startup files are found. No mount keeps a link in its place. */
  readonly startupLinks: readonly string[];
}

async function planMounts({ fixed, hidden, readable, writable, startup }: CommandReach): Promise<MountPlan> {
  const wanted = new Map<string, PlaceKind>();
  for (const place of fixed) wanted.set(place, 'fixed');
  for (const place of hidden) wanted.set(place, 'hidden');
  for (const place of readable) wanted.set(place, 'readable');
  for (const place of writable) wanted.set(place, 'writable');
  const kinds = new Map<string, { kind: PlaceKind; isFolder: boolean }>();
  const entries = await entriesAt(wanted.keys());
  const links = [...wanted.keys()].filter((given) => entries.get(given)?.kind === 'link');
  const followed = new Map(
    await Promise.all(links.map(async (given) => [given, await follow(entries.get(given)!.place)] as const)),
  );
  for (const [given, kind] of wanted) {
    const entry = entries.get(given);
    const found = followed.get(given);
    if (found?.facts) kinds.set(found.target, { kind, isFolder: found.facts.isDirectory() });
    else if (entry?.kind === 'folder' || entry?.kind === 'other')
      kinds.set(entry.place, { kind, isFolder: entry.kind === 'folder' });
  }
  const startupLinks = new Set<string>();
  for (const [given, found] of followed) {
    if (!found || wanted.get(given) === 'writable') continue;
    for (const folder of found.folders)
      if (!kinds.has(folder)) kinds.set(folder, { kind: 'fixed', isFolder: true });
    if (startup.some((place) => isWithin(given, place)))
      for (const link of found.links) startupLinks.add(link);
  }

  const words: string[] = [];
  const emptied: string[] = [];
  const around: { place: string; kind: PlaceKind }[] = [];
  // In this order a folder comes before all that lies in it.
  for (const [place, { kind, isFolder }] of [...kinds].toSorted(([one], [other]) => (one < other ? -1 : 1))) {
    const outer = around.findLast((entry) => isWithin(entry.place, place))?.kind ?? 'fixed';
    const isOpenAnyway = kind === 'writable' && outer === 'fixed';
    // In a closed folder nothing can be moved, and a mount would open it.
    const isFixedAnyway = kind === 'fixed' && (outer === 'hidden' || outer === 'readable');
    if (isOpenAnyway || isFixedAnyway || (kind === outer && kind !== 'fixed')) continue;
    around.push({ place, kind });
    if (kind !== 'hidden') words.push(kind === 'readable' ? '--ro-bind-try' : '--bind-try', place, place);
    else if (isFolder) {
      words.push('--tmpfs', place);
      emptied.push(place);
    } else words.push('--ro-bind', '/dev/null', place);
  }
  // What a command wrote there would be lost without a word.
  const mounts = [...words, ...emptied.flatMap((place) => ['--remount-ro', place])];
  return { mounts, startupLinks: [...startupLinks] };
}

/**
 * The facts are missing where a link leads to nothing yet. Undefined for one to a device: a mount there would close
 * "/dev/null" to the command.
 */
async function follow(link: string) {
  const trail = await linkTrail(link);
  const facts = trail && (await stat(trail.target).catch(() => undefined));
  return trail && !facts?.isCharacterDevice() ? { ...trail, facts } : undefined;
}
