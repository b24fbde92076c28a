/*
 * Finds the name to show for a workflow item. A title that differs from the template's is taken as
 * it is; otherwise the first field with text supplies the name. The cached path returns undefined
 * for whatever it cannot establish, so callers can fall back on the workflow's own title.
 */
import {
  WorkflowEntityDataSchema,
  WorkflowEntityDefinitionSchema,
  type WorkflowEntityData,
  type WorkflowEntityDefinition,
  type WorkflowEntityValue,
} from '../../contracts/boards/definition.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import { MirrorMiss, assertMirrorTenant, mirrorObject } from '../../local-data/mirrored-workflows.ts';
import type { CachedPages } from '../reads/cached-pages.ts';

const MAX_TITLE_LENGTH = 512;

interface Card {
  readonly title: string;
  readonly data: WorkflowEntityData;
  readonly entity: WorkflowEntityDefinition;
}

/** The item's own name: the title that it was given, or what its fields say of one that has its template's. */
export function mirroredItemTitle(
  pages: Pick<CachedPages, 'cacheRecord'>,
  workflowId: string,
  organizationId: string,
  templateTitle: (branchId: string) => string | undefined,
): string | undefined {
  try {
    const card = pages.cacheRecord('workflow_cards', workflowId);
    const instance = pages.cacheRecord('workflow_board_instances', workflowId);
    if (!card || !instance) return undefined;
    const board = mirrorObject(instance.payload, 'board instance');
    assertMirrorTenant(board, organizationId);
    const definition = mirrorObject(board['definition'], 'board instance definition');
    // Parsed without throwing, because a given title is still good when the entity definition is
    // not. The result matters only once the fields are needed.
    const entity = WorkflowEntityDefinitionSchema.safeParse(definition['entity']);
    const { title: given, entity_data: values } = mirrorObject(card.payload, 'workflow card');
    // When the template's title is unknown the comparison is with undefined, so any given title
    // that is not empty counts as the item's own.
    if (typeof given === 'string' && given !== '' && given !== templateTitle(String(board['branch_id']))) {
      return cutWhole(given, MAX_TITLE_LENGTH);
    }
    const data = WorkflowEntityDataSchema.safeParse(values);
    if (!entity.success || !data.success) return undefined;
    // The empty title stands for "no field had text" and becomes undefined on the next line.
    const title = itemTitle({ title: '', data: data.data, entity: entity.data });
    return cutWhole(title, MAX_TITLE_LENGTH) || undefined;
  } catch (error) {
    // Only a miss or a boundary error means that there is no name. Other errors are passed on.
    if (error instanceof ProductBoundaryError || error instanceof MirrorMiss) return undefined;
    throw error;
  }
}

export function itemTitle(card: Card): string {
  const field = titleFieldId(card);
  return field === undefined ? card.title : fieldText(card.data[field]);
}

/** The first field with text: of those that make up the item's identity, then of those that its card shows. */
function titleFieldId({ data, entity }: Card): string | undefined {
  const visible = entity.fields.filter((field) => field.visible);
  const identity = visible.filter((field) => field.identity === true);
  const others = visible.filter((field) => field.identity !== true);
  // Identity fields come before the other visible ones, each group in the order of the definition.
  // Only when no field is visible are the keys of the data tried instead.
  const fields = visible.length > 0 ? [...identity, ...others].map(({ id }) => id) : Object.keys(data);
  return fields.find((id) => fieldText(data[id]) !== '');
}

function fieldText(value: WorkflowEntityValue | undefined): string {
  // Only null and undefined turn into empty text, so 0 gives '0' and false gives 'false'. An empty
  // list also gives empty text.
  return Array.isArray(value) ? value.join(', ') : String(value ?? '').trim();
}
