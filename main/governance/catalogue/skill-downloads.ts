import { isPlainRecord } from '../../contracts/values/records.ts';
import { raceSignal, settlesWithin } from '../../support/wait.ts';
import type { SkillLease, SkillPackageResolver, SkillRequest } from './types.ts';

/** Most packages are small. An engine that starts without one has to start again once it is here. */
const DOWNLOAD_PATIENCE_MS = 2000;

interface Download {
  readonly branchId: string;
  readonly isQuick: Promise<boolean>;
  readonly ended: Promise<unknown>;
}

/** Fetches skill packages beside the agents' work, so that only a skill that is here already is waited for. */
export class SkillDownloads {
  readonly #resolver: SkillPackageResolver;
  readonly #running = new Map<string, Download>();

  constructor(resolver: SkillPackageResolver) {
    this.#resolver = resolver;
  }

  get isBusy(): boolean {
    return this.#running.size > 0;
  }

  /** Settles once none of these skills is being downloaded any more, or the time is over. */
  async settle(branchIds: readonly string[], timeoutMilliseconds: number): Promise<void> {
    const running = [...this.#running.values()].filter(({ branchId }) => branchIds.includes(branchId));
    await settlesWithin(Promise.all(running.map(({ ended }) => ended)), timeoutMilliseconds);
  }

  /** Null while the package is on its way, or when it did not come and another attempt may help. */
  async acquire(request: Omit<SkillRequest, 'onDownload'>, signal: AbortSignal): Promise<SkillLease | null> {
    const key = JSON.stringify([
      request.scope,
      request.libraryBranchId,
      request.revision,
      request.packageHash,
    ]);
    const running = this.#running.get(key);
    if (running && !(await raceSignal(running.isQuick, signal))) return null;

    const begun = Promise.withResolvers<null>();
    const lease = this.#resolver.acquire({ ...request, onDownload: () => begun.resolve(null) });
    const abandon = () => void lease.then((late) => late.release()).catch(() => undefined);
    try {
      const installed = await raceSignal(Promise.race([lease, begun.promise]), signal);
      if (installed) return installed;
      const isQuick = settlesWithin(lease, DOWNLOAD_PATIENCE_MS);
      const ended = lease.catch(() => undefined).then(() => this.#running.delete(key));
      this.#running.set(key, { branchId: request.libraryBranchId, isQuick, ended });
      if (await raceSignal(isQuick, signal)) return await lease;
    } catch (error) {
      abandon();
      if (mayPass(error)) return null;
      throw error;
    }
    abandon();
    return null;
  }
}

function mayPass(error: unknown): boolean {
  const context = error instanceof Error && 'context' in error ? error.context : undefined;
  return isPlainRecord(context) && context['mayPass'] === true;
}
