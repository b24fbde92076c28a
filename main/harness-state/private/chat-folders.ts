import type { PrivateAttachment, PrivateLocation } from '../../contracts/harness/private-records.ts';
import { taskExecutionDevice } from '../../local-data/execution-device.ts';
import { timestamp } from '../../support/clock.ts';
import { isSameId } from '../active-access.ts';
import { withPromptImageBytes } from '../resources/prompt-media.ts';
import { mapErrors, refusal } from './failures.ts';
import type { ApplicationServices, WorkspaceTask } from './options.ts';
import { fence, ownBinding, type Fence } from './scope.ts';

export interface WorkspaceResolution {
  readonly organizationId: string;
  readonly workspaceHandleId: string | null;
  readonly taskId?: string | null;
  readonly sessionId?: string;
}

export interface InputResolution {
  readonly organizationId: string;
  readonly attachmentHandleId: string;
  readonly sessionId?: string;
}

/** The folder that a chat runs in. A folder of the runtime's own is given only on a binding's or a task's word. */
export function resolveWorkspace(
  services: ApplicationServices,
  request: WorkspaceResolution,
): Promise<PrivateLocation> {
  return mapErrors(async () => {
    const { resources } = services;
    const guard = fence(services, request.organizationId, 'runtime_rotated');
    const { workspaceHandleId, taskId, sessionId } = request;
    let generalWorkspace: PrivateLocation['generalWorkspace'];
    if (sessionId !== undefined) {
      const chat = await ownBinding(services, guard, sessionId);
      if (chat.workspaceHandleId !== workspaceHandleId || (taskId !== undefined && taskId !== chat.taskId)) {
        throw refusal('not_authorized');
      }
      generalWorkspace = chat.generalWorkspace;
    } else if (workspaceHandleId === null) {
      generalWorkspace = await workflowFolder(services, guard, taskId ?? null);
    }
    return guard.after(
      workspaceHandleId === null && generalWorkspace
        ? resources.resolveGeneralWorkspace({ ...guard.scope, generalWorkspace })
        : resources.resolveWorkspace(request),
    );
  });
}

/** Only a workflow whose tasks ran here before projects existed keeps such a folder; no new one is made. */
async function workflowFolder(services: ApplicationServices, guard: Fence, taskId: string | null) {
  const workflowId = taskId && (await knownTask(services, guard, taskId)).workflowId;
  if (!workflowId) throw refusal('not_found');
  const generalWorkspace = { kind: 'workflow', id: workflowId } as const;
  const exists = await guard.after(
    services.resources.hasGeneralWorkspace({ ...guard.scope, generalWorkspace }),
  );
  if (!exists) throw refusal('not_found');
  return generalWorkspace;
}

export async function knownTask(
  services: ApplicationServices,
  guard: Fence,
  taskId: string,
): Promise<WorkspaceTask> {
  const { organizationId } = guard.scope;
  const task = await guard.after(services.loadWorkspaceTask(organizationId, taskId));
  if (task && isSameId(task.id, taskId) && isSameId(task.organizationId, organizationId)) return task;
  throw refusal('not_authorized');
}

/** The handle of a task's folder, which this member must have saved on this computer. */
export async function taskWorkspace(
  services: ApplicationServices,
  guard: Fence,
  taskId: string,
): Promise<string | null> {
  const saved = await guard.after(services.resolveTaskWorkspace(await knownTask(services, guard, taskId)));
  if (saved === null) return null;
  const isOwn =
    saved.owner_id === guard.scope.accountId && saved.device_id === taskExecutionDevice(guard, timestamp());
  if (!isOwn) throw refusal('not_authorized');
  return saved.id;
}

/** Copies the file for the chat, and hands out that copy. */
export function resolveInputAttachment(
  services: ApplicationServices,
  request: InputResolution,
): Promise<PrivateAttachment> {
  return mapErrors(async () => {
    const { resources } = services;
    const guard = fence(services, request.organizationId, 'not_authorized');
    if (request.sessionId !== undefined) await ownBinding(services, guard, request.sessionId);
    const copy = await resources.persistInputForPrompt({ ...request, assertCurrent: guard.check });
    const attachment = await withPromptImageBytes(copy);
    // The bytes count only if the handle still stands for the copy that they were read from.
    if (attachment !== copy) await resources.resolveInputAttachment(request);
    guard.check();
    return attachment;
  });
}
