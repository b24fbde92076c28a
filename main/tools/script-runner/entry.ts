// `ostrel-script-runner`: runs one script for the process that started it. The engine gets a thread of its own, for
// the sake of a deep stack and a capped heap; the main thread only passes messages on and watches over it.
import process from 'node:process';
import { isMainThread, type MessagePort, parentPort, Worker } from 'node:worker_threads';
import type { HostMessage, RunnerMessage } from '../../scripts/protocol.ts';

/** Enough for 10,000 nested calls, also through built-ins and deep expressions. */
const STACK_MB = 256;
const HEAP_MB = 1024;
/** Byte arrays lie outside the heap, so the whole process has a cap too. */
const MAX_RESIDENT_BYTES = 1536 * 1024 * 1024;
const MEMORY_CHECK_MS = 50;

function supervise(): void {
  const worker = new Worker(new URL(import.meta.url), {
    resourceLimits: { stackSizeMb: STACK_MB, maxOldGenerationSizeMb: HEAP_MB },
  });
  // Not `exit`, which would wait for a thread that may be deep in one long operation.
  const end = () => process.kill(process.pid, 'SIGKILL');
  worker.on('error', end).on('exit', end);
  process.on('disconnect', end);
  setInterval(() => process.memoryUsage.rss() > MAX_RESIDENT_BYTES && end(), MEMORY_CHECK_MS);

  process.on('message', (message) => worker.postMessage(message));
  worker.on('message', (text: string) => {
    const message = JSON.parse(text) as RunnerMessage;
    process.send?.(message, (error: Error | null) => {
      if (error || message.type === 'done') process.disconnect?.();
    });
  });
}

async function serve(port: MessagePort): Promise<void> {
  // Every `throw` of a program makes an error of the platform, whose stack nobody reads.
  Error.stackTraceLimit = 0;
  const { Session } = await import('./session.ts');
  const session = new Session((text) => port.postMessage(text));
  port.on('message', (message: HostMessage) => session.receive(message));
}

if (isMainThread) supervise();
else void serve(parentPort!);
