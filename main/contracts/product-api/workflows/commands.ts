/*
 * Parses the commands that change a workflow; `kind` selects the fields, and each command states
 * the revisions that it expects to find.
 */
import {
  nullable,
  oneOf,
  openText,
  parseId,
  parsePositiveRevision,
  text,
  variants,
} from '../primitives/index.ts';
import { WORKFLOW_ROLES } from './views.ts';

/**
 * Shared by the two commands that expect the workflow's own revision; deleting a task names the
 * graph's and the task's instead.
 */
const versioned = { workflowId: parseId, expectedRevision: parsePositiveRevision };

export const parseWorkflowCommand = variants('workflow command', {
  delete_task: {
    workflowId: parseId,
    taskId: parseId,
    expectedGraphRevision: parsePositiveRevision,
    expectedTaskRevision: parsePositiveRevision,
  },
  /** Without a role the member leaves the workflow. */
  replace_member: { ...versioned, memberUserId: parseId, role: nullable(oneOf(WORKFLOW_ROLES)) },
  update: { ...versioned, title: text(256), description: openText(32_768) },
});
export type WorkflowCommand = ReturnType<typeof parseWorkflowCommand>;
