/*
 * Removes Python environments that have gone stale and reports what went, what stayed and why.
 * Accounts come first, and each yields the names of the bases that its remaining chats link to;
 * the application's own bases come last, because those names help decide which of them stay. A
 * folder is judged, judged again if stale, renamed aside and then removed while its bytes are
 * counted. What an interrupted removal leaves under the aside name is picked up by a later run. An
 * abort ends the work early, but the entries gathered so far are still returned.
 */
import { randomBytes } from 'node:crypto';
import { lstat, rename } from 'node:fs/promises';
import path from 'node:path';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { SHA256_HEX_PATTERN } from '../../contracts/values/text-forms.ts';
import { isMissing } from '../../support/missing-file.ts';
import { removeCounting } from './counted-removal.ts';
import { namesIn } from './files.ts';
import { accountEnvironmentFolders, accountPythonLayout } from './layouts.ts';
import { SHORT_KEY, type PackagedPython, type PythonSystem } from './paths.ts';
import { decideBase, decideChat, keep, stale, type Decision } from './prune-decisions.ts';

const ASIDE_PREFIX = '.ostrel-delete-';
const ASIDE = /^\.ostrel-delete-[0-9a-f]{16}$/;
/**
 * A rename or removal that fails with one of these codes is reported as 'in-use', and with another
 * code as 'failed'. Either way the entry counts as kept.
 */
const IN_USE_CODES = new Set(['EBUSY', 'EPERM', 'EACCES', 'ENOTEMPTY']);

interface CleanupRequest {
  readonly runtime: PackagedPython;
  readonly system: PythonSystem;
  /** The application's current base; its other bases lie beside it. */
  readonly appBase: string;
  readonly enginesRoot: string;
  readonly isBusy: (base: string) => boolean;
  readonly enginesUseAppBase: () => boolean;
  readonly signal: AbortSignal;
}

interface CleanupEntry {
  /** A chat's environment, an account's base, a base of the application, or what an earlier removal left. */
  readonly kind: 'p' | 's' | 'a' | 't';
  readonly name: string;
  readonly removed: boolean;
  readonly reason: string;
  readonly bytes: number;
}

interface CleanupReport {
  accounts: number;
  failedAccounts: number;
  readonly entries: CleanupEntry[];
}

type Decide = (folder: string) => Promise<Decision>;

export async function pruneStalePythonEnvironments(request: CleanupRequest): Promise<CleanupReport> {
  const { appBase, signal } = request;
  const report: CleanupReport = { accounts: 0, failedAccounts: 0, entries: [] };
  const linked = new Set<string>();
  for (const state of await accountPythonFolders(request.enginesRoot)) {
    // Leaving here also skips the application's bases, since `linked` is complete only after the
    // last account.
    if (signal.aborted) return report;
    report.accounts += 1;
    // Entries go straight into the report, so those recorded before an account fails are not lost,
    // and the next account still gets its turn.
    try {
      for (const name of await pruneAccount(request, state, report.entries)) linked.add(name);
    } catch {
      report.failedAccounts += 1;
    }
  }
  const pattern = request.system === 'win32' ? SHORT_KEY : SHA256_HEX_PATTERN;
  // No marker is read for the application's bases: a folder that is not current, busy or linked is
  // stale by that alone.
  const decide: Decide = async (folder) => {
    if (folder === appBase || request.isBusy(folder)) return keep('current');
    if (linked.has(path.basename(folder))) return keep('linked');
    return (await lstat(folder)).isDirectory() ? stale('other-key') : keep('not-directory');
  };
  report.entries.push(...(await pruneEach('a', path.dirname(appBase), pattern, decide, signal)));
  return report;
}

export function pythonCleanupAttributes({ entries, ...counts }: CleanupReport, durationMs: number) {
  const [removed, kept] = [entries.filter((one) => one.removed), entries.filter((one) => !one.removed)];
  const reasons = (list: CleanupEntry[]) =>
    [...Map.groupBy(list, ({ reason }) => reason)]
      .map(([reason, all]) => `${reason} ${all.length}`)
      .join(', ');
  const names = (list: CleanupEntry[]) =>
    list.map(({ kind, name, reason }) => `${kind}/${name.slice(0, 6)} ${reason}`).join(', ');
  // `bytesFreed` adds up the kept entries as well, because a removal that stopped halfway has
  // already freed some space.
  return {
    durationMs,
    ...counts,
    removed: removed.length,
    kept: kept.length,
    bytesFreed: entries.reduce((sum, { bytes }) => sum + bytes, 0),
    removedReasons: reasons(removed),
    keptReasons: reasons(kept),
    removedEntries: names(removed),
    keptEntries: names(kept),
  };
}

/**
 * `lstat` does not follow links, so a link to a folder does not count, and neither does a path
 * that cannot be looked up.
 */
const isRealFolder = async (place: string) => (await lstat(place).catch(() => null))?.isDirectory() === true;

