/*
 * Tests the repository against real SQLite databases in memory, from migration to refused input.
 * Each test opens its own database, so the shared scope carries nothing from one to the next. The
 * helpers build times from plain seconds and runs from a second and some overrides.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import type { AchievementRunInput } from '../../contracts/achievements/runs.ts';
import { applyMigrations, SqliteConnection } from '../sqlite.ts';
import { ACHIEVEMENT_LEDGER, ACHIEVEMENT_MIGRATIONS, applyAchievementMigrations } from './migrations.ts';
import { SqliteAchievementRepository } from './repository.ts';

const scope = { accountId: randomUUID(), organizationId: randomUUID() };
const at = (second: number) => new Date(second * 1000).toISOString();

/**
 * A test can pass its own connection, to prepare an older database first or to open the same one
 * again.
 */
function open(connection = SqliteConnection.open(':memory:')) {
  applyAchievementMigrations(connection);
  return new SqliteAchievementRepository(connection);
}

/**
 * The overrides are spread last, so they can replace any default. The same second gives the same
 * run id, which is how a test reports twice on one run.
 */
function run(second: number, more: object = {}): AchievementRunInput {
  const owner = { initiatorUserId: scope.accountId, userInitiated: true, topLevel: true };
  const times = { startedAt: at(second), occurredAt: at(second) };
  return { runId: `run-${second}`, sessionId: 'chat', status: 'running', ...owner, ...times, ...more };
}

test('a database of the first version keeps its progress, and one celebration of each run', () => {
  const connection = SqliteConnection.open(':memory:');
  // Only the first migration is applied, so the rows below are written in the old schema and open
  // has to bring them up to date.
  applyMigrations(connection, ACHIEVEMENT_MIGRATIONS.slice(0, 1), ACHIEVEMENT_LEDGER);
  const owner = `'${scope.accountId}', '${scope.organizationId}'`;
  const unlock = (key: string, source: string) =>
    `(${owner}, '${key}', '${at(1)}', ${source}, 1, 1, 0, NULL)`;
  connection.exec(`
    INSERT INTO achievement_scopes (account_id, organization_id) VALUES (${owner});
    INSERT INTO achievement_progress VALUES (${owner}, 'tool_chain', 2, '${at(1)}');
    INSERT INTO achievement_unlocks VALUES ${unlock('first_file_read', `'desktop_run', 'run'`)},
      ${unlock('first_tool', `'desktop_run', 'run'`)}, ${unlock('workspace_ready', `'desktop_command', 'event'`)}`);
  const { unlocks, progress } = open(connection).snapshot(scope);
  expect(progress).toEqual([{ achievementKey: 'tool_chain', value: 2, target: 3 }]);
  // Two unlocks come from the same run, and the migration closes one of them with its unlock time.
  // The unlock from the command has a source of its own and stays open.
  expect(unlocks.map(({ achievementKey, acknowledgedAt }) => [achievementKey, acknowledgedAt])).toEqual([
    ['first_file_read', at(1)],
    ['first_tool', null],
    ['workspace_ready', null],
  ]);
  expect(connection.all('SELECT event_id FROM achievement_action_receipts')).toEqual([{ event_id: 'event' }]);

  // A ledger entry beyond the known migrations must make opening fail.
  connection.exec(`INSERT INTO achievement_schema_migrations VALUES (3, 'later', '', '')`);
  expect(() => open(connection)).toThrow('Achievement schema is newer than this build.');
});

test('an action that was compacted away still does not count again', () => {
  const store = open();
  const complete = (second: number, task: string) =>
    store.award(scope, {
      sourceId: `event-${second}`,
      occurredAt: at(second),
      keys: [],
      counters: [{ kind: 'task_completed', sourceId: task }],
    });
  // The same task is used throughout, and there are enough events to push the receipts of the
  // first two out of the table.
  for (let second = 1; second <= 514; second += 1) complete(second, 'first');
  const { revision } = store.snapshot(scope);
  // The receipt of event-2 is gone, so only the watermark at second 2 still stops it, although its
  // task is new. At 2.001 the event lies past the watermark and counts.
  expect(complete(2, 'second').revision).toBe(revision);
  expect(complete(2.001, 'second').revision).toBe(revision + 1);
});

test('a run ends once, and unfinished ones are bounded', () => {
  const store = open();
  // Fills all 128 places, so the next new run is refused.
  for (let second = 1; second <= 128; second += 1) store.recordRun(scope, run(second));
  expect(() => store.recordRun(scope, run(129))).toThrow('Too many unfinished achievement runs');
  // Run 1 ends as failed, so its later success is ignored. Run 2 was still open and earns the
  // first unlock.
  expect(store.recordRun(scope, run(1, { status: 'failed' })).newlyUnlocked).toEqual([]);
  expect(store.recordRun(scope, run(1, { status: 'succeeded' })).newlyUnlocked).toEqual([]);
  expect(store.recordRun(scope, run(2, { status: 'succeeded' })).newlyUnlocked).toEqual(['first_run']);
});

// Each change is applied to a second report of run 2. A start at second 3 lies after its own time,
// whereas a start at second 1 is valid alone and fails only against the stored run.
test.each([
  [{ startedAt: at(3) }, 'Run fact predates its start.'],
  [{ startedAt: at(1) }, 'Achievement run identity collided'],
  [{ selectedModelId: 'other' }, 'Achievement run model identity changed'],
  [{ selectedModelId: 'two words' }, 'Selected model must be a bounded model identity.'],
  [
    { completedToolIds: Array.from({ length: 129 }, () => 'tool') },
    'Completed tool identities must be bounded.',
  ],
  [{ initiatorUserId: randomUUID() }, 'Achievement run does not belong to the active account.'],
])('a run with %j is refused', (change, refusal) => {
  const store = open();
  store.recordRun(scope, run(2, { selectedModelId: 'model' }));
  expect(() => store.recordRun(scope, run(2, change))).toThrow(refusal);
});
