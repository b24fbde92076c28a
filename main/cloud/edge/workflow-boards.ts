import { WorkflowBoardRequestSchema, type WorkflowBoardRequest } from '../../contracts/boards/requests.ts';
import { WorkflowBoardResponseSchema, type WorkflowBoardResponse } from '../../contracts/boards/responses.ts';
import type { CloudTransport } from '../transport.ts';

export interface WorkflowBoardCall {
  readonly organizationId: string;
  readonly request: WorkflowBoardRequest;
  /** Of a change: sent again with the same key, it is made only once. */
  readonly commandKey?: string | undefined;
  /** Whoever else is signed in by then is refused. */
  readonly expectedActorUserId?: string | undefined;
}

/** Every read and change of a workflow board is one procedure of the backend. */
export class WorkflowBoardsRepository {
  readonly #transport: CloudTransport;

  constructor(transport: CloudTransport) {
    this.#transport = transport;
  }

  async request(call: WorkflowBoardCall, signal?: AbortSignal): Promise<WorkflowBoardResponse> {
    const { organizationId, request, commandKey, expectedActorUserId } = call;
    const input = {
      target_organization_id: organizationId,
      request: WorkflowBoardRequestSchema.parse(request),
      ...(commandKey !== undefined && { command_key: commandKey }),
      ...(expectedActorUserId !== undefined && { expected_actor_user_id: expectedActorUserId }),
    };
    return WorkflowBoardResponseSchema.parse(
      await this.#transport.rpc('workflow_board_request', input, signal),
    );
  }
}
