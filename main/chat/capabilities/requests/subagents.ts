/*
 * Binds subagent chats to their parent and records the progress of their jobs. Registration checks
 * the lineage, then saves a child binding derived from the parent's and copies the parent's
 * selections. A work report is checked under a lock on the parent session; for a chat without a
 * task it is journalled there, and for a task it goes to a port after the lock is released. Those
 * checks use the bindings that registration saves.
 */
import { CapabilityFailure } from '../../../contracts/agents/failures.ts';
import type { SubagentWork } from '../../../contracts/agents/subagent-work.ts';
import {
  HarnessSessionBindingSchema,
  type HarnessSessionBinding,
} from '../../../contracts/harness/bindings.ts';
import { publicText } from '../../../contracts/safety/public-text.ts';
import type { CapabilityRequestOf } from '../../../governance/bridge.ts';
import { subagentCompletionPromptId } from '../../../support/subagent-prompt-id.ts';
import type { ChatCall } from '../call.ts';
import { activeAccess, boundChat, isLiveChat } from '../chats.ts';

const MAX_TITLE_LENGTH = 240;

type Registration = CapabilityRequestOf<'subagent.register'>;

function isChildOf(child: HarnessSessionBinding, parent: HarnessSessionBinding): boolean {
  return (
    child.parentSessionId === parent.sessionId &&
    child.organizationId === parent.organizationId &&
    child.workspaceHandleId === parent.workspaceHandleId
  );
}

/** Binds a chat that the engine has opened for a subagent. Registering it again changes nothing. */
export async function registerSubagent(call: ChatCall, request: Registration): Promise<unknown> {
  const { bindings, ports, scope, sessionId, signal } = call;
  const { child, toolCall } = request;
  // The engine's record must name this chat as the parent; a chat that is its own child or is
  // archived is refused.
  if (child.parentID !== sessionId || child.id === sessionId || child.time.archived !== undefined) {
    throw new Error('Subagent parent is unavailable.');
  }
  const [parent, known] = await Promise.all([boundChat(call, scope, sessionId), bindings.get(child.id)]);
  signal.throwIfAborted();
  // A known child passes only if it is live and belongs to this parent, organization and
  // workspace, so a repeat cannot move it to another parent.
  if (known && !(isLiveChat(known, scope) && isChildOf(known, parent))) {
    throw new Error('Subagent lineage does not match.');
  }
  if (!known) {
    // Saved first, so that a failed save leaves no selections or prompt context behind for a chat
    // without a binding.
    await bindings.save(childBinding(parent, child));
    call.selections.copy(scope, call.catalog, sessionId, child.id);
    if (request.inheritPromptContext) call.promptContexts.inherit(scope, sessionId, child.id);
  }
  // Outside the branch above, so a repeated registration can still deliver the link.
  if (toolCall) {
    const link = { sessionId, ...toolCall, childSessionId: child.id };
    // The link only serves the running card in the parent's chat.
    await Promise.try(() => ports.subagentChat(scope, link, signal)).catch(() => undefined);
  }
  return { registered: true };
}

function childBinding(parent: HarnessSessionBinding, { id, title, time }: Registration['child']) {
  // What happened in the parent's own runs is not the child's.
  const { cancelledMessageId: _cancelled, workTimePauses: _pauses, ...shared } = parent;
  // The parent's fields come first and the child's own values override them, so the order of the
  // spread matters.
  return HarnessSessionBindingSchema.parse({
    ...shared,
    sessionId: id,
    parentSessionId: parent.sessionId,
    isSubagent: true,
    title: publicText(title, MAX_TITLE_LENGTH).trim(),
    state: 'idle',
    revertedMessageId: null,
    createdAt: new Date(time.created).toISOString(),
    updatedAt: new Date(time.updated).toISOString(),
    lastUsedAt: null,
    archivedAt: null,
  });
}

export async function recordSubagentWork(call: ChatCall, work: SubagentWork): Promise<unknown> {
  const { bindings, subagentJournal, scope, sessionId, signal } = call;
  const stopMark = subagentCompletionPromptId(work.jobId);
  const { taskId, isStopped, report } = await subagentJournal.withLock(sessionId, async () => {
    // Read inside the lock, so that the stop marks are judged and the report is journalled as one
    // step for this session.
    const [parent, child] = await Promise.all([bindings.get(sessionId), bindings.get(work.childSessionId)]);
    signal.throwIfAborted();
    const access = activeAccess(call.localData, scope);
    if (!isLiveChat(parent, scope) || parent.isSubagent)
      throw new CapabilityFailure('gateway_authorization_invalid');
    // A job that was admitted may outlive its chat.
    const fits = child ? child.isSubagent && isChildOf(child, parent) : work.phase !== 'pending';
    // Without a child binding, `pending` is refused and the other phases pass.
    if (!fits) throw new CapabilityFailure('gateway_authorization_invalid');
    const { taskId } = parent;
    // The member stopped the subagent together with its parent, or the parent's answer to its result. The answer of a
    // task may have been stopped only because the computer went to sleep.
    const isStopped =
      child?.cancelledMessageId === stopMark || (taskId === null && parent.cancelledMessageId === stopMark);
    // A stopped job is recorded as delivered, whatever phase was reported.
    const report = isStopped ? { ...work, phase: 'delivered' as const } : work;
    if (taskId === null) subagentJournal.record(access, sessionId, report);
    return { taskId, isStopped, report };
  });
  if (taskId !== null) await call.ports.subagentWork(taskId, sessionId, report);
  // Thrown only after the report has been recorded: a `pending` report for a stopped job is kept
  // as `delivered` and then fails. A report that was already `delivered` ends normally.
  if (isStopped && work.phase !== 'delivered') throw new CapabilityFailure('task_execution_inactive');
  return { recorded: true };
}
