import { DESKTOP_LOCALES, type DesktopLocale } from '../main/contracts/desktop/locales.ts';
import { PALETTES, type Palette } from '../main/contracts/desktop/palettes.ts';
import {
  DESKTOP_IPC_SCHEMA_VERSION,
  IPC_ERROR_CODES,
  ipcFailure,
  ipcSuccess,
  MAX_IPC_MESSAGE_LENGTH,
  type IpcResult,
} from '../main/contracts/ipc/envelope.ts';
import {
  DesktopContractError,
  desktopRecord,
  parseBoundedString,
  parseEnum,
  parseExactRecord,
  parseSchemaVersion,
} from '../main/contracts/ipc/fields.ts';
import { isPlainRecord } from '../main/contracts/values/records.ts';
import type { Bridge } from '../platform/page/bridge.ts';

const DESKTOP_LOCALE_ARGUMENT_PREFIX = '--ostrel-locale=';
const PALETTE_ARGUMENT_PREFIX = '--ostrel-palette=';

export type Parser<Value> = (value: unknown) => Value;

/** What the bridge needs of the desktop layer. */
export type Messaging = Pick<Bridge, 'ask' | 'hear' | 'tell'>;

const parseIpcError = desktopRecord({
  code: (value) => parseEnum(value, IPC_ERROR_CODES, 'IPC error code'),
  message: (value) => parseBoundedString(value, 'IPC error message', MAX_IPC_MESSAGE_LENGTH),
});

/** Sends a request and lets nothing through but an answer of the agreed form. */
export async function invokeAndValidate<Value>(
  messaging: Messaging,
  channel: string,
  request: unknown,
  parseValue: Parser<Value>,
): Promise<IpcResult<Value>> {
  const answer = await messaging.ask(channel, request);
  try {
    return parseIpcResult(answer, parseValue);
  } catch {
    return ipcFailure('invalid-response', 'The desktop returned an invalid response.');
  }
}

export function parseIpcResult<Value>(answer: unknown, parseValue: Parser<Value>): IpcResult<Value> {
  if (!isPlainRecord(answer)) throw new DesktopContractError('Expected a plain object');
  parseSchemaVersion(answer['schemaVersion']);
  if (answer['ok'] === true) {
    return ipcSuccess(parseValue(parseExactRecord(answer, ['schemaVersion', 'ok', 'value'])['value']));
  }
  if (answer['ok'] === false) {
    const { code, message } = parseIpcError(
      parseExactRecord(answer, ['schemaVersion', 'ok', 'error'])['error'],
    );
    return ipcFailure(code, message);
  }
  throw new DesktopContractError('IPC result has an invalid status');
}

/** Hands on pushed values that have the agreed form; neither a bad value nor a failing listener ends the channel. */
export function subscribe<Value>(
  messaging: Messaging,
  channel: string,
  parseValue: Parser<Value>,
  listener: (value: Value) => void,
): () => void {
  return messaging.hear(channel, (value) => {
    try {
      listener(parseValue(value));
    } catch {
      // Dropped: the next value may be sound again.
    }
  });
}

/** What a method of the page takes for a request record: everything but the version. */
export type FieldsOf<Read extends (value: never) => object> = Omit<ReturnType<Read>, 'schemaVersion'>;

/** The two kinds of methods that most channels need. */
export interface DesktopCalls {
  /** Asks a channel whose request is a versioned record; most of them have no other field. */
  readonly ask: <Value>(channel: string, parse: Parser<Value>, fields?: object) => Promise<IpcResult<Value>>;
  /** Makes the method with which the page listens to a channel. */
  readonly hear: <Value>(
    channel: string,
    parse: Parser<Value>,
  ) => (listener: (value: Value) => void) => () => void;
}

export function desktopCalls(messaging: Messaging): DesktopCalls {
  return {
    ask: (channel, parse, fields) =>
      invokeAndValidate(messaging, channel, { schemaVersion: DESKTOP_IPC_SCHEMA_VERSION, ...fields }, parse),
    hear: (channel, parse) => (listener) => subscribe(messaging, channel, parse, listener),
  };
}

export function readInitialLocalePreference(argumentsOfWindow: readonly string[]): DesktopLocale | null {
  return readArgument(argumentsOfWindow, DESKTOP_LOCALE_ARGUMENT_PREFIX, DESKTOP_LOCALES);
}

export function readInitialPalettePreference(argumentsOfWindow: readonly string[]): Palette | null {
  return readArgument(argumentsOfWindow, PALETTE_ARGUMENT_PREFIX, PALETTES);
}

/** Null unless it is there once, with a known value. */
function readArgument<Value extends string>(
  argumentsOfWindow: readonly string[],
  prefix: string,
  known: readonly Value[],
): Value | null {
  const [value, ...others] = argumentsOfWindow
    .filter((argument) => argument.startsWith(prefix))
    .map((argument) => argument.slice(prefix.length));
  return others.length > 0 ? null : (known.find((one) => one === value) ?? null);
}
