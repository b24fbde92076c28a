/*
 * Reads what is needed to make a task or a workflow from a template: the choices on offer, the
 * member's input and the result. The two inputs spread the same source fields, which name the
 * template together with the revision and content hash that the member expects it to have. The
 * result reports the source's revision and hash too, next to the record that was made.
 */
import { parsePersonView } from '../people/people.ts';
import {
  ProductContractError,
  distinct,
  list,
  named,
  nullableDate,
  nullableId,
  nullableTimestamp,
  oneOf,
  openText,
  optional,
  parseContentHash,
  parseId,
  parsePositiveRevision,
  parseTemplateJsonObject,
  parseUuid,
  record,
  text,
  type Field,
} from '../primitives/index.ts';
import { MAX_TEMPLATE_TITLE_LENGTH, MAX_TEMPLATE_TASKS } from './editors.ts';
import { parseTemplateVariableValues } from './variables.ts';

const MAX_CHOICES = 500;
/**
 * One length rule for all titles here; the uses wrap it in named so that an error says which title
 * failed.
 */
const title = text(MAX_TEMPLATE_TITLE_LENGTH);

export const parseTemplateTargetWorkflow = record({
  id: named('workflow id', parseId),
  title: named('workflow title', title),
});
export type TemplateTargetWorkflow = ReturnType<typeof parseTemplateTargetWorkflow>;

/** What a member chooses from when a template becomes a task or a workflow. */
export const parseTemplateMaterializationContext = record({
  organizationMembers: named('organization members', list(parsePersonView, MAX_CHOICES)),
  targetWorkflows: named('target workflows', list(parseTemplateTargetWorkflow, MAX_CHOICES)),
  currentUser: parsePersonView,
});
export type TemplateMaterializationContext = ReturnType<typeof parseTemplateMaterializationContext>;

/** The template as the member saw it, and what they gave for it. */
const source = {
  projectId: optional(parseUuid),
  variableValues: optional(parseTemplateVariableValues),
  templateId: parseId,
  branchId: parseId,
  expectedRevision: parsePositiveRevision,
  expectedContentHash: parseContentHash,
};

/**
 * The target workflow and the reviewer may be null but their keys must be present, whereas
 * projectId and variableValues may be left out.
 */
export const parseTaskTemplateMaterializationInput = record({
  ...source,
  targetWorkflowId: nullableId,
  ownerId: parseId,
  reviewerId: nullableId,
  title: named('task title', title),
  scheduledFor: nullableTimestamp,
  dueOn: nullableDate,
});
export type TaskTemplateMaterializationInput = ReturnType<typeof parseTaskTemplateMaterializationInput>;

export const parseWorkflowTemplateNodeAssignment = record({
  nodeId: parseId,
  ownerId: parseId,
  reviewerId: nullableId,
});
export type WorkflowTemplateNodeAssignment = ReturnType<typeof parseWorkflowTemplateNodeAssignment>;

/**
 * Wraps a list reader and runs it first, so errors about the list or its items come before the one
 * for an empty list. The label is passed on so that those errors still name the field.
 */
function atLeastOne<Item>(message: string, read: Field<readonly Item[]>): Field<readonly Item[]> {
  return (value, label) => {
    const items = read(value, label);
    if (items.length === 0) throw new ProductContractError(message);
    return items;
  };
}

/**
 * The assignment readers nest from the inside out: the list is read under its limit, an empty one
 * is refused, and then node ids are compared. Two entries for one node are refused even if their
 * owners differ, while one owner may take many nodes.
 */
export const parseWorkflowTemplateMaterializationInput = record({
  assignments: named(
    'workflow template assignments',
    distinct(
      'Workflow template assignments must be unique',
      atLeastOne(
        'Workflow template assignments are required',
        list(parseWorkflowTemplateNodeAssignment, MAX_TEMPLATE_TASKS),
      ),
      ({ nodeId }) => nodeId,
    ),
  ),
  ...source,
  title: named('workflow title', title),
  description: named('workflow description', openText(32_768)),
  settings: parseTemplateJsonObject,
});
export type WorkflowTemplateMaterializationInput = ReturnType<
  typeof parseWorkflowTemplateMaterializationInput
>;

/**
 * The kind has to be kept with recordId, since both sorts of record use the same id reader and the
 * id alone does not tell them apart.
 */
export const parseTemplateMaterializationResult = record({
  kind: named('materialization kind', oneOf(['task', 'workflow'])),
  /** The task or workflow that was made. */
  recordId: parseId,
  title: named('materialized title', title),
  sourceBranchId: parseId,
  sourceLineageRootId: parseId,
  sourceRevision: parsePositiveRevision,
  sourceContentHash: parseContentHash,
});
export type TemplateMaterializationResult = ReturnType<typeof parseTemplateMaterializationResult>;
