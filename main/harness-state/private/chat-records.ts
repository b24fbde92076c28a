/*
 * Saves, recovers and deletes the bindings that tie chats to folders, tasks and projects, and acts
 * on the news that an execution has finished. Nearly every step works under a fence for the
 * binding's organization, and most awaits go through its `after`. Saving, recovering and deleting
 * each follow a fixed order, since later steps depend on what was stored or absent earlier. A
 * finished execution is passed on in two independent ways: to the task that the chat belongs to,
 * and to the runtime when the gateway refused it.
 */
import { realpath, stat } from 'node:fs/promises';
import type { HarnessSessionBinding } from '../../contracts/harness/bindings.ts';
import type { PrivateLocation } from '../../contracts/harness/private-records.ts';
import { ProjectIdSchema } from '../../contracts/values/identifiers.ts';
import { mapErrors, refusal } from './failures.ts';
import type { ApplicationServices, ExecutionFinishedEvent } from './options.ts';
import { fence, openAccess, readBinding } from './scope.ts';

/** A chat that was never filed is reported in the project that it counts in. */
export function withProject(
  { projects }: ApplicationServices,
  binding: HarnessSessionBinding,
  privateProjectId?: () => string | null,
): HarnessSessionBinding {
  // With `safeParse`, a project id that the schema does not accept leaves `projectId` undefined
  // instead of failing the whole read.
  const { data: projectId } = ProjectIdSchema.safeParse(
    projects.effectiveProjectId(binding, privateProjectId),
  );
  // The project is put into a copy, so the binding passed in stays as it was and callers must use
  // the returned one.
  return projectId === undefined ? binding : { ...binding, projectId };
}

/** Binds a chat that the engine holds and this device has forgotten. A binding saved meanwhile wins. */
export async function recoverBinding(
  services: ApplicationServices,
  { binding, location }: { readonly binding: HarnessSessionBinding; readonly location: PrivateLocation },
  assertGeneration: () => void,
): Promise<HarnessSessionBinding> {
  const { bindings, resources, workspaceCatalogue } = services;
  const { organizationId, sessionId } = binding;
  const { directory } = location;
  assertGeneration();
  const guard = fence(services, organizationId, 'runtime_rotated');
  // Joins both conditions in one check, because the fence and the engine's generation can change
  // separately. It is also handed to `register`, which can then repeat it during its own work.
  const assertCurrent = () => {
    guard.check();
    assertGeneration();
  };
  const known = await bindings.get(sessionId);
  if (known) return withProject(services, known);
  // A task or a folder handle cannot be taken on the engine's word when no saved record backs it.
  // Only a chat that claims neither goes on, and its folder is worked out from the directory
  // below.
  if (binding.taskId !== null || binding.workspaceHandleId !== null) throw refusal('not_authorized');
  const defaultWorkspace = await resources.resolveWorkspace({ organizationId, workspaceHandleId: null });
  // The path must already be the real one: if /a/link points to /a/real, then /a/link is refused
  // and /a/real passes. This matters because the next step compares directories as plain strings.
  if ((await realpath(directory)) !== directory || !(await stat(directory)).isDirectory()) {
    throw refusal('not_found');
  }
  assertCurrent();
  // Null stands for the default folder, so that one is never registered here. Any other directory
  // gets a handle from the catalogue.
  const workspaceHandleId =
    directory === defaultWorkspace.directory
      ? null
      : await workspaceCatalogue.register({
          organizationId,
          directory,
          preserveLifecycle: true,
          assertCurrent,
        });
  // Registering takes time, in which another save may have stored this chat. Without this second
  // look, the recovered record would overwrite the newer one.
  const saved = await guard.after(bindings.get(sessionId));
  if (saved) return withProject(services, saved);
  assertCurrent();
  const recovered = { ...binding, workspaceHandleId };
  await bindings.save(recovered);
  return withProject(services, recovered);
}

