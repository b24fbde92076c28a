import { z } from 'zod';
import { TaskCompletionArgumentsSchema } from '../../../contracts/agents/product-tools.ts';
import { RevisionSchema, TaskIdSchema, UuidSchema } from '../../../contracts/values/identifiers.ts';
import { cutWhole } from '../../../contracts/values/text.ts';
import { trimmedText } from '../../../contracts/values/trimmed-text.ts';
import { normalizeTaskHandoff, type NormalizedTaskHandoff } from '../../../contracts/work-items/handoff.ts';
import { nextAction } from '../../envelope.ts';
import { refusal } from '../../errors.ts';
import { holdsRun } from '../../ports.ts';
import { assertInScope, writeTool } from '../tool.ts';
import { executeTaskCommand, taskData, TaskDataSchema } from './frame.ts';

const TransitionSchema = z.strictObject({ task_id: TaskIdSchema, expected_revision: RevisionSchema });

function transitionTool(kind: 'task.start' | 'task.cancel', outcome: string, description: string) {
  return writeTool({
    description: [description],
    input: TransitionSchema,
    output: TaskDataSchema,
    async execute(input, call) {
      const { task, mutation } = await executeTaskCommand(call, {
        kind,
        taskId: input.task_id,
        expectedRevision: input.expected_revision,
        idempotencyKey: input.idempotency_key,
      });
      const data = taskData(task, call);
      return { outcome, data, mutation, next_action: data.guidance.next_action };
    },
  });
}

/** A follow-up reopens the task, and an agent that read "finished" here would leave it open. */
const IF_REOPENED =
  'If the user writes in this chat again, the task is open again: finish it again once you have answered.';
const REVIEW_PENDING = 'Work submitted successfully. Human review is pending; do not retry to bypass review.';

const finishTask = writeTool({
  description: [
    "Finish this chat's run of a task. The platform completes agent tasks or submits agent_review tasks for human review. Does not close the chat, complete human tasks, or choose a task status. No revision is needed.",
    "Decision tasks (switch tasks, and wake-up tasks with named choices) supply output_id: one of the choices listed in the task's launch message or in the task's node outputs in workflow_runs.get workflow_board, never a Timeout output. Other tasks omit it; any value is ignored.",
    "In a workflow you may add a handoff for later tasks on the same item. summary: two or three short plain sentences (about 40 words) in the task's language on what was done and how it ended, then anything out of the ordinary; no identifiers, file sizes, timestamps or routine checks. Markdown links may take the forms [name](ostrel:task/<id>) and [name](https://…). files: only the result files that later tasks or people need, as paths relative to the project's workspace folder or https links.",
    'Call only after resolving pending questions and finishing the requested work.',
  ],
  input: TaskCompletionArgumentsSchema.omit({ idempotency_key: true }),
  output: TaskDataSchema.extend({
    handoff: z
      .strictObject({
        summary_saved: z.boolean(),
        files_saved: z.array(z.string()).readonly(),
        skipped_files: z.array(z.string()).optional(),
        note: z.string().optional(),
      })
      .optional(),
    review_submission: z
      .strictObject({ name: z.string(), email: z.string(), message: z.string() })
      .optional(),
  }),
  async execute(input, call) {
    const { launchId } = await call.ports.completionContext.resolve(
      call.completionContext,
      input,
      call.signal,
    );
    const handoff = normalizeTaskHandoff(input.handoff);
    const { task, mutation, reviewSubmission } = await executeTaskCommand(call, {
      kind: 'task.complete_run',
      taskId: input.task_id,
      launchId,
      outputId: input.output_id ?? undefined,
      handoff,
      idempotencyKey: input.idempotency_key,
    });
    const inReview = task.status === 'needs_review';
    assertInScope(
      task.runId === launchId && task.runStatus === 'succeeded' && (inReview || task.status === 'completed'),
    );
    const data = {
      ...taskData(task, call),
      ...(input.handoff && { handoff: handoffReceipt(handoff) }),
      ...(reviewSubmission && { review_submission: { ...reviewSubmission, message: REVIEW_PENDING } }),
    };
    const outcome = inReview ? 'submitted_for_review' : 'completed';
    const { actor, action, message } = data.guidance.next_action;
    return {
      outcome,
      data,
      mutation,
      next_action: nextAction(actor, action, `${message} ${IF_REOPENED}`),
    };
  },
});

