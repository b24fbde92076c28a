import { defineConfig } from 'vitest/config';

// Half an hour off every full offset, and with summer time: faults in date arithmetic show here first.
process.env['TZ'] = 'Australia/Adelaide';

/** A busy machine takes its time, and what is done at once costs nothing more. */
const patience = { testTimeout: 180_000, hookTimeout: 180_000, expect: { poll: { timeout: 20_000 } } };
const ignored = ['**/node_modules/**', 'out/**'];

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'quick',
          include: ['{main,agent-engine,platform,bridge,standins,tooling,bench,renderer}/**/*.test.ts'],
          exclude: [...ignored, '**/*.process.test.ts'],
          pool: 'threads',
          isolate: false,
          maxWorkers: 4,
          ...patience,
        },
      },
      {
        test: {
          name: 'page',
          include: ['renderer/**/*.test.tsx'],
          exclude: ignored,
          environment: 'happy-dom',
          pool: 'threads',
          isolate: false,
          maxWorkers: 4,
          ...patience,
        },
      },
      {
        test: {
          name: 'process',
          include: ['**/*.process.test.ts'],
          exclude: ignored,
          globalSetup: 'roads/testing/build.ts',
          pool: 'forks',
          // Each keeps more than one core busy.
          maxWorkers: '50%',
          // After the small ones, which are through in seconds and would only disturb the clocks of these.
          sequence: { groupOrder: 1 },
          ...patience,
        },
      },
    ],
  },
});
