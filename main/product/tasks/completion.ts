import { CloudSupabaseError } from '../../cloud/errors.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { CollaborationRepository, TaskCommand as TaskWrite } from '../../repositories/collaboration.ts';
import type { TaskRecord } from '../../repositories/records.ts';

const CHOICE_REFUSALS: ReadonlySet<string> = new Set([
  'output_required',
  'invalid_output_choice',
  'switch_not_active',
]);

type CompletionPort = Pick<
  CollaborationRepository,
  'completeTaskAfterAgentTurn' | 'setTaskStatus' | 'submitOrReplaceReview'
>;

/** Completes a task in the way that its present state asks for: an agent's turn is accepted, its output approved. */
export async function completeTask(
  cloud: CompletionPort,
  task: TaskRecord,
  write: TaskWrite,
  outputId: string | undefined,
): Promise<TaskRecord> {
  try {
    return await sendCompletion(cloud, task, write, outputId);
  } catch (error) {
    throw completionRefusal(error);
  }
}

async function sendCompletion(
  cloud: CompletionPort,
  task: TaskRecord,
  write: TaskWrite,
  outputId: string | undefined,
): Promise<TaskRecord> {
  const { organizationId, runId, outputHash } = task;
  if (runId !== null && endsAgentTurn(task, write)) {
    const { taskId, idempotencyKey } = write;
    const acceptance = { organizationId, taskId, idempotencyKey, launchId: runId, outputId };
    return cloud.completeTaskAfterAgentTurn(acceptance);
  }
  if (outputId !== undefined) {
    throw precondition("This task can't take a next step from here. Open it from its workflow.");
  }
  if (task.executionType !== 'agent_review') return cloud.setTaskStatus({ ...write, status: 'completed' });
  const isAcceptable = task.status === 'needs_review' || task.status === 'completed';
  if (!isAcceptable || task.feedbackRequired || outputHash === null) {
    throw new ProductBoundaryError(
      'unavailable',
      'The task requires feedback or is not ready for acceptance.',
    );
  }
  return cloud.submitOrReplaceReview({
    ...write,
    reviewedOutputHash: outputHash,
    score: null,
    comment: null,
  });
}

/** Also when the first attempt of the same command has done it already, so that the backend can answer it again. */
function endsAgentTurn(task: TaskRecord, { expectedRevision }: TaskWrite): boolean {
  const { status, executionType, runStatus, revision } = task;
  if (executionType === 'user') return false;
  const isRepeated =
    executionType === 'agent' &&
    status === 'completed' &&
    runStatus === 'succeeded' &&
    revision !== expectedRevision;
  return status === 'needs_input' || isRepeated;
}

/** The reasons that only a member who completes a task can meet, in words that say what to do. */
export function completionRefusal(error: unknown): unknown {
  const reason = error instanceof CloudSupabaseError ? error.message : '';
  if (reason === 'task_turn_not_completable') {
    return precondition("The agent's turn has not finished. Reply in the chat, then mark the task complete.");
  }
  return CHOICE_REFUSALS.has(reason)
    ? precondition("Choose one of this step's next steps, then mark it complete.")
    : error;
}

function precondition(message: string): ProductBoundaryError {
  return new ProductBoundaryError('failed_precondition', message);
}
