import { randomUUID } from 'node:crypto';
import { open, rename, rm } from 'node:fs/promises';
import path from 'node:path';
import { DesktopChatProductActionError } from '../../contracts/ipc/native-chat.ts';
import { PRIVATE_FILE_MODE } from '../../support/private-file.ts';
import { portableName } from '../durable/names.ts';

function isMarkdown(name: string): boolean {
  return path.extname(name).toLowerCase() === '.md';
}

/** A chat may be titled "Con", which some systems take for a device. */
export function transcriptName(suggested: string): string {
  const name = portableName(suggested);
  if (!isMarkdown(name)) throw new DesktopChatProductActionError('invalid_request');
  return name;
}

/** The folder is the member's own: its mode stays, and a file that is there is replaced whole or not at all. */
export async function writeTranscript(
  file: string,
  content: string,
  assertCurrent: () => void,
): Promise<void> {
  if (!path.isAbsolute(file) || file.includes('\0') || !isMarkdown(file)) {
    throw new DesktopChatProductActionError('invalid_request');
  }
  const temporary = path.join(path.dirname(file), `.ostrel-chat-${randomUUID()}.tmp`);
  try {
    {
      await using handle = await open(temporary, 'wx', PRIVATE_FILE_MODE);
      await handle.writeFile(content);
      await handle.sync();
    }
    assertCurrent();
    await rename(temporary, file);
  } finally {
    await rm(temporary, { force: true }).catch(() => undefined);
  }
}
