/*
 * Tests the approval store and the question store through their own methods, on device data that
 * each test opens for itself. Swapping `localData.access` under an open store plays a change of
 * member. The raw key list shows what the question store leaves on the device, which its own
 * methods do not reveal.
 */
import { expect, test } from 'vitest';
import { openDevice, scope } from '../chat/testing/device.ts';
import { HarnessQuestionRequestSchema } from '../contracts/harness/questions.ts';
import { uuid } from '../support/testing/uuid.ts';
import { createPendingQuestionStore, createPersistentApprovalStore } from './stores.ts';

const question = (questionId: string, sessionId = 'ses_1') =>
  HarnessQuestionRequestSchema.parse({
    schemaVersion: 1,
    questionId,
    sessionId,
    messageId: null,
    toolCallId: null,
    createdAt: '2026-03-01T12:00:00.000Z',
    questions: [
      {
        header: 'Day',
        question: 'Which?',
        options: [{ label: 'Monday', description: '' }],
        multiple: false,
        allowCustomAnswer: true,
      },
    ],
  });

test('a grant is saved once, and never for the next member of this device', () => {
  const { localData, access } = openDevice();
  const store = createPersistentApprovalStore(localData, scope.organizationId);
  store.save({ kind: 'command', command: 'git' });
  // The same grant with its keys in another order. It counts as a repeat only because `save`
  // parses before it compares.
  store.save({ command: 'git', kind: 'command' });
  expect(store.list()).toHaveLength(1);

  // Only the account differs and the organization stays, so the error comes from the scope
  // comparison at each call, not from the check at creation.
  localData.access = { ...access, scope: { ...scope, accountId: uuid(9) } };
  expect(() => store.save({ kind: 'command', command: 'rm' })).toThrow(
    'The saved permission account changed.',
  );
  expect(createPersistentApprovalStore(localData, scope.organizationId).list()).toEqual([]);

  // The first store works again once its own member is back.
  localData.access = access;
  store.clear();
  expect(store.list()).toEqual([]);
});

test('beyond the limit the oldest grant goes', () => {
  const store = createPersistentApprovalStore(openDevice().localData, scope.organizationId);
  // The loop runs from 0 to 500 inclusive, which makes 501 saves, so `tool-0` drops out and
  // `tool-1` comes first.
  for (let index = 0; index <= 500; index += 1) store.save({ kind: 'command', command: `tool-${index}` });
  expect(store.list()).toHaveLength(500);
  expect(store.list().at(0)).toMatchObject({ command: 'tool-1' });
});

test('questions are replaced as a whole, and leave no records behind', () => {
  const { localData, access } = openDevice();
  const store = createPendingQuestionStore(localData, scope.organizationId);
  const keys = () =>
    access.deviceState.listKeys({
      scope: { kind: 'organization', scope },
      namespace: 'harness-pending-questions',
      after: null,
      limit: 10,
    });
  store.set('ses_1', { questions: [question('que_1'), question('que_2')], settled: [] });
  const state = { questions: [question('que_2')], settled: ['que_1'] };
  store.set('ses_1', state);
  expect(() => store.set('ses_1', { questions: [question('que_3', 'ses_2')], settled: [] })).toThrow(
    'another chat',
  );
  expect(store.get('ses_1')).toEqual(state);
  // One index and one record for `que_2`. A third key would mean that `que_1` had been left
  // behind.
  expect(keys()).toHaveLength(2);
  store.delete('ses_1');
  expect([store.get('ses_1'), keys()]).toEqual([null, []]);
});
