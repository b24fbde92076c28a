/*
 * Builds the readers for task template and workflow template editors from shared groups of fields.
 * The workflow readers come from one factory that takes a title rule and a step reader. Combining
 * these gives four variants: titles strict or still incomplete, and steps whole or possibly just
 * an id. The exported types derive from the strict variants, so a value read by an incomplete one
 * has the same type but may hold looser titles.
 */
import { workflowUnifiedWorkspace } from '../../work-items/execution-preferences.ts';
import {
  TASK_EXECUTIONS,
  TASK_PRIORITIES,
  asRecord,
  distinct,
  idOf,
  list,
  named,
  nullable,
  nullableId,
  oneOf,
  openText,
  parseBoolean,
  parseContentHash,
  parseId,
  parsePositiveRevision,
  parseTemplateJsonObject,
  record,
  text,
  type Field,
  type JsonObject,
} from '../primitives/index.ts';
import {
  parseCanvasPosition,
  parseConnectionOutcome,
  parseWorkflowConnection,
  parseWorkflowNode,
} from '../workflows/graph.ts';

export const MAX_TEMPLATE_TITLE_LENGTH = 240;
/**
 * Also limits the tasks searched for connectors and the assignments sent when a workflow is made,
 * so all of these move together. The draft of a running workflow has its own larger cap of 500
 * nodes.
 */
export const MAX_TEMPLATE_TASKS = 200;

/** A running workflow's structure, offered for saving as a template. */
export const parseWorkflowTemplateDraft = record({
  id: named('workflow draft id', parseId),
  title: named('workflow draft title', text(256)),
  description: named('workflow draft description', openText(32_768)),
  revision: parsePositiveRevision,
  nodes: named('workflow nodes', list(parseWorkflowNode, 500)),
  connections: named('workflow connections', list(parseWorkflowConnection, 2000)),
});
export type WorkflowTemplateDraft = ReturnType<typeof parseWorkflowTemplateDraft>;

/**
 * The kind goes into the error labels alone: the limits are the same for a task template and a
 * workflow step, but one reports 'template description' and the other 'template node description'.
 */
function taskContent<const Kind extends string>(kind: Kind) {
  return {
    description: named(`${kind} description`, openText(32_768)),
    instructions: named(`${kind} instructions`, openText(131_072)),
    execution: named(`${kind} execution`, oneOf(TASK_EXECUTIONS)),
    priority: named(`${kind} priority`, oneOf(TASK_PRIORITIES)),
    agentConfiguration: nullable(parseTemplateJsonObject),
    guideStorageReference: nullable(parseTemplateJsonObject),
  };
}

/** The stored version that an editor's content was built from: a save against another one is a conflict. */
const storedVersion = {
  revision: parsePositiveRevision,
  contentHash: parseContentHash,
  editable: parseBoolean,
};

export const parseTaskTemplateEditorView = record({
  templateId: parseId,
  branchId: parseId,
  title: named('template title', text(MAX_TEMPLATE_TITLE_LENGTH)),
  ...taskContent('template'),
  ...storedVersion,
});
export type TaskTemplateEditorView = ReturnType<typeof parseTaskTemplateEditorView>;

/** One version of a task template in the Library. */
export const parseTemplateBranchPin = record({
  libraryBranchId: parseId,
  lineageRootId: parseId,
  revision: parsePositiveRevision,
  contentHash: parseContentHash,
});
export type TemplateBranchPin = ReturnType<typeof parseTemplateBranchPin>;

export const parseWorkflowTemplateConnectionDraft = record({
  id: named('template connection id', text(120)),
  fromNodeId: parseId,
  toNodeId: parseId,
  required: parseBoolean,
  outcomeKey: parseConnectionOutcome,
});
export type WorkflowTemplateConnectionDraft = ReturnType<typeof parseWorkflowTemplateConnectionDraft>;

/**
 * The shape is checked first, so the workspace check is given a parsed object.
 */
