/*
 * Makes a fresh key pair and a self-signed X.509 certificate for it, written out byte by byte in
 * DER. A small encoder puts tag and length before content, and calls to it are nested as the
 * fields of the certificate are. The signature covers the encoded facts, so these are built first
 * and then reused unchanged.
 */
import { generateKeyPairSync, randomBytes, sign } from 'node:crypto';

const DAY_MS = 86_400_000;
const VALID_DAYS = 365;
const [INTEGER, BIT_STRING, OCTET_STRING, OID, UTF8, UTC_TIME, SEQUENCE, SET] = [
  2, 3, 4, 6, 12, 23, 0x30, 0x31,
];
const [VERSION_FIELD, EXTENSIONS_FIELD, DNS_NAME, IP_ADDRESS] = [0xa0, 0xa3, 0x82, 0x87];
const OIDS = { ecdsaWithSha256: '2a8648ce3d040302', commonName: '550403', subjectAltName: '551d11' };

function der(tag: number, ...parts: readonly Uint8Array[]): Buffer {
  const content = Buffer.concat(parts);
  const { length } = content;
  // Below 128 the length is its own byte. Longer content first tells how many length bytes follow:
  // 200 becomes 81 c8, and 300 becomes 82 01 2c. Two bytes reach up to 65,535.
  const size =
    length < 0x80 ? [length] : length < 0x100 ? [0x81, length] : [0x82, length >> 8, length & 0xff];
  return Buffer.concat([Buffer.from([tag, ...size]), content]);
}

const oid = (name: keyof typeof OIDS) => der(OID, Buffer.from(OIDS[name], 'hex'));
/**
 * Strips the century, the separators and the milliseconds but keeps the final Z, as UTCTime
 * requires.
 */
const time = (at: number) =>
  der(UTC_TIME, Buffer.from(new Date(at).toISOString().replace(/^\d\d|[-:T]|\.\d+/g, '')));

/** A self-signed certificate for 127.0.0.1 under one name. It can vouch for no other, and its key never reaches a disk. */
export function createLoopbackCertificate(host = 'localhost'): {
  readonly cert: string;
  readonly key: string;
} {
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const algorithm = der(SEQUENCE, oid('ecdsaWithSha256'));
  const commonName = Buffer.from(`Ostrel local feed ${randomBytes(4).toString('hex')}`);
  const name = der(SEQUENCE, der(SET, der(SEQUENCE, oid('commonName'), der(UTF8, commonName))));
  const address = der(
    OCTET_STRING,
    der(SEQUENCE, der(IP_ADDRESS, Buffer.from([127, 0, 0, 1])), der(DNS_NAME, Buffer.from(host))),
  );
  // X.509 fixes this order. The name stands twice, as issuer and as subject. The serial number
  // starts with a 1, which keeps it positive. Validity starts a day back, so a clock that is
  // slightly behind still accepts it.
  const facts = der(
    SEQUENCE,
    der(VERSION_FIELD, der(INTEGER, Buffer.from([2]))),
    der(INTEGER, Buffer.from([1]), randomBytes(8)),
    algorithm,
    name,
    der(SEQUENCE, time(Date.now() - DAY_MS), time(Date.now() + VALID_DAYS * DAY_MS)),
    name,
    publicKey.export({ type: 'spki', format: 'der' }),
    der(EXTENSIONS_FIELD, der(SEQUENCE, der(SEQUENCE, oid('subjectAltName'), address))),
  );
  const signed = der(
    SEQUENCE,
    facts,
    algorithm,
    der(BIT_STRING, Buffer.from([0]), sign('sha256', facts, privateKey)),
  );
  return {
    cert: `-----BEGIN CERTIFICATE-----\n${signed.toString('base64').replace(/.{1,64}/g, '$&\n')}-----END CERTIFICATE-----\n`,
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
  };
}
