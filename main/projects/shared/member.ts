import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { HarnessWorkspace } from '../../contracts/harness/workspaces.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { WorkspaceRecoverySnapshot } from '../../contracts/workspaces/recovery.ts';
import type { DeviceAccess } from '../../local-data/device-records.ts';
import { taskExecutionDevice } from '../../local-data/execution-device.ts';
import { guardAccess, type MemberGuard } from '../../local-data/member-guard.ts';
import { timestamp } from '../../support/clock.ts';
import { isProjectCopyWorkspace } from '../cloud/handle.ts';
import { WorkspaceFileError } from '../markers/failures.ts';
import { organizationMarkerHash, type WorkspaceMarker } from '../markers/marker.ts';
import { CloudRecords } from './cloud-records.ts';
import type { FolderRequest, SharedWorkspaceOptions } from './options.ts';
import { RecoveryBoard } from './recovery-board.ts';
import { SharedWorkspaceState } from './state.ts';

export const signedOut = () => new ProductBoundaryError('auth_expired', 'Sign in to use shared workspaces.');

interface MemberListeners {
  readonly onLinked: () => void;
  readonly onRecovery: (snapshot: WorkspaceRecoverySnapshot) => void;
}

/**
 * One member in one organization, and all that is remembered for them. Every step works for one of these and fails once
 * somebody else has signed in, so nothing is ever written under the wrong account.
 */
export class Member {
  readonly options: SharedWorkspaceOptions;
  readonly scope: LocalDataScope;
  readonly organizationHash: string;
  readonly state: SharedWorkspaceState;
  readonly cloud = new CloudRecords(this);
  readonly recovery: RecoveryBoard;
  readonly #access: DeviceAccess;
  readonly #guard: MemberGuard;

  constructor(options: SharedWorkspaceOptions, access: DeviceAccess, listeners: MemberListeners) {
    this.options = options;
    this.scope = access.scope;
    this.organizationHash = organizationMarkerHash(access.scope.organizationId);
    this.state = new SharedWorkspaceState(() => this.#currentAccess(), listeners.onLinked);
    this.recovery = new RecoveryBoard(this, listeners.onRecovery);
    this.#access = access;
    this.#guard = guardAccess(options.localData, access, () =>
      options.localData.access === null
        ? signedOut()
        : new ProductBoundaryError('auth_expired', 'The active account changed.'),
    );
  }

  /** Once false it stays false: whoever comes back gets a fresh `Member`. */
  get isCurrent(): boolean {
    return this.#guard.isCurrent;
  }

  get deviceId(): string {
    return taskExecutionDevice(this.#currentAccess(), timestamp());
  }

  assert(): void {
    this.#guard.check();
  }

  /** Awaits `work` and checks the account afterwards, also when it failed. */
  wait<Value>(work: Promise<Value>): Promise<Value> {
    return this.#guard.after(work);
  }

  /** The Private folder and the runtime's own copies never get a marker. */
  isShareable(handle: string): boolean {
    return (
      !isProjectCopyWorkspace(handle) && !this.options.isPrivateFolder(this.scope.organizationId, handle)
    );
  }

  chooseFolder(request: FolderRequest = {}): Promise<string | null> {
    return this.wait(this.options.chooseFolder(request));
  }

  handle(workspaceHandleId: string) {
    return { organizationId: this.scope.organizationId, workspaceHandleId };
  }

  folderOf(handle: string): Promise<string> {
    return this.wait(this.options.catalogue.resolve(this.handle(handle)));
  }

  /** Saves a folder that the member has only just picked; one that the catalogue has stays as it is. */
  async keepPicked(handle: string): Promise<string> {
    const { catalogue } = this.options;
    const directory = await this.wait(catalogue.resolvePicked(this.handle(handle)));
    const entry = { ...this.handle(handle), directory, expectedAccountId: this.scope.accountId };
    return this.wait(catalogue.register({ ...entry, preserveLifecycle: true }));
  }

  describe(handle: string): Promise<HarnessWorkspace> {
    return this.wait(this.options.catalogue.describe(this.handle(handle)));
  }

  relocate(handle: string, directory: string, expectedRevision: number): Promise<void> {
    const request = {
      ...this.handle(handle),
      directory,
      expectedRevision,
      assertCurrent: () => this.assert(),
    };
    return this.wait(this.options.catalogue.relocate(request));
  }

  setMemberCount(handle: string, count: number): Promise<void> {
    return this.wait(this.options.catalogue.setSharedMemberCount({ ...this.handle(handle), count }));
  }

  assertUsable(folder: string): Promise<void> {
    return this.wait(this.options.files.usable(folder));
  }

  /** Fails for a marker of another organization, or of another shared identity than the one given. */
  async readMarker(folder: string, sharedId?: string): Promise<WorkspaceMarker> {
    const marker = await this.wait(this.options.files.read(folder, this.organizationHash));
    const isExpected = sharedId === undefined || marker.workspaceId === sharedId;
    if (marker.organizationHash === this.organizationHash && isExpected) return marker;
    throw new WorkspaceFileError('invalid_marker');
  }

  #currentAccess(): DeviceAccess {
    this.assert();
    return this.#access;
  }
}
