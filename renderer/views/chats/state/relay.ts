/*
 * Unwraps the replies of the desktop bridge into plain results and limits how many engine calls
 * one `Relay` has open. A reply that rejects becomes a failed `Result`, so callers branch on `ok`.
 * The slot count and the queue belong to one instance.
 */
import type { DesktopApi } from '../../../../bridge/desktop-api.ts';
import type { HarnessAnswer, HarnessRequest } from '../../../../bridge/harness-client.ts';
import type { IpcResult } from '../../../../main/contracts/ipc/envelope.ts';
import type { ProductHarnessRelayOperation } from '../../../../main/contracts/ipc/harness-relay-operations.ts';
import { obstacleIn } from '../../../../main/contracts/product/local-obstacles.ts';
import type { OrganizationId } from '../../../../main/contracts/values/identifiers.ts';
import type { ChatFault } from './failures.ts';

export type Result<Value> =
  | { readonly ok: true; readonly value: Value }
  | { readonly ok: false; readonly code: ChatFault; readonly message?: string };

export type ChatDesktop = Pick<DesktopApi, 'harness' | 'engine' | 'localChats' | 'files'>;

/** The runtime refuses the 33rd call in flight, and the page is not its only caller. */
const MAX_CALLS_IN_FLIGHT = 16;

/** Never throws: while the runtime shuts down, its channels reject instead of answering. */
export async function resultOf<Value>(reply: Promise<IpcResult<Value>>): Promise<Result<Value>> {
  try {
    const answer = await reply;
    if (answer.ok) return { ok: true, value: answer.value };
    const { code, message } = answer.error;
    // An obstacle recognised in the message is more exact than the envelope's code and takes its
    // place.
    return { ok: false, code: obstacleIn(message) ?? code, message };
  } catch {
    return { ok: false, code: 'harness-unavailable' };
  }
}

/** The page's calls to the agent engine, for one organization. */
export class Relay {
  readonly desktop: ChatDesktop;
  readonly organizationId: OrganizationId;
  readonly #waiting: (() => void)[] = [];
  #inFlight = 0;

  constructor(desktop: ChatDesktop, organizationId: string) {
    this.desktop = desktop;
    this.organizationId = organizationId as OrganizationId;
  }

  async call<Name extends ProductHarnessRelayOperation>(
    name: Name,
    request: HarnessRequest<Name>,
  ): Promise<Result<HarnessAnswer<Name>>> {
    // With 16 calls open, the 17th does not count itself: it waits for a slot that is already
    // counted.
    if (this.#inFlight < MAX_CALLS_IN_FLIGHT) this.#inFlight += 1;
    else await new Promise<void>((resolve) => this.#waiting.push(resolve));
    const result = await resultOf(this.desktop.harness[name](request));
    // The slot goes straight to the call that has waited longest, and the count stays at 16.
    // Lowering it first would let a new call in beside the woken one.
    const next = this.#waiting.shift();
    if (next) next();
    else this.#inFlight -= 1;
    return result;
  }
}
