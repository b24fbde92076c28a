/*
 * Turns a failed response into the error to throw. Statuses about the login are settled without
 * reading a message; for others a body of bounded size is read as JSON, or else as XML, and its
 * messages are checked for secrets, cleaned, joined and cut. Without a usable message the refusal
 * carries the status and null.
 */
import { parseJson } from '../../../contracts/values/json.ts';
import { fieldsOf } from '../../../contracts/values/records.ts';
import { cutWhole } from '../../../contracts/values/text.ts';
import { readBodyWithin } from '../../../support/response-body.ts';
import { ApiServiceRefusal } from '../errors.ts';
import { reflectsSecret } from '../login.ts';
import { decodeXmlText } from '../odata/markup.ts';
import { statusFailure } from '../send.ts';

const SERVICE_MESSAGE_BYTES = 16_384;
const SERVICE_MESSAGE_CHARACTERS = 500;
const INNER_ERROR_DEPTH = 3;
/** The bodies of these speak of the login. */
const LOGIN_STATUSES = new Set([401, 403, 407]);

/**
 * Takes the first outer message that is a string, then follows the nested errors to a fixed depth.
 * Missing levels leave undefined entries, which the caller filters out.
 */
function jsonMessages(document: unknown): unknown[] {
  const top = fieldsOf(document);
  const error = fieldsOf(top['error'] ?? top['odata.error']);
  const outer = [error['message'], fieldsOf(error['message'])['value'], top['message']];
  const messages: unknown[] = [outer.find((message) => typeof message === 'string')];
  let inner = fieldsOf(error['innererror']);
  for (let depth = 0; depth < INNER_ERROR_DEPTH; depth += 1) {
    messages.push(inner['message']);
    inner = fieldsOf(inner['internalexception']);
  }
  return messages;
}

function xmlMessages(text: string): string[] {
  // Matches message elements with or without a namespace prefix, as long as they hold plain text.
  // At most four are kept, as many as the JSON form can give.
  const found = text.matchAll(/<(?:[\w.-]+:)?message(?:\s[^<>]*)?>([^<]{1,4000})<\//g);
  return Array.from(found, ([, content = '']) => decodeXmlText(content)).slice(0, 1 + INNER_ERROR_DEPTH);
}

function serviceErrorMessage(body: string, secrets: readonly string[]): string | null {
  const document = parseJson(body) ?? null;
  const found = (document === null ? xmlMessages(body) : jsonMessages(document)).filter(
    (message) => typeof message === 'string',
  );
  // Before the text is cut, which could leave the larger part of a secret standing.
  if (reflectsSecret(found, secrets)) return null;
  const cleaned = found.map((message) => message.replaceAll(/[\0-\x1f\x7f]+/g, ' ').trim());
  // Duplicates are dropped after cleaning: "Bad", "Bad" and "x y" become "Bad [Inner error: x y]".
  const [first, ...inner] = new Set(cleaned.filter(Boolean));
  if (first === undefined) return null;
  const text = inner.length > 0 ? `${first} [Inner error: ${inner.join(': ')}]` : first;
  return text.length > SERVICE_MESSAGE_CHARACTERS ? `${cutWhole(text, SERVICE_MESSAGE_CHARACTERS)}…` : text;
}

export async function refusalOf(response: Response, secrets: readonly string[]): Promise<Error> {
  if (LOGIN_STATUSES.has(response.status)) return statusFailure(response);
  const body = await readBodyWithin(response, SERVICE_MESSAGE_BYTES);
  const message = body && serviceErrorMessage(new TextDecoder().decode(body), secrets);
  return new ApiServiceRefusal(response.status, message);
}
