/*
 * Boils a failure down to one comparable text made of its component, its code and a fixed choice
 * of attributes, so that a difference in an attribute outside that choice does not tell two
 * failures apart.
 */
import type { DiagnosticEvent } from './events.ts';

const SKILL_ATTRIBUTES = ['scoperef', 'skillid', 'packagehash', 'manifesthash', 'origin', 'category'];

const ATTRIBUTES = [
  'tool',
  'route',
  'stage',
  'operation',
  'errorcode',
  'errormessage',
  'cause1code',
  'reason',
  'failurecode',
  'issuefailurecodes',
  'adapterid',
  'toolname',
  'upstreamstatus',
  'providercode',
  'httpstatus',
  'providererrorcode',
  'providererrortype',
  'providererrormessage',
  'fingerprint',
  'endpoint',
  'skillref',
  'revision',
  'source',
  'mismatch',
  'outcome',
  'recovery',
  'connectiongeneration',
  'connectionsidecargeneration',
  'currentgeneration',
  'currentsidecargeneration',
  'phase',
  'closing',
];

/** Two failures are the same when this text is. It is compared inside one process and never stored. */
export function failureSignature(event: Pick<DiagnosticEvent, 'component' | 'code' | 'attributes'>): string {
  const names = event.component === 'skill-package' ? [...SKILL_ATTRIBUTES, ...ATTRIBUTES] : ATTRIBUTES;
  // An absent attribute becomes null, so each value keeps its place: `stage` "a" alone gives
  // another text than `reason` "a" alone. Absent and null count as the same.
  return JSON.stringify([
    event.component,
    event.code,
    ...names.map((name) => event.attributes?.[name] ?? null),
  ]);
}
