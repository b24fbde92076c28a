/*
 * Shares this device's unshared project folders and files chats that have a folder but no project.
 * Passes run one at a time, on start and after each change of the directory; a pass shares folders
 * first and then files chats. Chats are grouped by folder, and a group joins an existing project
 * or one made for it. Each pass keeps the device access it began with and checks it again before
 * it writes, so a change of account ends the pass. Steps tried are remembered in memory, while
 * finished filing is also marked on the device and survives a restart.
 */
import { z } from 'zod';
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import type { HarnessSessionBinding } from '../../contracts/harness/bindings.ts';
import type { ProductResult } from '../../contracts/product/result.ts';
import { firstCodePoints } from '../../contracts/values/text.ts';
import {
  firstVersionCodec,
  OrganizationRecords,
  type DeviceAccess,
  type DeviceData,
} from '../../local-data/device-records.ts';
import type { MirrorProjectDirectory, ProjectEntry } from '../../local-data/records.ts';
import { guardAccess } from '../../local-data/member-guard.ts';
import { timestamp } from '../../support/clock.ts';
import { diagnoseBackgroundOperation, emitOperationDiagnostic } from '../../support/request-diagnostics.ts';
import { SerialQueue } from '../../support/serial-queue.ts';
import { isRecordedHere } from '../folders/roots.ts';
import type { DesktopProjectWorkspaces } from '../folders/service.ts';
import { MAX_PROJECT_NAME_LENGTH } from './project-chats.ts';

/**
 * Serves both as the step name in #tried and as the id of the saved mark.
 */
const CHATS_FILED_KEY = 'chats-filed';
/** A later start would be refused the same way. */
const FINAL_ISSUES: ReadonlySet<string> = new Set(['invalid_argument', 'forbidden']);

/**
 * The only value that can be stored is true; a missing record means that the filing is still to be
 * done.
 */
const filedMarks = new OrganizationRecords(
  'project-folder-adoption',
  firstVersionCodec(z.literal(true), 'Unsupported chat filing state.'),
);

/**
 * The name is set because run reports an error by its name alone, so it is what the diagnostic
 * shows.
 */
class ProjectFolderAdoptionScopeChanged extends Error {
  override readonly name = 'ProjectFolderAdoptionScopeChanged';

  constructor() {
    super('The active account changed.');
  }
}

interface AdoptionOptions {
  readonly localData: DeviceData;
  readonly directory: Pick<MirrorProjectDirectory, 'privateProjectId' | 'list' | 'subscribe'>;
  readonly chats: {
    listAll(lifecycle: 'active' | 'archived'): Promise<readonly HarnessSessionBinding[]>;
    assignProject(sessionIds: readonly string[], projectId: string): unknown;
  };
  readonly folders: DesktopProjectWorkspaces;
  readonly projects: {
    shareProjectFolder(projectId: string): Promise<ProductResult<unknown>>;
    createFolderProject(folder: {
      readonly workspaceHandleId: string;
      readonly name: string;
    }): Promise<ProductResult<{ readonly id: string } | null>>;
  };
  readonly record: RecordDiagnostic;
}

/** Brings what is older than projects into them: folders that were never shared, and chats saved with only a folder. */
export class ProjectFolderAdoption {
  readonly #options: AdoptionOptions;
  /**
   * Directory changes can ask for a pass while another is running. Queuing them keeps two passes
   * from filing the same chats or choosing names side by side.
   */
  readonly #passes = new SerialQueue();
  /** Each step is tried once per member, organization and start of the runtime. */
  readonly #tried = new Set<string>();

  constructor(options: AdoptionOptions) {
    this.#options = options;
  }

  /** Runs now, and after every change of the member's projects until the returned function is called. */
  start(): () => void {
    void this.run();
    return this.#options.directory.subscribe(() => void this.run());
  }