/** The first save of a chat with a parent also gives it the parent's attachments, connectors and skills. */
export async function saveBinding(
  services: ApplicationServices,
  binding: HarnessSessionBinding,
): Promise<void> {
  const { bindings, catalog, chatCapabilities, resources, temporaryFiles } = services;
  const { organizationId, sessionId, parentSessionId, state } = binding;
  const { scope, after } = fence(services, organizationId, 'runtime_rotated');
  // Must be worked out before the save, which would make the chat known. A later save of the same
  // fork finds its binding, gives false here and inherits nothing again.
  const isNewFork = parentSessionId !== null && (await after(bindings.get(sessionId))) === null;
  // Holds false for an ordinary save and the catalogue for a new fork. Loading it comes before
  // anything is inherited, so a failure here leaves no attachments copied and no binding saved.
  const available = isNewFork && (await after(mapErrors(() => catalog.loadResolvedCatalog(scope))));
  // A parent without a saved binding has its attachments skipped, but the fork is still saved.
  if (isNewFork && (await after(bindings.get(parentSessionId)))) {
    await after(resources.attachmentStore.inherit({ organizationId, sessionId, parentSessionId }));
  }
  // Queued in the order of the saves and not waited for: a sweep under way must not hold up a chat.
  void temporaryFiles.observe(scope, sessionId, state !== 'idle' && state !== 'failed');
  if (!available) return mapErrors(() => bindings.save(binding));
  // The capabilities are copied inside the callback, from the parent that the store hands over and
  // within the catalogue loaded above.
  bindings.saveNewFork(binding, (parent) =>
    chatCapabilities.inherit(scope, available, parent.sessionId, sessionId),
  );
}

export async function deleteBinding(services: ApplicationServices, sessionId: string): Promise<void> {
  const binding = await readBinding(services, sessionId);
  if (binding === null) throw refusal('not_found');
  const { scope, after } = fence(services, binding.organizationId, 'runtime_rotated');
  // Attachments go first, while the binding still exists. If this step fails, the chat stays known
  // and the deletion can be asked for again.
  await after(services.resources.deleteSessionAttachments(binding));
  void services.temporaryFiles.observe(scope, sessionId, false);
  await mapErrors(() => services.bindings.delete(sessionId));
  await services.chatCapabilities.delete(scope, sessionId);
}

export async function reportExecutionFinished(
  services: ApplicationServices,
  { event, generation }: { readonly event: ExecutionFinishedEvent; readonly generation: number },
): Promise<void> {
  const binding = await readBinding(services, event.sessionId);
  if (binding === null) return;
  const { organizationId } = binding;
  // Only a chat with a task has an outcome to settle. `finalizeTaskTurn` is handed over as a
  // callback, so `taskAttention` sees the event before the finalizer does.
  if (binding.taskId !== null) {
    await services.taskAttention.observeThen(event, () => finalizeTaskTurn(services, binding, event));
  }
  // A success, or an error with any other code, ends here. The recovery also runs for chats
  // without a task.
  if (event.error?.code !== 'gateway_authorization_rejected') return;
  openAccess(services, organizationId);
  await mapErrors(() => services.runtime.recoverAfterGatewayRejection({ organizationId, generation }));
}

async function finalizeTaskTurn(
  services: ApplicationServices,
  chat: HarnessSessionBinding,
  event: ExecutionFinishedEvent,
): Promise<void> {
  if (!(await ownsTaskOutcome(services, chat))) return;
  // The finalizer gets a copy without a parent, so a fork that owns its task is treated like a
  // chat that began on its own.
  await mapErrors(() => services.taskFinalizer.finalize({ ...chat, parentSessionId: null }, event));
}

/** A fork can be made a task of its own. When its original is gone, the finalizer decides whose run it was. */
async function ownsTaskOutcome(services: ApplicationServices, chat: HarnessSessionBinding): Promise<boolean> {
  const { after } = fence(services, chat.organizationId, 'runtime_rotated');
  if (chat.parentSessionId === null) return true;
  const parent = await after(readBinding(services, chat.parentSessionId));
  // A fork of task B whose parent has task A owns its outcome, while one that shares task A leaves
  // it to the parent. With the parent's binding gone, the comparison is with undefined and gives
  // true. A subagent never owns one.
  return !chat.isSubagent && parent?.taskId !== chat.taskId;
}
