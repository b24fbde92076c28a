import { assertLive, type ChatCall } from '../call.ts';
import type { ApprovalRequest, NewApprovalRequest } from '../ports.ts';

/** Hands one step of the approval protocol to the harness, where the member's card waits. */
export async function relayApproval(call: ChatCall, request: ApprovalRequest): Promise<unknown> {
  const opens = request.action === 'approval.wait' || request.action === 'approval.ensure';
  const forwarded = opens ? await withOwnFacts(call, request) : request;
  call.signal.throwIfAborted();
  const answer = await call.ports.approval(call.scope, forwarded, call.signal);
  await assertLive(call);
  return answer;
}

/** A card only shows facts that the desktop worked out itself, never those that came with the request. */
async function withOwnFacts(
  { ports, scope, signal }: ChatCall,
  { automation: _automation, project: _project, task: _task, ...request }: NewApprovalRequest,
): Promise<NewApprovalRequest> {
  const [automation, project, task] = await Promise.all([
    Promise.try(() => ports.automationApprovalFacts(scope, request, signal)).catch(() => null),
    Promise.try(() => ports.projectApprovalFacts(scope, request, signal)).catch(() => null),
    Promise.try(() => ports.taskApprovalFacts(scope, request, signal)).catch(() => null),
  ]);
  return {
    ...request,
    ...(automation && { automation }),
    ...(project && { project }),
    ...(task && { task }),
  };
}
