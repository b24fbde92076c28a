import type { ChatErrorName } from '../contracts/ipc/error-names.ts';
import { scopesEqual, type LocalDataScope } from '../contracts/cloud/local-data.ts';
import { blockingQuotas, mergeQuotaSnapshot } from '../contracts/usage/blocking.ts';
import type { UsageQuotaSnapshot } from '../contracts/usage/quota.ts';

const SNAPSHOT_REUSE_MS = 30_000;

export class QuotaAdmissionError extends Error {
  override readonly name = 'QuotaAdmissionError' satisfies ChatErrorName;
}

export class QuotaUnavailableError extends Error {
  override readonly name = 'QuotaUnavailableError' satisfies ChatErrorName;

  constructor(options: ErrorOptions) {
    super("Usage couldn't be checked. Refresh usage and try again.", options);
  }
}

interface QuotaBinding {
  readonly scope: LocalDataScope;
  readonly load: () => Promise<UsageQuotaSnapshot>;
  /** Whether the policy that this desktop holds sets weekly allowances. */
  readonly hasAllowances: boolean;
  /** Snapshots of an older policy are ignored. */
  readonly policyRevision: number;
  /** Models on the member's own plan, which never pass the gateway. */
  readonly unmeteredModelIds: readonly string[];
}

/** The member's weekly allowances as the backend and the gateway last reported them. Nothing is counted here. */
export class DesktopUsageQuotas {
  readonly #now: () => number;
  #binding: QuotaBinding | undefined;
  #snapshot: UsageQuotaSnapshot | undefined;
  #updatedAt = 0;
  #loading: Promise<UsageQuotaSnapshot | undefined> | undefined;

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  get snapshot(): UsageQuotaSnapshot | undefined {
    return this.#snapshot;
  }

  configure(binding: QuotaBinding): void {
    const stillValid =
      this.matches(binding.scope) &&
      binding.hasAllowances &&
      (this.#snapshot?.policyRevision ?? 0) >= binding.policyRevision;
    if (!stillValid) this.clear();
    this.#loading = undefined;
    this.#binding = binding;
  }

  matches(scope: LocalDataScope): boolean {
    return scopesEqual(this.#binding?.scope ?? null, scope);
  }

  clear(): void {
    this.#binding = undefined;
    this.#snapshot = undefined;
    this.#loading = undefined;
    this.#updatedAt = 0;
  }

  accept(snapshot: UsageQuotaSnapshot): void {
    if (!this.matches({ accountId: snapshot.userId, organizationId: snapshot.organizationId })) return;
    if (snapshot.policyRevision < (this.#binding?.policyRevision ?? 0)) return;
    this.#snapshot = mergeQuotaSnapshot(this.#snapshot, snapshot);
    this.#updatedAt = this.#now();
  }

  /** Concurrent callers share one load, forced or not. */
  async refresh(force = false): Promise<UsageQuotaSnapshot | undefined> {
    const binding = this.#binding;
    // The gateway can report an allowance before the policy that sets it arrives, and it may be lifted as early.
    if (!binding || !(binding.hasAllowances || this.#snapshot?.meters.length)) return this.#snapshot;
    if (this.#loading) return this.#loading;
    if (!force && this.#isRecent()) return this.#snapshot;
    const loading = binding
      .load()
      .then((snapshot) => {
        if (this.#binding === binding) this.accept(snapshot);
        return this.#snapshot;
      })
      .finally(() => {
        if (this.#loading === loading) this.#loading = undefined;
      });
    this.#loading = loading;
    return loading;
  }

  /** `recovery` marks a message that only continues an answer which a quota cut short. */
  async assertMessageAllowed(modelId: string, recovery = false): Promise<void> {
    if (this.#binding?.unmeteredModelIds.includes(modelId)) return;
    const snapshot = await this.refresh(true).catch((cause: unknown) => {
      throw new QuotaUnavailableError({ cause });
    });
    if (blockingQuotas(snapshot, modelId, recovery ? 'inference' : 'message', this.#now()).length > 0) {
      throw new QuotaAdmissionError(
        'The weekly usage limit has been reached. The note above the message box shows when it resets.',
      );
    }
  }

  assertInferenceAllowed(modelId: string): void {
    if (blockingQuotas(this.#snapshot, modelId, 'inference', this.#now()).length > 0) {
      throw new QuotaAdmissionError('Usage allowance reached');
    }
  }

  #isRecent(): boolean {
    const now = this.#now();
    return (
      this.#snapshot !== undefined &&
      now - this.#updatedAt < SNAPSHOT_REUSE_MS &&
      Date.parse(this.#snapshot.resetsAt) > now
    );
  }
}
