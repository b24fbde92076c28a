// Files that a member opens from a chat, a task or a project. The root always comes from a saved record,
// never from the request.
import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import type { PublicAttachment } from '../../contracts/harness/private-records.ts';
import { isInside } from '../../support/contained-path.ts';
import { isPathMissing } from '../../support/missing-file.ts';
import type { RequestOf } from '../attachments/chat-actions.ts';
import { localMarkdownPath, relativeMarkdownPath } from '../resources/markdown-targets.ts';
import { knownTask, resolveWorkspace, taskWorkspace } from './chat-folders.ts';
import { mapErrors, refusal } from './failures.ts';
import type { ApplicationServices } from './options.ts';
import { fence, ownBinding, type Fence } from './scope.ts';

/**
 * Finds the file that a task's text links to. The link must be relative, since it is looked up in
 * the project's folder or in the task's own, depending on whose task it is.
 */
export function resolveTaskFile(
  services: ApplicationServices,
  { taskId, href }: RequestOf<'resolve-task-file'>,
): Promise<PublicAttachment> {
  return mapErrors(async () => {
    const guard = currentFence(services);
    const target = relativeMarkdownPath(href);
    if (!target) throw refusal('not_authorized');
    const { ownerId, projectId } = await knownTask(services, guard, taskId);
    const { accountId, organizationId } = guard.scope;
    // A colleague's agent worked in the project's folder, which each member has in a place of their own.
    if (projectId && ownerId !== accountId) return projectFile(services, guard, projectId, entryPath(target));
    // Reached for the member's own tasks and for tasks without a project. `taskWorkspace` gives
    // null when no folder is saved, and then there is no root to look in.
    const workspaceHandleId = await taskWorkspace(services, guard, taskId);
    if (!workspaceHandleId) throw refusal('not_authorized');
    const { directory } = await services.resources.resolveWorkspace({ organizationId, workspaceHandleId });
    return fileInside(services, guard, directory, target);
  });
}

export function resolveProjectFile(
  services: ApplicationServices,
  request: RequestOf<'resolve-project-file'>,
): Promise<PublicAttachment> {
  return mapErrors(async () => {
    return projectFile(services, currentFence(services), request.projectId, request.path);
  });
}

export function resolveSessionFile(
  services: ApplicationServices,
  { organizationId, sessionId, href }: RequestOf<'resolve-file'>,
): Promise<PublicAttachment> {
  return mapErrors(async () => {
    const guard = fence(services, organizationId, 'not_authorized');
    // A leading ~ counts only before a slash or backslash: ~/notes.md is put under the home path,
    // while ~notes.md stays a relative name. The replacement is a function so that a $ in the home
    // path is taken literally.
    const target = localMarkdownPath(href)?.replace(/^~(?=[\\/])/, () => services.homePath);
    if (target === undefined) throw refusal('not_authorized');
    if (!path.isAbsolute(target)) {
      return fileInside(services, guard, await chatFolder(services, guard, sessionId), target);
    }
    // Called only for its refusal: an absolute link needs no folder, but the chat must still be
    // the member's own.
    await ownBinding(services, guard, sessionId);
    return clickedFile(services, guard, target);
  });
}

export function resolveMarkdownImage(
  services: ApplicationServices,
  { organizationId, source, href }: RequestOf<'resolve-markdown-image'>,
): Promise<PublicAttachment> {
  return mapErrors(async () => {
    const guard = fence(services, organizationId, 'not_authorized');
    // Relative image paths need a starting point: the chat's folder for a message, or the
    // attachment that the Markdown was read from.
    const base =
      source.kind === 'session'
        ? { workspaceDirectory: await chatFolder(services, guard, source.sessionId) }
        : { attachmentHandleId: source.attachmentHandleId };
    return guard.after(
      services.resources.resolveMarkdownImage({ organizationId, href, ...base }, guard.check),
    );
  });
}

async function projectFile(
  services: ApplicationServices,
  guard: Fence,
  projectId: string,
  names: readonly string[],
) {
  const place = await guard.after(services.projectFileLocation(projectId, names));
  return clickedFile(services, guard, found(place));
}

/**
 * Splits a link into folder and file names, with both kinds of slash treated alike: docs\a/../b.md
 * becomes docs/b.md and then the names docs and b.md.
 */
const entryPath = (target: string) => path.posix.normalize(target.replaceAll('\\', '/')).split('/');

/**
 * For requests that name no organization: it is taken from the access now open, and without one
 * the request is refused.
 */
function currentFence(services: ApplicationServices): Fence {
  const { access } = services.localData;
  if (access === null) throw refusal('not_authorized');
  return fence(services, access.scope.organizationId, 'not_authorized');
}

/**
 * The handle comes from the chat's binding. Passing `sessionId` along as well lets
 * `resolveWorkspace` find a general folder when that handle is null.
 */
async function chatFolder(services: ApplicationServices, guard: Fence, sessionId: string): Promise<string> {
  const { organizationId, workspaceHandleId } = await ownBinding(services, guard, sessionId);
  const location = resolveWorkspace(services, { organizationId, workspaceHandleId, sessionId });
  return (await guard.after(location)).directory;
}

async function fileInside({ resources }: ApplicationServices, guard: Fence, root: string, target: string) {
  // Links and .. steps are resolved before the comparison below, so it judges where the file
  // really lies. With the root /w, the target ../x becomes /x and is refused. The root must be a
  // real path too, or files inside it would not match.
  const lookup = realpath(path.resolve(root, target)).catch((error: unknown) => {
    // Only a missing path is a plain `not_found`. Other errors go on unchanged to the caller's
    // `mapErrors`.
    throw isPathMissing(error) ? refusal('not_found') : error;
  });
  const file = await guard.after(lookup);
  if (file !== root && !isInside(root, file)) throw refusal('not_authorized');
  return found(await guard.after(resources.resolveOutputAttachment(named(guard, file))));
}

/**
 * Serves paths that are not measured against a root here: a place that `projectFileLocation` has
 * given, or an absolute link in the member's own chat. `guard.check` goes along so that the lookup
 * can repeat it.
 */
async function clickedFile({ resources }: ApplicationServices, guard: Fence, file: string) {
  return found(await guard.after(resources.resolveUserLinkedAttachment(named(guard, file), guard.check)));
}

function named({ scope: { organizationId } }: Fence, file: string) {
  return { organizationId, uri: pathToFileURL(file).href };
}

function found<Value>(value: Value | null): Value {
  if (value === null) throw refusal('not_found');
  return value;
}
