/*
 * Builds the Zod schemas for a workflow board as an agent submits it, plus the optional fields
 * that link a workflow to task templates and show it in the Build view. The shared board elements
 * are made once, then adjusted where an agent needs guidance or may leave something out. They stay
 * separate shapes, because board-operations.ts takes them apart again to describe changes to
 * single elements, while the schema here joins them into one whole board.
 */
import { z } from 'zod';
import { WORKFLOW_TEMPLATE_LINKS_MAX } from '../boards/definition.ts';
import { boardElements, RouteBackLimitSchema, WORKFLOW_SWITCH_OUTPUT_LIMIT } from '../boards/elements.ts';
import { UuidSchema } from '../values/identifiers.ts';
import { ReferenceSchema } from './targets.ts';

/**
 * The elements are given ReferenceSchema as their form of reference, which accepts a saved UUID as
 * well as a name the agent invents for this request.
 */
const elements = boardElements(ReferenceSchema);

/** The parts of a board as an agent writes them. */
export const authoringElements = {
  entity: elements.entity,
  fieldShape: elements.fieldShape,
  field: elements.field,
  stateShape: {
    ...elements.stateShape,
    icon: elements.stateShape.icon.describe(
      'Optional stage icon from the fixed list; Ostrel picks one when omitted.',
    ),
    color: elements.stateShape.color.describe('Optional stage colour; Ostrel picks one when omitted.'),
  },
  node: z.discriminatedUnion('kind', [
    elements.start,
    elements.stateStart,
    z.strictObject({
      ...elements.taskShape,
      background: z.boolean(),
      outputs: z
        .array(elements.output)
        .max(WORKFLOW_SWITCH_OUTPUT_LIMIT)
        .describe('A switch supports up to 5 named output ports. Add an auxiliary state if more are needed.')
        .exactOptional(),
    }),
    z.strictObject({
      ...elements.moveShape,
      limit: RouteBackLimitSchema.describe(
        'Only for a route back to an earlier state: how many times it may send the item back (default 3).',
      ).exactOptional(),
    }),
    elements.end,
  ]),
  edge: elements.edge,
};
/**
 * Strict, so a misspelt key in a state is refused rather than dropped.
 */
export const AuthoringStateSchema = z.strictObject(authoringElements.stateShape);

/**
 * A whole board needs at least one state and one node. Edges may be an empty array, but the key
 * itself is required. The limits count list entries: 300 nodes parse and 301 do not. The 30 states
 * match the longest list that the state.order operation accepts, so the two limits have to change
 * together.
 */
export const WorkflowBoardAuthoringSchema = z.strictObject({
  version: z.literal(2),
  entity: authoringElements.entity,
  states: z.array(AuthoringStateSchema).min(1).max(30),
  nodes: z.array(authoringElements.node).min(1).max(300),
  edges: z.array(authoringElements.edge).max(600),
});
export type WorkflowBoardAuthoring = z.infer<typeof WorkflowBoardAuthoringSchema>;

/** What a workflow template says of its place in the project. */
export const buildViewFields = {
  links: z
    .array(
      z.strictObject({
        task_template_branch_id: UuidSchema.describe(
          'branch_id of the task template, from ostrel_templates_search or get.',
        ),
        role: z
          .enum(['create', 'move'])
          .describe('create: the task adds items to this workflow. move: it moves items to stage_ids.'),
        stage_ids: z
          .array(ReferenceSchema)
          .max(30)
          .describe('Stage IDs (or local refs added in this call) a move link moves items to.')
          .exactOptional(),
      }),
    )
    .max(WORKFLOW_TEMPLATE_LINKS_MAX)
    .describe(
      "Links shown in the project's Build view. Replaces every link; omit to keep them. They are not enforced; a link that no longer matches comes back as a warning.",
    )
    .exactOptional(),
  show_in_build: z
    .boolean()
    .describe(
      "true adds this workflow to the project's Build view; false removes it. Omit to leave it as it is. Set true for workflows the project's tasks or automations use.",
    )
    .exactOptional(),
};
