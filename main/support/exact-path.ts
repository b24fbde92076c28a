import { constants, mkdir, open, type FileHandle } from 'node:fs/promises';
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
  // oxlint-disable-next-line ostrel/real-system -- the agent engine uses it, and has no desktop layer to ask
  if (process.platform !== 'linux') {
    if (makeFolders) await mkdir(real, { recursive: true });
    return work(real);
  }
  let [handle, reached] = [await open('/', O_PATH), ''];
  try {
    for (const name of real.split(path.sep).filter(Boolean)) {
      const next = await enter(path.join(placeOf(handle), name), makeFolders);
      await handle.close();
      [handle, reached] = [next, `${reached}/${name}`];
    }
    return await work(placeOf(handle));
  } catch (error) {
    if (error instanceof Error) error.message = error.message.replaceAll(placeOf(handle), reached);
    throw error;
  } finally {
    await handle.close();
  }
}

const placeOf = ({ fd }: FileHandle) => `/proc/self/fd/${fd}`;

async function enter(place: string, makeFolder: boolean): Promise<FileHandle> {
  const flags = O_PATH | constants.O_NOFOLLOW;
  return open(place, flags).catch(async (error: unknown) => {
    if (!makeFolder || !isMissing(error)) throw error;
    // Another call may be making it, too.
    await mkdir(place).catch(() => undefined);
    return open(place, flags);
  });
}