  /**
   * A failed pass is reported and does not reject, which lets start and the subscription ignore
   * the promise.
   */
  run(): Promise<void> {
    return this.#passes
      .run(() => diagnoseBackgroundOperation('projects.folderAdoption', () => this.#pass()))
      .catch((error: unknown) => this.#report('failed', error instanceof Error ? error.name : 'unknown'));
  }

  async #pass(): Promise<void> {
    const { localData, directory, projects } = this.#options;
    const { access } = localData;
    // Leaves without recording a try, so a later pass can still do the work once there is access
    // and a private project.
    if (access === null || directory.privateProjectId() === null) return;
    for (const { id, kind, workspace } of directory.list()) {
      const isUnshared = kind === 'shared' && workspace !== null && workspace.shared_id === undefined;
      // The order matters: #isFirstTry records the step as it asks, so it comes last and is
      // reached only for folders that this device may share.
      if (!isUnshared || !isRecordedHere(access, workspace) || !this.#isFirstTry(access, id)) continue;
      this.#assertCurrent(access);
      const result = await projects.shareProjectFolder(id);
      // A refusal does not stop the pass; the remaining folders still get their turn.
      if (!result.ok) this.#report('share_failed', result.issue);
    }
    // The check in memory comes first, so later passes in the same runtime need not look up the
    // saved mark.
    if (this.#isFirstTry(access, CHATS_FILED_KEY) && !filedMarks.find(access, CHATS_FILED_KEY)) {
      await this.#fileChats(access);
    }
  }

  async #fileChats(access: DeviceAccess): Promise<void> {
    const { directory, folders, chats } = this.#options;
    const projects = directory.list();
    // Names are compared trimmed and in lower case, so 'Launch ' and 'launch' count as the same.
    const takenNames = new Set(projects.map(({ name }) => name.trim().toLowerCase()));
    let isComplete = true;
    for (const [handle, unfiled] of await this.#unfiledChats(access)) {
      const users = projects.filter((project) => folders.folderHandle(project) === handle);
      // Undefined also when the folder has projects but the member only views them. No project is
      // made in that case, and the chats stay as they are.
      let projectId = preferredProject(users, access.scope.accountId)?.id;
      // Only a folder that no project uses, with at least one active chat, gets a new project.
      // Archived chats in that folder then join it too.
      if (users.length === 0 && unfiled.some(({ lifecycle }) => lifecycle === 'active')) {
        const made = await this.#createProject(access, handle, takenNames);
        projectId = made.projectId;
        // Once false it stays false: one folder worth another try keeps the whole filing unmarked,
        // even if later folders succeed.
        isComplete &&= !made.tryAgain;
      }
      if (projectId === undefined) continue;
      // Creating a project waits for an answer, and the account may have changed meanwhile.
      this.#assertCurrent(access);
      chats.assignProject(
        unfiled.map(({ sessionId }) => sessionId),
        projectId,
      );
    }
    this.#assertCurrent(access);
    // Without the mark, the next start goes through the chats again. Those already filed have a
    // project id by then and are left out.
    if (isComplete) filedMarks.set(access, CHATS_FILED_KEY, true, timestamp());
  }

  /** By the handle of their folder. */
  async #unfiledChats({ scope }: DeviceAccess): Promise<Map<string, HarnessSessionBinding[]>> {
    const { chats, folders } = this.#options;
    // Leaves out chats that already have a project, belong to a task, use the general workspace,
    // have no folder, or sit in a Private folder.
    const unfiled = [...(await chats.listAll('active')), ...(await chats.listAll('archived'))].filter(
      ({ projectId, taskId, generalWorkspace, workspaceHandleId: handle }) =>
        !projectId &&
        !taskId &&
        !generalWorkspace &&
        handle &&
        !folders.isPrivateFolder(scope.organizationId, handle),
    );
    return Map.groupBy(unfiled, ({ workspaceHandleId }) => workspaceHandleId ?? '');
  }

  /**
   * Makes a project for one folder. An empty result means that there is no project and no reason
   * to try again, as when the folder is gone or not ready; only the latter is reported.
   */
  async #createProject(
    access: DeviceAccess,
    workspaceHandleId: string,
    takenNames: Set<string>,
  ): Promise<{ readonly projectId?: string; readonly tryAgain?: boolean }> {
    const { folders, projects } = this.#options;
    const folder = await folders.choices.activeFolder(access.scope.organizationId, workspaceHandleId);
    if (folder?.availability !== 'ready') {
      if (folder) this.#report('chat_folder_unavailable', folder.availability);
      return {};
    }
    this.#assertCurrent(access);
    const name = uniqueName(folder.name, takenNames);
    const result = await projects.createFolderProject({ workspaceHandleId, name });
    if (result.ok && result.value) {
      // Added at once so that the next folder of the same name gets another one: two folders
      // called 'launch' become 'launch' and 'launch 2'.
      takenNames.add(name.toLowerCase());
      return { projectId: result.value.id };
    }
    // A success without a project is treated as 'not_found'. That is not a final issue, so a later
    // start tries again.
    const issue = result.ok ? 'not_found' : result.issue;
    this.#report('chat_project_failed', issue);
    return { tryAgain: !FINAL_ISSUES.has(issue) };
  }

  /**
   * Asking also records the step, before its work has succeeded, so a failed step waits for the
   * next start. The key holds account and organization, which gives another member on this device
   * tries of their own.
   */
  #isFirstTry({ scope }: DeviceAccess, step: string): boolean {
    const key = `${scope.accountId}:${scope.organizationId}:${step}`;
    if (this.#tried.has(key)) return false;
    this.#tried.add(key);
    return true;
  }

  /**
   * Throws when the given access is no longer the current one; run catches the error after the
   * pass has ended.
   */
  #assertCurrent(access: DeviceAccess): void {
    guardAccess(this.#options.localData, access, () => new ProjectFolderAdoptionScopeChanged()).check();
  }

  /**
   * Puts the area before the code, so 'share_failed' is emitted as 'project_folder.share_failed'.
   */
  #report(code: string, issue: string): void {
    const event = { level: 'warning', component: 'projects', code: `project_folder.${code}` } as const;
    emitOperationDiagnostic(this.#options.record, { ...event, attributes: { issue } });
  }
}

/** The member's own comes first, and one that they only view takes no chats. */
function preferredProject(projects: readonly ProjectEntry[], accountId: string): ProjectEntry | undefined {
  // Among the projects that the member does not merely view, one whose folder they own wins, then
  // the first listed. With none left the result is undefined.
  const open = projects.filter(({ role }) => role !== 'viewer');
  return open.find(({ workspace }) => workspace?.owner_id === accountId) ?? open[0];
}

function uniqueName(folderName: string, takenNames: ReadonlySet<string>): string {
  // Line breaks and tabs become spaces, and a name with nothing else in it becomes 'Project'.
  const name = folderName.replace(/[\r\n\t]/g, ' ').trim() || 'Project';
  for (let number = 1; ; number += 1) {
    const suffix = number === 1 ? '' : ` ${number}`;
    // The name is shortened to leave room for the suffix, so a name at the limit loses two
    // characters for ' 2'. Trimming the end avoids a double space before the number.
    const candidate = firstCodePoints(name, MAX_PROJECT_NAME_LENGTH - suffix.length).trimEnd() + suffix;
    if (!takenNames.has(candidate.toLowerCase())) return candidate;
  }
}
