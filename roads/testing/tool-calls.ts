import { expect } from 'vitest';
import type { ChatScreen } from './chat.ts';
import type { Desktop } from './desktop.ts';

/** Has the agent's model propose one tool call as its answer to a message. */
export async function proposeCall(
  desktop: Desktop,
  chat: ChatScreen,
  call: string,
  input: Record<string, unknown>,
): Promise<void> {
  await desktop.control.reset();
  await desktop.control.answer({ steps: [{ call, input }] }, { steps: ['Done.'] });
  await chat.say('Go on');
}

/** What the model was told of the proposed call, once the answer is finished. */
export async function proposedResult(desktop: Desktop, chat: ChatScreen): Promise<string> {
  // The first request can hold results of earlier calls.
  const told = async () =>
    (await desktop.control.modelRequests()).filter(({ purpose }) => purpose === 'chat')[1];
  await expect.poll(told, { timeout: 20_000 }).toBeDefined();
  await chat.answer();
  const entry = (await told())?.entries.at(-1);
  return entry?.kind === 'result' ? entry.text : JSON.stringify(entry);
}
