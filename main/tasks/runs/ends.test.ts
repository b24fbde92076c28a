/*
 * Goes through the cases in which the end of a turn does or does not decide its run. Each row adds
 * a few fields to one admitted record and passes a status and a prompt id to `endsCurrentTurn`.
 */
import { expect, test } from 'vitest';
import { taskAgentMessageId } from '../journal/identities.ts';
import type { TaskAgentDispatch } from '../journal/record.ts';
import { endsCurrentTurn, type TurnEnd } from './ends.ts';

/**
 * Derived from the same launch id as the record below, which names no prompt of its own, so this
 * is the prompt the run waits for by default.
 */
const FIRST = taskAgentMessageId('launch');
/**
 * While this is set, 'next' decides the run and the end of FIRST no longer does.
 */
const resumption = { launchId: 'next', promptMessageId: 'next', expectedRevision: 1 };
const followedUp = { promptMessageId: 'second', supersededPromptIds: [FIRST] };
const dismissedQuestions = [{ sessionId: 'chat', promptMessageId: null, rootPromptMessageId: FIRST }];
const adoptedChat = { initializing: false, waitingForNextPrompt: true };

// The columns are the label, the status, the expected result, the prompt id of the event and the
// added fields. Two rows share an empty state and no prompt id, so the status alone decides:
// 'completed' gives false and 'failed' gives true.
test.each<[string, TurnEnd['status'], boolean, string | undefined, Partial<TaskAgentDispatch>]>([
  ['the first prompt', 'completed', true, FIRST, {}],
  ['a follow-up', 'completed', true, 'second', followedUp],
  ['the prompt before it', 'failed', false, FIRST, followedUp],
  ['the prompt that continues the run', 'completed', true, 'next', { resumption }],
  ['the run that is being continued', 'completed', false, FIRST, { resumption }],
  ['a prompt that the run has left behind', 'failed', false, FIRST, { supersededPromptIds: [FIRST] }],
  ['a compaction, or an answer not seen whole', 'completed', false, undefined, {}],
  ['a chat that failed before it had a prompt', 'failed', true, undefined, {}],
  ['something unknown after a follow-up', 'failed', false, undefined, followedUp],
  ['something unknown while the run is continued', 'cancelled', false, undefined, { resumption }],
  ['the agent after a dismissed question', 'completed', false, FIRST, { dismissedQuestions }],
  ['the member after a dismissed question', 'cancelled', true, FIRST, { dismissedQuestions }],
  ['a chat that became a task at rest', 'failed', false, FIRST, { adoptedChat }],
])('the end of %s (%s) decides the run: %s', (_of, status, decides, promptMessageId, state) => {
  const record: TaskAgentDispatch = {
    taskId: 'task',
    launchId: 'launch',
    sessionId: 'chat',
    phase: 'admitted',
  };
  expect(endsCurrentTurn({ ...record, ...state }, { status, promptMessageId })).toBe(decides);
});
