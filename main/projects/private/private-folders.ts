/*
 * Finds or creates the folder of a member's Private project and keeps the workspace catalogue in
 * step with it. `ensure` takes the signed-in member's access, looks up the remembered handle and
 * lets `#find` reuse, create, register or relocate the folder, then seeds its rules and stores the
 * handle if it changed. These steps run through one queue and are guarded against a change of
 * member on the way. `isPrivateFolder` answers from the handles alone, without touching the disk.
 */
import path from 'node:path';
import type { HostSystem } from '../../../platform/ports.ts';
import {
  OpaqueWorkspaceHandleIdSchema,
  type OpaqueWorkspaceHandleId,
} from '../../contracts/harness/identifiers.ts';
import { PRIVATE_PROJECT_FOLDER } from '../../contracts/harness/workspaces.ts';
import type { WorkspaceSelection } from '../../contracts/work-items/execution-preferences.ts';
import {
  firstVersionCodec,
  OrganizationRecords,
  type DeviceAccess,
  type DeviceData,
} from '../../local-data/device-records.ts';
import { guardAccess, type MemberGuard } from '../../local-data/member-guard.ts';
import { timestamp } from '../../support/clock.ts';
import { SerialQueue } from '../../support/serial-queue.ts';
import { claimFolder, isFolder, seedFolderRules } from './claim.ts';
import { folderOwner, privateProjectWorkspaceHandleId, safeFolderName } from './names.ts';

const PROJECT_FOLDERS_ROOT = 'Ostrel';
const HANDLE_KEY = 'workspace';

/** The handle under which the catalogue holds the folder; it may have known it under another one before. */
const rememberedHandles = new OrganizationRecords(
  'project-private-folder',
  firstVersionCodec(OpaqueWorkspaceHandleIdSchema, 'Unsupported Private folder state.'),
);

/**
 * The message is the same for both codes, so callers have to tell them apart by `code`:
 * `not_active` means that the organization is not the signed-in one, `unavailable` that preparing
 * the folder failed, with the reason in `cause`.
 */
export class PrivateProjectFolderError extends Error {
  override readonly name = 'PrivateProjectFolderError';
  readonly code: 'not_active' | 'unavailable';

  constructor(code: PrivateProjectFolderError['code'], options?: ErrorOptions) {
    super('The Private project folder is unavailable.', options);
    this.code = code;
  }
}

interface Handle {
  readonly organizationId: string;
  readonly workspaceHandleId: string;
}

interface Placement extends Handle {
  readonly directory: string;
  /**
   * Throws once the member is no longer the one for whom the folder was placed.
   */
  readonly assertCurrent: () => void;
}

/** The workspaces of this device. An unknown handle fails with the code "not_found". */
interface WorkspaceCatalogue {
  resolve(handle: Handle): Promise<string>;
  describe(handle: Handle): Promise<{ readonly revision: number }>;
  register(request: Placement & { readonly displayName: string }): Promise<OpaqueWorkspaceHandleId>;
  relocate(request: Placement & { readonly expectedRevision: number }): Promise<void>;
}

interface PrivateFoldersOptions {
  readonly home: string;
  readonly platform: HostSystem;
  readonly localData: DeviceData;
  readonly catalogue: WorkspaceCatalogue;
  readonly organizationName: (organizationId: string) => string | null;
}

interface PrivateFolder {
  readonly workspaceHandleId: OpaqueWorkspaceHandleId;
  readonly directory: string;
}

/** The folder below the member's home in which their Private project works on this device. */
export class PrivateProjectFolders {
  readonly #options: PrivateFoldersOptions;
  /**
   * Keeps two calls of `ensure` from claiming and registering at the same time.
   */
  readonly #queue = new SerialQueue();

  constructor(options: PrivateFoldersOptions) {
    this.#options = options;
  }

  organizationRoot(organizationId: string): string {
    const { home, organizationName } = this.#options;
    // A name such as "Acme/North" becomes the folder "Acme-North". With no name, or one that can't
    // be used, such as "CON", the organization's ID takes its place.
    const name = safeFolderName(organizationName(organizationId)) ?? organizationId.toLowerCase();
    return path.join(home, PROJECT_FOLDERS_ROOT, name);
  }

