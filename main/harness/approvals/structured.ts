// Any tool's arguments as labelled fields, lists and tables.
import type { ApprovalPresentation, ApprovalSemanticDetail } from '../../contracts/agents/approval-card.ts';
import { CREDENTIAL_REDACTION } from '../../contracts/safety/credentials.ts';
import { isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import { capitalized } from '../../contracts/values/text.ts';
import { boundedJson, listOf, recordOf, textOf } from '../projection/fields.ts';
import { CardText, namesCredential, safeLabel } from './value-safety.ts';

export const MAX_DETAILS = 48;
const MAX_DEPTH = 4;
const MAX_LIST_ITEMS = 16;
const MAX_TABLE_COLUMNS = 8;
const MAX_TABLE_ROWS = 16;
const MAX_JSON_STRING_LENGTH = 16_384;
const MAX_FIELD_LENGTH = 2048;

/**
 * Words matched here are written in capitals in a label, so "callbackUrl" reads "Callback URL".
 */
const ACRONYM = /^(?:api|b?cc|html|id|json|mcp|pdf|sms|ur[il])$/;
/** A message reads best in this order; dates come next, then the rest by name. */
const LEADING_KEYS = [
  /^(?:to|recipients?)$/i,
  /^b?cc$/i,
  /^(?:from|sender)$/i,
  /^(?:subject|title)$/i,
  /^(?:body|message|content|text|html)$/i,
  /date|time|_at$/i,
];
const MONEY_KEY = /amount|balance|budget|cost|fee|price|revenue|tax|total/i;
const LONG_TEXT_KEY = /body|content|description|html|markdown|message|notes|text/i;
/**
 * The fixed language keeps the order of fields independent of the machine's locale.
 */
const dictionary = new Intl.Collator('en');

type Field = Extract<ApprovalSemanticDetail, { type: 'field' }>;

interface Place {
  /**
   * Absent for the outermost value and for items walked one by one out of a list.
   */
  readonly key?: string;
  /** The JSON Schema of the value, where the tool has one. */
  readonly schema: unknown;
  readonly group: string | null;
  readonly depth: number;
  /**
   * The record that contains the value; semanticFormat looks there for a currency beside a number.
   */
  readonly holder?: PlainRecord;
}

export function structuredPresentation(value: unknown, schema: unknown): ApprovalPresentation {
  const walk = new DetailCollector();
  walk.add(value, { schema, group: null, depth: 0 });
  return {
    type: 'structured',
    title: 'Request details',
    details: walk.details,
    truncated: walk.text.truncated,
  };
}

/**
 * Walks a value depth first and appends one detail for each field, simple list or table. Records
 * and mixed lists call add again with a deeper place, so the limits at the top of add hold for the
 * whole walk.
 */
class DetailCollector {
  readonly details: ApprovalSemanticDetail[] = [];
  readonly text = new CardText();
  readonly #visited = new Set<object>();

  add(given: unknown, place: Place): void {
    // The key is checked before the value is looked at, so a credential that holds a record is
    // replaced whole and never walked. Such a field is also shown below the depth limit, where
    // other values are left out and the card is marked as truncated.
    const isSecret = namesCredential(place.key);
    if (this.details.length >= MAX_DETAILS || (place.depth > MAX_DEPTH && !isSecret)) {
      this.text.truncated = true;
      return;
    }
    if (isSecret) return this.#field(place, CREDENTIAL_REDACTION, 'text');
    // A string that contains a JSON object or array is shown as its fields instead of as raw text.
    const value = nestedJson(given) ?? given;
    if (Array.isArray(value)) return this.#list(value, place);
    if (isPlainRecord(value)) return this.#record(value, place);
    const format = semanticFormat(value, place);
    const isAddress = format === 'url' && typeof value === 'string';
    this.#field(
      place,
      isAddress ? this.text.address(value) : this.text.value(value, place.key, MAX_FIELD_LENGTH),
      format,
    );
  }

  #field(place: Place, value: string, format: Field['format']): void {
    this.details.push({ type: 'field', ...heading(place), value, format });
  }

  #record(record: PlainRecord, place: Place): void {
    if (this.#visited.has(record)) return this.#field(place, 'Circular reference', 'empty');
    this.#visited.add(record);
    const keys = sortedKeys(Object.keys(record));
    // An empty record gets a line of its own, except at the top, where the details simply stay
    // empty.
    if (keys.length === 0 && place.depth > 0) this.#field(place, 'No fields', 'empty');
    // The record's label becomes the group of its fields: "city" inside "address" inside "order"
    // stands under "Order · Address".
    const inner = { group: ownGroup(place), depth: place.depth + 1, holder: record };
    for (const key of keys) this.add(record[key], { ...inner, key, schema: property(place.schema, key) });
  }

  #list(items: readonly unknown[], place: Place): void {
    const { text } = this;
    const itemSchemas = recordOf(place.schema)?.items;
    // A schema may describe the items by a list of schemas; its first entry then serves for all of
    // them.
    const schema = listOf(itemSchemas)?.[0] ?? itemSchemas;
    // An empty list passes this test as well and is shown as a list without values.
    if (items.every(isPrimitive)) {
      const values = text.first(items, MAX_LIST_ITEMS).map((item) => text.value(item, place.key));
      this.details.push({ type: 'list', ...heading(place), values });
    } else if (items.every(isFlatRecord)) {
      // The columns are the union of the keys of all rows, so [{a: 1}, {b: 2}] gives two columns
      // and each row has one cell without a value. The keys are sorted before the cut to eight,
      // which keeps the leading ones.
      const names = text.first(sortedKeys([...new Set(items.flatMap(Object.keys))]), MAX_TABLE_COLUMNS);
      const columns = names.map((name) => labelForKey(name, property(schema, name)));
      const rows = text
        .first(items, MAX_TABLE_ROWS)
        .map((row) => names.map((name) => text.value(row[name], name)));
      // Rows that are all empty records have no columns, and no table is added.
      if (names.length > 0) this.details.push({ type: 'table', ...heading(place), columns, rows });
    } else {
      // In a mixed list each item gets a group such as "Item 2" in place of a key, and counts as
      // one level deeper.
      text.first(items, MAX_LIST_ITEMS).forEach((item, index) => {
        this.add(item, {
          schema,
          group: groupName(ownGroup(place), `Item ${index + 1}`),
          depth: place.depth + 1,
        });
      });
    }
  }
}

