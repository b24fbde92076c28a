import { mkdirSync } from 'node:fs';
import { PRIVATE_FOLDER_MODE } from '../../support/private-file.ts';
import type { CrashesPort } from '../../../platform/ports.ts';

/** Keeps crash dumps on this computer only. Where that cannot be had, the runtime goes on without them. */
export function startLocalCrashReporter(crashes: CrashesPort, folder: string, runId: string): boolean {
  try {
    mkdirSync(folder, { recursive: true, mode: PRIVATE_FOLDER_MODE });
    return crashes.start({ folder, fields: { runId } });
  } catch {
    return false;
  }
}
