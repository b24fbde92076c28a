import { z } from 'zod';
import { areDistinct } from '../values/distinct.ts';
import { trimmedText } from '../values/trimmed-text.ts';

export const WORKFLOW_SWITCH_OUTPUT_LIMIT = 5;
export const WORKFLOW_ROUTE_BACK_MAX_LIMIT = 5;
/** How often a move point that names no limit may send an item back. */
export const WORKFLOW_ROUTE_BACK_DEFAULT_LIMIT = 3;
export const WORKFLOW_IDENTITY_FIELD_LIMIT = 3;
/** The most decision and retry tasks that one column may hold. */
export const WORKFLOW_STATE_DECISION_LIMIT = 5;
const VISIBLE_FIELD_LIMIT = 3;

export const WORKFLOW_STAGE_COLORS = ['neutral', 'blue', 'green', 'amber', 'red', 'purple'] as const;
export const WORKFLOW_ENTITY_ICONS = [
  'square-text',
  'user-round',
  'users',
  'building-2',
  'file-text',
  'file-spreadsheet',
  'box',
  'folder',
  'calendar-days',
  'flag',
  'star',
  'lightbulb',
] as const;
export const WORKFLOW_STAGE_ICONS = [
  'circle-dashed',
  'circle-progress',
  'circle-check',
  'badge-check',
  'circle-alert',
  'alert-triangle',
  'clock',
  'split',
  'flag',
  'star',
  'inbox',
  'mail',
  'message-square',
  'user-round',
  'users',
  'shield-check',
  'file-text',
  'file-check-2',
  'receipt',
  'calendar-days',
  'hand',
  'rocket',
  'archive',
  'pause',
] as const;

export const WorkflowStageColorSchema = z.enum(WORKFLOW_STAGE_COLORS);
export const WorkflowStageIconSchema = z.enum(WORKFLOW_STAGE_ICONS);
export const WorkflowEntityIconSchema = z.enum(WORKFLOW_ENTITY_ICONS);
export type WorkflowStageColor = z.infer<typeof WorkflowStageColorSchema>;
export type WorkflowStageIcon = z.infer<typeof WorkflowStageIconSchema>;
export type WorkflowEntityIcon = z.infer<typeof WorkflowEntityIconSchema>;

export const LabelSchema = trimmedText(240);
const EntityNameSchema = trimmedText(60);
const IDENTITY_FIELD_TYPES: readonly string[] = ['text', 'number', 'date', 'email', 'url'];

interface EntityField {
  readonly id: string;
  readonly name: string;
  readonly type: string;
  readonly required: boolean;
  readonly visible: boolean;
  readonly identity?: boolean | null;
}

/**
 * The parts of a board. A stored board names them by UUID; one that an agent writes may also use names of its
 * own, so whoever needs a board says what an identifier is.
 */
export function boardElements(id: z.ZodString) {
  const fieldShape = {
    id,
    name: LabelSchema,
    type: z.enum(['text', 'number', 'boolean', 'date', 'email', 'url', 'list']),
    required: z.boolean(),
    /** Shown on the card. */
    visible: z.boolean(),
    /** Two open items of one template family never share the values of these fields. */
    identity: z.boolean().nullable().exactOptional(),
  };
  const field = z.strictObject(fieldShape);
  const place = { id, stateId: id };
  return {
    fieldShape,
    field,
    entity: z.strictObject({
      name: EntityNameSchema,
      icon: WorkflowEntityIconSchema,
      fields: z
        .array(field)
        .min(1)
        .max(50, { abort: true })
        .refine(
          (fields) => count(fields, ({ visible }) => visible) <= VISIBLE_FIELD_LIMIT,
          'Show at most 3 fields on cards',
        )
        .refine(
          (fields) => count(fields, isIdentity) <= WORKFLOW_IDENTITY_FIELD_LIMIT,
          'Mark at most 3 fields as the identity',
        )
        .refine(
          (fields) =>
            fields
              .filter(isIdentity)
              .every(({ required, type }) => required && IDENTITY_FIELD_TYPES.includes(type)),
          'Identity fields are required text, number, date, email or URL fields',
        )
        .refine(
          (fields) =>
            areDistinct(fields.map((entry) => entry.id)) &&
            areDistinct(fields.map(({ name }) => name.toLowerCase())),
          'Field IDs and names must be unique',
        ),
    }),
    stateShape: {
      id,
      name: LabelSchema,
      /** A column of finished items. */
      final: z.boolean(),
      icon: WorkflowStageIconSchema.nullable().exactOptional(),
      color: WorkflowStageColorSchema.nullable().exactOptional(),
    },
    output: z.strictObject({
      id,
      name: LabelSchema,
      /** "error": the path taken once the task's wake-ups have run out. */
      outcome: z.enum(['completed', 'error']).default('completed'),
    }),
    /** Where the whole flow begins. */
    start: z.strictObject({ kind: z.literal('start'), ...place }),
    /** Where a column begins: its first tasks start when a card enters. */
    stateStart: z.strictObject({ kind: z.literal('state_start'), ...place }),
    taskShape: {
      kind: z.literal('task'),
      ...place,
      /** "switch" picks one of the named outputs; "feedback" looks again later and has an error path as well. */
      decision: z.enum(['none', 'switch', 'feedback']),
    },
    moveShape: { kind: z.literal('change_state'), ...place, targetStateId: id },
    end: z.strictObject({ kind: z.literal('end'), ...place }),
    edge: z.strictObject({
      id,
      from: id,
      to: id,
      /** The output of the decision task that this edge leaves by. */
      outputId: id.exactOptional(),
    }),
  };
}

export const RouteBackLimitSchema = z.int().min(1).max(WORKFLOW_ROUTE_BACK_MAX_LIMIT);

function isIdentity({ identity }: EntityField): boolean {
  return identity === true;
}

function count(fields: readonly EntityField[], test: (field: EntityField) => boolean): number {
  return fields.filter(test).length;
}
