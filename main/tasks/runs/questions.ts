import type { HarnessEvent } from '../../contracts/harness/events.ts';
import type { ExecutorState } from '../executor/state.ts';
import { deliveredJob } from '../journal/child-work.ts';
import { runPromptId, type TaskAgentDispatch } from '../journal/record.ts';
import { recordOfChat } from './queries.ts';

export interface QuestionObservation {
  readonly taskId: string;
  readonly rootSessionId: string;
  readonly event: HarnessEvent;
  /** What the event's chat was working on. */
  readonly promptId: string | undefined;
  readonly rootPromptId: string | undefined;
}

/** A dismissed question makes the run wait for a fresh prompt. Returns whether it waits now. */
export function questionWait(state: ExecutorState, observation: QuestionObservation): boolean {
  const { taskId, rootSessionId } = observation;
  const record = recordOfChat(state, taskId, rootSessionId);
  if (!record) return false;
  const { dismissedQuestions: before = [], terminal } = record;
  const waits = waitsAfter(record, observation);
  if (waits && waits.length + before.length > 0) {
    // A turn that ended around the dismissal is no success.
    const kept = terminal?.status === 'succeeded' ? undefined : terminal;
    state.journalFor(taskId)?.amend(record, { dismissedQuestions: waits, terminal: kept });
  }
  return (waits ?? before).length > 0;
}

/** Null for an event that has nothing to do with them. */
function waitsAfter(record: TaskAgentDispatch, { event, promptId, rootPromptId }: QuestionObservation) {
  const { dismissedQuestions: waits = [] } = record;
  if (event.kind === 'question.resolved' && event.resolution === 'rejected') {
    const { sessionId } = event;
    const wait = {
      sessionId,
      promptMessageId: promptId ?? null,
      rootPromptMessageId: rootPromptId ?? runPromptId(record),
    };
    return [...waits.filter((other) => other.sessionId !== sessionId), wait];
  }
  if (event.kind !== 'message.upserted' || event.message.role !== 'user') return null;
  const { id, sessionId } = event.message;
  if (deliveredJob(record, id)) return null;
  return waits.filter((wait) =>
    sessionId === record.sessionId
      ? wait.rootPromptMessageId === id
      : wait.sessionId !== sessionId || wait.promptMessageId === id,
  );
}
