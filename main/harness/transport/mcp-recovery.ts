/*
 * Checks the status of a named MCP server in a folder and tries to connect it when the engine says
 * it has failed. Callers with the same folder and name share one promise while an attempt runs. A
 * failed connection also sets a time before which further attempts are refused, and both records
 * use the same key.
 */
import { OpenCodeTransportError } from '../../contracts/harness/failures.ts';
import { BoundedMap } from '../../contracts/values/recent-map.ts';
import { systemClock, type Clock } from '../../support/clock.ts';
import { withEngineDeadline, type EngineClient } from './engine-client.ts';

const FAILURE_HOLD_MS = 30_000;
const MAX_PENDING_ATTEMPTS = 32;
const MAX_REMEMBERED_FAILURES = 256;

type FolderClient = Pick<EngineClient, 'call' | 'directory'>;

/** Reconnects a folder's failed MCP server: one attempt for all who wait, and none soon after one has failed. */
export class OpenCodeMcpRecovery {
  readonly #now: Clock;
  readonly #pending = new Map<string, Promise<void>>();
  readonly #heldUntil = new BoundedMap<string, number>(MAX_REMEMBERED_FAILURES);

  constructor(now: Clock = systemClock) {
    this.#now = now;
  }

  ensure(client: FolderClient, name: string): Promise<void> {
    const key = JSON.stringify([client.directory, name]);
    // Joining comes before the limit check, so a caller can still wait on a running attempt when
    // all 32 places are taken.
    const pending = this.#pending.get(key);
    if (pending) return pending;
    if (this.#pending.size >= MAX_PENDING_ATTEMPTS)
      return Promise.reject(new OpenCodeTransportError('unavailable'));
    // The cleanup runs asynchronously, after the entry has been set below, and on failure as well
    // as success; otherwise a settled promise would be handed out for good.
    const attempt = withEngineDeadline((signal) => this.#attempt(client, name, key, signal)).finally(() =>
      this.#pending.delete(key),
    );
    this.#pending.set(key, attempt);
    return attempt;
  }

  async #attempt(client: FolderClient, name: string, key: string, signal: AbortSignal): Promise<void> {
    // Any status but 'failed', or no entry at all, resolves without connecting, even during a
    // hold.
    if ((await client.call('mcp.status', {}, signal))[name]?.status !== 'failed') return;
    // After a failure at 10,000 ms the hold is 40,000: a call at 39,999 is refused, one at 40,000
    // tries again.
    if ((this.#heldUntil.get(key) ?? -Infinity) > this.#now())
      throw new OpenCodeTransportError('unavailable');
    this.#heldUntil.delete(key);
    try {
      const statuses = await client.call('mcp.connect', { name }, signal);
      if (statuses[name]?.status !== 'connected') throw new OpenCodeTransportError('unavailable');
    } catch (error) {
      this.#heldUntil.set(key, this.#now() + FAILURE_HOLD_MS);
      throw error;
    }
  }
}
