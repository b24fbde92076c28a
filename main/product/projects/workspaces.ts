/*
 * Passes shared-folder commands on for the current member and lists this device's folders in the
 * form that a task's agent receives. Commands run inside the product context, which must yield an
 * active member before anything is sent. The agent list needs only local access: it asks for the
 * shared folders, pages through the catalogue once for active and once for closed folders, then
 * joins each folder with its shared id, owner and device.
 */
import type { ProductResult } from '../../contracts/product/result.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { SharedWorkspaceCommand } from '../../contracts/workspaces/shared-workspace-commands.ts';
import type { SharedWorkspaceResult } from '../../contracts/workspaces/shared-workspace-results.ts';
import type { WorkspaceRecoverySnapshot } from '../../contracts/workspaces/recovery.ts';
import type {
  HarnessWorkspace,
  HarnessWorkspaceLifecycle,
  ListHarnessWorkspacesRequest,
} from '../../contracts/harness/workspaces.ts';
import type { TaskAgentResources } from '../../contracts/product-api/library/agent-resources.ts';
import type { WorkspaceSelection } from '../../contracts/work-items/execution-preferences.ts';
import type { CloudProductContext } from '../context/context.ts';
import type { ProductLocalData } from '../context/local-data.ts';
import { taskExecutionDevice } from '../../local-data/execution-device.ts';

/**
 * The element type of the optional `workspaces` list, taken from the contract so that the two
 * cannot drift apart.
 */
type AgentWorkspace = NonNullable<TaskAgentResources['workspaces']>[number];

/** The folders that members share with each other. */
export interface SharedWorkspaces {
  execute(command: SharedWorkspaceCommand): Promise<SharedWorkspaceResult>;
  /** How a folder of this device is called on every device; null for a private one. */
  sharedIdOf(workspaceId: string): string | null;
  resolveDependency(received: WorkspaceSelection, locate: boolean): Promise<WorkspaceSelection>;
  subscribeRecovery(listener: (snapshot: WorkspaceRecoverySnapshot) => void): () => void;
}

/** The folders of this device in which chats and agents may work. */
export interface WorkspaceCatalogue {
  list(request: ListHarnessWorkspacesRequest): Promise<readonly HarnessWorkspace[]>;
}

interface WorkspaceServiceOptions {
  readonly context: CloudProductContext;
  readonly localData: ProductLocalData;
  readonly catalogue: WorkspaceCatalogue;
  readonly shared: SharedWorkspaces;
}

/**
 * Up to 10 pages of 100 make 1000 folders for each lifecycle, so both readings together can bring
 * 2000 before the list is cut to 1000.
 */
const PAGE = 100;
const MAX_PAGES = 10;
const MAX_WORKSPACES = 1000;

export class CloudWorkspaceService {
  readonly #options: WorkspaceServiceOptions;

  constructor(options: WorkspaceServiceOptions) {
    this.#options = options;
  }

  subscribeRecovery(listener: (snapshot: WorkspaceRecoverySnapshot) => void): () => void {
    return this.#options.shared.subscribeRecovery(listener);
  }

  executeSharedWorkspace(command: SharedWorkspaceCommand): Promise<ProductResult<SharedWorkspaceResult>> {
    const { context, shared } = this.#options;
    return context.run(async () => {
      // Awaited for its failure alone: when it rejects, the command is not executed.
      await context.active();
      return shared.execute(command);
    });
  }

  /**
   * Runs outside `context.run`, so a failure reaches the caller as a rejected promise and not as a
   * `ProductResult`.
   */
  resolveDependency(received: WorkspaceSelection, locate = false): Promise<WorkspaceSelection> {
    return this.#options.shared.resolveDependency(received, locate);
  }

  /** What a task's agent may be given to work in, open folders first. */
  async listAgentWorkspaces(): Promise<AgentWorkspace[]> {
    const { localData, catalogue, shared } = this.#options;
    const { access } = localData;
    // Without local access there is neither a scope to read nor an account to name as owner, so
    // the answer is empty and neither source is asked.
    if (!access) return [];
    // A failure here is swallowed, because local folders can be listed without it. It is awaited
    // so that `sharedIdOf` below is asked only after the call has settled.
    await shared.execute({ kind: 'list' }).catch(() => undefined);
    // The order decides what the cut below drops: with 700 active and 600 closed folders, all 700
    // active ones and the first 300 closed ones remain.
    const folders = [
      ...(await readAll(catalogue, access.scope, 'active')),
      ...(await readAll(catalogue, access.scope, 'closed')),
    ];
    const owner = access.scope.accountId;
    // Worked out once, so every folder in the list carries the same device.
    const device = taskExecutionDevice(access, new Date().toISOString());
    return folders.slice(0, MAX_WORKSPACES).map((folder): AgentWorkspace => {
      const { id, displayName, color, lifecycle, availability, sharedMemberCount } = folder;
      const sharedId = shared.sharedIdOf(id);
      // `shared_id`, `availability` and `sharedMemberCount` are left out when there is no value,
      // so a reader may test for the key. Spreading false adds nothing.
      return {
        id,
        label: displayName,
        owner_id: owner,
        device_id: device,
        ...(sharedId !== null && { shared_id: sharedId }),
        color,
        lifecycle,
        ...(availability !== undefined && { availability }),
        ...(sharedMemberCount !== undefined && { sharedMemberCount }),
      };
    });
  }
}

/**
 * Collects one lifecycle page by page. Reaching the page limit is no error: the folders read so
 * far are returned.
 */
async function readAll(
  catalogue: WorkspaceCatalogue,
  { organizationId }: LocalDataScope,
  lifecycle: HarnessWorkspaceLifecycle,
): Promise<readonly HarnessWorkspace[]> {
  const folders: HarnessWorkspace[] = [];
  const request = { schemaVersion: 1, organizationId, lifecycle, query: '', limit: PAGE } as const;
  for (let page = 0; page < MAX_PAGES; page += 1) {
    // The last folder collected so far is the cursor; null asks for the first page.
    const beforeWorkspaceId = folders.at(-1)?.id ?? null;
    const found = await catalogue.list({ ...request, beforeWorkspaceId } as ListHarnessWorkspacesRequest);
    folders.push(...found);
    // A short page is the last one. 250 folders take three calls (100, 100, 50), and 200 also take
    // three, since the third has to come back empty.
    if (found.length < PAGE) break;
  }
  return folders;
}
