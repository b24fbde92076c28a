import { NEW_WORKSPACE_LOOK } from '../../../../main/contracts/harness/workspace-look.ts';
import { PICKER_FAILURES } from '../../../../main/contracts/ipc/attachments.ts';
import type { HarnessWorkspace } from '../../../../main/contracts/harness/workspaces.ts';
import { Cell } from '../../../data/cell.ts';
import { resultOf, type Relay, type Result } from './relay.ts';

const PAGE_SIZE = 100;
export const MAX_WORKSPACE_NAME_LENGTH = 120;

/** The folders in which chats work, in the member's order with the pinned ones first. */
export class Workspaces {
  readonly state = new Cell<readonly HarnessWorkspace[]>([]);
  readonly #relay: Relay;
  #reads = 0;
  #nextAdded = new AbortController();

  constructor(relay: Relay) {
    this.#relay = relay;
  }

  async reload(): Promise<void> {
    const read = ++this.#reads;
    const all: HarnessWorkspace[] = [];
    for (let more = true; more;) {
      const page = await resultOf(
        this.#relay.desktop.localChats.listWorkspaces({
          ...this.#scope(),
          lifecycle: 'active',
          query: '',
          beforeWorkspaceId: all.at(-1)?.id ?? null,
          limit: PAGE_SIZE,
        }),
      );
      if (!page.ok || read !== this.#reads) return;
      all.push(...page.value);
      more = page.value.length === PAGE_SIZE;
    }
    const pinnedFirst = ({ pinnedAt }: HarnessWorkspace) => (pinnedAt === null ? 1 : 0);
    this.state.set(all.toSorted((a, b) => pinnedFirst(a) - pinnedFirst(b) || a.order - b.order));
  }

  /** Aborted when a folder is added: it settles the refusal of one before it. */
  get nextAdded(): AbortSignal {
    return this.#nextAdded.signal;
  }

  /** Lets the member choose a folder; null when they close the dialog. */
  async add(): Promise<Result<HarnessWorkspace | null>> {
    const added = await this.#choose();
    if (added.ok && added.value) {
      this.#nextAdded.abort();
      this.#nextAdded = new AbortController();
    }
    return added;
  }

  async #choose(): Promise<Result<HarnessWorkspace | null>> {
    const chosen = await resultOf(this.#relay.desktop.files.selectWorkspace());
    if (!chosen.ok) {
      if (chosen.message === PICKER_FAILURES.selection) return { ok: false, code: 'whole-drive' };
      return chosen.message === PICKER_FAILURES.dialog ? { ok: true, value: null } : chosen;
    }
    if (chosen.value === null) return { ok: true, value: null };
    const { workspaceHandleId, displayName } = chosen.value;
    // A folder that was a workspace before comes back as it was.
    await this.reload();
    const known = this.state.get().find(({ id }) => id === workspaceHandleId);
    if (known) return { ok: true, value: known };
    return this.#thenReload(
      this.#relay.call('workspaces.save', {
        ...this.#scope(),
        ...NEW_WORKSPACE_LOOK,
        workspaceHandleId,
        displayName: displayName.slice(0, MAX_WORKSPACE_NAME_LENGTH),
        expectedRevision: null,
      }),
    );
  }

  rename(workspace: HarnessWorkspace, displayName: string) {
    const { color, icon } = workspace;
    return this.#thenReload(
      this.#relay.call('workspaces.save', { ...this.#known(workspace), displayName, color, icon }),
    );
  }

  pin(workspace: HarnessWorkspace, pinned: boolean) {
    return this.#thenReload(this.#relay.call('workspaces.pinned', { ...this.#known(workspace), pinned }));
  }

  /** Before another one, or to the end. */
  move(workspace: HarnessWorkspace, before: HarnessWorkspace | undefined) {
    return this.#thenReload(
      this.#relay.call('workspaces.reorder', {
        ...this.#known(workspace),
        beforeWorkspaceId: before?.id ?? null,
      }),
    );
  }

  close(workspace: HarnessWorkspace) {
    return this.#thenReload(
      this.#relay.call('workspaces.lifecycle', { ...this.#known(workspace), lifecycle: 'closed' }),
    );
  }

  /** Also after a failure: the change may have been made, or refused for a revision that is now out of date. */
  async #thenReload<Value>(change: Promise<Result<Value>>): Promise<Result<Value>> {
    const result = await change;
    await this.reload();
    return result;
  }

  #known({ id, revision }: HarnessWorkspace) {
    return { ...this.#scope(), workspaceHandleId: id, expectedRevision: revision };
  }

  #scope() {
    return { schemaVersion: 1, organizationId: this.#relay.organizationId } as const;
  }
}
