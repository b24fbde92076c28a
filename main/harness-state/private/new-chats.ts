/*
 * Settles what a new chat starts with and who may write in it. `prepareSessionCreation` completes
 * the request before the chat exists, while `recordSessionCreation` needs its saved binding and
 * notes the choices that stay with it. `assertMayChat` checks an existing chat against its
 * project.
 */
import { isInternalHarnessSession } from '../../contracts/harness/capabilities.ts';
import { OpaqueWorkspaceHandleIdSchema } from '../../contracts/harness/identifiers.ts';
import type { CreateHarnessSessionRequest } from '../../contracts/harness/sessions.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { ProjectChatError } from '../../projects/chats.ts';
import { taskWorkspace } from './chat-folders.ts';
import type { ApplicationServices } from './options.ts';
import { fence, openAccess, readBinding } from './scope.ts';

/** Fills in what the window may not decide: a chat's project, its folder and whose agent created its task. */
export async function prepareSessionCreation(
  services: ApplicationServices,
  asked: CreateHarnessSessionRequest,
): Promise<CreateHarnessSessionRequest> {
  const guard = fence(services, asked.organizationId, 'runtime_rotated');
  // The origin named in the request is dropped, so the only origin added below is the one that the
  // bindings hold for the task.
  const { originSessionId: _claimed, ...request } = await services.projects.prepareCreate(asked);
  const { taskId, parentSessionId } = request;
  // A chat without a task, or one with a parent, needs no task folder and goes on without an
  // origin.
  if (taskId === null || parentSessionId !== null) return request;
  // A folder already in the prepared request wins. The saved one is looked up only when that is
  // null or absent, and only this lookup has its errors translated.
  const folder =
    request.workspaceHandleId ?? (await taskWorkspace(services, guard, taskId).catch(asProjectChatError));
  const originSessionId = await services.bindings.taskOrigin(taskId);
  return {
    ...request,
    workspaceHandleId: OpaqueWorkspaceHandleIdSchema.nullable().parse(folder),
    ...(originSessionId !== null && { originSessionId }),
  };
}

/**
 * Always throws, so the `catch` that uses it adds nothing to the type of the folder. Errors with
 * other issues pass through unchanged.
 */
function asProjectChatError(cause: unknown): never {
  const issue = cause instanceof ProductBoundaryError ? cause.issue : null;
  if (issue === 'auth_expired') throw new ProjectChatError('not_ready', { cause });
  if (issue === 'unavailable' || issue === 'workspace_unavailable') {
    throw new ProjectChatError('workspace_unavailable', { cause });
  }
  throw cause;
}

/** Decided once: changing the project's memory switch or the member's setting later affects only new chats. */
export async function recordSessionCreation(
  services: ApplicationServices,
  sessionId: string,
  forkedFrom?: string,
): Promise<void> {
  const { bindings, projects } = services;
  const binding = await readBinding(services, sessionId);
  if (binding === null || isInternalHarnessSession(binding)) return;
  const { scope, after } = fence(services, binding.organizationId, 'runtime_rotated');
  const isFork = forkedFrom !== undefined;
  // A fork takes over the choice recorded for its original, whatever the project says now. Only
  // "off" is written down, so a chat without a record has its memory on.
  if (isFork ? bindings.memoryOff(scope, forkedFrom) : !projects.memoryEnabled(binding)) {
    bindings.recordMemoryOff(sessionId);
  }
  // A chat that has a parent but was not forked gets no inline UI, and the setting is not even
  // read for it.
  const hasInlineUi = isFork
    ? bindings.inlineUi(scope, forkedFrom)
    : binding.parentSessionId === null && (await after(services.inlineUiSetting()));
  if (hasInlineUi) bindings.recordInlineUi(sessionId);
}

/** A former member of a project is refused in its chats. */
export async function assertMayChat(services: ApplicationServices, sessionId: string): Promise<void> {
  const binding = await readBinding(services, sessionId);
  // Without a binding there is no project to check against, so the call passes.
  if (binding === null) return;
  openAccess(services, binding.organizationId);
  services.projects.assertMayChat(binding);
}
