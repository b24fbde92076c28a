import { mkdir, realpath } from 'node:fs/promises';
import path from 'node:path';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { OpaqueWorkspaceHandleId } from '../../contracts/harness/identifiers.ts';
import { parseCloudFolderLocation, type CloudFolderLocation } from '../../contracts/links/cloud-folder.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import { ListenerSet, type Listener } from '../../contracts/values/listeners.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import { OrganizationRecords, type DeviceAccess, type DeviceData } from '../../local-data/device-records.ts';
import { guardAccess, type MemberGuard } from '../../local-data/member-guard.ts';
import { systemClock, timestamp, type Clock } from '../../support/clock.ts';
import { KeyedQueue } from '../../support/serial-queue.ts';
import { anySignal } from '../../support/wait.ts';
import { errorCode } from '../markers/failures.ts';
import { isFolder } from '../private/claim.ts';
import type { FolderCatalogue } from '../shared/options.ts';
import { MAX_LABEL_LENGTH } from '../shared/state.ts';
import { signedOut, type CloudFolderConnector } from './connector.ts';
import { ProjectCopyState } from './copy-state.ts';
import { ProjectCloudCopy } from './copy.ts';
import { memberCopiesFolder, projectCopyWorkspaceHandleId } from './handle.ts';
import { emptyOutcome, type ProjectCopyOutcome } from './operation.ts';
import { cloudFolderRemote } from './providers.ts';
import type { CloudFolderRemote } from './remote.ts';
import { bytesHeld, enforceSpace } from './space.ts';
import { UnopenedCopies } from './unopened-copies.ts';

export const CLOUD_COPY_CHECK_MS = 5 * 60_000;
const REFRESH_INTERVAL_MS = 60_000;
const DEFAULT_PROJECT_COPY_LIMITS = { wholeProjectBytes: 200 * 1024 ** 2, spaceBytes: 5 * 1024 ** 3 };

/** Lets a copy be opened after a start without a connection. */
const lastLocations = new OrganizationRecords<CloudFolderLocation | null>('project-cloud-copy-locations', {
  schemaVersion: 1,
  encode: (location) => location as unknown as JsonValue,
  decode: parseCloudFolderLocation,
});

interface CopiedProject {
  readonly id: string;
  readonly organizationId: string;
  readonly sharedId: string;
  readonly name: string;
}

type NoticedFiles = Pick<ProjectCopyOutcome, 'sideBySide' | 'notSent' | 'failed'>;

/** The files of a pass that need the member's attention. */
export interface CopyNotice extends LocalDataScope, NoticedFiles {
  readonly projectId: string;
  readonly projectName: string;
}

interface CopiesOptions {
  readonly root: string;
  readonly localData: DeviceData;
  readonly catalogue: Pick<FolderCatalogue, 'resolve' | 'register'>;
  readonly connector: CloudFolderConnector;
  /** Where members have found a shared folder in the cloud, this member first. */
  readonly locations: (sharedId: string) => Promise<readonly CloudFolderLocation[]>;
  readonly limits: () => Promise<typeof DEFAULT_PROJECT_COPY_LIMITS>;
  readonly fetch: typeof fetch;
  /** For the log: members see only that a copy is missing or out of date. */
  readonly onFailure: (error: unknown) => void;
  readonly now?: Clock;
}

interface HeldCopy {
  readonly access: DeviceAccess;
  readonly guard: MemberGuard;
  readonly project: CopiedProject;
  readonly handle: OpaqueWorkspaceHandleId;
  readonly copy: ProjectCloudCopy;
  readonly service: CloudFolderRemote['service'];
  refreshedAt: number | null;
  /** The member was notified of these already. */
  failing: ReadonlySet<string>;
}

/** The copies of the shared projects whose folders this computer does not sync itself. */
export class ProjectCloudCopies {
  readonly #options: Required<CopiesOptions>;
  readonly #held = new Map<string, HeldCopy>();
  readonly #turns = new KeyedQueue();
  readonly #unopened: UnopenedCopies;
  readonly #listeners = new ListenerSet<CopyNotice>();
  readonly #lifetime = new AbortController();

