import type { IncomingMessage } from 'node:http';
import { authenticateMessage, negotiateMessage, type WindowsLogin } from './ntlm.ts';

/** Servers take the NTLM messages under either name. */
const SCHEMES = ['NTLM', 'Negotiate'];
const MAX_CHALLENGE_PAGE_BYTES = 1024 * 1024;

/** The token of a scheme's challenge: empty when the scheme is only offered, undefined when it is not. */
function challengeOf({ headers, statusCode }: IncomingMessage, scheme: string): string | undefined {
  if (statusCode !== 401) return undefined;
  for (const offer of (headers['www-authenticate'] ?? '').split(',')) {
    const [name, token = ''] = offer.trim().split(/ +/);
    if (name?.toLowerCase() === scheme.toLowerCase()) return token;
  }
  return undefined;
}

/** The socket serves the next message only once this one is read to its end. */
async function drain(message: IncomingMessage): Promise<void> {
  let size = 0;
  for await (const chunk of message as AsyncIterable<Buffer>) {
    size += chunk.byteLength;
    if (size > MAX_CHALLENGE_PAGE_BYTES) return;
  }
}

/**
 * Sends a request and answers the server's Windows challenge, once: more tries with a wrong password would lock the
 * account. The request goes out again only after a 401, which says that it was not carried out.
 */
export async function exchangeWithWindowsLogin(
  exchange: (authorization?: string) => Promise<IncomingMessage>,
  login: WindowsLogin,
): Promise<IncomingMessage> {
  const offer = await exchange();
  const scheme = SCHEMES.find((name) => challengeOf(offer, name) !== undefined);
  if (scheme === undefined) return offer;
  await drain(offer);
  const challenge = await exchange(`${scheme} ${negotiateMessage().toString('base64')}`);
  const answer = authenticateMessage(Buffer.from(challengeOf(challenge, scheme) ?? '', 'base64'), login);
  if (answer === null) return challenge;
  await drain(challenge);
  return exchange(`${scheme} ${answer.toString('base64')}`);
}
