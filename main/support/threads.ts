// Long work that must not hold up the window. `tooling/build.ts` names the files that run as threads.
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import path from 'node:path';
import { Worker } from 'node:worker_threads';
import { SerialQueue } from './serial-queue.ts';

const IDLE_MS = 60_000;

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

/**
 * Gives its tasks to one thread, in their order. Starting a thread can take longer than a task, so it ends only when it has
 * had none for a while, or has failed. It answers each with one message.
 */
export class TaskThread {
  readonly #entry: URL;
  readonly #queue = new SerialQueue();
  #thread: Worker | null = null;
  #idle: NodeJS.Timeout | undefined;

  constructor(entry: URL) {
    this.#entry = entry;
  }

  run(task: unknown): Promise<unknown> {
    return this.#queue.run(async () => {
      clearTimeout(this.#idle);
      this.#thread ??= new Worker(this.#entry).on('error', () => this.#end());
      const thread = this.#thread;
      thread.ref();
      try {
        const answer = nextMessage(thread);
        thread.postMessage(task);
        return await answer;
      } finally {
        // Nobody waits for an idle thread to quit.
        thread.unref();
        this.#idle = setTimeout(() => this.#end(), IDLE_MS).unref();
      }
    });
  }

  #end(): void {
    void this.#thread?.terminate();
    this.#thread = null;
  }
}
