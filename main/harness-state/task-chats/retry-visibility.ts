import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { SharedRuns } from '../../support/shared-runs.ts';
import type { DeviceStateHarnessSessionBindingStore } from '../bindings/store.ts';

type Store = Pick<DeviceStateHarnessSessionBindingStore, 'taskRetryVisibility' | 'recordTaskRetryVisibility'>;

/** Whether a chat's agent is offered the tool that pauses its task. That costs a cloud read, so it is asked once per run. */
export class TaskRetryVisibility {
  readonly #store: Store;
  readonly #onLookupFailure: (error: unknown) => void;
  readonly #lookups = new SharedRuns<boolean>();

  constructor(store: Store, onLookupFailure: (error: unknown) => void) {
    this.#store = store;
    this.#onLookupFailure = onLookupFailure;
  }

  /** Nothing is remembered for a chat without a run, nor of a lookup that failed. */
  async enabled(
    scope: LocalDataScope,
    sessionId: string,
    launch: string | null,
    lookup: () => Promise<boolean>,
  ): Promise<boolean> {
    const known = launch === null ? null : this.#store.taskRetryVisibility(scope, sessionId);
    if (known && known.launch === launch) return known.enabled;
    return this.#lookups.join(JSON.stringify([scope, sessionId, launch]), async () => {
      let enabled = false;
      try {
        enabled = await lookup();
        if (launch !== null) this.#store.recordTaskRetryVisibility(scope, sessionId, { launch, enabled });
      } catch (error) {
        if (error instanceof CapabilityFailure && error.code === 'session_expired') throw error;
        this.#onLookupFailure(error);
      }
      return enabled;
    });
  }
}
