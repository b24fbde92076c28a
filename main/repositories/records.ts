/** The records that rows of the cloud become, and the ways there, for whoever reads rows from elsewhere. */
export type { MembershipRecord, OrganizationRecord, ProfileRecord } from './mappers/organization.ts';
export {
  mapTask,
  mapTaskComment,
  type CommentAttachment,
  type TaskComment,
  type TaskRecord,
} from './mappers/task.ts';
export {
  mapWorkflow,
  mapWorkflowMembership,
  type WorkflowMembership,
  type WorkflowRecord,
} from './mappers/workflow.ts';
export type { Page, PageRequest } from './shared/paging.ts';
export {
  isTaskStatus,
  TASK_STATUSES,
  taskRowSchema,
  workflowMembershipRowSchema,
  workflowRowSchema,
  type DatabaseTaskStatus,
} from './shared/row-schemas.ts';
