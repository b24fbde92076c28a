import { z } from 'zod';
import type { CloudTransport } from '../../cloud/transport.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { ContentHashSchema } from '../../contracts/values/text-forms.ts';
import { OffsetDateTimeSchema } from '../../contracts/values/times.ts';
import { LIBRARY_COMPONENT_TYPES, type LibraryComponentType } from '../../contracts/work-items/library.ts';
import { mapLibraryBranch, type LibraryBranch } from '../mappers/library.ts';
import { checkedReply, invalidArgument } from '../shared/replies.ts';
import { positiveRevision, uuidOrNull, wholeCount } from '../shared/row-schemas.ts';
import { invalidRow } from '../shared/row-values.ts';

const MAX_CURSOR_LENGTH = 1024;
const MAX_ITEMS = 100;

const section = z
  .string()
  .regex(/^(?:standard|built_in|ungrouped|group:[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})$/);
const sectionName = z.string().max(120);

const cursorSchema = z.strictObject({
  rank: z.int().min(0).max(3),
  name: sectionName,
  section,
  updated: OffsetDateTimeSchema,
  id: UuidSchema,
});

const QuerySchema = z.object({
  status: z.enum(['all', 'standard', 'personal']),
  section: section.nullable(),
  search: z.string().max(200),
  limit: z.int().min(1).max(MAX_ITEMS),
});

const branchSchema = z.object({
  id: UuidSchema,
  organization_id: uuidOrNull,
  lineage_root_id: UuidSchema,
  parent_branch_id: uuidOrNull,
  parent_revision_at_fork: positiveRevision.nullable(),
  parent_content_hash_at_fork: ContentHashSchema.nullable(),
  component_type: z.enum(LIBRARY_COMPONENT_TYPES),
  branch_kind: z.enum(['standard', 'personal', 'built_in']),
  owner_user_id: uuidOrNull,
  owner_organization_id: uuidOrNull,
  container_branch_id: z.null(),
  container_node_id: z.null(),
  revision: positiveRevision,
  content_hash: ContentHashSchema,
  standardized_by: uuidOrNull,
  standardized_at: OffsetDateTimeSchema.nullable(),
  created_at: OffsetDateTimeSchema,
  updated_at: OffsetDateTimeSchema,
  deleted_at: z.null(),
  deleted_by: uuidOrNull,
});

const responseSchema = z.object({
  items: z
    .array(
      z.object({
        branch: branchSchema,
        section,
        // Older backends send neither.
        familyVersion: positiveRevision.nullable().default(null),
        retiresOnDeploy: z.boolean().default(false),
      }),
    )
    .max(MAX_ITEMS),
  sections: z.array(z.object({ id: section, name: sectionName, count: wholeCount })),
  next: cursorSchema.nullable(),
});

export interface CatalogueFilter {
  readonly status: 'all' | 'standard' | 'personal';
  readonly section: string | null;
  readonly search: string;
}

export interface CataloguePage {
  readonly sections: z.infer<typeof responseSchema>['sections'];
  readonly items: readonly {
    readonly branch: LibraryBranch;
    readonly section: string;
    readonly familyVersion: number | null;
    readonly retiresOnDeploy: boolean;
  }[];
  readonly nextCursor: string | null;
}

/** The whole Library as administrators see it. Its cursor is plain JSON text. */
export async function browseAdminLibrary(
  transport: CloudTransport,
  organizationId: string,
  componentType: LibraryComponentType,
  filter: CatalogueFilter,
  page: { readonly limit: number; readonly after?: string | null | undefined },
  signal?: AbortSignal,
): Promise<CataloguePage> {
  const cursor = checkQuery(filter, page);
  const input = {
    target_organization_id: organizationId,
    target_component_type: componentType,
    target_status: filter.status,
    target_section: filter.section,
    target_search: filter.search,
    page_limit: page.limit,
    page_cursor: cursor,
  };
  const reply = await transport.rpc('browse_admin_library', input, signal);
  const { items, sections, next } = checkedReply(responseSchema, reply, 'Invalid catalogue response.');
  const inScope = items.every(
    ({ branch }) =>
      branch.component_type === componentType &&
      (branch.organization_id === null
        ? branch.branch_kind === 'built_in'
        : branch.organization_id === organizationId),
  );
  if (!inScope) invalidRow('Catalogue response scope does not match.');
  return {
    sections,
    items: items.map((item) => ({ ...item, branch: mapLibraryBranch(item.branch) })),
    nextCursor: next && JSON.stringify(next),
  };
}

function checkQuery(
  filter: CatalogueFilter,
  { limit, after = null }: { readonly limit: number; readonly after?: string | null | undefined },
): z.infer<typeof cursorSchema> | null {
  try {
    QuerySchema.parse({ ...filter, limit });
    if (after === null) return null;
    if (after.length <= MAX_CURSOR_LENGTH) return cursorSchema.parse(JSON.parse(after));
  } catch (cause) {
    throw invalidArgument('Invalid catalogue filters or cursor.', cause);
  }
  throw invalidArgument('Invalid catalogue filters or cursor.');
}
