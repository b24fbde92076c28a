import { createHmac, randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Socket } from 'node:net';
import { secretsMatch } from '../../main/support/digest.ts';
import { md4 } from '../../main/support/md4.ts';

const OFFERS = ['Negotiate', 'NTLM', 'Basic realm="Services"', 'Bearer'];

function challengeMessage(nonce: Buffer): Buffer {
  // The header, and a list of target attributes that holds only its end.
  const message = Buffer.alloc(52);
  message.write('NTLMSSP\0\x02', 'latin1');
  message.writeUInt32LE(0x0088_8205, 20);
  nonce.copy(message, 24);
  message.writeUInt32LE(0x0004_0004, 40);
  message.writeUInt32LE(48, 44);
  return message;
}

function provesPassword(message: Buffer, nonce: Buffer, password: string): boolean {
  const field = (at: number) =>
    message.subarray(message.readUInt32LE(at + 4)).subarray(0, message.readUInt16LE(at));
  const [response, domain, user] = [field(20), field(28), field(36)];
  const key = createHmac('md5', md4(Buffer.from(password, 'utf16le')))
    .update(user.toString('utf16le').toUpperCase(), 'utf16le')
    .update(domain)
    .digest();
  const proof = createHmac('md5', key).update(nonce).update(response.subarray(16)).digest();
  return proof.equals(response.subarray(0, 16));
}

/** Takes one secret in every way that a connector can send it: as a token, a key, or the password of any user. */
export class ServiceLogin {
  readonly #password: string;
  readonly #nonces = new WeakMap<Socket, Buffer>();
  /** As with real servers, a Windows login holds for its connection and for no other. */
  readonly #loggedIn = new WeakSet<Socket>();

  constructor(password: string) {
    this.#password = password;
  }

  /** Answers 401 itself, and then returns false. */
  admit({ headers, socket }: IncomingMessage, response: ServerResponse): boolean {
    const [scheme = '', token = ''] = (headers.authorization ?? '').split(' ');
    const decoded = Buffer.from(token, 'base64');
    let offers = OFFERS;
    if (scheme === 'NTLM' || scheme === 'Negotiate') {
      const nonce = this.#nonces.get(socket);
      this.#nonces.delete(socket);
      if (decoded[8] === 1) {
        const fresh = randomBytes(8);
        this.#nonces.set(socket, fresh);
        offers = [`${scheme} ${challengeMessage(fresh).toString('base64')}`];
      } else if (nonce && provesPassword(decoded, nonce, this.#password)) this.#loggedIn.add(socket);
    }
    const sent =
      { Bearer: token, Basic: decoded.toString().replace(/^[^:]*:/, '') }[scheme] ?? headers['x-api-key'];
    if (this.#loggedIn.has(socket) || (typeof sent === 'string' && secretsMatch(sent, this.#password)))
      return true;
    response.writeHead(401, { 'www-authenticate': offers }).end('Sign in first.');
    return false;
  }
}