function parseSettings(value: unknown, label: string): JsonObject {
  const settings = parseTemplateJsonObject(value, label);
  // The workspace must be a good one; the settings stay as they are stored.
  workflowUnifiedWorkspace(settings);
  return settings;
}

/**
 * Fits both text and openText, which take a length and return a reader. Passing one or the other
 * is what separates a strict editor from an incomplete one.
 */
type TitleRule = (longest: number) => Field<string>;

function nodeDraft(title: TitleRule) {
  return record({
    position: parseCanvasPosition,
    id: named('template node id', parseId),
    title: named('template node title', title(MAX_TEMPLATE_TITLE_LENGTH)),
    defaultOwnerId: nullableId,
    ...taskContent('template node'),
    taskBranch: nullable(parseTemplateBranchPin),
  });
}

/**
 * A step needs no more than an id here, because uniqueness is judged by idOf. That lets the same
 * factory serve steps reduced to their id, which still count towards the limit and still clash
 * with a whole step of the same id.
 */
function workflowEditor<Step extends { readonly id: string }>(title: TitleRule, step: Field<Step>) {
  return record({
    nodes: named(
      'workflow template nodes',
      distinct('Workflow template node IDs must be unique', list(step, MAX_TEMPLATE_TASKS), idOf),
    ),
    connections: named(
      'workflow template connections',
      distinct(
        'Workflow template connection IDs must be unique',
        list(parseWorkflowTemplateConnectionDraft, 400),
        idOf,
      ),
    ),
    templateId: parseId,
    branchId: parseId,
    title: named('template title', title(MAX_TEMPLATE_TITLE_LENGTH)),
    description: named('template description', openText(32_768)),
    settings: parseSettings,
    ...storedVersion,
  });
}

export const parseWorkflowTemplateEditorView = workflowEditor(text, nodeDraft(text));
/**
 * Loosens the titles of the workflow and its steps and nothing else: ids, lengths, uniqueness and
 * the stored version are checked as in the strict reader.
 */
const parseIncompleteEditor = workflowEditor(openText, nodeDraft(openText));
export type WorkflowTemplateEditorView = ReturnType<typeof parseWorkflowTemplateEditorView>;
export type WorkflowTemplateNodeDraft = WorkflowTemplateEditorView['nodes'][number];

/**
 * Accepts the id and no other key. A step that carries, say, a description but no title comes here
 * and is refused, so a partly filled step cannot pass for an unchanged one.
 */
const readUnchangedStep = record({ id: named('template node id', parseId) });

/**
 * Presence of the title key decides, not its content. { id: 'a' } is read as unchanged, while {
 * id: 'a', title: '' } goes to the full step reader and must bring all its other fields. The code
 * that compares and restores drafts tells steps apart by the same key, so the two tests must stay
 * alike.
 */
function templateChanges(title: TitleRule) {
  const readStep = nodeDraft(title);
  return workflowEditor<WorkflowTemplateNodeDraft | ReturnType<typeof readUnchangedStep>>(title, (value) =>
    Object.hasOwn(asRecord(value), 'title') ? readStep(value) : readUnchangedStep(value),
  );
}

/** An edited template in which a step may be no more than its id: it is as in the version that the edit began from. */
export const parseWorkflowTemplateChanges = templateChanges(text);
/**
 * Used for local copies of an edit, where a changed step may not have its title yet.
 */
export const parseIncompleteTemplateChanges = templateChanges(openText);
export type WorkflowTemplateChanges = ReturnType<typeof parseWorkflowTemplateChanges>;

/** An incomplete value may lack its titles: it is what a member has typed so far. */
export function parseWorkflowTemplateEditorValue(
  value: unknown,
  incomplete: boolean,
): WorkflowTemplateEditorView {
  // Both branches return the same type, so the compiler will not remind a caller that an
  // incomplete value can have empty titles.
  return incomplete ? parseIncompleteEditor(value) : parseWorkflowTemplateEditorView(value);
}
