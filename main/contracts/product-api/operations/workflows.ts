/*
 * Describes the calls on workflows: lists, single views, lifecycle changes, commands, template
 * drafts and history. Requests are parsed into ids, revisions or filters, turned into positional
 * arguments, and answered through a reader, with a serializer where a workflow view or page is
 * returned. Archive, complete and restore share one set of settings and differ only in method
 * name. History is the only optional entry and has a fixed failure for a missing service.
 */
import { MAX_TEMPLATE_EDIT_BYTES } from '../../templates/size.ts';
import { parseWorkflowRunHistory } from '../boards/views.ts';
import { parsePeople } from '../people/people.ts';
import {
  named,
  oneOf,
  openText,
  optional,
  pageRequest,
  parseId,
  parseRevision,
  parseUuid,
  record,
  text,
} from '../primitives/index.ts';
import { parseWorkflowTemplateDraft } from '../templates/editors.ts';
import { parseWorkflowCommand } from '../workflows/commands.ts';
import {
  parseWorkflowLifecycleChange,
  parseWorkflowListTasks,
  parseWorkflowPage,
  parseWorkflowView,
  serializeWorkflowPage,
  serializeWorkflowView,
} from '../workflows/views.ts';
import { operation, optionalOperation } from './operation.ts';
import { unavailableWorkflowHistory } from './unavailable.ts';

const parseWorkflow = record({ workflowId: parseId });
/**
 * Used as a filter by both the task list and the workflow list, so the two accept the same four
 * words.
 */
const parseLifecycle = named('lifecycle', oneOf(['active', 'viewer', 'completed', 'archived']));
/**
 * The revision is read by parseRevision here, not by the positive reader that the task and project
 * calls use; keep the two apart when copying entries.
 */
const parseVersionedWorkflow = record({ workflowId: parseId, expectedRevision: parseRevision });
/**
 * Spread after the method name in archive, complete and restore. A change here alters all three at
 * once.
 */
const lifecycleChange = {
  // The parameter type is spelled out because this function stands outside an operation call and
  // cannot take its type from the payload reader. The const assertion on the array keeps it a pair
  // of string and number instead of a loose array of either.
  args: ({ workflowId, expectedRevision }: { workflowId: string; expectedRevision: number }) =>
    [workflowId, expectedRevision] as const,
  value: parseWorkflowLifecycleChange,
  command: true,
} as const;

export const workflowOperations = {
  'workflows.archive': operation(parseVersionedWorkflow, { method: 'archiveWorkflow', ...lifecycleChange }),
  'workflows.complete': operation(parseVersionedWorkflow, { method: 'completeWorkflow', ...lifecycleChange }),
  'workflows.restore': operation(parseVersionedWorkflow, { method: 'restoreWorkflow', ...lifecycleChange }),
  'workflows.create': operation(record({ title: text(256), description: openText(32_768) }), {
    method: 'createWorkflow',
    // Title and description stay together as one object. The title is read by text and the
    // description by openText, each with its own length limit.
    args: (input) => [input],
    value: parseWorkflowView,
    serialize: serializeWorkflowView,
    command: true,
  }),
  'workflows.eligibleMembers': operation(parseWorkflow, {
    method: 'listWorkflowEligibleMembers',
    args: ({ workflowId }) => [workflowId],
    value: parsePeople,
  }),
  'workflows.execute': operation(record({ command: parseWorkflowCommand }), {
    method: 'executeWorkflow',
    // A command can carry as much as a template edit, so this entry sets the same longest value as
    // the template calls.
    args: ({ command }) => [command],
    value: parseWorkflowView,
    serialize: serializeWorkflowView,
    command: true,
    longest: MAX_TEMPLATE_EDIT_BYTES,
  }),
  'workflows.listTasks': operation(record({ workflowId: parseId, lifecycle: parseLifecycle }), {
    method: 'listWorkflowTasks',
    // Both are required here; the lifecycle is not optional as the project filter of the list is.
    args: ({ workflowId, lifecycle }) => [workflowId, lifecycle],
    value: parseWorkflowListTasks,
  }),
  'workflows.list': operation(
    record({ lifecycle: parseLifecycle, page: pageRequest(100), projectId: optional(parseUuid) }),
    {
      method: 'listWorkflows',
      // Without a project the third argument is omitted, not passed as undefined. A request for
      // active workflows gives ['active', page], and with a project id it gives ['active', page,
      // projectId].
      args: ({ lifecycle, page, projectId }) =>
        projectId === undefined ? [lifecycle, page] : [lifecycle, page, projectId],
      value: parseWorkflowPage,
      serialize: serializeWorkflowPage,
    },
  ),
  'workflows.load': operation(parseWorkflow, {
    method: 'loadWorkflow',
    args: ({ workflowId }) => [workflowId],
    value: parseWorkflowView,
    serialize: serializeWorkflowView,
    longest: MAX_TEMPLATE_EDIT_BYTES,
  }),
  'workflows.loadTemplateDraft': operation(parseWorkflow, {
    method: 'loadWorkflowTemplateDraft',
    args: ({ workflowId }) => [workflowId],
    value: parseWorkflowTemplateDraft,
    longest: MAX_TEMPLATE_EDIT_BYTES,
  }),
  'workflows.saveTemplate': operation(record({ draft: parseWorkflowTemplateDraft }), {
    method: 'saveWorkflowTemplate',
    // The draft reader is also used for loading and for the answer, so one shape goes round the
    // whole edit.
    args: ({ draft }) => [draft],
    value: parseWorkflowTemplateDraft,
    command: true,
    longest: MAX_TEMPLATE_EDIT_BYTES,
  }),
  'workflows.history': optionalOperation(parseWorkflow, {
    method: 'loadWorkflowHistory',
    args: ({ workflowId }) => [workflowId],
    value: parseWorkflowRunHistory,
    // A caller gets a failure with a message here, not an empty history, so it can tell a missing
    // service from an item without runs.
    unserved: () => unavailableWorkflowHistory,
    unservedWhenNull: true,
  }),
};