async function accountPythonFolders(enginesRoot: string): Promise<string[]> {
  async function idFolders(parent: string): Promise<string[]> {
    const names = (await namesIn(parent).catch(() => [])).filter(
      (name) => UuidSchema.safeParse(name).success,
    );
    const folders: string[] = [];
    for (const name of names)
      if (await isRealFolder(path.join(parent, name))) folders.push(path.join(parent, name));
    return folders;
  }
  // Accounts lie two levels deep, each level named by a UUID: the first call lists the outer
  // folders and the second the folders inside them.
  const accounts = await Promise.all((await idFolders(enginesRoot)).map(idFolders));
  const states: string[] = [];
  for (const scope of [path.join(enginesRoot, 'signed-out'), ...accounts.flat()]) {
    const state = path.join(scope, 'home', '.python');
    // `home` is checked before `.python`, because a link in its place would lead the second check
    // out of the scope.
    if ((await isRealFolder(path.dirname(state))) && (await isRealFolder(state))) states.push(state);
  }
  return states;
}

/** Returns the names of the bases that the account's remaining chats link to. */
async function pruneAccount(request: CleanupRequest, state: string, entries: CleanupEntry[]) {
  const { runtime, system, signal } = request;
  const variables = {
    OSTREL_PYTHON_PATH: runtime.python,
    OSTREL_UV_BIN: runtime.bin,
    OSTREL_OFFICE_WHEELS: runtime.office,
    OSTREL_PYTHON_IDENTITY: runtime.identity,
    OSTREL_PYTHON_BASE: request.appBase,
    OSTREL_PYTHON_STATE: state,
  };
  const layout = await accountPythonLayout(variables, system);
  const linked = new Set<string>();
  // Without a layout nothing in this account can be judged, so nothing is removed and no links are
  // reported.
  if (!layout) return linked;
  for (const { kind, folder, pattern } of accountEnvironmentFolders(state, system)) {
    const links = new Map<string, string | undefined>();
    const decide: Decide = async (environment) => {
      // `linked` grows while the outer loop runs, so chats must come before the shared bases for
      // their links to count here.
      if (kind === 'shared') return decideBase(environment, layout, linked, request.enginesUseAppBase());
      const decision = await decideChat(environment, layout);
      links.set(path.basename(environment), decision.link);
      return decision;
    };
    for (const entry of await pruneEach(kind === 'shared' ? 's' : 'p', folder, pattern, decide, signal)) {
      entries.push(entry);
      const link = links.get(entry.name);
      // Only a chat that stays holds on to its base. When the last chat linked to a base is
      // removed, that base may go in the same run.
      if (!entry.removed && link !== undefined) linked.add(link);
    }
  }
  return linked;
}

/**
 * Handles the folders in one parent, one after another. Names that fit neither the aside form nor
 * `pattern` are passed over without an entry, and a parent that cannot be listed counts as empty.
 */
async function pruneEach(
  kind: CleanupEntry['kind'],
  parent: string,
  pattern: RegExp,
  decide: Decide,
  signal: AbortSignal,
): Promise<CleanupEntry[]> {
  const entries: CleanupEntry[] = [];
  for (const name of await namesIn(parent).catch(() => [])) {
    if (signal.aborted) break;
    const folder = path.join(parent, name);
    // A folder with an aside name was already judged stale when it was renamed, so it is removed
    // without asking `decide`.
    if (ASIDE.test(name)) {
      const outcome = (await isRealFolder(folder))
        ? await remove(folder, 'leftover', signal)
        : kept('not-directory');
      entries.push({ kind: 't', name, ...outcome });
    } else if (pattern.test(name)) {
      const outcome = await prune(folder, decide, signal);
      if (outcome) entries.push({ kind, name, ...outcome });
    }
  }
  return entries;
}

const kept = (reason: string, bytes = 0) => ({ removed: false, reason, bytes });
const failureReason = (error: unknown) =>
  IN_USE_CODES.has((error as NodeJS.ErrnoException).code ?? '') ? 'in-use' : 'failed';

async function prune(folder: string, decide: Decide, signal: AbortSignal) {
  try {
    // Twice, because a chat may be taking the folder into use just now.
    const first = await decide(folder);
    // Only a stale verdict is asked for again, and the second answer counts. A first answer to
    // keep the folder is final.
    const decision = first.stale ? await decide(folder) : first;
    if (!decision.stale) return kept(decision.reason);
    // Nobody ever meets a half-removed environment under its own name.
    const aside = path.join(path.dirname(folder), ASIDE_PREFIX + randomBytes(8).toString('hex'));
    // The new name stays in the same parent, so the folder is renamed and not copied. Its 8 random
    // bytes become 16 hex digits, which is the form that `ASIDE` recognises in a later run.
    await rename(folder, aside);
    return await remove(aside, decision.reason, signal);
  } catch (error) {
    // A folder that vanished in the meantime gives no entry at all, since this run neither removed
    // nor kept it.
    return isMissing(error) ? undefined : kept(failureReason(error));
  }
}

async function remove(folder: string, reason: string, signal: AbortSignal) {
  let bytes = 0;
  try {
    // The sum grows during the removal, so the catch below can still report what was freed before
    // a failure.
    await removeCounting(folder, signal, (freed) => (bytes += freed));
    return { removed: true, reason, bytes };
  } catch (error) {
    // An abort may surface as any error, so the signal is asked before the error's code.
    return kept(signal.aborted ? 'stopped' : failureReason(error), bytes);
  }
}
