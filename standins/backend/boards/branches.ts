/*
 * Finds workflow templates, the board described inside them and the workflows that belong to a
 * board. Templates are read through the caller's sight, whereas the workflows of a branch are
 * listed without it.
 */
import type { WorkflowBoardDefinition } from '../../../main/contracts/boards/definition.ts';
import { isPlainRecord } from '../../../main/contracts/values/records.ts';
import type { Context } from '../procedures/procedure.ts';
import type { RowOf } from '../store/collections.ts';
import { type RowStore, read } from '../store/rows.ts';
import { seen } from '../tables/sight.ts';

export type TemplateRow = RowOf<'workflow_templates'>;

/** A template that the member may use. */
export function findTemplate(
  { store, sight }: Context,
  organizationId: string,
  by: 'id' | 'library_branch_id',
  value: string,
): TemplateRow | undefined {
  // The name in `by` becomes part of the SQL text, which is why its type allows just two fixed
  // words. The value is bound, in lower case like the stored ids.
  const row = store.database.get<{ payload: string }>(
    `SELECT payload FROM records WHERE collection = 'workflow_templates' AND organization_id = :organizationId
     AND payload ->> '$.${by}' = :value AND ${seen('workflow_templates', 'records')}`,
    { ...sight, organizationId, value: value.toLowerCase() },
  );
  return row && read<'workflow_templates'>(row.payload);
}

export function boardOf(template: TemplateRow): WorkflowBoardDefinition | null {
  const { settings } = template.definition;
  // Settings are free-form JSON, so they must be a plain record before a key is read. No settings
  // and no board both give null.
  const board = isPlainRecord(settings) ? settings['workflow_board'] : undefined;
  return (board as WorkflowBoardDefinition | undefined) ?? null;
}

/**
 * Takes in cards that the caller cannot see, so that updateMember reaches every item of the board.
 * A card's record id serves as the workflow's id.
 */
export const branchWorkflowIds = (store: RowStore, branchId: string): string[] =>
  store.database
    .all<{ id: string }>(
      `SELECT id FROM records WHERE collection = 'workflow_cards' AND payload ->> '$.branch_id' = :branchId`,
      { branchId },
    )
    .map(({ id }) => id);
