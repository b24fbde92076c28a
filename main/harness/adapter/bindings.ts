import type { HarnessBindingFilter, HarnessSessionBinding } from '../../contracts/harness/bindings.ts';
import { OpenCodeHarnessError } from '../../contracts/harness/failures.ts';
import { HarnessSessionIdSchema, type HarnessSessionId } from '../../contracts/harness/identifiers.ts';
import { KeyedQueue } from '../../support/serial-queue.ts';
import type { HarnessStatePorts } from '../ports.ts';
import { assertBoundary, assertOrganization } from './guards.ts';

const PAGE_SIZE = 100;

/** The organization's chat bindings. Changes of one chat take turns, so none writes back a stale copy. */
export class ChatBindings {
  readonly organizationId: string;
  readonly #store: HarnessStatePorts['bindings'];
  readonly #writes = new KeyedQueue();

  constructor(organizationId: string, store: HarnessStatePorts['bindings']) {
    this.organizationId = organizationId;
    this.#store = store;
  }

  /** Null for an id that is invalid, unbound or another organization's. */
  async find(sessionId: string): Promise<HarnessSessionBinding | null> {
    const id = HarnessSessionIdSchema.safeParse(sessionId).data;
    const binding = id === undefined ? null : await this.#store.get(id);
    return binding?.organizationId === this.organizationId ? binding : null;
  }

  async require(sessionId: string): Promise<HarnessSessionBinding> {
    const binding = await this.#store.get(HarnessSessionIdSchema.parse(sessionId));
    if (binding?.sessionId !== sessionId) throw new OpenCodeHarnessError('not_found');
    assertOrganization(this, binding);
    if (binding.creationPending) throw new OpenCodeHarnessError('session_creation_pending');
    return binding;
  }

  /** Applies `change` to the binding as it stands now; returning it unchanged saves nothing. */
  update(
    sessionId: string,
    change: (binding: HarnessSessionBinding) => HarnessSessionBinding,
  ): Promise<HarnessSessionBinding> {
    return this.#writes.run(sessionId, async () => {
      const current = await this.require(sessionId);
      const next = change(current);
      if (next !== current) await this.#store.save(next);
      return next;
    });
  }

  /** True for the one caller that removed it. */
  remove(sessionId: HarnessSessionId): Promise<boolean> {
    return this.#writes.run(sessionId, async () => {
      if ((await this.#store.get(sessionId)) === null) return false;
      await this.#store.delete(sessionId);
      return true;
    });
  }

  /** Every binding of the organization, or of one task, the active ones first. */
  async *all(taskId: HarnessBindingFilter['taskId'] = null): AsyncGenerator<HarnessSessionBinding> {
    for (const lifecycle of ['active', 'archived'] as const) {
      for (let cursor: HarnessSessionId | null = null; ;) {
        const page: readonly HarnessSessionBinding[] = await this.#store.list({
          organizationId: this.organizationId as HarnessBindingFilter['organizationId'],
          scope: taskId === null ? 'all' : 'task',
          lifecycle,
          taskId,
          workspaceHandleId: null,
          query: '',
          beforeSessionId: cursor,
          limit: PAGE_SIZE,
        });
        yield* page;
        const last = page.at(-1);
        if (!last || page.length < PAGE_SIZE) break;
        assertBoundary(last.sessionId !== cursor);
        cursor = last.sessionId;
      }
    }
  }
}
