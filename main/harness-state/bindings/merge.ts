import { isDeepStrictEqual } from 'node:util';
import type { HarnessSessionBinding } from '../../contracts/harness/bindings.ts';
import { isSameId } from '../active-access.ts';
import { later } from './records.ts';

type Pauses = HarnessSessionBinding['workTimePauses'];
type ReadBinding = (sessionId: string) => HarnessSessionBinding | null;

/** The record to store. Callers save from snapshots of different age, so nothing that was settled moves back. */
export function mergeBinding(given: HarnessSessionBinding, read: ReadBinding): HarnessSessionBinding {
  const stored = read(given.sessionId);
  const { projectId: _project, originSessionId: _origin, workflowRunId: _run, ...rest } = given;
  const { originSessionId, workflowRunId } = stored ?? given;
  const workTimePauses = mergeWorkTimePauses(stored?.workTimePauses, given.workTimePauses);
  const taskId =
    stored?.taskId ?? given.taskId ?? (given.isSubagent ? inherited(given, 'taskId', read) : null);
  const projectId = stored?.projectId ?? given.projectId ?? inherited(given, 'projectId', read);
  return {
    ...rest,
    taskId,
    lastUsedAt: later(stored?.lastUsedAt ?? null, given.lastUsedAt),
    ...(projectId !== null && { projectId }),
    ...(originSessionId !== undefined && { originSessionId }),
    ...(workflowRunId !== undefined && { workflowRunId }),
    ...(workTimePauses !== undefined && { workTimePauses }),
    ...(stored?.hasMessages === true && { hasMessages: true }),
  };
}

/** Whether the records differ only in what the chat does at present. */
export function isSameChat(stored: HarnessSessionBinding | null, next: HarnessSessionBinding): boolean {
  const { state, updatedAt, lastUsedAt, hasMessages, workTimePauses } = next;
  const present = { state, updatedAt, lastUsedAt, hasMessages, workTimePauses };
  return stored !== null && isDeepStrictEqual({ ...stored, ...present }, { ...next, ...present });
}

function mergeWorkTimePauses(stored: Pauses, given: Pauses): Pauses {
  if (stored === undefined || given === undefined) return stored ?? given;
  const merged = stored.map((pause, index) => {
    const other = given[index] ?? pause;
    return {
      startedAt: other.startedAt < pause.startedAt ? other.startedAt : pause.startedAt,
      completedAt: pause.completedAt ?? other.completedAt,
    };
  });
  return [...merged, ...given.slice(stored.length)];
}

/** The value of the nearest ancestor that has one, along a line that stays in the chat's folder. */
function inherited<Field extends 'taskId' | 'projectId'>(
  chat: HarnessSessionBinding,
  field: Field,
  read: ReadBinding,
): NonNullable<HarnessSessionBinding[Field]> | null {
  for (const ancestor of ancestors(chat, read)) {
    if (ancestor.workspaceHandleId !== chat.workspaceHandleId) break;
    const value = ancestor[field];
    if (value) return value;
  }
  return null;
}

/** The parent, its parent and so on; ends at a cycle, a gap or another organization. */
export function* ancestors(
  chat: HarnessSessionBinding,
  read: ReadBinding,
): Generator<HarnessSessionBinding, void> {
  const seen = new Set([chat.sessionId]);
  for (let id = chat.parentSessionId; id !== null && !seen.has(id);) {
    const ancestor = read(id);
    if (ancestor === null || !isSameId(ancestor.organizationId, chat.organizationId)) return;
    yield ancestor;
    seen.add(id);
    id = ancestor.parentSessionId;
  }
}
