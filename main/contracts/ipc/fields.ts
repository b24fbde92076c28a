import type { WindowErrorName } from './error-names.ts';
import { channelFields } from '../values/channel-fields.ts';
import { named } from '../values/field-kit.ts';
import {
  plainRecord,
  recordReader,
  requireKeys,
  type Contract,
  type Fields,
  type Reader,
  type RecordOf,
} from '../values/record-reader.ts';
import { DESKTOP_IPC_SCHEMA_VERSION } from './envelope.ts';
import { fitsJsonText } from './json-size.ts';

/** Raised by every parser of the desktop channels. It names the field and never quotes the value. */
export class DesktopContractError extends Error {
  override readonly name = 'DesktopContractError' satisfies WindowErrorName;
}

// A missing key reaches its field as an absent value, and the field refuses it.
const desktop: Contract = { refusal: (message) => new DesktopContractError(message), mayLack: () => true };

const kit = channelFields(desktop);

export const {
  boolean: parseFlag,
  choice: parseEnum,
  parseId: parseOpaqueId,
  possiblyEmptyString: parsePossiblyEmptyBoundedString,
  text: parseBoundedString,
} = kit;

export function desktopRecord<const F extends Fields>(fields: F): (value: unknown) => RecordOf<F> {
  return recordReader(desktop, fields);
}

/** The record of a request: its fields after the schema version, which is read first. */
export function desktopRequest<const F extends Fields>(fields: F) {
  return desktopRecord({ schemaVersion: parseSchemaVersion, ...fields });
}

export function parseExactRecord(value: unknown, keys: readonly string[]): Readonly<Record<string, unknown>> {
  const record = plainRecord(value, desktop);
  requireKeys(record, new Set(keys), keys, desktop);
  return record;
}

export function parseSchemaVersion(value: unknown): typeof DESKTOP_IPC_SCHEMA_VERSION {
  if (value !== DESKTOP_IPC_SCHEMA_VERSION) {
    throw new DesktopContractError('Unsupported desktop IPC schema version');
  }
  return value;
}

/** A name that a native surface shows on one line. */
export function parseBoundedNativeLabel(value: unknown, label: string, maximum: number): string {
  const text = parseBoundedString(value, label, maximum);
  if (text !== text.trim() || /[\0\r\n\t]/.test(text)) throw new DesktopContractError(`${label} is invalid`);
  return text;
}

export const MIME_TYPE_PATTERN = /^[A-Za-z0-9][A-Za-z0-9!#$&^_.+-]*\/[A-Za-z0-9][A-Za-z0-9!#$&^_.+-]*$/;

export const parseNativeMimeType = named(
  'attachment MIME type',
  kit.form('a MIME type', (text) => text.length <= 128 && MIME_TYPE_PATTERN.test(text)),
);

export function parseInteger(value: unknown, label: string): number {
  if (!Number.isSafeInteger(value)) throw new DesktopContractError(`${label} must be a safe integer`);
  return value as number;
}

export function parseNonNegativeInteger(value: unknown, label: string): number {
  const number = parseInteger(value, label);
  if (number < 0) throw new DesktopContractError(`${label} must be non-negative`);
  return number;
}

export function integerWithin(least: number, most: number) {
  return (value: unknown, label: string): number => {
    const number = parseInteger(value, label);
    if (number < least || number > most) throw new DesktopContractError(`${label} is out of bounds`);
    return number;
  };
}

/** The systems that the runtime knows. */
export function parseDesktopPlatform(value: unknown) {
  return parseEnum(value, ['darwin', 'win32'], 'platform');
}

/** Reads a list of `least` to `most` items, each with the same reader; `what` names the list when it is refused. */
export function desktopList<Item>(
  what: string,
  [least, most]: readonly [least: number, most: number],
  read: Reader<Item>,
): Reader<readonly Item[]> {
  return (value) => kit.list(value, read, most, what, least);
}

export const parseVoiceLanguage = named(
  'voice language',
  kit.form('a language', (text) => /^(?:auto|[a-z]{2,3})$/.test(text)),
);

export function parseNull(value: unknown): null {
  if (value !== null) throw new DesktopContractError('Expected a null response');
  return null;
}

/** Holds a value to a schema of the harness contract, whose own complaint is not passed on. */
export function parseHarnessSchema<Value>(schema: { parse(value: unknown): Value }, value: unknown): Value {
  try {
    return schema.parse(value);
  } catch {
    throw new DesktopContractError('Harness boundary data is invalid');
  }
}

export function harnessField<Value>(schema: { parse(value: unknown): Value }): Reader<Value> {
  return (value) => parseHarnessSchema(schema, value);
}

export function assertJsonBound(value: unknown, maximum: number, label: string): void {
  let fits: boolean;
  try {
    fits = fitsJsonText(value, maximum);
  } catch {
    throw new DesktopContractError(`${label} is not cloneable`);
  }
  if (!fits) throw new DesktopContractError(`${label} exceeds its aggregate limit`);
}
