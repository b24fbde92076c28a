/*
 * Asks a generator for a short title and gives null whenever there is none to offer. The member's
 * context comes first, then the task, then the generator, under one shared deadline; afterwards
 * the context is read again. Each way out records a diagnostic with a reason or a stage.
 */
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type {
  DiagnosticAttributes,
  DiagnosticLevel,
  RecordDiagnostic,
} from '../../contracts/diagnostics/events.ts';
import {
  generatedTaskTitle,
  MAX_SELF_TITLING_LENGTH,
} from '../../contracts/product-api/tasks/title-suggestion.ts';
import type { CollaborationRepository } from '../../repositories/collaboration.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { operationFailure } from '../../support/operation-failure.ts';
import { emitOperationDiagnostic } from '../../support/request-diagnostics.ts';
import type { CloudProductContext } from '../context/context.ts';

const TASK_TITLE_DEADLINE_MS = 30_000;

export type GenerateTaskTitle = (
  scope: LocalDataScope,
  text: string,
  signal: AbortSignal,
) => Promise<string | null>;

export interface TitleSuggestionOptions {
  readonly context: CloudProductContext;
  readonly cloud: Pick<CollaborationRepository, 'loadTask'>;
  readonly generateTaskTitle: GenerateTaskTitle;
  readonly onOperationDiagnostic?: RecordDiagnostic | undefined;
}

/** A short title for a task of the member's with a long description. Never rejects: a task does fine without one. */
export async function suggestTaskTitle(
  options: TitleSuggestionOptions,
  taskId: string,
): Promise<string | null> {
  const { context, cloud, generateTaskTitle, onOperationDiagnostic } = options;
  const record = (code: string, level: DiagnosticLevel, attributes: DiagnosticAttributes) =>
    emitOperationDiagnostic(onOperationDiagnostic, { component: 'task-title', code, level, attributes });
  const skip = (reason: string) => {
    record('suggestion.skipped', 'info', { reason });
    return null;
  };

  const start = performance.now();
  const durationMs = () => Math.round(performance.now() - start);
  const signal = deadlineSignal(TASK_TITLE_DEADLINE_MS);
  // Set before the step it names, so the failure record tells which step broke off.
  let stage = 'context';
  try {
    const { scope, organizationId, userId } = await context.active();
    stage = 'task_read';
    const task = await cloud.loadTask(organizationId, taskId, signal);
    const isOwn =
      task?.organizationId === organizationId && task.ownerId === userId && task.archivedAt === null;
    // A missing task, somebody else's, an archived one and an empty description all become empty
    // text and leave through the same check. A description of exactly the maximum length is
    // skipped too.
    const description = (isOwn && task.description) || '';
    if (description.length <= MAX_SELF_TITLING_LENGTH) return skip('task_ineligible');

    stage = 'generation';
    const generated = await generateTaskTitle(scope, description, signal);
    // The generator may still answer after the deadline; this turns a late answer into a failure.
    signal.throwIfAborted();
    stage = 'scope_recheck';
    // The member may have changed during the wait. A title made for the earlier scope is then
    // dropped.
    const isSameScope = scopesEqual(scope, (await context.active()).scope);
    const title = isSameScope ? generatedTaskTitle(generated) : null;
    record('suggestion.finished', 'info', {
      outcome: title === null ? 'fallback' : 'suggested',
      reason: isSameScope ? 'generation_result' : 'scope_changed',
      durationMs: durationMs(),
    });
    return title;
  } catch (error) {
    // After the deadline the signal's reason says more than whatever error the abort caused.
    const failure = operationFailure(signal.aborted ? signal.reason : error);
    record('suggestion.failed', 'warning', { stage, durationMs: durationMs(), ...failure });
    return null;
  }
}