function isPrimitive(value: unknown): boolean {
  // The type of null is "object", so it needs its own test.
  return value === null || typeof value !== 'object';
}

function isFlatRecord(value: unknown): value is PlainRecord {
  return isPlainRecord(value) && Object.values(value).every(isPrimitive);
}

function nestedJson(value: unknown): unknown {
  const text = textOf(value)?.trim() ?? '';
  // Only text that begins with a bracket or brace is parsed, so the string "42" stays a string.
  return /^[[{]/.test(text) ? boundedJson(text, MAX_JSON_STRING_LENGTH) : undefined;
}

function property(schema: unknown, key: string): unknown {
  return recordOf(recordOf(schema)?.properties)?.[key];
}

function heading({ group, key, schema }: Place) {
  return { group, label: labelForKey(key, schema) };
}

function ownGroup({ group, key, schema }: Place): string | null {
  return key === undefined ? group : groupName(group, labelForKey(key, schema));
}

function groupName(group: string | null, name: string): string {
  return safeLabel(group === null ? name : `${group} · ${name}`, 320);
}

function labelForKey(key: string | undefined, schema: unknown): string {
  // The split at capitals has to come before lowercasing, which removes the boundary: "dueDate"
  // becomes "due Date" and then "due date".
  const words = (key ?? '')
    .replaceAll(/([a-z\d])([A-Z])/g, '$1 $2')
    .toLowerCase()
    .split(/[\s_.-]+/)
    .filter(Boolean)
    .map((word) => (ACRONYM.test(word) ? word.toUpperCase() : word));
  // A title from the schema wins over the key. When neither leaves any text, the label is "Value".
  const title = textOf(recordOf(schema)?.title)?.trim();
  return safeLabel(title || capitalized(words.join(' ')), 160) || 'Value';
}

function sortedKeys(keys: readonly string[]): string[] {
  const rank = (key: string) => {
    // Rewriting a final "At" lets "createdAt" match the date pattern like "created_at". The keys
    // note, createdAt, body and to come out as to, body, createdAt, note.
    const index = LEADING_KEYS.findIndex((pattern) => pattern.test(key.replace(/At$/, '_at')));
    return index < 0 ? LEADING_KEYS.length : index;
  };
  return keys.toSorted((left, right) => rank(left) - rank(right) || dictionary.compare(left, right));
}

/**
 * The order of the tests matters: the first that fits decides, and the length is considered only
 * when no more specific format applies.
 */
function semanticFormat(value: unknown, { key = '', schema, holder }: Place): Field['format'] {
  if (value === null || value === undefined || value === '') return 'empty';
  if (typeof value === 'boolean') return 'boolean';
  if (typeof value === 'number' || typeof value === 'bigint') {
    // A three-letter currency in the same record marks a number as money even when its key says
    // nothing about it, as in {value: 5, currency: "EUR"}.
    const currency = textOf(holder?.currency ?? holder?.currencyCode ?? holder?.currency_code) ?? '';
    return MONEY_KEY.test(key) || /^[a-z]{3}$/i.test(currency) ? 'money' : 'number';
  }
  if (typeof value !== 'string') return 'text';
  const declared = textOf(recordOf(schema)?.format)?.trim().toLowerCase() ?? '';
  const isAddress = /^(?:https?|mailto):/i.test(value);
  // An address with "user:password@" looks like an email address, and would be shown with its password.
  if (declared === 'email' || (!isAddress && isEmailList(value))) return 'email';
  if (declared === 'uri' || declared === 'url' || isAddress) return 'url';
  // The shape alone is not enough: "2024-13-01" fits the pattern but does not parse, so it stays
  // text unless the schema declares a date.
  const isDate = /^\d{4}-\d\d-\d\d(?:[T\s].*)?$/.test(value) && !Number.isNaN(Date.parse(value));
  if (isDate || /^(?:date|date-time|time)$/.test(declared)) return 'date';
  // A value of 100 characters is long under "notes", where the limit is 40, but not under "name",
  // where it is 120. A line break makes it long at any length.
  const isLong = value.length > (LONG_TEXT_KEY.test(key) ? 40 : 120) || value.includes('\n');
  return isLong ? 'long_text' : 'text';
}

function isEmailList(text: string): boolean {
  const addresses = text.split(/[\s,;]+/).filter(Boolean);
  // Every part must look like an address with a dot in its domain. The length test is needed
  // because a text of separators alone leaves no parts, and every would accept that.
  return addresses.length > 0 && addresses.every((address) => /^[^@]+@[^@][^@.]*\.[^@]+$/.test(address));
}
