import { createHash } from 'node:crypto';
import { parseJson } from '../../contracts/values/json.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import { isUuidShaped } from '../../contracts/values/uuid-shape.ts';
import type { WorkflowCardCursor } from '../../local-data/cache.ts';
import { MirrorMiss, canonicalId } from '../../local-data/mirrored-workflows.ts';

/** What a page belongs to. A position in it means nothing to another search. */
export interface PageScope {
  readonly organizationId: string;
  readonly branchId: string;
  readonly lifecycle: 'active' | 'archived';
  readonly query: string;
  readonly stateId?: string | undefined;
  readonly ownerId?: string | undefined;
  readonly mineOf?: string | undefined;
}

/**
 * The next page may come from the cloud although this one came from the local copy, and the other way round. Both write
 * the same text, as the backend's database writes JSON.
 */
export function pipelinePageCursor(scope: PageScope, position: WorkflowCardCursor): string {
  const filter = filterDigest(scope);
  const members = [
    ['b', scope.branchId],
    ['c', position.completed],
    ...(filter === undefined ? [] : [['f', filter] as const]),
    ['i', position.workflowId],
    ['l', scope.lifecycle],
    ['o', scope.organizationId],
    ['q', md5(scope.query)],
    ['v', 1],
  ] as const;
  return `{${members.map(([key, value]) => `"${key}": ${JSON.stringify(value)}`).join(', ')}}`;
}

export function parsePipelinePageCursor(text: string, scope: PageScope): WorkflowCardCursor {
  const cursor = parseJson(text);
  const { b, c: completed, f, i: workflowId, l, o, q, v } = isPlainRecord(cursor) ? cursor : {};
  const isOfScope =
    (v === 1 || v === '1') &&
    o === scope.organizationId &&
    b === scope.branchId &&
    l === scope.lifecycle &&
    q === md5(scope.query) &&
    f === filterDigest(scope);
  if (!isOfScope || typeof completed !== 'boolean' || !isUuidShaped(workflowId)) {
    throw new MirrorMiss('page cursor');
  }
  return { completed, workflowId: canonicalId(workflowId) };
}

function filterDigest({ stateId, ownerId, mineOf }: PageScope): string | undefined {
  if (mineOf !== undefined) return md5(`${stateId ?? ''}/mine/${mineOf}`);
  return stateId === undefined && ownerId === undefined
    ? undefined
    : md5(`${stateId ?? ''}/${ownerId ?? ''}`);
}

function md5(text: string): string {
  return createHash('md5').update(text).digest('hex');
}
