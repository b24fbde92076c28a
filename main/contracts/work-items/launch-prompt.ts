/*
 * Builds the messages that the runtime sends into a task's chat and takes them apart again. A
 * launch message joins the instructions, an origin line, an optional section about the workflow
 * item and the directions for finishing; a wake-up puts its own opening before a whole launch
 * message. The parser relies on the exact wording and spacing of these texts, so builders and
 * parser must change together.
 */
import { taskCaseFileSection, type TaskCaseFile } from './case-file.ts';
import type { ExecutionType, TaskRecord } from './records.ts';

/** Absent for a task that is no decision; "unknown" when its choices could not be read. */
export type DecisionChoices = 'unknown' | readonly { readonly id: string; readonly name: string }[];

type PromptTask = Pick<TaskRecord, 'id' | 'workflowId' | 'instructions' | 'executionType'>;

const FULL_RESULT =
  'Confirm the returned state, then give the full result in your final chat reply, after your last tool call.';
const SAVED_REPLIES =
  "Ostrel saves your replies in this chat on the task as comments, so don't post the result again with `ostrel_tasks_comments_add`.";

/**
 * taskAgentLaunchPrompt fills in the two placeholders. Null stands for work done by a person,
 * whose message ends after the origin line.
 */
const TASK_FINISH_INSTRUCTIONS: Readonly<Record<ExecutionType, string | null>> = {
  user: null,
  agent: `To finish: {finish_call}. ${FULL_RESULT}{handoff} ${SAVED_REPLIES} If the work is incomplete or failed, say so in that reply instead of completing the task.`,
  agent_review: `To finish: {finish_call} to submit it for review. ${FULL_RESULT} The task then shows Needs attention; that is expected, so don't retry.{handoff} ${SAVED_REPLIES} If the work is incomplete or failed, say so in that reply instead of submitting it.`,
};

/**
 * The empty first entry makes the joined text begin with a space. The placeholder has none before
 * it, so a task without a workflow gets no double space.
 */
const HANDOFF_REQUEST = [
  '',
  'In the finish call you may also pass `handoff` for later tasks on this item.',
  "People read its `summary` at a glance on the item's history, so write it for people: two or three short sentences (about 40 words) in the task's language on what was done and how it ended, then anything out of the ordinary: a workaround, an assumption, something skipped or done differently, something a person should check.",
  'Leave out identifiers of messages, records and rows, file sizes, timestamps, routine checks that passed and field values the item already shows; when nothing unusual happened, the short what-and-outcome is enough.',
  'For example: "Sent the renewal offer to the customer and saved it with the contract. The price list had no entry for the new plan, so I used last year\'s price; please check it."',
  'Markdown links are fine: `[name](ostrel:task/<id>)` for things in Ostrel and `[name](https://…)` for the web.',
  'Put files in `files`, not in the summary: only the result files that later tasks or people need (no scripts, scratch or helper files), as paths relative to the project folder, such as `reports/summary.pdf`, or https links.',
].join(' ');

export const TASK_CONTINUATION_PROMPT =
  '*This computer went to sleep or shut down while you were working on this task, so your work stopped. A tool call that was running then was interrupted and may or may not have taken effect. Check the current state before you repeat anything that changes data, then continue the task.*';

const WAKE_UP =
  '[Task woke up] The wait you scheduled has ended. Check whether what you were waiting for has happened, then continue the requested work. If it has not happened yet, you may schedule another wake-up.';

const ORIGIN = 'This chat was started from task';

export function taskLaunchPrompt({ id, workflowId, instructions }: PromptTask): string {
  if (instructions.trim() === '') throw new TypeError('An agent prompt is required');
  const origin =
    workflowId === null
      ? `${ORIGIN} ${id}. This task is not part of a workflow.`
      : `${ORIGIN} ${id} in workflow ${workflowId}.`;
  return `${instructions}\n\n*${origin}*`;
}

export function finishCall(choices?: DecisionChoices): string {
  // An empty list counts as no decision. The word unknown is a string with a length of 7, so it
  // passes this check and is handled next.
  if (choices === undefined || choices.length === 0) {
    return 'call `ostrel_tasks_finish` with `task_id` and no `output_id`';
  }
  if (choices === 'unknown') {
    return "call `ostrel_tasks_finish` with `task_id`; if this task is a decision, also pass `output_id`, the id of the matching choice from this task's node outputs in `ostrel_workflow_runs_get`";
  }
  // Names are squeezed onto one line and quoted with JSON escapes, so a quote or line break inside
  // a name cannot blur where it ends.
  const list = choices
    .map(({ id, name }) => `${JSON.stringify(name.replace(/\s+/g, ' ').trim())} = \`${id}\``)
    .join(', ');
  return `call \`ostrel_tasks_finish\` with \`task_id\` and \`output_id\`, the id of the choice that matches the outcome (this task is a decision: ${list})`;
}

/** The first message of the chat in which an agent works on the task. */
export function taskAgentLaunchPrompt(
  task: PromptTask,
  choices?: DecisionChoices,
  caseFile?: TaskCaseFile,
): string {
  const prompt = taskLaunchPrompt(task);
  const instructions = TASK_FINISH_INSTRUCTIONS[task.executionType];
  if (instructions === null) return prompt;
  const isInWorkflow = task.workflowId !== null;
  // The handoff goes in first, so a choice whose name contains {handoff} keeps it as plain text.
  // The replacements are functions because a replacement string would have sequences such as $& in
  // a choice name interpreted.
  const finish = instructions
    .replace('{handoff}', () => (isInWorkflow ? HANDOFF_REQUEST : ''))
    .replace('{finish_call}', () => finishCall(choices));
  // A standalone task gets no section even when a case file is passed, and the null is filtered
  // out below so that no empty paragraph remains.
  const section = isInWorkflow ? taskCaseFileSection(caseFile) : null;
  return [prompt, section, `*${finish}*`].filter((part) => part !== null).join('\n\n');
}

export function taskWakeUpPrompt(task: PromptTask & { readonly retryReason: string | null }): string {
  // The origin line inside the nested launch message is what lets parseTaskPrompt tie the wake-up
  // to its task.
  return `${WAKE_UP}\nWhat you were waiting for: ${task.retryReason ?? 'Scheduled check'}\n\n${taskAgentLaunchPrompt(task)}`;
}

export interface TaskPrompt {
  readonly kind: 'launch' | 'wakeUp' | 'continuation';
  /** What a person wrote; empty when the message only repeats it. */
  readonly instructions: string;
  /** What the runtime added for the model. */
  readonly briefing: string;
}

/** Takes apart a message that the runtime sent into a task's chat. Null for any other message. */
export function parseTaskPrompt(text: string, taskId: string): TaskPrompt | null {
  // This text carries no task id, so it is matched as a whole, before the search for the origin
  // line would reject it.
  if (text === TASK_CONTINUATION_PROMPT) return { kind: 'continuation', instructions: '', briefing: text };
  // The last one, so that instructions cannot pass a part of themselves off as the briefing.
  const start = text.lastIndexOf(`\n\n*${ORIGIN} ${taskId}`);
  if (start < 0) return null;
  // A wake-up also contains the origin line. Without this check it would pass for a launch, with
  // the wake-up text returned as a person's instructions.
  if (text.startsWith(WAKE_UP)) return { kind: 'wakeUp', instructions: '', briefing: text };
  return { kind: 'launch', instructions: text.slice(0, start), briefing: text.slice(start).trimStart() };
}
