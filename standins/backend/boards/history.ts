/*
 * Keeps the log of what happened to a workflow and reads it back. Each event is stored as JSON
 * that holds ids of people and tasks, not their names. Reading looks the names up in the present
 * records, so a renamed person appears under the current name in old events too.
 */
import { timestamp } from '../clock.ts';
import type { Context } from '../procedures/procedure.ts';

/** What happened to an item. People, tasks and columns are named when it is read. */
interface StoredEvent {
  readonly at: string;
  readonly kind: 'created' | 'moved' | 'fields_changed' | 'moved_automatically' | 'tasks_finished';
  readonly actor: string | null;
  readonly taskId: string | null;
  readonly chatId: string | null;
  readonly fromStage: string | null;
  readonly toStage: string | null;
  readonly fields?: readonly string[];
  readonly tasks?: readonly string[];
}

export interface Origin {
  readonly taskId?: string;
  readonly chatId?: string;
}

export function recordEvent(
  { store, clock, caller }: Context,
  workflowId: string,
  event: Pick<StoredEvent, 'kind'> & Partial<StoredEvent>,
  origin: Origin = {},
): void {
  // The event is spread last, so whatever it brings, such as stages or another actor, replaces the
  // defaults above it. The nullable keys are written as null rather than left out, which the null
  // checks on reading depend on.
  const stored: StoredEvent = {
    at: timestamp(clock.now()),
    actor: caller.id,
    taskId: origin.taskId ?? null,
    chatId: origin.chatId ?? null,
    fromStage: null,
    toStage: null,
    ...event,
  };
  store.database.run('INSERT INTO workflow_events (workflow_id, event) VALUES (:workflowId, :event)', {
    workflowId,
    event: JSON.stringify(stored),
  });
}

/** The newest first. */
export function historyOf({ store }: Context, workflowId: string, most: number) {
  return store.database
    .all<{ event: string }>(
      `SELECT event FROM workflow_events WHERE workflow_id = :workflowId ORDER BY sequence DESC LIMIT :most`,
      { workflowId, most },
    )
    .map(({ event }) => {
      // The three ids are taken out so that they can be returned under other names; time, kind,
      // stages and lists pass through unchanged.
      const { actor, taskId, chatId, ...rest } = JSON.parse(event) as StoredEvent;
      // A task that is no longer found gives a null origin, while the chat is handed on as a bare
      // id.
      const task = taskId === null ? undefined : store.find('tasks', taskId);
      return {
        ...rest,
        actor: (actor !== null && store.find('profiles', actor)?.display_name) || null,
        originTask: task ? { id: task.id, title: task.title } : null,
        originChat: chatId,
      };
    });
}
