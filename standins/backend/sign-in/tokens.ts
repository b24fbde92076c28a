import { createHmac } from 'node:crypto';
import { secretsMatch } from '../../../main/support/digest.ts';
import { isPlainRecord, type PlainRecord } from '../../../main/contracts/values/records.ts';

/** Signs and reads the server's own tokens with the key of its database. */
export class TokenSigner {
  readonly #key: string;

  constructor(key: string) {
    this.#key = key;
  }

  /** A JSON Web Token, signed with HS256. */
  jwt(claims: PlainRecord): string {
    const content = [{ alg: 'HS256', typ: 'JWT' }, claims]
      .map((part) => Buffer.from(JSON.stringify(part)).toString('base64url'))
      .join('.');
    return `${content}.${this.mac(content)}`;
  }

  /** The claims of a token this server signed, expired or not. */
  claims(token: string): PlainRecord | null {
    const end = token.lastIndexOf('.');
    const content = token.slice(0, end);
    if (end < 0 || !secretsMatch(token.slice(end + 1), this.mac(content))) return null;
    const claims: unknown = JSON.parse(Buffer.from(content.split('.')[1] ?? '', 'base64url').toString());
    return isPlainRecord(claims) ? claims : null;
  }

  mac(content: string): string {
    return createHmac('sha256', this.#key).update(content).digest('base64url');
  }
}
