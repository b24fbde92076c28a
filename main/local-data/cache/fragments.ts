// Pieces of SQL that several queries share. They hold no value from outside: every value is bound by name.

import { longText } from '../sqlite/row-readers.ts';

export const recordColumns = `r.organization_id, r.record_id, r.revision, r.updated_at,
  ${longText('r.payload_json', 'payload_json')}`;

/** A stored record `r` with the overlay `o` on it, if any. */
export const productRecordColumns = `${recordColumns},
  o.expected_revision, o.idempotency_key, o.payload_json AS optimistic_payload_json, o.state AS optimistic_state,
  o.conflict_remote_revision, o.created_at AS optimistic_created_at`;

/** Names an index of the schema that the query must run through. */
export function indexedBy(index: string | undefined): string {
  return index === undefined ? '' : `INDEXED BY ${index}`;
}

export function productRecordJoin(index?: string): string {
  return `cache_records AS r ${indexedBy(index)}
    LEFT JOIN cache_optimistic_overlays AS o
      ON o.generation_id = r.generation_id AND o.collection = r.collection AND o.record_id = r.record_id`;
}

/** What a filter sees of a record: the local change while it is pending, else the stored version. */
export function effectivePayload(record: string, overlay: string): string {
  return `CASE WHEN ${overlay}.state = 'pending' THEN ${overlay}.payload_json ELSE ${record}.payload_json END`;
}

/** In exactly the form of the schema's indexes, or they would not be used. */
export function payloadField(payload: string, name: string): string {
  return `json_extract(${payload}, '$.${name}')`;
}

/**
 * Records that only a receipt brought into the storage, before the fence, and that no snapshot has confirmed.
 * With a staged generation, also none that this generation confirmed or holds.
 */
export function receiptOrphanPredicate(staged: boolean): string {
  const unstaged = `AND i.confirmed_generation_id IS NOT @generationId AND NOT EXISTS (
    SELECT 1 FROM cache_records AS s WHERE s.generation_id = @generationId
      AND s.collection = i.collection AND s.record_id = i.record_id
  )`;
  return `i.generation_id = @storageId AND i.receipt_sequence <= @receiptFence AND EXISTS (
    SELECT 1 FROM cache_records AS p WHERE p.generation_id = @storageId
      AND p.collection = i.collection AND p.record_id = i.record_id
  ) ${staged ? unstaged : ''}`;
}

/** Runs before the records go, so that a conflict can tell the revision that was removed. */
export function conflictRemovedOverlays(removed: string): string {
  return `UPDATE cache_optimistic_overlays AS overlay
    SET state = 'conflict', conflict_remote_revision = MAX(expected_revision, COALESCE((
      SELECT revision FROM cache_records AS r WHERE r.generation_id = @storageId
        AND r.collection = overlay.collection AND r.record_id = overlay.record_id
    ), 0))
    WHERE generation_id = @storageId AND (collection, record_id) IN (${removed})`;
}

/** No later task has taken this one's place. */
export function currentTaskPredicate(payload: string): string {
  return `${payloadField(payload, 'superseded_by_task_id')} IS NULL`;
}

const retriesUsedUp = (payload: string) =>
  `${payloadField(payload, 'status')} = 'error'
    AND COALESCE(${payloadField(payload, 'execution_error')}, '') = 'retry_exhausted'`;

export function notRetriesUsedUpPredicate(payload: string): string {
  return `NOT (${retriesUsedUp(payload)})`;
}

/** A run that did succeed leaves something for a person to do, also when nothing will try again. */
export function notFinishedByRetriesPredicate(payload: string): string {
  return `NOT (${retriesUsedUp(payload)}
    AND COALESCE(${payloadField(payload, 'run_status')}, 'succeeded') <> 'succeeded')`;
}

/** The task `r` stands alone, or its workflow is cached and neither archived nor completed. */
export function openWorkflowTaskPredicate(payload: string): string {
  const workflow = effectivePayload('w', 'wo');
  return `(${payloadField(payload, 'workflow_id')} IS NULL OR EXISTS (
    SELECT 1 FROM cache_records AS w LEFT JOIN cache_optimistic_overlays AS wo
      ON wo.generation_id = w.generation_id AND wo.collection = w.collection AND wo.record_id = w.record_id
    WHERE w.generation_id = r.generation_id AND w.collection = 'workflows'
      AND w.record_id = ${payloadField(payload, 'workflow_id')} AND w.organization_id = @organizationId
      AND ${payloadField(workflow, 'organization_id')} = @organizationId
      AND ${payloadField(workflow, 'archived_at')} IS NULL AND ${payloadField(workflow, 'completed_at')} IS NULL
  ))`;
}
