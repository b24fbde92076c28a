import type { SessionReadScope } from '../../contracts/agents/approval-requests.ts';
import { coversRead } from './grants.ts';

const MAX_READS = 128;

/** A chat tree's grants between two revocations. */
export interface GrantEpoch {
  readonly reads: SessionReadScope[];
}

/** Where the reads of a turn count that another chat's message began: none that were allowed elsewhere do. */
export function foreignTurnScope(scope: string, promptMessageId: string): string {
  return `${scope} ${promptMessageId}`;
}

/** The reads that the member allowed for a whole chat, by its root chat (the scope). */
export class SessionGrants {
  readonly #epochs = new Map<string, GrantEpoch>();
  readonly #scopes = new Map<string, string>();

  own(sessionId: string, scope: string): void {
    if (sessionId !== scope) this.#scopes.set(sessionId, scope);
  }

  covers(scope: string, read: SessionReadScope | undefined): boolean {
    return coversRead(this.#epochs.get(scope)?.reads ?? [], read);
  }

  /** A card keeps the epoch in which it opened: its late answer cannot undo a revocation since. */
  epoch(scope: string): GrantEpoch {
    const epoch = this.#epochs.get(scope) ?? { reads: [] };
    this.#epochs.set(scope, epoch);
    return epoch;
  }

  isCurrent(scope: string, epoch: GrantEpoch): boolean {
    return this.#epochs.get(scope) === epoch;
  }

  remember({ reads }: GrantEpoch, read: SessionReadScope): void {
    if (reads.push(read) > MAX_READS) reads.shift();
  }

  revoke(sessionId: string): void {
    const scope = this.#scopes.get(sessionId) ?? sessionId;
    for (const known of this.#epochs.keys())
      if (known === scope || known.startsWith(`${scope} `)) this.#epochs.delete(known);
  }

  revokeAll(): void {
    this.#epochs.clear();
  }
}
