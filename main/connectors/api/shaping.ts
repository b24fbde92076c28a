import type { ApiResponseShape } from '../../contracts/connectors/definition-shape.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import { setMember } from '../../support/canonical-json.ts';

const MICROSOFT_DATE = /^\/Date\((-?\d{1,15})(?:[+-]\d{4})?\)\/$/;
const MAXIMUM_DATE_DEPTH = 32;

/** Undefined when the pointer finds nothing; JSON has no such value. */
export function readJsonPointer(document: unknown, pointer: string): unknown {
  let value = document;
  for (const escaped of pointer.split('/').slice(1)) {
    const token = escaped.replaceAll('~1', '/').replaceAll('~0', '~');
    if (Array.isArray(value) && /^(?:0|[1-9]\d*)$/.test(token)) value = value[Number(token)];
    else if (isPlainRecord(value) && Object.hasOwn(value, token)) value = value[token];
    else return undefined;
  }
  return value;
}

/** The fields that the shape keeps, with dates as other services write them. */
function shapeItem(value: unknown, { fields, omit }: ApiResponseShape): unknown {
  if ((!fields && !omit) || !isPlainRecord(value)) return isoDates(value);
  const item: Record<string, unknown> = {};
  for (const name of fields ?? Object.keys(value)) {
    if (Object.hasOwn(value, name) && !omit?.includes(name)) setMember(item, name, isoDates(value[name], 1));
  }
  return item;
}

/** Older OData services send "/Date(0)/". The milliseconds are UTC whatever offset follows them. */
export function microsoftDateToIso(text: string): string | null {
  const milliseconds = text.startsWith('/') ? MICROSOFT_DATE.exec(text)?.[1] : undefined;
  return milliseconds === undefined ? null : new Date(Number(milliseconds)).toISOString();
}

/** The value itself where it holds no such date, since most items need no copy. */
function isoDates(value: unknown, depth = 0): unknown {
  if (typeof value === 'string') return microsoftDateToIso(value) ?? value;
  if (depth >= MAXIMUM_DATE_DEPTH || typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) return value.map((item) => isoDates(item, depth + 1));
  const members = value as Record<string, unknown>;
  let changed: Record<string, unknown> | undefined;
  for (const name of Object.keys(members)) {
    const dated = isoDates(members[name], depth + 1);
    if (dated !== members[name]) setMember((changed ??= { ...members }), name, dated);
  }
  return changed ?? members;
}

export function shapeItems(items: readonly unknown[], shape: ApiResponseShape): unknown[] {
  return items.slice(0, shape.maxItems).map((item) => shapeItem(item, shape));
}

export function shapeValue(value: unknown, shape: ApiResponseShape): unknown {
  if (Array.isArray(value)) return shapeItems(value, shape);
  // The verbose format sends its count as text.
  const isCount = shape.select?.endsWith('/__count') && typeof value === 'string' && /^\d{1,16}$/.test(value);
  return isCount && Number.isSafeInteger(Number(value)) ? Number(value) : shapeItem(value, shape);
}