function handoffReceipt({ summary, files, summaryShortened, droppedFiles }: NormalizedTaskHandoff) {
  const skipped = droppedFiles.slice(0, 20).map((entry) => cutWhole(entry, 240));
  const notes = [
    summaryShortened && 'The summary was shortened to 1,500 characters.',
    skipped.length > 0 &&
      'Some files were left out: only paths relative to the project folder or https links are kept, at most 10.',
  ].filter(Boolean);
  return {
    summary_saved: summary !== null,
    files_saved: files,
    ...(skipped.length > 0 && { skipped_files: skipped }),
    ...(notes.length > 0 && { note: `${notes.join(' ')} The rest was saved; do not call again.` }),
  };
}

const retryLater = writeTool({
  description: [
    'Pause the current workflow task and wake up later in this same chat, 5 minutes to 7 days from now, to check on something you are waiting for (a reply, an approval, a file). Say what you are waiting for. Use it in place of sleeping, polling loops, background timers, new tasks or automations.',
    'It is not a retry: do not use it to repeat work that failed or to try an error again.',
    'The timer starts immediately. After the result, finish this turn without further work; the task shows Waiting when the turn ends. The task has a private number of wake-ups; asking for one when none are left ends the task on its Timeout path.',
  ],
  input: z.strictObject({
    task_id: TaskIdSchema,
    delay_seconds: z
      .int()
      .min(300)
      .max(604_800)
      .describe('When to wake up: 5 minutes through 7 days from now, in seconds.'),
    reason: trimmedText(2000).describe('What you are waiting for, to check when you wake up.'),
  }),
  output: z.strictObject({ task_id: UuidSchema }),
  async execute(input, call) {
    const execution = await call.ports.resolveTaskExecution(input.task_id, call.scope.sessionId, call.signal);
    const { launchId, attention } = execution;
    if (!holdsRun(execution) || launchId === undefined || attention !== null) {
      throw refusal('failed_precondition', 'current_agent_run_required');
    }
    const { task, mutation } = await executeTaskCommand(call, {
      kind: 'task.retry',
      taskId: input.task_id,
      launchId,
      delaySeconds: input.delay_seconds,
      reason: input.reason,
      idempotencyKey: input.idempotency_key,
    });
    const message =
      'Success. The request has been recorded. Finish this turn now; the runtime will handle the next step.';
    const stop = nextAction('runtime', 'stop', message);
    return { outcome: 'resume_requested', data: { task_id: task.id }, mutation, next_action: stop };
  },
});

const skipTask = writeTool({
  description: [
    'Skip a workflow task that is not needed: the item continues as if the task were completed, and the task shows as Skipped. Read its revision first with tasks.get or workflow_runs.get. A step with several ways forward needs output_id.',
    'The user is always asked to approve each skip, so give a reason they can judge in plain words. Use it for your own current workflow task (your run then ends; finish this turn without further work) or for another unfinished step of the same item, including one the item has not reached yet. Not for work that failed or that you could not do: report that instead. A task an agent is working on, or a step with several ways forward that the item has not reached, cannot be skipped.',
  ],
  input: TransitionSchema.extend({
    reason: trimmedText(500).describe(
      'Why this step is not needed, in one or two plain sentences the user will read.',
    ),
    output_id: z
      .guid()
      .describe(
        "Only for a step with several ways forward: the output to continue on, from the task's node outputs in workflow_runs.get workflow_board. Omit for all other tasks.",
      )
      .exactOptional(),
  }),
  output: TaskDataSchema,
  async execute(input, call) {
    const execution = await call.ports.resolveTaskExecution(input.task_id, call.scope.sessionId, call.signal);
    const ownLaunchId = execution.state === 'current' ? execution.launchId : undefined;
    const { task, mutation } = await executeTaskCommand(call, {
      kind: 'task.skip',
      taskId: input.task_id,
      expectedRevision: input.expected_revision,
      reason: input.reason,
      outputId: input.output_id,
      launchId: ownLaunchId,
      idempotencyKey: input.idempotency_key,
    });
    assertInScope(task.status === 'completed');
    const data = taskData(task, call);
    const message = 'Skipped. Your run of this task has ended; finish this turn without further work.';
    const next = ownLaunchId ? nextAction('runtime', 'stop', message) : data.guidance.next_action;
    return { outcome: 'skipped', data, mutation, next_action: next };
  },
});

export const taskStateTools = {
  'tasks.start': transitionTool(
    'task.start',
    'started',
    'Start one ready user-executed task using an expected revision. Agent execution must be launched from the task’s Run agent action.',
  ),
  'tasks.cancel': transitionTool(
    'task.cancel',
    'cancelled',
    'Cancel one unfinished task using an expected revision. Agent and agent_review tasks are cancellable only while status is not_started, including scheduled/queued work; cancellation prevents that pending launch. Running agent work requires desktop task actions. Read tasks.get first.',
  ),
  'tasks.finish': finishTask,
  'tasks.retry_later': retryLater,
  'tasks.skip': skipTask,
};
