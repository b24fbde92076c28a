import type { HarnessMessage } from '../../contracts/harness/messages.ts';
import { isCompletedHarnessPrompt, latestHarnessResponse } from '../../contracts/harness/responses.ts';
import { runPromptId, type TaskAgentDispatch } from '../journal/record.ts';

export interface AgentReply {
  readonly messageId: string;
  readonly body: string;
}

export function findPrompt(
  messages: readonly HarnessMessage[],
  promptId: string,
): HarnessMessage | undefined {
  return messages.find(({ id, role }) => id === promptId && role === 'user');
}

function ownTexts({ parts }: HarnessMessage) {
  return parts.flatMap((part) => (part.kind === 'text' && !part.synthetic ? [part] : []));
}

/** Whether the chat holds the run's prompt, with the very text that was prepared. */
export function holdsExactPrompt(messages: readonly HarnessMessage[], record: TaskAgentDispatch): boolean {
  const prompt = findPrompt(messages, runPromptId(record));
  if (!prompt || !record.prepared) return prompt !== undefined;
  return (
    ownTexts(prompt)
      .map(({ text }) => text)
      .join('') === record.prepared.prompt.text
  );
}

/** The finished answers that the run owes its task, those that stand there already included. */
export function runReplies(messages: readonly HarnessMessage[], record: TaskAgentDispatch): AgentReply[] {
  const { owedPromptId } = record;
  const isThere = owedPromptId !== undefined && findPrompt(messages, owedPromptId) !== undefined;
  return taskAgentReplies(messages, isThere ? owedPromptId : runPromptId(record));
}

/** The agent's finished answers to this prompt and to every later one. */
export function taskAgentReplies(messages: readonly HarnessMessage[], promptId: string): AgentReply[] {
  const first = findPrompt(messages, promptId);
  if (!first) return [];
  const prompts = messages.filter(({ role, createdAt }) => role === 'user' && createdAt >= first.createdAt);
  return prompts.flatMap(({ id }) => {
    const answer = latestHarnessResponse(messages, id);
    if (!answer || !isCompletedHarnessPrompt(messages, id)) return [];
    const body = ownTexts(answer)
      .flatMap(({ text, ignored }) => (ignored ? [] : [text]))
      .join('\n\n')
      // The cloud cannot keep this character, and refuses a reply that holds one.
      .replaceAll('\0', '');
    return body.trim() === '' ? [] : [{ messageId: answer.id, body }];
  });
}
