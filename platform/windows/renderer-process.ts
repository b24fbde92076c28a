import type { PageTarget } from '../chromium/page-targets.ts';
import { SerialQueue } from '../../main/support/serial-queue.ts';

interface TracedFrame {
  readonly frame: string;
  readonly processId: number;
}

const PATIENCE_MS = 5_000;
/** A browser records one trace at a time. */
const queue = new SerialQueue();

/** Only a trace tells which process shows a page: it begins with a list of the page's frames. */
export function rendererProcessId({ id, session }: PageTarget): Promise<number | null> {
  return queue.run(async () => {
    let found: number | null = null;
    const finished = Promise.withResolvers<void>();
    const impatience = setTimeout(finished.resolve, PATIENCE_MS).unref();
    const removers = [
      session.on('Tracing.dataCollected', ({ value }) => {
        for (const event of value) {
          const frames: readonly TracedFrame[] = event.args?.data?.frames ?? [];
          found = frames.find(({ frame }) => frame === id)?.processId ?? found;
        }
      }),
      session.on('Tracing.tracingComplete', () => finished.resolve()),
    ];
    try {
      const traceConfig = {
        includedCategories: ['disabled-by-default-devtools.timeline'],
        excludedCategories: ['*'],
      };
      await session.send('Tracing.start', { transferMode: 'ReportEvents', traceConfig });
      await session.send('Tracing.end');
      await finished.promise;
    } catch {
      // The page has gone, and its process with it.
    } finally {
      clearTimeout(impatience);
      for (const remove of removers) remove();
    }
    return found;
  });
}

/** Maps the browser's termination status to the port's reason. */
export const GONE_REASONS: Readonly<Record<string, string>> = {
  abnormal: 'abnormal-exit',
  'failed to launch': 'launch-failed',
  'integrity failure': 'integrity-failure',
  'evicted for memory': 'memory-eviction',
  'oom protected': 'oom',
  normal: 'clean-exit',
};
