/*
 * Loads the run history of a workflow in the member's active organization, through a read function
 * that the constructor receives.
 */
import type { ProductResult } from '../../contracts/product/result.ts';
import type { WorkflowRunHistory } from '../../contracts/boards/build-overview.ts';
import type { CloudProductContext } from '../context/context.ts';

const WORKFLOW_HISTORY_LIMIT = 100;

type WorkflowHistoryRead = (
  organizationId: string,
  workflowId: string,
  limit: number,
) => Promise<WorkflowRunHistory>;

/** What happened to an item. Only the cloud keeps it. */
export class CloudWorkflowHistoryService {
  readonly #context: CloudProductContext;
  readonly #read: WorkflowHistoryRead;

  constructor(context: CloudProductContext, read: WorkflowHistoryRead) {
    this.#context = context;
    this.#read = read;
  }

  load(workflowId: string): Promise<ProductResult<WorkflowRunHistory>> {
    // The organization is looked up inside the run, so a failure to find it takes the same path as
    // a failed read.
    return this.#context.run(async () => {
      const { organizationId } = await this.#context.active();
      return this.#read(organizationId, workflowId, WORKFLOW_HISTORY_LIMIT);
    });
  }
}
