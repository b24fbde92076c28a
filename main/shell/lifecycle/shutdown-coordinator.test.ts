import { expect, test } from 'vitest';
import { ShutdownCoordinator } from './shutdown-coordinator.ts';

test('tasks run once, last registered first, and a failing one stops no other', async () => {
  const shutdown = new ShutdownCoordinator();
  const order: string[] = [];
  shutdown.register('first', ({ reason }) => order.push(`first ${reason}`));
  shutdown.register('twice', () => Promise.reject(new Error('broken')));
  const remove = shutdown.register('twice', () => order.push('removed'));
  shutdown.register('last', () => order.push('last'));
  remove();
  const run = shutdown.shutdown('app-quit');
  expect(order).toEqual([]);
  expect(shutdown.shutdown('fatal-error')).toBe(run);
  expect(() => shutdown.register('late', () => undefined)).toThrow(
    'Cannot register shutdown work after shutdown has started',
  );
  expect(await run).toEqual({
    reason: 'app-quit',
    failures: [{ taskName: 'twice', error: expect.any(Error) }],
  });
  expect(order).toEqual(['last', 'first app-quit']);
});
