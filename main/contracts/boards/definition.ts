import { z } from 'zod';
import { UuidSchema } from '../values/identifiers.ts';
import type { PlainRecord } from '../values/records.ts';
import { boardElements, RouteBackLimitSchema, WORKFLOW_SWITCH_OUTPUT_LIMIT } from './elements.ts';

export const WORKFLOW_TEMPLATE_LINKS_MAX = 50;

/** The value of one field of an item. */
export const WorkflowEntityValueSchema = z.union([
  z.string().max(32_768),
  z.number(),
  z.boolean(),
  z.array(z.string().max(240)).max(100),
  z.null(),
]);
export type WorkflowEntityValue = z.infer<typeof WorkflowEntityValueSchema>;

/** An item's values by field id. */
export const WorkflowEntityDataSchema = z.record(UuidSchema, WorkflowEntityValueSchema);
export type WorkflowEntityData = z.infer<typeof WorkflowEntityDataSchema>;

const elements = boardElements(UuidSchema);

export const WorkflowEntityFieldSchema = elements.field;
export const WorkflowEntityDefinitionSchema = elements.entity;
export const WorkflowOutputSchema = elements.output;
export const WorkflowStateSchema = z.strictObject(elements.stateShape);
export const WorkflowFlowNodeSchema = z.discriminatedUnion('kind', [
  elements.start,
  elements.stateStart,
  z.strictObject({
    ...elements.taskShape,
    background: z.boolean().default(false),
    outputs: z.array(elements.output).max(WORKFLOW_SWITCH_OUTPUT_LIMIT).exactOptional(),
  }),
  z.strictObject({ ...elements.moveShape, limit: RouteBackLimitSchema.exactOptional() }),
  elements.end,
]);

const states = z.array(WorkflowStateSchema).min(1).max(30);

/** A board without its flow. */
export const WorkflowBoardCompatibilitySchema = z.strictObject({
  entity: WorkflowEntityDefinitionSchema,
  states,
});

/** The board of a workflow template. What is parsed shares nothing with what came in. */
export const WorkflowBoardDefinitionSchema = z.strictObject({
  version: z.union([z.literal(1), z.literal(2)]),
  entity: WorkflowEntityDefinitionSchema,
  /** From left to right. */
  states,
  nodes: z.array(WorkflowFlowNodeSchema).min(1).max(300),
  edges: z.array(elements.edge).max(600),
});

/** A task template whose tasks add items to the workflow or move them: shown in Build, not enforced. */
const WorkflowTemplateLinkSchema = z.strictObject({
  taskFamilyId: UuidSchema,
  taskBranchId: UuidSchema,
  role: z.enum(['create', 'move']),
  stateIds: z.array(UuidSchema).max(30),
});

export type WorkflowEntityField = z.infer<typeof WorkflowEntityFieldSchema>;
export type WorkflowEntityDefinition = z.infer<typeof WorkflowEntityDefinitionSchema>;
export type WorkflowOutput = z.infer<typeof WorkflowOutputSchema>;
export type WorkflowState = z.infer<typeof WorkflowStateSchema>;
export type WorkflowFlowNode = z.infer<typeof WorkflowFlowNodeSchema>;
export type WorkflowBoardDefinition = z.infer<typeof WorkflowBoardDefinitionSchema>;
export type WorkflowTemplateLink = z.infer<typeof WorkflowTemplateLinkSchema>;

const StoredLinksSchema = z.array(WorkflowTemplateLinkSchema).max(WORKFLOW_TEMPLATE_LINKS_MAX);

/** The board in a workflow template's settings; null when they hold none that this version can read. */
export function workflowBoardDefinition(
  settings: PlainRecord | null | undefined,
): WorkflowBoardDefinition | null {
  return WorkflowBoardDefinitionSchema.safeParse(settings?.['workflow_board']).data ?? null;
}

export function workflowTemplateLinks(settings: PlainRecord | null | undefined): WorkflowTemplateLink[] {
  return StoredLinksSchema.safeParse(settings?.['template_links']).data ?? [];
}
