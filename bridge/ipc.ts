import { DESKTOP_LOCALES, type DesktopLocale } from '../main/contracts/desktop/locales.ts';
import {
  DESKTOP_IPC_SCHEMA_VERSION,
  IPC_ERROR_CODES,
  ipcFailure,
  ipcSuccess,
  type IpcResult,
} from '../main/ipc/records/envelope.ts';
import {
  DesktopContractError,
  desktopRecord,
  parseBoundedString,
  parseEnum,
  parseExactRecord,
  parseSchemaVersion,
} from '../main/ipc/records/fields.ts';
import { isPlainRecord } from '../main/contracts/values/records.ts';
import type { Bridge } from '../platform/page/bridge.ts';

const DESKTOP_LOCALE_ARGUMENT_PREFIX = '--ostrel-locale=';

export type Parser<Value> = (value: unknown) => Value;

/** What the bridge needs of the desktop layer. */
export type Messaging = Pick<Bridge, 'ask' | 'hear' | 'tell'>;

const parseIpcError = desktopRecord({
  code: (value) => parseEnum(value, IPC_ERROR_CODES, 'IPC error code'),
  message: (value) => parseBoundedString(value, 'IPC error message', 256),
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

/** The request of a channel that needs to know nothing but the version. */
export const PLAIN_REQUEST = Object.freeze({ schemaVersion: DESKTOP_IPC_SCHEMA_VERSION });

export function readInitialLocalePreference(argumentsOfWindow: readonly string[]): DesktopLocale | null {
  const [value, ...others] = argumentsOfWindow
    .filter((argument) => argument.startsWith(DESKTOP_LOCALE_ARGUMENT_PREFIX))
    .map((argument) => argument.slice(DESKTOP_LOCALE_ARGUMENT_PREFIX.length));
  return others.length > 0 ? null : (DESKTOP_LOCALES.find((locale) => locale === value) ?? null);
}
