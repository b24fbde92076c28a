import process from 'node:process';
import type { Life } from './life.ts';

const SAME_WISH_MS = 1_000;
const ORPHAN_PATIENCE_MS = 10_000;

/** Turns what ends a program from outside into an orderly quit; who insists gets the end at once. */
export function quitWhenTold(life: Life): void {
  let first = 0;
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => {
      const now = performance.now();
      // A terminal and the tools between may pass on one and the same key press.
      if (first !== 0 && now - first > SAME_WISH_MS) life.exit(1);
      if (first !== 0) return;
      first = now;
      life.quit();
    });
  }
  if (!process.connected) return;
  process.once('disconnect', () => {
    setTimeout(() => life.exit(1), ORPHAN_PATIENCE_MS).unref();
    life.quit();
  });
  process.channel?.unref();
}
