import type { EnginePrompt } from '../../contracts/engine/calls.ts';
import type { EngineMessage } from '../../contracts/engine/parts.ts';
import { isSuccessfulAssistantResponse } from '../../contracts/harness/responses.ts';
import { subagentCompletionPromptId } from '../../support/subagent-prompt-id.ts';
import type { SubagentJob, SubagentResult } from './journal.ts';

const SUBAGENT_INTRO = 'You are a subagent spawned by another conversation.';

/** Stored prompts are compared with this text, so it must stay the same between builds. */
const PARENT_OPENING_PREAMBLE = `${SUBAGENT_INTRO} Your final response goes back to the conversation that started you, not to the user.
- Do only the task below. Do not start subagents, keep a checklist or ask the user questions; those tools are refused here. When something is missing, make a reasonable assumption and say so, or report what is missing.
- Do not create, change or delete project memory files; the conversation that started you saves what is worth remembering.
- End with a short report of what you did and found, with the paths of the files that you created or changed.

Task:`;

/** Such a child gets its parent's system prompt and tools, so the provider's cache of them is reused. */
export function opensLikeParent(agent: string): boolean {
  return agent === 'general';
}

export function subagentPrompt(agent: string, task: string): string {
  return `${opensLikeParent(agent) ? PARENT_OPENING_PREAMBLE : SUBAGENT_INTRO}\n${task}`;
}

/** Older journals hold the plain preamble for every agent. */
export function isPromptFor({ agent, prompt }: SubagentJob, task: string): boolean {
  return prompt === subagentPrompt(agent, task) || prompt === `${SUBAGENT_INTRO}\n${task}`;
}

/** The preamble is synthetic, so that the member reads only the task in the child's chat. */
export function subagentPromptParts({ id, prompt }: SubagentJob): EnginePrompt['parts'] {
  const preamble = [PARENT_OPENING_PREAMBLE, SUBAGENT_INTRO].find((text) => prompt.startsWith(`${text}\n`));
  if (preamble === undefined) return [{ id: `prt_${id}`, type: 'text', text: prompt }];
  return [
    { id: `prt_${id}`, type: 'text', text: preamble, synthetic: true },
    { id: `prt_${id}_task`, type: 'text', text: prompt.slice(preamble.length + 1) },
  ];
}

export function notificationText({ description, result }: SubagentJob): string {
  const { status, output } = result ?? { status: 'failed', output: 'Subagent unavailable.' };
  return `Subagent ${status}: ${description}\n<subagent state="${status}">\n${output}\n</subagent>`;
}

/** Undefined while the answer is still under way. */
export function outcome({ info, parts }: EngineMessage): SubagentResult | undefined {
  if (info.role !== 'assistant') return undefined;
  if (info.error) {
    return {
      status: info.error.name === 'MessageAbortedError' ? 'cancelled' : 'failed',
      output:
        'The subagent stopped before completing its response. The user can open its conversation to retry.',
    };
  }
  const isFinal = isSuccessfulAssistantResponse({
    role: info.role,
    state: info.time.completed === undefined ? 'streaming' : 'complete',
    summary: info.summary === true,
    completedAt: info.time.completed ?? null,
    finishReason: info.finish ?? null,
    error: undefined,
    pendingWork: parts.some(
      (part) => part.type === 'tool' && ['pending', 'running'].includes(part.state.status),
    ),
  });
  if (!isFinal) return undefined;
  const text = parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n');
  return { status: 'completed', output: text || 'The subagent completed without a text response.' };
}

/** The outcome of the last answer to a prompt. */
export function outcomeOf(messages: readonly EngineMessage[], promptId: string): SubagentResult | undefined {
  const answer = messages.findLast(({ info }) => info.role === 'assistant' && info.parentID === promptId);
  return answer && outcome(answer);
}

/** Whether the parent has answered a job's result, by itself or together with a later message of the member. */
export function processedNotification(messages: readonly EngineMessage[], job: SubagentJob): boolean {
  let latestPrompt = subagentCompletionPromptId(job.id);
  if (outcomeOf(messages, latestPrompt)?.status === 'completed') return true;
  const position = messages.findIndex(({ info }) => info.role === 'user' && info.id === latestPrompt);
  if (position === -1) return false;
  for (const message of messages.slice(position + 1)) {
    const { info, parts } = message;
    // A summary may have left the result out.
    if (parts.some(({ type }) => type === 'compaction') || (info.role === 'assistant' && info.summary))
      return false;
    if (info.role === 'user') latestPrompt = info.id;
    else if (info.parentID === latestPrompt && outcome(message)?.status === 'completed') return true;
  }
  return false;
}
