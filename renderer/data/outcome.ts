import type { LocalObstacle } from '../../main/contracts/product/local-obstacles.ts';
import type { MissingEntries, ProductIssue, ProductResult } from '../../main/contracts/product/result.ts';
import type { IpcResult } from '../../main/contracts/ipc/envelope.ts';

/** Why something did not work, in the few kinds that the window tells apart. */
export type Fault = Exclude<ProductIssue, 'saved'> | 'account_changed' | 'proxy_refuses' | LocalObstacle;

export type Outcome<Value> =
  | { readonly ok: true; readonly value: Value; readonly missing?: MissingEntries }
  /** The change was made, but the changed item could not be read back. */
  | { readonly ok: false; readonly fault: 'saved' }
  | { readonly ok: false; readonly fault: Fault; readonly retryable: boolean };

/** Brings the three ways in which a call can fail into one. It never throws. */
export async function settle<Value>(
  reply: Promise<IpcResult<ProductResult<Value>>>,
): Promise<Outcome<Value>> {
  const answer = await settlePlain(reply);
  if (!answer.ok) return answer;
  const result = answer.value;
  if (result.ok) return result;
  if (result.issue === 'saved') return { ok: false, fault: 'saved' };
  return { ok: false, fault: result.issue, retryable: result.retryable };
}

/** The same for the calls that answer a plain value. */
export async function settlePlain<Value>(reply: Promise<IpcResult<Value>>): Promise<Outcome<Value>> {
  try {
    const answer = await reply;
    if (answer.ok) return { ok: true, value: answer.value };
    // The contract refuses it before anything is done, and would refuse it again.
    if (answer.error.code === 'invalid-request') {
      return { ok: false, fault: 'invalid_argument', retryable: false };
    }
    const fault = answer.error.code === 'not-authorized' ? 'account_changed' : 'unavailable';
    return { ok: false, fault, retryable: true };
  } catch {
    // The runtime is shutting down and answers no more.
    return { ok: false, fault: 'cancelled', retryable: false };
  }
}

/** The cloud saw the command and refused it, perhaps because its id was used for other content: the next try needs a new one. */
export function isRefusal(fault: Fault): boolean {
  return fault === 'conflict' || fault === 'invalid_argument' || fault === 'failed_precondition';
}