  constructor(options: CopiesOptions) {
    this.#options = { now: systemClock, ...options };
    this.#unopened = new UnopenedCopies({
      root: options.root,
      isOpen: (handle) => this.#held.has(handle),
      turns: this.#turns,
    });
  }

  subscribe(listener: Listener<CopyNotice>): () => void {
    return this.#listeners.add(listener);
  }

  /**
   * Null when no member's location leads to a cloud folder. A copy that was listed before is served at once, also
   * offline, and brought up to date meanwhile; whoever needs the files of colleagues waits for that.
   */
  async folder(project: CopiedProject, { isUpToDate = false } = {}) {
    const held = await this.#hold(project);
    if (held === null) return null;
    const { isListed } = held.copy;
    const pass = this.#passIfDue(held).catch((error: unknown) => {
      if (!isListed) throw error;
    });
    if (isUpToDate || !isListed) await pass;
    return { directory: held.copy.root, workspaceHandleId: held.handle, label: project.name };
  }

  async sync(project: CopiedProject, signal?: AbortSignal): Promise<ProjectCopyOutcome | null> {
    const held = await this.#hold(project);
    return held && this.#turns.run(held.handle, () => this.#pass(held, signal));
  }

  /** A pass over every copy that the member has used in this run. */
  async syncUsed(signal?: AbortSignal): Promise<void> {
    for (const held of this.#current())
      await this.#passIfDue(held, signal).catch(() => signal?.throwIfAborted());
  }

  /**
   * For a project that has a folder of its own now. Its earlier copy may hold edits that no pass has sent, and chats
   * that began there go on in it. One that the member has deleted does not come back.
   */
  async syncEarlier(project: CopiedProject): Promise<void> {
    const { localData, catalogue } = this.#options;
    const { access } = localData;
    if (access === null || lastLocations.find(access, project.id) === null) return;
    const { organizationId } = access.scope;
    const workspaceHandleId = projectCopyWorkspaceHandleId(access.scope, project.id);
    const directory = await catalogue.resolve({ organizationId, workspaceHandleId }).catch(() => null);
    if (directory !== null && (await isFolder(directory))) await this.folder(project, { isUpToDate: true });
  }

  /** Sends what is left in the copies of the projects that have a folder of their own now. */
  async flush(isReplaced: (sharedId: string) => boolean): Promise<void> {
    for (const { project } of this.#current()) {
      if (isReplaced(project.sharedId)) await this.sync(project).catch(() => undefined);
    }
  }

  async fetch(
    projectId: string,
    paths: readonly string[],
    signal?: AbortSignal,
  ): Promise<ProjectCopyOutcome | null> {
    if (this.#options.localData.access === null) throw signedOut();
    const held = this.#find(projectId);
    return held ? held.copy.fetch(paths, anySignal(signal, this.#lifetime.signal)) : null;
  }

  handleFor(projectId: string): OpaqueWorkspaceHandleId | null {
    return this.#find(projectId)?.handle ?? null;
  }

  items(projectId: string) {
    return this.#find(projectId)?.copy.items ?? [];
  }

  status(projectId: string) {
    const held = this.#find(projectId);
    if (!held) return null;
    const cloudOnly = held.copy.items.filter(({ folder, local }) => !folder && !local);
    return {
      service: held.service,
      checkedAt: held.refreshedAt,
      cloudOnly: cloudOnly.map((item) => ({ path: item.path, size: item.size })),
    };
  }

  /** Cancels the transfers, and resolves once the passes have saved what they reached. */
  stop(): Promise<void> {
    this.#lifetime.abort();
    return this.#turns.idle();
  }

  #current(): HeldCopy[] {
    return [...this.#held.values()].filter(({ guard }) => guard.isCurrent);
  }

  #find(projectId: string): HeldCopy | undefined {
    return this.#current().find(({ project }) => project.id === projectId);
  }

  async #hold(project: CopiedProject): Promise<HeldCopy | null> {
    const { access } = this.#options.localData;
    if (access === null) throw signedOut();
    const handle = projectCopyWorkspaceHandleId(access.scope, project.id);
    return (
      this.#find(project.id) ??
      this.#turns.run(handle, () => this.#find(project.id) ?? this.#open(access, project, handle))
    );
  }

  async #open(access: DeviceAccess, project: CopiedProject, handle: OpaqueWorkspaceHandleId) {
    const { catalogue, now } = this.#options;
    const guard = guardAccess(this.#options.localData, access, signedOut);
    const remote = await this.#remote(access, guard, project);
    if (remote === null) return null;
    const { accountId, organizationId } = access.scope;
    const address = { organizationId, workspaceHandleId: handle };
    const root = await catalogue.resolve(address).catch(async (error: unknown) => {
      if (errorCode(error) !== 'not_found') throw error;
      const folder = this.#place(access, project);
      await mkdir(folder, { recursive: true });
      const directory = await realpath(folder);
      const displayName = cutWhole(project.name, MAX_LABEL_LENGTH);
      await catalogue.register({ ...address, directory, displayName, expectedAccountId: accountId });
      return directory;
    });
    const copy = new ProjectCloudCopy({
      root,
      remote,
      now,
      state: new ProjectCopyState(access, project.id),
      onSetAside: (earlier) =>
        this.#announce({ access, project }, { sideBySide: [], notSent: [earlier], failed: [] }),
    });
    const held = {
      access,
      guard,
      project,
      handle,
      copy,
      service: remote.service,
      refreshedAt: null,
      failing: new Set<string>(),
    };
    this.#held.set(handle, held);
    return held;
  }

  #place({ scope }: DeviceAccess, project: CopiedProject): string {
    return path.join(memberCopiesFolder(this.#options.root, scope), scope.organizationId, project.id);
  }

  async #remote(
    access: DeviceAccess,
    guard: MemberGuard,
    project: CopiedProject,
  ): Promise<CloudFolderRemote | null> {
    const { connector, fetch } = this.#options;
    const locations = await this.#options.locations(project.sharedId).catch((error: unknown) => {
      const last = lastLocations.find(access, project.id);
      if (last === null) throw error;
      return [last];
    });
    // A pass that outlives its member must not go on through the next one's connectors.
    const own = () => {
      guard.check();
      return connector;
    };
    const fenced: CloudFolderConnector = {
      call: async (...request) => own().call(...request),
      read: async (...request) => own().read(...request),
    };
    for (const location of locations) {
      const remote = cloudFolderRemote(location, fenced, fetch);
      if (remote === null) continue;
      lastLocations.set(access, project.id, location, timestamp());
      return remote;
    }
    return null;
  }

  async #passIfDue(held: HeldCopy, signal?: AbortSignal): Promise<void> {
    // A pass that is yet to come was made before the computer's clock was set back.
    const isDue = () =>
      held.refreshedAt === null || Math.abs(this.#options.now() - held.refreshedAt) >= REFRESH_INTERVAL_MS;
    if (isDue()) await this.#turns.run(held.handle, async () => (isDue() ? this.#pass(held, signal) : null));
  }

  async #pass(held: HeldCopy, caller: AbortSignal | undefined): Promise<ProjectCopyOutcome> {
    const signal = anySignal(caller, this.#lifetime.signal);
    const { wholeProjectBytes, spaceBytes } = await this.#options
      .limits()
      .catch(() => DEFAULT_PROJECT_COPY_LIMITS);
    const open = [...this.#held.values()].map(({ copy }) => copy);
    // A project that cannot stay whole is not downloaded whole, only to be evicted again.
    const room = open.reduce(
      (left, copy) => (copy === held.copy ? left : left - bytesHeld(copy)),
      spaceBytes,
    );
    const outcome = emptyOutcome();
    let isComplete = false;
    try {
      await held.copy.sync(Math.min(wholeProjectBytes, Math.max(0, room)), signal, outcome);
      isComplete = true;
    } catch (error) {
      if (!signal.aborted) this.#options.onFailure(error);
      throw error;
    } finally {
      this.#notify(held, outcome, isComplete);
    }
    held.refreshedAt = this.#options.now();
    const unopened = await this.#unopened.list(held.access);
    await enforceSpace({ unopened, open }, spaceBytes, signal);
    return outcome;
  }

  /** While the cloud is out of reach every file fails, which is not worth a notice for each. */
  #notify(held: HeldCopy, outcome: ProjectCopyOutcome, isComplete: boolean): void {
    const { sideBySide, notSent } = outcome;
    const failed = isComplete ? [...new Set(outcome.failed)].filter((file) => !held.failing.has(file)) : [];
    if (isComplete) held.failing = new Set(outcome.failed);
    if (sideBySide.length + notSent.length + failed.length === 0) return;
    this.#announce(held, { sideBySide, notSent, failed });
  }

  #announce({ access, project }: Pick<HeldCopy, 'access' | 'project'>, files: NoticedFiles): void {
    const { id: projectId, name: projectName } = project;
    this.#listeners.notify({ ...access.scope, projectId, projectName, ...files });
  }
}