  /** Creates, claims, seeds and registers as far as needed. A folder that was deleted comes back under its handle. */
  async ensure(organizationId: string): Promise<PrivateFolder> {
    const access = this.#accessTo(organizationId);
    if (access === null) throw new PrivateProjectFolderError('not_active');
    const { localData } = this.#options;
    const guard = guardAccess(localData, access, () => new PrivateProjectFolderError('not_active'));
    return this.#queue.run(async () => {
      // The access was taken before the call joined the queue, and the member may have changed
      // while it waited.
      guard.check();
      const remembered = rememberedHandles.find(access, HANDLE_KEY);
      const folder = await guard.after(this.#find(access, remembered, guard));
      // Runs on each call, so a deleted AGENTS.md comes back while an edited one stays.
      await guard.after(seedFolderRules(folder.directory).catch(unavailable));
      const { workspaceHandleId } = folder;
      // Differs on the first use, and also when the catalogue returned another handle than the
      // remembered one.
      if (workspaceHandleId !== remembered)
        rememberedHandles.set(access, HANDLE_KEY, workspaceHandleId, timestamp());
      return folder;
    });
  }

  /** Whether a saved folder is a member's Private folder, on this device or another. */
  isPrivateFolder(
    { id, owner_id: accountId, shared_id }: WorkspaceSelection,
    organizationId: string,
  ): boolean {
    if (shared_id !== undefined) return false;
    // This handle follows from the account and the organization alone, so it is recognized even
    // when another device saved it.
    if (id === privateProjectWorkspaceHandleId({ accountId, organizationId })) return true;
    const access = this.#accessTo(organizationId);
    // A handle that differs from the computed one is known just to this device, and just for the
    // signed-in account.
    return access?.scope.accountId === accountId && rememberedHandles.find(access, HANDLE_KEY) === id;
  }

  async #find(
    { scope }: DeviceAccess,
    remembered: OpaqueWorkspaceHandleId | null,
    guard: MemberGuard,
  ): Promise<PrivateFolder> {
    const { catalogue, platform } = this.#options;
    const { organizationId } = scope;
    const ownHandle = privateProjectWorkspaceHandleId(scope);
    const workspaceHandleId = remembered ?? ownHandle;
    const handle = { organizationId, workspaceHandleId };
    const registered = await catalogue.resolve(handle).catch((error: { readonly code?: unknown }) => {
      // Only a missing entry may lead to registration. If another error passed for one, a folder
      // that the catalogue already holds could be claimed and registered again.
      if (error.code === 'not_found') return null;
      throw error;
    });
    // An existing registered folder is used as it is, wherever it lies, so renaming the
    // organization does not move the project.
    if (registered !== null && (await isFolder(registered)))
      return { workspaceHandleId, directory: registered };
    // Last check before folders are created on disk, as the lookups above took time.
    guard.check();
    const directory = await claimFolder(
      this.organizationRoot(organizationId),
      folderOwner(scope),
      platform,
    ).catch(unavailable);
    const placement = { ...handle, directory, assertCurrent: guard.check };
    if (registered === null) {
      // Registers under the computed handle even if another one was remembered, since the
      // catalogue no longer knows that one. The handle it returns is the one that counts.
      const request = { ...placement, workspaceHandleId: ownHandle, displayName: PRIVATE_PROJECT_FOLDER };
      return { workspaceHandleId: await catalogue.register(request), directory };
    }
    // Reached when the registered folder is gone. If it was recreated at the same path, the entry
    // still fits. If the organization was renamed from "Acme" to "Acme Labs" meanwhile, the
    // claimed path differs, and the entry moves there under its old handle.
    if (directory !== registered) {
      await catalogue.relocate({
        ...placement,
        expectedRevision: (await catalogue.describe(handle)).revision,
      });
    }
    return { workspaceHandleId, directory };
  }

  #accessTo(organizationId: string): DeviceAccess | null {
    const { access } = this.#options.localData;
    // Null when nobody is signed in or another organization is active. The requested ID is
    // lowercased for the comparison.
    return access?.scope.organizationId === organizationId.toLowerCase() ? access : null;
  }
}

/**
 * Returning `never` lets this serve as a `catch` handler without changing the type of the
 * promise's result.
 */
function unavailable(cause: unknown): never {
  throw new PrivateProjectFolderError('unavailable', { cause });
}
