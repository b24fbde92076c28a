/*
 * Reads an extended attribute of a folder by running the system's xattr program, and accepts the
 * output only if it has the form of an id.
 */
import { runProcess } from '../../support/child-process.ts';

const GOOGLE_DRIVE_ITEM_ID = 'com.google.drivefs.item-id#S';
const XATTR_TIMEOUT_MS = 4000;

async function runXattr(program: string, words: readonly string[]): Promise<string> {
  const { code, stdout } = await runProcess(program, words, { env: {}, timeoutMs: XATTR_TIMEOUT_MS });
  if (code !== 0) throw new Error('xattr failed');
  return stdout.toString();
}

/** The id that Google Drive's sync client attaches to a folder. Only macOS has it. */
export async function readGoogleDriveItemId(
  directory: string,
  platform: string,
  run = runXattr,
): Promise<string | null> {
  if (platform !== 'darwin') return null;
  // A missing attribute, a timeout or a failed start all become an empty string, which the pattern
  // below turns into null.
  const id = (await run('/usr/bin/xattr', ['-p', GOOGLE_DRIVE_ITEM_ID, directory]).catch(() => '')).trim();
  return /^[\w-]{1,256}$/.test(id) ? id : null;
}
