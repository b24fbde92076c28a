import { mkdirSync, watch, writeFileSync } from 'node:fs';
import { copyFile, rm } from 'node:fs/promises';
import path from 'node:path';
import type { CrashesPort } from '../ports.ts';

/**
 * The browser starts before the runtime knows where its dumps belong, and its crash handler takes no fields from outside:
 * each finished dump is moved to its place, with the fields in a file beside it. Nothing is sent anywhere.
 */
export function createCrashes(browserDumps: () => string | null): CrashesPort {
  return {
    start({ folder, fields }) {
      const dumps = browserDumps();
      if (dumps === null) return false;
      const finished = path.join(dumps, 'pending');
      for (const needed of [finished, folder]) mkdirSync(needed, { recursive: true, mode: 0o700 });
      watch(finished, { persistent: false }, (_event, name) => {
        if (name?.endsWith('.dmp')) void keep(path.join(finished, name), folder, fields);
      });
      return true;
    },
  };
}

async function keep(dump: string, folder: string, fields: Readonly<Record<string, string>>): Promise<void> {
  const kept = path.join(folder, path.basename(dump));
  try {
    // The two folders may lie on different disks, so a rename could fail.
    await copyFile(dump, kept);
    await rm(dump);
    writeFileSync(`${kept}.json`, JSON.stringify(fields), { mode: 0o600 });
  } catch {
    // Moving it raised this notice again, and the dump is gone.
  }
}
