import type { PlanCliId } from '../../contracts/ipc/plan-providers.ts';
import type { PlanProvidersView } from '../../contracts/ipc/plan-view.ts';
import { OPAQUE_ID_PATTERN } from '../../contracts/values/text-forms.ts';
import type { PlanLimitStatus } from '../runners/runner.ts';

/** A tool tells one reset time a little differently from report to report. */
const LIMIT_RESET_TOLERANCE_MS = 60_000;
const MAX_ID_LENGTH = 128;

type Reconnect = NonNullable<PlanProvidersView['reconnect']>;
type Limit = NonNullable<PlanProvidersView['limit']>;

/** The latest request to reconnect and the latest limit warning. Each is shown only to the account it arose for. */
export class PlanNotices {
  readonly #limitsHeard = new Map<string, PlanLimitStatus>();
  #reconnect: { readonly owner: string; readonly notice: Reconnect } | null = null;
  #limit: { readonly owner: string; readonly notice: Limit } | null = null;
  #reconnectSequence = 0;
  #limitSequence = 0;

  shownTo(owner: string | undefined): Pick<PlanProvidersView, 'reconnect' | 'limit'> {
    const [reconnect, limit] = [this.#reconnect, this.#limit];
    return {
      reconnect: reconnect && reconnect.owner === owner ? reconnect.notice : null,
      limit: limit && limit.owner === owner ? limit.notice : null,
    };
  }

  askToReconnect(owner: string, { id, reason, sessionId, taskId }: Omit<Reconnect, 'sequence'>): void {
    const sequence = ++this.#reconnectSequence;
    const notice = { id, reason, sessionId: showable(sessionId), taskId: showable(taskId), sequence };
    this.#reconnect = { owner, notice };
  }

  /** False when the member was notified of this step in this window already. */
  warnOfLimit(owner: string, id: PlanCliId, status: PlanLimitStatus): boolean {
    const { window, usedPercent, resetsAtMs, level } = status;
    const key = `${owner}:${id}:${window}`;
    const heard = this.#limitsHeard.get(key);
    if (heard && isSameReset(heard.resetsAtMs, resetsAtMs) && level <= heard.level) return false;
    this.#limitsHeard.set(key, status);
    // Null also for a time that no date can hold.
    const resetsAt = resetsAtMs === null ? null : new Date(resetsAtMs).toJSON();
    this.#limit = { owner, notice: { id, window, usedPercent, resetsAt, sequence: ++this.#limitSequence } };
    return true;
  }

  dismiss(notice: 'reconnect' | 'limit'): void {
    if (notice === 'reconnect') this.#reconnect = null;
    else this.#limit = null;
  }
}

function isSameReset(heard: number | null, now: number | null): boolean {
  return heard === null || now === null ? heard === now : Math.abs(heard - now) < LIMIT_RESET_TOLERANCE_MS;
}

/** The window would refuse the whole view for one id that it cannot take. */
function showable(id: string | null): string | null {
  return id !== null && id.length <= MAX_ID_LENGTH && OPAQUE_ID_PATTERN.test(id) ? id : null;
}
