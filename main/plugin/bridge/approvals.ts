import { randomUUID } from 'node:crypto';
import {
  notAllowedMessage,
  ToolApprovalResponseSchema,
  type ToolApprovalProtocolRequest,
  type ToolApprovalWaitRequest,
} from '../../contracts/agents/approval-requests.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { backoffDelay, sleep } from '../../support/wait.ts';
import { isLostConnection, type Pause } from './client.ts';

const FIRST_RETRY_MS = 250;
const MAX_RETRY_MS = 5000;
const CLOSE_TIMEOUT_MS = 10_000;

/**
 * Resolves when the member allowed the call. A repeated request attaches to the same approval, so a lost
 * connection neither loses a decision nor asks for a second one.
 */
export async function observeToolApproval(
  approval: ToolApprovalWaitRequest,
  signal: AbortSignal,
  request: (request: ToolApprovalProtocolRequest, signal: AbortSignal) => Promise<unknown>,
  pause: Pause = sleep,
): Promise<void> {
  async function send(message: ToolApprovalProtocolRequest) {
    for (let failures = 1; ; failures += 1) {
      signal.throwIfAborted();
      try {
        return ToolApprovalResponseSchema.parse(await request(message, signal));
      } catch (error) {
        signal.throwIfAborted();
        if (!isLostConnection(error)) throw error;
        await pause(backoffDelay(failures, FIRST_RETRY_MS, MAX_RETRY_MS), signal);
      }
    }
  }

  const invocationId = randomUUID();
  const registered = await send({ ...approval, action: 'approval.ensure', invocationId });
  const call = {
    invocationId,
    sessionId: approval.sessionId,
    callId: approval.callId,
    handle: registered.handle,
  };
  let { state } = registered;
  try {
    while (state === 'pending') {
      const observed = await send({ action: 'approval.observe', ...call });
      if (observed.handle !== call.handle) throw new Error('Approval identity changed during observation.');
      ({ state } = observed);
    }
    if (state !== 'allowed') throw new Error(notAllowedMessage(state));
    signal.throwIfAborted();
  } finally {
    const action = state === 'pending' || signal.aborted ? 'approval.cancel' : 'approval.release';
    // If this is lost, the main process drops the record with the chat's other approvals.
    await request({ action, ...call }, deadlineSignal(CLOSE_TIMEOUT_MS)).catch(() => undefined);
  }
}
