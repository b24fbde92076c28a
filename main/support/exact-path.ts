import { constants, lstat, mkdir, open, readlink, type FileHandle } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';
import { isMissing } from './missing-file.ts';

/** Opens a place without the right to read it. Node.js has no name for this flag of Linux. */
const O_PATH = 0o10_000_000;

/**
 * Lets `work` use what lies at a real path, under a name that keeps leading there. A link that has come into the path
 * since it was resolved is not followed, but fails. The other systems cannot tell, and get the path itself.
 */
export async function atExactPath<Value>(
  real: string,
  work: (place: string) => Promise<Value>,
  { makeFolders = false } = {},
): Promise<Value> {
  if (!canHoldPlaces()) {
    if (makeFolders) await mkdir(real, { recursive: true });
    return work(real);
  }
  const handle = (await openAtOnce(real)) ?? (await openStepByStep(real, makeFolders));
  try {
    return await work(placeOf(handle));
  } catch (error) {
    throw withPath(error, handle, real);
  } finally {
    await handle.close();
  }
}

/** As `atExactPath`, for a file that `work` opens by its name: only the folders above it may hold no link. */
export function inExactFolder<Value>(real: string, work: (place: string) => Promise<Value>): Promise<Value> {
  return atExactPath(path.dirname(real), (folder) => work(path.join(folder, path.basename(real))));
}

/** As `atExactPath`, for a folder in one that is held already. A link in its place fails on every system. */
export async function atFolder<Value>(
  folder: Buffer,
  work: (place: Buffer) => Promise<Value>,
): Promise<Value> {
  if (!canHoldPlaces()) {
    if (!(await lstat(folder)).isDirectory()) throw new Error(`Not a folder: ${folder.toString()}`);
    return work(folder);
  }
  const handle = await open(folder, O_PATH | constants.O_NOFOLLOW | constants.O_DIRECTORY);
  try {
    return await work(Buffer.from(placeOf(handle)));
  } finally {
    await handle.close();
  }
}

/** `files` are those that a call was judged by. A program may have changed a link in the path since. */
export function assertJudged(file: string, real: string, files: readonly string[] | undefined): void {
  if (files?.includes(real) === false)
    throw new Error(`The path leads somewhere else than when it was checked: ${file}`);
}

// oxlint-disable-next-line ostrel/real-system -- the agent engine uses it, and has no desktop layer to ask
const canHoldPlaces = () => process.platform === 'linux';

/** Also for a program that `work` starts. */
const placeOf = ({ fd }: FileHandle) => `/proc/${process.pid}/fd/${fd}`;

function withPath(error: unknown, handle: FileHandle, reached: string): unknown {
  if (error instanceof Error) error.message = error.message.replaceAll(placeOf(handle), reached);
  return error;
}

/** Null unless the system itself says that the path has led to where it reads. */
async function openAtOnce(real: string): Promise<FileHandle | null> {
  const handle = await open(real, O_PATH).catch(() => null);
  if (handle === null || (await readlink(placeOf(handle)).catch(() => null)) === real) return handle;
  await handle.close();
  return null;
}

/** Also knows the other spellings of a name, on a disk where letter case does not count. */
async function openStepByStep(real: string, makeFolders: boolean): Promise<FileHandle> {
  let [handle, reached] = [await open('/', O_PATH), ''];
  for (const name of real.split(path.sep).filter(Boolean)) {
    const next = await enter(path.join(placeOf(handle), name), makeFolders)
      .catch((error: unknown) => Promise.reject(withPath(error, handle, reached)))
      .finally(() => handle.close());
    [handle, reached] = [next, `${reached}/${name}`];
  }
  return handle;
}

async function enter(place: string, makeFolder: boolean): Promise<FileHandle> {
  const flags = O_PATH | constants.O_NOFOLLOW;
  return open(place, flags).catch(async (error: unknown) => {
    if (!makeFolder || !isMissing(error)) throw error;
    // Another call may be making it, too.
    await mkdir(place).catch(() => undefined);
    return open(place, flags);
  });
}
