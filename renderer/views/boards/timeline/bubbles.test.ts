/*
 * Checks which bubbles and lines a chat is cut down to. Each case gives messages and the expected
 * result as plain strings: a line appears as its label, a bubble as its kind and text.
 */
import { expect, test } from 'vitest';
import { chatMessagePrompt } from '../../../../main/contracts/chat/chat-message.ts';
import { ITEM_CHAT_NOTE_ID_PREFIX } from '../../../../main/contracts/chat/item-chat.ts';
import { CHAT_MESSAGE_ID_PREFIX } from '../../../../main/contracts/harness/internal-agents.ts';
import { taskAgentLaunchPrompt } from '../../../../main/contracts/work-items/launch-prompt.ts';
import { message, textPart } from '../../chats/testing/runtime.ts';
import { toBubbles } from './bubbles.ts';

const prompt = (id: string, text: string) => message(id, { role: 'user', parts: [textPart('p', text)] });
const reply = (id: string, text: string) => message(id, { parts: [textPart('p', text)] });
/**
 * The prompt comes from the app's own writer, so the launch case also fails when writer and parser
 * no longer agree.
 */
const launch = taskAgentLaunchPrompt({
  id: 't1',
  workflowId: 'w1',
  instructions: 'Count',
  executionType: 'agent',
});
const relayed = chatMessagePrompt({ fromSessionId: 's2', fromTitle: 'Other', text: 'Ready' });

// In the first case the three replies make one turn; the last of them is blank, so "Found" is
// shown.
test.each([
  [
    'an answer shows its last words',
    [prompt('a', 'Hi'), reply('b', 'Looking'), reply('c', 'Found'), reply('d', '')],
    ['out Hi', 'in Found'],
  ],
  ['a launch hides its briefing', [prompt('a', launch)], ['taskAgent.prompts.launch', 'out Count']],
  [
    'a note of the app is not the member’s',
    [prompt(`${ITEM_CHAT_NOTE_ID_PREFIX}1`, 'Ended')],
    ['receipts.taskUpdate'],
  ],
  [
    'nor is a message from another chat',
    [prompt(`${CHAT_MESSAGE_ID_PREFIX}1`, relayed)],
    ['receipts.fromChat', 'in Ready'],
  ],
])('%s', (_case, messages, expected) => {
  // This is the task id of the launch prompt above, because toBubbles hands it to the parser.
  const bubbles = toBubbles(messages, { taskId: 't1' as never, revertedMessageId: null });
  expect(
    bubbles.map((shown) => (shown.kind === 'line' ? shown.label : `${shown.kind} ${shown.text}`)),
  ).toEqual(expected);
});
