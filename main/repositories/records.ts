/** The records that rows of the cloud become, and the ways there, for whoever reads rows from elsewhere. */
export {
  libraryBranchColumns,
  libraryShareMapper,
  type LibraryBranch,
  type LibraryShare,
} from './mappers/library.ts';
export type { MembershipRecord, OrganizationRecord, ProfileRecord } from './mappers/organization.ts';
export type { RowKit } from './mappers/row-kit.ts';
export {
  mapTask,
  mapTaskComment,
  taskColumns,
  type CommentAttachment,
  type TaskComment,
  type TaskRecord,
} from './mappers/task.ts';
export {
  mapWorkflow,
  mapWorkflowMembership,
  workflowColumns,
  workflowMembershipMapper,
  type WorkflowMembership,
  type WorkflowRecord,
} from './mappers/workflow.ts';
export type { Page, PageRequest } from './shared/paging.ts';
export { column, rowMapper } from './shared/row-mapper.ts';
export {
  isTaskStatus,
  taskRowSchema,
  workflowMembershipRowSchema,
  workflowRowSchema,
} from './shared/row-schemas.ts';
