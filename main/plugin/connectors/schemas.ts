import { z } from 'zod';
import {
  CONNECTOR_OUTGOING_FILES_MAX_PER_CALL,
  CONNECTOR_SAVE_TO_FOLDER_ARGUMENT,
  connectorLocalFileSourceSchema,
  type ConnectorLocalFileRules,
} from '../../contracts/agents/connector-files.ts';
import { mapInnerSchemas } from '../../contracts/agents/inner-schemas.ts';
import { fieldsOf, type PlainRecord } from '../../contracts/values/records.ts';

/**
 * What of a connector's schema is checked before a call. Services read formats and patterns each in their own
 * way, so only they can tell whether a text fits, and with it which of several exclusive forms it takes.
 */
export function checkedHere(schema: PlainRecord): PlainRecord {
  const { format: _format, pattern: _pattern, oneOf, ...rest } = schema;
  // Beside a type it only adds conditions. By itself it is the type.
  const isType = oneOf !== undefined && rest['type'] === undefined && rest['anyOf'] === undefined;
  return mapInnerSchemas(isType ? { ...rest, anyOf: oneOf } : rest, checkedHere);
}

/** A pattern of this length only spells out the format beside it, for which many services generate one. */
const LONG_PATTERN = 80;

export function shownToModel(schema: PlainRecord): PlainRecord {
  const { pattern, ...rest } = schema;
  const isSpeltOut = rest['format'] !== undefined && String(pattern).length >= LONG_PATTERN;
  return mapInnerSchemas(isSpeltOut ? rest : schema, shownToModel);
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
