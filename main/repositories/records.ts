/** The records that rows of the cloud become, and the ways there, for whoever reads rows from elsewhere. */
export {
  libraryBranchColumns,
  libraryShareMapper,
  type LibraryBranch,
  type LibraryShare,
} from './mappers/library.ts';
export type { RowKit } from './mappers/row-kit.ts';
export { mapTask, taskColumns, type TaskComment, type TaskRecord } from './mappers/task.ts';
export {
  workflowColumns,
  workflowMembershipMapper,
  type WorkflowMembership,
  type WorkflowRecord,
} from './mappers/workflow.ts';
export type { Page } from './shared/paging.ts';
export { column, rowMapper } from './shared/row-mapper.ts';
export { isTaskStatus } from './shared/row-schemas.ts';
