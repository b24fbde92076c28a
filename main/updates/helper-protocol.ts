// What passes between the runtime and the update helper: commands, files and exit codes.
import { z } from 'zod';

export const HELPER_NAME = 'ostrel-update-helper';
export const HELPER_FOLDER = 'update-helper';

export const HELPER_COMMANDS = {
  run: '--run',
  probe: '--probe',
  prepare: '--prepare',
  discard: '--discard',
} as const;

/** Of a preparing process: the helper, or the Windows installer in its prepare mode. */
export const PREPARE_EXIT = { PREPARED: 0, BUSY: 3, NO_SPACE: 4, CANCELLED: 5 } as const;

export const SESSION_FILES = {
  phase: 'phase',
  ready: 'ready',
  text: 'text',
  installLock: 'install-lock',
  nativeInstall: 'native-install.json',
} as const;

export const PREPARED_FILES = {
  request: 'request.json',
  prepared: 'prepared.json',
  claim: 'claim.json',
  failure: 'failure.json',
} as const;

export const LIVE_PHASES = ['preparing', 'installing'] as const;
export const FINISHED_PHASES = ['complete', 'cancel', 'expired', 'interrupted'] as const;
export type HandoffPhase = (typeof LIVE_PHASES | typeof FINISHED_PHASES)[number];

const update = { archive: z.string(), executable: z.string(), version: z.string() };

export const nativeInstall = z.object({ ...update, pid: z.int(), prepared: z.string().optional() });
export type NativeInstall = z.infer<typeof nativeInstall>;

export const prepareRequest = z.object({ ...update, tag: z.string() });
export type PrepareRequest = z.infer<typeof prepareRequest>;

/** Tells two downloads of one version apart. */
export function downloadTag({ size, mtimeMs }: { readonly size: number; readonly mtimeMs: number }): string {
  return `${size}-${Math.floor(mtimeMs)}`;
}
