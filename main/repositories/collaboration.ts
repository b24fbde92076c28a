import * as automations from './collaboration/automations.ts';
import * as comments from './collaboration/comments.ts';
import * as definitions from './collaboration/task-definitions.ts';
import * as lists from './collaboration/task-lists.ts';
import * as reopening from './collaboration/task-reopening.ts';
import * as runs from './collaboration/task-runs.ts';
import * as tasks from './collaboration/tasks.ts';
import * as graph from './collaboration/workflow-graph.ts';
import * as workflows from './collaboration/workflows.ts';
import * as workspaces from './collaboration/workspaces.ts';
import { operationsOver, type RepositoryTransport } from './shared/transport.ts';

export type * from './collaboration/automations.ts';
export type {
  AttachmentRequest,
  CommentAttachmentReservation,
  NewComment,
  ReservedAttachment,
} from './collaboration/comments.ts';
export type { TaskDefinitionSave, TaskDefinitionSaveResult } from './collaboration/task-definitions.ts';
export { NO_DUE_DATE, type SharedTaskQuery, type TaskListQuery } from './collaboration/task-lists.ts';
export type { CascadeReopenPreview, TaskReopening } from './collaboration/task-reopening.ts';
export type * from './collaboration/task-runs.ts';
export type * from './collaboration/tasks.ts';
export type * from './collaboration/workflow-graph.ts';
export type * from './collaboration/workflows.ts';
export type * from './collaboration/workspaces.ts';

/** Tasks, workflows, their automations, comments and shared folders. */
export class CollaborationRepository {
  readonly #transport: RepositoryTransport;
  readonly #on = operationsOver(() => this.#transport);

  constructor(transport: RepositoryTransport) {
    this.#transport = transport;
  }

