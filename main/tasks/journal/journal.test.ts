import { expect, test } from 'vitest';
import type { JsonValue } from '../../contracts/values/json.ts';
import { SqliteDeviceStateRepository } from '../../local-data/device-state.ts';
import { applyLocalDataMigrations } from '../../local-data/schema/cache-migrations.ts';
import { SqliteConnection } from '../../local-data/sqlite/connection.ts';
import { launchSessionId } from './identities.ts';
import { LaunchJournal } from './journal.ts';
import { taskAgentDispatchCodec, type TaskAgentDispatch } from './record.ts';

const scope = {
  accountId: '11111111-1111-4111-8111-111111111111',
  organizationId: '22222222-2222-4222-8222-222222222222',
};
const RUN: TaskAgentDispatch = {
  taskId: '33333333-3333-4333-8333-333333333333',
  launchId: '44444444-4444-4444-8444-444444444444',
  sessionId: 'ses_1',
  phase: 'admitted',
};
const job = (jobId: string, phase: 'pending' | 'delivered') => ({ jobId, childSessionId: 'child', phase });

function journalWith(record: TaskAgentDispatch): LaunchJournal {
  const connection = SqliteConnection.open(':memory:');
  applyLocalDataMigrations(connection);
  const deviceState = new SqliteDeviceStateRepository(connection);
  const journal = new LaunchJournal(
    { scope, deviceState },
    { now: Date.now, onRunReplaced() {}, onDeleted() {} },
  );
  journal.save(record);
  return journal;
}

test('the chat of a launch has an id that other versions derive too', () => {
  expect(launchSessionId(scope, RUN.taskId, RUN.launchId)).toBe(
    'ses_cc4492d120360feda1b07815236ffbcde7ee14a39d717c3e5e903f1ff8a4b9d8',
  );
});

test.each([
  [{ phase: 'lost' }, 'Invalid task dispatch'],
  [{ attempts: 4 }, 'Invalid task dispatch attempts'],
  [{ phase: 'claiming' }, 'Incomplete task dispatch'],
  [{ childWork: [job('a', 'pending'), job('a', 'delivered')] }, 'Duplicate task child work'],
  [{ adoptedChat: { initializing: true, waitingForNextPrompt: false } }, 'Invalid adopted chat'],
])('a record with %j is refused', (change, message) => {
  expect(() => taskAgentDispatchCodec.decode({ ...RUN, ...change } as JsonValue, 1)).toThrow(
    new RegExp(`^${message}$`),
  );
});

test('a writer with an outdated copy takes nothing back', () => {
  const terminal = { status: 'failed', stage: 's', reason: '' } as const;
  const stored = {
    ...RUN,
    promptMessageId: 'new',
    supersededPromptIds: ['old'],
    terminal,
    childWork: [job('a', 'delivered')],
  };
  const journal = journalWith(stored);
  expect(journal.save({ ...RUN, launchId: 'other' })).toBe(false);
  expect(journal.save({ ...RUN, promptMessageId: 'old' })).toBe(false);
  journal.save({ ...stored, terminal: undefined, childWork: [job('a', 'pending')] });
  expect(journal.read(RUN.taskId)).toEqual(stored);
});

test('a revoked launch never gets the task back, but tells its cleanup of its prompt', () => {
  const journal = journalWith({ ...RUN, phase: 'dispatching' });
  journal.revoke(RUN);
  expect([journal.amend(RUN, { phase: 'admitted' }), journal.read(RUN.taskId)]).toEqual([null, null]);
  expect(journal.read(`cleanup:${RUN.launchId}`)).toMatchObject({ revoked: true, phase: 'admitted' });
});

test('lists that outgrow their bounds lose their oldest entries, and the record stays readable', () => {
  const ids = (count: number) => Array.from({ length: count }, (_, index) => `i${index}`);
  const childWork = ids(1024).map((id) => job(id, id === 'i0' ? 'pending' : 'delivered'));
  const journal = journalWith({
    ...RUN,
    childWork,
    publishedReplyIds: ids(4001),
    queuedPromptIds: ids(2001),
  });
  journal.amend(RUN, { childWork: [job('new', 'pending')] });
  const record = journal.read(RUN.taskId);
  expect([record?.publishedReplyIds?.[0], record?.queuedPromptIds?.[0]]).toEqual(['i1', 'i1']);
  expect([0, 1, -1].map((index) => record?.childWork?.at(index)?.jobId)).toEqual(['i0', 'i2', 'new']);
});
