/*
 * Works out the paths an agent is denied and the extra ones it may read or write. Secrets are
 * gathered from the app's data, the session's protected roots, the home folder and the system.
 * Each is then narrowed by `allBut`, so that the chat's folder stays usable inside a denied one.
 */
import { readdir } from 'node:fs/promises';
import path from 'node:path';
import { isInside, isWithin } from '../../support/contained-path.ts';
import type { PlanFilesystem } from '../runners/runner.ts';

const PERSONAL_CREDENTIAL_PATHS = [
  '.ssh',
  '.gnupg',
  '.aws',
  '.azure',
  '.kube',
  '.docker',
  '.codex',
  '.claude',
  '.claude.json',
  '.netrc',
  '.npmrc',
  '.pypirc',
  '.git-credentials',
  '.config/gh',
  '.config/gcloud',
  'Library/Keychains',
];
const SYSTEM_SECRET_FILES = [
  '/etc/master.passwd',
  '/private/etc/master.passwd',
  '/etc/shadow',
  '/etc/sudoers',
  '/private/etc/sudoers',
];

interface FilesystemInput {
  readonly workingDirectory: string;
  readonly userDataPath: string;
  readonly home: string | undefined;
  readonly protectedRoots?: readonly string[];
  readonly read?: readonly string[];
  readonly write?: readonly string[];
}

/** What an agent's commands may not touch, and what they may beside the chat's folder. */
export async function planFilesystem(input: FilesystemInput): Promise<PlanFilesystem> {
  const { userDataPath, home, protectedRoots = [], read = [], write = [] } = input;
  const chatFolder = path.resolve(input.workingDirectory);
  const secrets = distinct([
    userDataPath,
    ...protectedRoots,
    ...(home ? PERSONAL_CREDENTIAL_PATHS.map((name) => path.join(home, name)) : []),
    ...(path.sep === '/' ? SYSTEM_SECRET_FILES : []),
  ]);
  const deny = await Promise.all(secrets.map((place) => allBut(chatFolder, place)));
  return { deny: distinct(deny.flat()), read: distinct(read), write: distinct(write) };
}

/** A folder around the chat's cannot be denied whole, so all in it that is not on the way there is. */
async function allBut(chatFolder: string, place: string): Promise<string[]> {
  // With the chat in "/data/chat/mine", the place "/data" becomes its entries: "/data/cache" is
  // denied whole, "/data/chat" is opened in turn and yields "/data/chat/other".
  if (!isWithin(place, chatFolder)) return [place];
  // The place is the chat's folder itself, which ends the descent with nothing to deny.
  if (!isInside(place, chatFolder)) return [];
  const entries = await Promise.all(
    (await readdir(place)).map((name) => allBut(chatFolder, path.join(place, name))),
  );
  return entries.flat();
}

function distinct(places: readonly string[]): string[] {
  // Resolved before they are compared, so "/a/../b" and "/b" count as one.
  return [...new Set(places.map((place) => path.resolve(place)))];
}
