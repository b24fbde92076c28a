import { listAutomationChecks, listTaskRecurrences } from './collaboration/automations.ts';
import { loadTask } from './collaboration/tasks.ts';
import { loadBranch } from './library/branches.ts';
import { loadWorkflowTemplate } from './library/templates.ts';
import * as automations from './product-tools/automations.ts';
import * as reads from './product-tools/task-reads.ts';
import * as writes from './product-tools/task-writes.ts';
import * as workflows from './product-tools/workflows.ts';
import { operationsOver, type RepositoryTransport } from './shared/transport.ts';

export type * from './product-tools/automations.ts';
export type * from './product-tools/task-reads.ts';
export type * from './product-tools/task-writes.ts';
export type { WorkflowAggregate } from './product-tools/workflows.ts';

/** The cloud side of the tools that agents and product services share. */
export class CloudProductMcpRepository {
  readonly #transport: RepositoryTransport;
  readonly #on = operationsOver(() => this.#transport);

  constructor(transport: RepositoryTransport) {
    this.#transport = transport;
  }

  readonly loadWorkflowAggregate = this.#on(workflows.loadWorkflowAggregate);
  readonly workflowRunHistory = this.#on(workflows.workflowRunHistory);
  readonly searchWorkflowRuns = this.#on(workflows.searchWorkflowRuns);
  readonly projectWorkOwners = this.#on(workflows.projectWorkOwners);
  readonly automationRuns = this.#on(workflows.automationRuns);
  readonly workflowBoard = this.#on(workflows.workflowBoard);
  readonly listAutomations = this.#on(listTaskRecurrences);
  readonly listProjectAutomations = this.#on(automations.listProjectAutomations);
  readonly listProjectAutomationChecks = this.#on(automations.listProjectAutomationChecks);
  readonly loadAutomationCheckScript = this.#on(automations.loadAutomationCheckScript);
  readonly setAutomationRunner = this.#on(automations.setAutomationRunner);
  readonly saveAutomation = this.#on(automations.saveAutomation);
  readonly listAutomationChecks = this.#on(listAutomationChecks);
  readonly saveAutomationCheck = this.#on(automations.saveAutomationCheck);
  readonly createTask = this.#on(writes.createTask);
  readonly updateTask = this.#on(writes.updateTask);
  readonly retryTaskIn = this.#on(writes.retryTaskIn);
  readonly completeTaskRun = this.#on(writes.completeTaskRun);
  readonly setTaskStatus = this.#on(writes.setTaskStatus);
  readonly skipTask = this.#on(writes.skipTask);
  readonly addTaskComment = this.#on(writes.addTaskComment);
  readonly listTasks = this.#on(reads.listTasks);
  readonly loadTask = this.#on(loadTask);
  readonly memberNames = this.#on(reads.memberNames);
  readonly listTaskComments = this.#on(reads.listTaskComments);
  readonly inspectOperation = this.#on(reads.inspectOperation);
  readonly taskToolContext = this.#on(reads.taskToolContext);
  readonly loadLibraryBranch = this.#on(loadBranch);
  readonly loadWorkflowTemplate = this.#on(loadWorkflowTemplate);
}
