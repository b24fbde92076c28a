/*
 * Walks one service through its whole life against a fake controller: no window, a window
 * attached, and detached again. One listener subscribed before the first window shows that
 * subscriptions do not depend on a controller.
 */
import { expect, test, vi } from 'vitest';
import { ListenerSet } from '../../contracts/values/listeners.ts';
import type { AppWindow } from '../../../platform/ports.ts';
import type { HtmlPreviewController } from '../../browser/previews.ts';
import type { PreviewSnapshot } from '../../contracts/ipc/preview-snapshot.ts';
import { HtmlPreviewService } from './preview-service.ts';

const bounds = { x: 0, y: 0, width: 10, height: 10 };

test('previews belong to the window of the moment, and listeners outlive it', async () => {
  const changed = new ListenerSet<PreviewSnapshot>();
  const close = vi.fn(async () => undefined);
  const controller = {
    snapshot: { schemaVersion: 1, phase: 'idle', sequence: 0 } as PreviewSnapshot,
    subscribe: (listener: (snapshot: PreviewSnapshot) => void) => changed.add(listener),
    run: async () => ({ previewSessionId: 'one' }),
    close,
    // Publishes its last snapshot during disposal, which reaches the listener only if the service
    // is still subscribed at that moment.
    async dispose() {
      this.snapshot = { ...this.snapshot, phase: 'closed', sequence: 1 };
      changed.notify(this.snapshot);
    },
  };
  const service = new HtmlPreviewService(() => controller as unknown as HtmlPreviewController);
  const phases: string[] = [];
  service.subscribe(({ phase }) => phases.push(phase));
  // Without a window this resolves quietly, whereas run on the next line is refused.
  await service.invalidateScope();
  await expect(service.run('p', bounds)).rejects.toMatchObject({ code: 'preview-unavailable' });
  await service.attach({} as AppWindow);
  expect(await service.run('p', bounds)).toEqual({ previewSessionId: 'one' });
  await service.invalidateScope();
  expect(close).toHaveBeenCalledWith('scope-changed');
  await service.detach();
  // Exactly one entry: the service takes over the final snapshot after disposal without announcing
  // it a second time.
  expect(phases).toEqual(['closed']);
  // A size of 0 proves that the service let go of the controller's listener set.
  expect([service.snapshot.phase, changed.size]).toEqual(['closed', 0]);
  await expect(service.capture('one')).rejects.toThrow('Interactive preview content is not available');
});
