/*
 * Drives LateAgents against an empty scratch folder, so that every load fails on missing files,
 * and uses a manual scheduler to let the back-off waits expire without real time passing. It
 * follows one instance from shared failures through scheduled retries to the final stop.
 */
import { expect, test, vi } from 'vitest';
import { scratchFolder } from '../engine/testing/folders.ts';
import { ManualScheduler } from '../support/testing/scheduler.ts';
import type { ApplicationContext } from './context.ts';
import { LateAgents } from './late-agents.ts';

// Loading them transforms most of the runtime's source.
const LOADING = { timeout: 180_000 };

test(
  'agents whose files are missing say so, are tried again at the next use or after a wait, and hold up no quit',
  LOADING,
  async () => {
    const folder = await scratchFolder();
    const reportCompositionFailure = vi.fn(async () => undefined);
    const scheduler = new ManualScheduler();
    const agents = new LateAgents(
      {
        options: {
          harnessResourcePaths: { manifestsDirectory: folder, artifactsDirectory: folder },
          artifactPlatform: 'linux-x64',
        },
        engine: { reportCompositionFailure },
        record: () => undefined,
      } as unknown as ApplicationContext,
      scheduler,
    );

    // Two calls made together share one load and so one report; the third call starts a new load.
    // That makes two reports for three rejections.
    await expect(Promise.all([agents.load(), agents.load()])).rejects.toMatchObject({ code: 'ENOENT' });
    await expect(agents.load()).rejects.toMatchObject({ code: 'ENOENT' });
    expect(reportCompositionFailure.mock.calls).toEqual([['agents-unavailable'], ['agents-unavailable']]);

    // The second failure cancelled the first one's timer, so only the longer wait of 4 seconds is
    // left.
    expect(scheduler.delays).toEqual([4_000]);
    await scheduler.expire(4_000);
    await scheduler.expire(8_000);
    expect(reportCompositionFailure).toHaveBeenCalledTimes(3);

    expect(await agents.stopLoading()).toBeNull();
    expect(scheduler.delays).toEqual([]);
    await expect(agents.load()).rejects.toMatchObject({ name: 'AbortError' });
  },
);
