// The shell expands "~" and wildcards before a program sees them, so the policy must judge what they can become.
import os from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { escape, Minimatch, unescape } from 'minimatch';
import { isInside } from '../../../support/contained-path.ts';
import { assertNonCriticalPath, CRITICAL_ROOTS } from '../critical-paths.ts';
import { joinAsWritten, type PolicyFileSystem } from '../files.ts';
import {
  inspectPath,
  isValidTarget,
  type FileWrite,
  type PathInspection,
  type PolicyScope,
} from '../path-inspection.ts';
import { SENSITIVE_PARTS } from '../sensitive-names.ts';
import type { ShellWord } from './policy-input.ts';

/** More matches than this are not looked at one by one; the member is asked instead. */
const MAX_MATCHES = 10_000;

const HOME = /^~([\w.+-]*)(?=\/|$)/;
const WILDCARD = /(?<!\\)(?:\\\\)*[*?[]/;
const SHELL_GLOB = {
  nocase: true,
  noext: true,
  nobrace: true,
  nonegate: true,
  nocomment: true,
  platform: 'linux',
} as const;

/** A wildcard reaches these only when it is written with the dot, so a possible match is never an accident. */
const HIDDEN_NAMES = [...SENSITIVE_PARTS, '.env', '.env.local'].filter((name) => name.startsWith('.'));

/** The operand as it is written, then each file that it matches and that needs approval. */
export async function inspectOperand(
  scope: PolicyScope,
  workdir: string,
  { value, pattern }: ShellWord,
  write: FileWrite,
  sessionId: string | undefined,
): Promise<PathInspection[]> {
  const inspect = (target: string) => inspectPath(scope, target, write, sessionId);
  const user = HOME.exec(value)?.[1];
  const home = user === undefined ? undefined : homeOf(user, workdir);
  const rebase = (text: string, quote = (folder: string) => folder) =>
    home ? text.replace(HOME, () => quote(home.folder)) : joinAsWritten(quote(workdir), text);

  const written = await inspect(rebase(value));
  const guessed = home?.isCertain === false ? [home.folder] : [];
  if (pattern === undefined || !WILDCARD.test(pattern)) return [withBoundaries(written, guessed)];

  const components = rebase(pattern, asGlob).split('/');
  const firstWildcard = components.findIndex((component) => WILDCARD.test(component));
  const { path: folder } = await inspect(unescape(`${components.slice(0, firstWildcard).join('/')}/`));
  const rest = components.slice(firstWildcard).filter((component) => component !== '');
  const possible = possibleBoundaries(scope, folder, rest, write);

  // What is on disk may be a link that leads somewhere else than its name says.
  const matches = await matchOnDisk(scope.fs, folder, rest);
  const found = await Promise.all((matches ?? []).filter(isValidTarget).map(inspect));
  return [
    withBoundaries(written, [...guessed, ...possible, ...(matches ? [] : [folder])]),
    ...found.filter(({ approvalBoundaries }) => approvalBoundaries.length > 0),
  ];
}

function homeOf(user: string, workdir: string): { folder: string; isCertain: boolean } {
  if (user === '') return { folder: process.env['HOME'] ?? os.homedir(), isCertain: true };
  if (user === '+') return { folder: workdir, isCertain: true };
  // "~name" comes from the system's user list, not from HOME, and only our own entry can be read here.
  const { username, homedir } = os.userInfo();
  return user === username
    ? { folder: homedir, isCertain: true }
    : { folder: path.join(path.dirname(homedir), user), isCertain: false };
}

function asGlob(folder: string): string {
  return escape(folder.replaceAll(path.sep, '/'));
}

function withBoundaries(inspection: PathInspection, added: readonly string[]): PathInspection {
  if (added.length === 0) return inspection;
  const approvalBoundaries = [...new Set([...inspection.approvalBoundaries, ...added])];
  return { ...inspection, approvalBoundaries, reusable: false };
}

/** What the pattern could match below its fixed folder, whether or not that exists now. */
function possibleBoundaries(
  { policy }: PolicyScope,
  folder: string,
  rest: readonly string[],
  write: FileWrite,
) {
  const whole = new Minimatch(rest.join('/'), SHELL_GLOB);
  const isReached = (root: string) =>
    isInside(folder.toLowerCase(), root.toLowerCase()) &&
    whole.match(path.relative(folder.toLowerCase(), root.toLowerCase()).replaceAll(path.sep, '/'), true);
  for (const root of CRITICAL_ROOTS.filter(isReached)) assertNonCriticalPath(root);

  const names = write ? [...HIDDEN_NAMES, '.git'] : HIDDEN_NAMES;
  const hidden = rest.flatMap((component, index) => {
    const glob = WILDCARD.test(component) ? new Minimatch(component, SHELL_GLOB) : undefined;
    return names
      .filter((name) => glob?.match(name))
      .map((name) => path.join(folder, ...rest.slice(0, index), name));
  });
  return [...policy.protectedRoots.filter(isReached), ...hidden];
}

/** Null when there are too many. */
async function matchOnDisk(
  fs: PolicyFileSystem,
  folder: string,
  rest: readonly string[],
): Promise<string[] | null> {
  let places = [folder];
  for (const component of rest) {
    const glob = WILDCARD.test(component) ? new Minimatch(component, SHELL_GLOB) : undefined;
    const below: string[] = [];
    for (const place of places) {
      const entries = await fs.entries(place).catch(() => null);
      if (entries === null) continue;
      const names = glob ? entries.filter((name) => glob.match(name)) : [unescape(component)];
      if (below.length + names.length > MAX_MATCHES) return null;
      below.push(...names.map((name) => joinAsWritten(place, name)));
    }
    places = below;
  }
  return places;
}
