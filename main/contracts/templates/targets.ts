/*
 * Holds the schemas by which a request says what it acts on: references, a project, a template
 * version and the kinds of target. A few strict target objects, told apart by their kind, are
 * combined into unions for different purposes, so an operation accepts just the targets that make
 * sense for it.
 */
import { z } from 'zod';
import { UuidSchema } from '../values/identifiers.ts';
import { SHA256_HEX_PATTERN } from '../values/text-forms.ts';

/** The UUID of something saved, or a name that the agent gives to something new; such names last for one request. */
export const ReferenceSchema = z.string().regex(/^[A-Za-z0-9_-]{1,120}$/);

/**
 * Describing a schema returns a new one with the same check, so the guidance is attached here and
 * not to other uses of ReferenceSchema.
 */
export const NodeEndSchema = ReferenceSchema.describe(
  'A new node ref from this request, or an existing node UUID copied exactly from the latest workflow response. Ref aliases do not persist across requests.',
);

export const ProjectChoiceSchema = UuidSchema.describe(
  "The project to act in: copy the id from ostrel_projects_list. Omit for the chat's own project. When the user named no project and it is not the chat's, first ask which one with the question tool, unless saved task, template or automation instructions already name it.",
);

export const ContentHashTextSchema = z.string().regex(SHA256_HEX_PATTERN);

/** The template version that a writer read. */
export const expectedVersion = {
  expected_revision: z.int().positive(),
  expected_content_hash: ContentHashTextSchema,
};

const library = z.strictObject({ kind: z.literal('library') });
/**
 * Kept as a plain shape, not a schema, so that the version fields can be spread into the same
 * strict object below.
 */
const workflow = { kind: z.literal('workflow_template'), workflow_template_id: UuidSchema };
const taskTemplate = z.strictObject({ kind: z.literal('task_template'), task_template_id: UuidSchema });
const workflowTemplate = z.strictObject(workflow);
const workflowNode = z.strictObject({
  kind: z.literal('workflow_template_node'),
  workflow_template_id: UuidSchema,
  node_id: UuidSchema,
});

/** Where a new task template goes. */
export const CreateTargetSchema = z.discriminatedUnion('kind', [library, workflowTemplate]);
/**
 * Adding to a workflow changes something saved, so that case must state the revision and hash that
 * were read. The library case has no version to name.
 */
export const VersionedCreateTargetSchema = z.discriminatedUnion('kind', [
  library,
  z.strictObject({ ...workflow, ...expectedVersion }),
]);
export const TemplateTargetSchema = z.discriminatedUnion('kind', [
  taskTemplate,
  workflowTemplate,
  workflowNode,
]);
/**
 * Targets that stand for a single task, standalone or as a node in a workflow; a whole workflow is
 * refused.
 */
export const TaskTargetSchema = z.discriminatedUnion('kind', [taskTemplate, workflowNode]);
/**
 * Whole templates; a node inside a workflow is refused.
 */
export const LibraryTargetSchema = z.discriminatedUnion('kind', [taskTemplate, workflowTemplate]);