  readonly listTasks = this.#on(lists.listTasks);
  readonly listSharedTasks = this.#on(lists.listSharedTasks);
  readonly loadTask = this.#on(tasks.loadTask);
  readonly createTask = this.#on(tasks.createTask);
  readonly saveTaskDefinition = this.#on(definitions.saveTaskDefinition);
  readonly updateTask = this.#on(tasks.updateTask);
  readonly updateTaskGraph = this.#on(tasks.updateTaskGraph);
  readonly reassignTask = this.#on(tasks.reassignTask);
  readonly setTaskArchived = this.#on(tasks.setTaskArchived);
  readonly setTaskStatus = this.#on(tasks.setTaskStatus);
  readonly previewCascadeReopen = this.#on(reopening.previewCascadeReopen);
  readonly reopenTask = this.#on(reopening.reopenTask);
  readonly eligibleTaskShareMembers = this.#on(tasks.eligibleTaskShareMembers);
  readonly resolveTaskShare = this.#on(tasks.resolveTaskShare);
  readonly loadTaskRetryRemaining = this.#on(tasks.loadTaskRetryRemaining);
  readonly reduceTaskRetries = this.#on(tasks.reduceTaskRetries);
  readonly listDueTaskAgents = this.#on(runs.listDueTaskAgents);
  readonly claimTaskAgent = this.#on(runs.claimTaskAgent);
  readonly taskAgentClaimCurrent = this.#on(runs.taskAgentClaimCurrent);
  readonly finishTaskAgentLaunch = this.#on(runs.finishTaskAgentLaunch);
  readonly observeTaskRun = this.#on(runs.observeTaskRun);
  readonly taskAgentSessionCurrent = this.#on(runs.taskAgentSessionCurrent);
  readonly recoverTaskRunObservation = this.#on(runs.recoverTaskRunObservation);
  readonly reportTaskAttention = this.#on(runs.reportTaskAttention);
  readonly publishTaskAgentReply = this.#on(runs.publishTaskAgentReply);
  readonly holdTaskAgentClosingReply = this.#on(runs.holdTaskAgentClosingReply);
  readonly releaseTaskAgentClosingReply = this.#on(runs.releaseTaskAgentClosingReply);
  readonly finalizeTaskRun = this.#on(runs.finalizeTaskRun);
  readonly confirmTaskRunStopped = this.#on(runs.confirmTaskRunStopped);
  readonly cancelTaskRetry = this.#on(runs.cancelTaskRetry);
  readonly resumeTaskRetry = this.#on(runs.resumeTaskRetry);
  readonly resumeTaskAgentRun = this.#on(runs.resumeTaskAgentRun);
  readonly resetTaskAgent = this.#on(runs.resetTaskAgent);
  readonly completeTaskAfterAgentTurn = this.#on(runs.completeTaskAfterAgentTurn);
  readonly submitOrReplaceReview = this.#on(runs.submitOrReplaceReview);
  readonly loadTaskComment = this.#on(comments.loadTaskComment);
  readonly listTaskComments = this.#on(comments.listTaskComments);
  readonly reserveCommentAttachment = this.#on(comments.reserveCommentAttachment);
  readonly uploadCommentAttachment = this.#on(comments.uploadCommentAttachment);
  readonly addComment = this.#on(comments.addComment);
  readonly createCommentAttachmentDownloadUrl = this.#on(comments.createCommentAttachmentDownloadUrl);
  readonly removeCommentAttachment = this.#on(comments.removeCommentAttachment);
  readonly listWorkflowSummaries = this.#on(workflows.listWorkflowSummaries);
  readonly loadWorkflowListTasks = this.#on(workflows.loadWorkflowListTasks);
  readonly listWorkflows = this.#on(workflows.listWorkflows);
  readonly loadWorkflow = this.#on(workflows.loadWorkflow);
  readonly createWorkflow = this.#on(workflows.createWorkflow);
  readonly updateWorkflow = this.#on(workflows.updateWorkflow);
  readonly replaceWorkflowMember = this.#on(workflows.replaceWorkflowMember);
  readonly replaceWorkflowMembers = this.#on(workflows.replaceWorkflowMembers);
  readonly changeWorkflowLifecycle = this.#on(workflows.changeWorkflowLifecycle);
  readonly setWorkflowArchived = this.#on(workflows.setWorkflowArchived);
  readonly setWorkflowCompleted = this.#on(workflows.setWorkflowCompleted);
  readonly updateWorkflowGraph = this.#on(graph.updateWorkflowGraph);
  readonly deleteWorkflowTask = this.#on(graph.deleteWorkflowTask);
  readonly workspaceInvitationRecipients = this.#on(workspaces.workspaceInvitationRecipients);
  readonly inviteWorkspace = this.#on(workspaces.inviteWorkspace);
  readonly listWorkspaceInvitations = this.#on(workspaces.listWorkspaceInvitations);
  readonly resolveWorkspaceInvitation = this.#on(workspaces.resolveWorkspaceInvitation);
  readonly listCompanyWorkspaces = this.#on(workspaces.listCompanyWorkspaces);
  readonly proposeCompanyWorkspace = this.#on(workspaces.proposeCompanyWorkspace);
  readonly listWorkspaceProposals = this.#on(workspaces.listWorkspaceProposals);
  readonly reviewWorkspaceProposal = this.#on(workspaces.reviewWorkspaceProposal);
  readonly updateCompanyWorkspace = this.#on(workspaces.updateCompanyWorkspace);
  readonly listSharedWorkspaceDiscoveryHints = this.#on(workspaces.listSharedWorkspaceDiscoveryHints);
  readonly saveSharedWorkspaceDiscoveryHint = this.#on(workspaces.saveSharedWorkspaceDiscoveryHint);
  readonly listSharedWorkspaceCloudLocations = this.#on(workspaces.listSharedWorkspaceCloudLocations);
  readonly saveSharedWorkspaceCloudLocation = this.#on(workspaces.saveSharedWorkspaceCloudLocation);
  readonly sharedWorkspaceCommand = this.#on(workspaces.sharedWorkspaceCommand);
  readonly listTaskRecurrences = this.#on(automations.listTaskRecurrences);
  readonly listAutomationChecks = this.#on(automations.listAutomationChecks);
  readonly saveTaskRecurrence = this.#on(automations.saveTaskRecurrence);
  readonly decideAutomation = this.#on(automations.decideAutomation);
  readonly automationRunnerApprovalMode = this.#on(automations.automationRunnerApprovalMode);
  readonly previewAutomationCheck = this.#on(automations.previewAutomationCheck);
  readonly recordAutomationCheck = this.#on(automations.recordAutomationCheck);
  readonly admitTemplateAutomationInstance = this.#on(automations.admitTemplateAutomationInstance);
  readonly admitTemplateAutomationEvent = this.#on(automations.admitTemplateAutomationEvent);
  readonly recordAutomationEventCheck = this.#on(automations.recordAutomationEventCheck);
}
