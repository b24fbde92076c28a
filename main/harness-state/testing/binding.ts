/*
 * Makes a complete chat binding with fixed times, so that tests name only the fields they care
 * about.
 */
import type { HarnessSessionBinding } from '../../contracts/harness/bindings.ts';

/**
 * Created and updated times are equal by default, so ordering tests must set their own.
 */
const CREATED_AT = '2026-05-01T10:00:00.000Z';

/** An idle chat of no task and no folder. */
export function chatBinding(sessionId: string, organizationId: string, fields: object = {}) {
  return {
    sessionId,
    organizationId,
    taskId: null,
    workspaceHandleId: null,
    parentSessionId: null,
    title: 'A chat',
    state: 'idle',
    lifecycle: 'active',
    revertedMessageId: null,
    createdAt: CREATED_AT,
    updatedAt: CREATED_AT,
    lastUsedAt: null,
    archivedAt: null,
    ...fields,
  } as HarnessSessionBinding;
}
