/*
 * Turns workspace requests into checked directories and remembers, for each organization, those
 * met during this run. Directories come from two places: the catalogue, for workspaces that were
 * registered, and a tree below the default root, which is created on demand. Resolving a folder
 * adds it to the organization's set, and approvedRoots merges that set with the catalogue's list.
 * A workspace that cannot be found or reached fails as not_found; a folder whose canonical path
 * differs from the expected one fails as invalid_resource.
 */
import { mkdir, stat } from 'node:fs/promises';
import path from 'node:path';
import { GeneralChatWorkspaceSchema, type GeneralChatWorkspace } from '../../contracts/harness/bindings.ts';
import type { OpaqueWorkspaceHandleId } from '../../contracts/harness/identifiers.ts';
import type { PrivateLocation } from '../../contracts/harness/private-records.ts';
import { compareKeys } from '../../support/canonical-json.ts';
import { driveAnswers } from '../../support/drive-answers.ts';
import { PRIVATE_FOLDER_MODE } from '../../support/private-file.ts';
import type { DeviceStateHarnessWorkspaceCatalogue } from './catalogue.ts';
import { canonicalDirectory, parseId, safeNonRootAbsolutePath } from './local-files.ts';
import { HarnessResourceRegistryError } from './registry-error.ts';

export interface WorkspaceRegistration {
  readonly organizationId: string;
  readonly directory: string;
  /**
   * Goes to the catalogue with the request and also keeps the directory out of this run's set,
   * until a later resolve adds it.
   */
  readonly deferSave?: boolean;
  readonly assertCurrent?: () => void;
}

export interface WorkspaceRequest {
  readonly organizationId: string;
  /** Null for the organization's default workspace. */
  readonly workspaceHandleId: string | null;
}

export interface GeneralWorkspaceRequest {
  readonly organizationId: string;
  readonly accountId: string;
  readonly generalWorkspace: GeneralChatWorkspace;
}

/** The folders in which agents may work: the member's workspaces, and those that the runtime owns. */
export class WorkspaceFolders {
  readonly #defaultRoot: string;
  readonly #catalogue: DeviceStateHarnessWorkspaceCatalogue;
  /** The folders met during this run, by organization. */
  readonly #roots = new Map<string, Set<string>>();

  constructor(defaultRoot: string, catalogue: DeviceStateHarnessWorkspaceCatalogue) {
    this.#defaultRoot = safeNonRootAbsolutePath(defaultRoot);
    this.#catalogue = catalogue;
  }

  /** The same set until the organization is cleared. */
  rootsOf(organizationId: string): ReadonlySet<string> {
    // This is the live set, so folders approved later appear in it. After clear, a set handed out
    // earlier no longer grows.
    return this.#rootsOf(organizationId);
  }

  async register(request: WorkspaceRegistration): Promise<OpaqueWorkspaceHandleId> {
    const organizationId = parseId(request.organizationId);
    const directory = await canonicalDirectory(request.directory);
    // The parsed id and the canonical directory come after the spread, so they replace the raw
    // values of the request.
    const handle = await this.#catalogue.register({ ...request, organizationId, directory });
    if (!request.deferSave) this.#rootsOf(organizationId).add(directory);
    return handle;
  }

  async resolve({ workspaceHandleId, ...request }: WorkspaceRequest): Promise<PrivateLocation> {
    const organizationId = parseId(request.organizationId);
    // The default workspace is the organization's own folder, created if needed. The result
    // carries no workspace id.
    if (workspaceHandleId === null) return { directory: await this.#ownFolder(organizationId, []) };
    const directory = await this.#catalogue
      .resolve({ organizationId, workspaceHandleId })
      .catch((cause: unknown) => {
        throw new HarnessResourceRegistryError('not_found', cause);
      });
    // The drive is asked first, so stat is not even started on one that does not answer. A failing
    // stat counts as a missing folder.
    const isThere = (await driveAnswers(directory)) && (await stat(directory).catch(() => null));
    if (!isThere) throw new HarnessResourceRegistryError('not_found');
    // Has to pass before the folder joins the approved set; a path that now leads elsewhere
    // through a link is refused here.
    await assertCanonical(directory);
    this.#rootsOf(organizationId).add(directory);
    return { directory, workspaceId: workspaceHandleId };
  }

  async resolveGeneral(request: GeneralWorkspaceRequest): Promise<PrivateLocation> {
    const directory = await this.#ownFolder(parseId(request.organizationId), generalSegments(request));
    return { directory, generalWorkspace: request.generalWorkspace };
  }

  /** Creates nothing. */
  async hasGeneral(request: GeneralWorkspaceRequest): Promise<boolean> {
    // Stands outside the try, so a malformed request rejects instead of reading as "no such
    // workspace".
    const segments = [parseId(request.organizationId), ...generalSegments(request)];
    try {
      await assertCanonical(path.join(await canonicalDirectory(this.#defaultRoot), ...segments));
      return true;
    } catch {
      return false;
    }
  }

  async approvedRoots(organization: string): Promise<readonly string[]> {
    const organizationId = parseId(organization);
    // Called for its effect: it creates the organization's folder and adds it to the set, so the
    // list is not empty even when the catalogue fails.
    await this.#ownFolder(organizationId, []);
    const catalogued = await this.#catalogue.roots(organizationId).catch(() => []);
    const roots = new Set([...this.#rootsOf(organizationId), ...catalogued]);
    // Sorted so that the result does not depend on the order in which folders were met.
    return Object.freeze([...roots].toSorted(compareKeys));
  }

  clear(organizationId: string): void {
    this.#roots.delete(organizationId);
  }

  /** Each step is checked by itself, so that a link planted on the way is refused and never followed. */
  async #ownFolder(organizationId: string, segments: readonly string[]): Promise<string> {
    await mkdir(this.#defaultRoot, { recursive: true, mode: PRIVATE_FOLDER_MODE });
    // Children are built on the canonical root. Otherwise a default root that is itself reached
    // through a link would fail the comparison in ensureChild.
    let folder = await ensureChild(await canonicalDirectory(this.#defaultRoot), organizationId);
    this.#rootsOf(organizationId).add(folder);
    for (const segment of segments) folder = await ensureChild(folder, segment);
    // With segments, both the organization's folder and the deepest one are approved, but not
    // those between them. Without segments this adds the same path again, which changes nothing.
    this.#rootsOf(organizationId).add(folder);
    return folder;
  }

  #rootsOf(organizationId: string): Set<string> {
    const roots = this.#roots.get(organizationId) ?? new Set();
    this.#roots.set(organizationId, roots);
    return roots;
  }
}

function generalSegments({ accountId, generalWorkspace }: GeneralWorkspaceRequest): string[] {
  const { data } = GeneralChatWorkspaceSchema.safeParse(generalWorkspace);
  if (!data) throw new HarnessResourceRegistryError('invalid_resource');
  return ['accounts', parseId(accountId), data.kind, data.id];
}

/**
 * The parent has to be canonical already. A recursive mkdir also accepts an existing link to a
 * directory, so the check after it is what refuses one.
 */
async function ensureChild(parent: string, name: string): Promise<string> {
  const folder = path.join(parent, name);
  await mkdir(folder, { recursive: true, mode: PRIVATE_FOLDER_MODE });
  await assertCanonical(folder);
  return folder;
}

async function assertCanonical(folder: string): Promise<void> {
  if ((await canonicalDirectory(folder)) !== folder)
    throw new HarnessResourceRegistryError('invalid_resource');
}
