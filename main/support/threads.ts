// Long work that must not hold up the window. `tooling/build.ts` names the files that run as threads.
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import path from 'node:path';
import { Worker } from 'node:worker_threads';

/** Null where the caller is part of a single file, as in the engine's plugin: it then does the work itself. */
export function threadBeside(caller: string, name: string): URL | null {
  const entry = new URL(name + path.extname(caller), caller);
  return existsSync(entry) ? entry : null;
}

/** Rejects when the thread fails. */
export async function nextMessage(thread: Worker): Promise<unknown> {
  const [message] = await once(thread, 'message');
  return message;
}

/** Starts a thread and ends it after the conversation, by default its first message. */
export async function runThread(
  entry: URL,
  workerData: unknown,
  converse: (thread: Worker) => Promise<unknown> = nextMessage,
): Promise<unknown> {
  const thread = new Worker(entry, { workerData });
  try {
    return await converse(thread);
  } finally {
    await thread.terminate();
  }
}
