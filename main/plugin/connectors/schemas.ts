import { z } from 'zod';
import {
  CONNECTOR_OUTGOING_FILES_MAX_PER_CALL,
  CONNECTOR_SAVE_TO_FOLDER_ARGUMENT,
  connectorLocalFileSourceSchema,
  type ConnectorLocalFileRules,
} from '../../contracts/agents/connector-files.ts';
import { fieldsOf, isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';

const HOLDS_SCHEMA: ReadonlySet<string> = new Set(['items', 'additionalProperties']);
const HOLDS_LIST: ReadonlySet<string> = new Set(['anyOf', 'allOf', 'prefixItems']);
const HOLDS_NAMED: ReadonlySet<string> = new Set(['properties', '$defs', 'definitions']);

/**
 * What of a connector's schema is checked before a call. Services read formats and patterns each in their own
 * way, so only they can tell whether a text fits, and with it which of several exclusive forms it takes.
 */
export function checkedHere(schema: PlainRecord): PlainRecord {
  const { format: _format, pattern: _pattern, oneOf, ...rest } = schema;
  // Beside a type it only adds conditions. By itself it is the type.
  const isType = oneOf !== undefined && rest['type'] === undefined && rest['anyOf'] === undefined;
  const node: PlainRecord = isType ? { ...rest, anyOf: oneOf } : rest;
  return mapValues(node, (value, key) => {
    if (HOLDS_SCHEMA.has(key)) return inner(value);
    if (HOLDS_LIST.has(key) && Array.isArray(value)) return value.map(inner);
    return HOLDS_NAMED.has(key) && isPlainRecord(value) ? mapValues(value, inner) : value;
  });
}

const inner = (value: unknown): unknown => (isPlainRecord(value) ? checkedHere(value) : value);

function mapValues(record: PlainRecord, map: (value: unknown, key: string) => unknown): PlainRecord {
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [key, map(value, key)]));
}

/** The tool itself takes files that are in the cloud. An agent names those on this computer, and they are uploaded. */
export function withLocalFiles(
  schema: PlainRecord,
  { argument, single }: ConnectorLocalFileRules,
): PlainRecord {
  const { $schema: _dialect, ...source } = z.toJSONSchema(connectorLocalFileSourceSchema);
  const file = checkedHere(source);
  const files = { type: 'array', items: file, maxItems: CONNECTOR_OUTGOING_FILES_MAX_PER_CALL };
  return {
    ...schema,
    properties: { ...fieldsOf(schema['properties']), [argument]: single ? file : files },
  };
}

const SAVE_FOLDER = {
  type: 'string',
  description: 'Absolute path of an existing folder on this computer that the files are saved in',
};

/** The runtime saves the files that the tool answers with, so the tool itself may not know of the folder. */
export function withSaveFolder(schema: PlainRecord): PlainRecord {
  const properties = { [CONNECTOR_SAVE_TO_FOLDER_ARGUMENT]: SAVE_FOLDER, ...fieldsOf(schema['properties']) };
  return { ...schema, properties };
}
