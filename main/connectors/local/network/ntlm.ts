/*
 * Builds, as raw bytes, the two messages that a client sends in an NTLM login, and does no sending
 * itself. The first message depends on no input. The second is computed from the server's
 * challenge, the password and the user name: a key made from name and password signs the server's
 * nonce together with a blob of time, client nonce and the server's attributes. No state is kept
 * between calls, so the caller has to hand over the challenge.
 */
import { createHmac, randomBytes } from 'node:crypto';
import { md4 } from '../../../support/md4.ts';

// The client's two messages of an NTLMv2 login, as the protocol's public description (MS-NLMP) gives them.

export interface WindowsLogin {
  /** "DOMAIN\name", "name@domain" or a bare name. */
  readonly username: string;
  readonly password: string;
}

const SIGNATURE = Buffer.from('NTLMSSP\0', 'latin1');
/** Unicode, request target, NTLM, always sign, extended session security, 128 and 56 bits. */
const FLAGS = 0xa008_8205;
const CHALLENGE_HEADER_BYTES = 48;
const AUTHENTICATE_HEADER_BYTES = 64;
const TIMESTAMP_ATTRIBUTE = 7;
const MILLISECONDS_FROM_1601_TO_1970 = 11_644_473_600_000n;

const utf16 = (text: string) => Buffer.from(text, 'utf16le');
const hmac = (key: Uint8Array, ...parts: Uint8Array[]) =>
  createHmac('md5', key).update(Buffer.concat(parts)).digest();

function header(type: number, size: number): Buffer {
  const message = Buffer.alloc(size);
  SIGNATURE.copy(message);
  message.writeUInt32LE(type, 8);
  return message;
}

export function negotiateMessage(): Buffer {
  const message = header(1, 32);
  message.writeUInt32LE(FLAGS, 12);
  return message;
}

function serverTime(attributes: Buffer): Buffer | undefined {
  // An attribute is a two-byte id, a two-byte length and the value, so a value of 8 bytes moves on
  // by 12. The bound guarantees that a time found here has its full 8 bytes.
  for (let at = 0; at + 12 <= attributes.length; at += 4 + attributes.readUInt16LE(at + 2)) {
    if (attributes.readUInt16LE(at) === TIMESTAMP_ATTRIBUTE) return attributes.subarray(at + 4, at + 12);
  }
  return undefined;
}

function ownTime(): Buffer {
  const time = Buffer.alloc(8);
  // The unit is 100 nanoseconds, hence 10,000 per millisecond. The product exceeds 2^53, so it
  // needs BigInt.
  time.writeBigUInt64LE((BigInt(Date.now()) + MILLISECONDS_FROM_1601_TO_1970) * 10_000n);
  return time;
}

/** Null when the server's message is no NTLM challenge. */
export function authenticateMessage(challenge: Buffer, { username, password }: WindowsLogin): Buffer | null {
  // The length is checked first, because the reads at fixed offsets below would throw on a shorter
  // buffer.
  if (challenge.length < CHALLENGE_HEADER_BYTES || !challenge.subarray(0, 12).equals(header(2, 12)))
    return null;
  const serverNonce = challenge.subarray(24, 32);
  const start = challenge.readUInt32LE(44);
  const attributes = challenge.subarray(start, start + challenge.readUInt16LE(40));

  const separator = username.indexOf('\\');
  const domain = username.slice(0, Math.max(separator, 0));
  // "CORP\bo" gives "CORP" and "bo". Without a backslash the index is -1, so the whole name, even
  // "name@domain", is the user and the domain stays empty.
  const user = username.slice(separator + 1);
  // Windows maps letter by letter, so "ß" does not become "SS".
  const upper = user.replaceAll(/./g, (letter) =>
    letter.toUpperCase().length === 1 ? letter.toUpperCase() : letter,
  );
  const key = hmac(md4(utf16(password)), utf16(upper + domain));

  const nonce = randomBytes(8);
  const time = serverTime(attributes);
  const reserved = Buffer.alloc(4);
  const version = Buffer.from([1, 1, 0, 0]);
  const blob = Buffer.concat([version, reserved, time ?? ownTime(), nonce, reserved, attributes, reserved]);
  const payloads = [
    time ? Buffer.alloc(24) : Buffer.concat([hmac(key, serverNonce, nonce), nonce]),
    Buffer.concat([hmac(key, serverNonce, blob), blob]),
    utf16(domain),
    utf16(user),
    // No workstation name, and no session key.
    Buffer.alloc(0),
    Buffer.alloc(0),
  ];

  const message = header(3, AUTHENTICATE_HEADER_BYTES);
  let offset = AUTHENTICATE_HEADER_BYTES;
  // The order of the payloads decides their fields: 12, 20, 28 and so on up to 52. The first
  // payload has 24 bytes at offset 64, so the second starts at 88.
  payloads.forEach(({ length }, index) => {
    const field = 12 + 8 * index;
    message.writeUInt16LE(length, field);
    message.writeUInt16LE(length, field + 2);
    message.writeUInt32LE(offset, field + 4);
    offset += length;
  });
  // The bitwise AND gives a signed number, negative when the top bit is set, which writeUInt32LE
  // would refuse.
  message.writeUInt32LE((FLAGS & challenge.readUInt32LE(20)) >>> 0, 60);
  return Buffer.concat([message, ...payloads]);
}
