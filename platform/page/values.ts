// Values between the page's process and this one. JSON carries most of them as they are; what it would lose or change
// (absent values, bytes, numbers without digits) travels as a record marked with "$".
import { isPlainRecord } from '../../main/contracts/values/records.ts';

const MARK = '$';
type Mutable = Record<string | number, unknown>;

/** Returns a value that JSON keeps whole. Shares every part of `value` that needs no change. */
export function encode(value: unknown, toBase64: (bytes: Uint8Array) => string): unknown {
  switch (typeof value) {
    case 'string':
    case 'boolean':
      return value;
    case 'number':
      if (Number.isFinite(value) && !Object.is(value, -0)) return value;
      return { [MARK]: 'number', value: Object.is(value, -0) ? '-0' : String(value) };
    case 'undefined':
      return { [MARK]: 'absent' };
    case 'object': {
      if (value === null) return null;
      if (Array.isArray(value)) return encodeParts(value, [...value.keys()], toBase64);
      if (isPlainRecord(value)) {
        const record = encodeParts(value, Object.keys(value), toBase64);
        return Object.hasOwn(value, MARK) ? { [MARK]: 'record', value: record } : record;
      }
      const bytes = asBytes(value);
      if (bytes) return { [MARK]: 'bytes', value: toBase64(bytes) };
      break;
    }
    default:
  }
  throw new TypeError('Only plain values and bytes can be sent.');
}

function encodeParts(
  whole: object,
  keys: readonly (string | number)[],
  toBase64: (bytes: Uint8Array) => string,
): unknown {
  let result = whole as Mutable;
  for (const key of keys) {
    const part = (whole as Mutable)[key];
    const encoded = encode(part, toBase64);
    if (encoded === part) continue;
    if (result === whole) result = (Array.isArray(whole) ? [...whole] : { ...whole }) as Mutable;
    result[key] = encoded;
  }
  return result;
}

function asBytes(value: object): Uint8Array | null {
  if (value instanceof Uint8Array) return value;
  if (ArrayBuffer.isView(value)) return new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
  return value instanceof ArrayBuffer ? new Uint8Array(value) : null;
}

/** Turns a freshly parsed value back, in place. */
export function decode(value: unknown, toBytes: (base64: string) => Uint8Array): unknown {
  if (typeof value !== 'object' || value === null) return value;
  const whole = value as Mutable;
  if (!Array.isArray(value) && Object.hasOwn(value, MARK)) {
    switch (whole[MARK]) {
      case 'absent':
        return undefined;
      case 'number':
        return Number(whole['value']);
      case 'bytes':
        return toBytes(String(whole['value']));
      case 'record':
        return decodeParts(whole['value'] as Mutable, toBytes);
      default:
        throw new TypeError('The message holds a value of an unknown kind.');
    }
  }
  return decodeParts(whole, toBytes);
}

function decodeParts(whole: Mutable, toBytes: (base64: string) => Uint8Array): unknown {
  for (const key of Object.keys(whole)) {
    const part = whole[key];
    // Assigning reaches own members only, so a member named "__proto__" stays a member.
    if (typeof part === 'object' && part !== null) whole[key] = decode(part, toBytes);
  }
  return whole;
}
