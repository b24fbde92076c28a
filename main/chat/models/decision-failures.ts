/*
 * Turns what goes wrong with a decide call into a failed result whose message tells the calling
 * agent what to do next. Errors from the cloud call go through gatewayFailure, which tries fixed
 * answers first, then sentences that carry the provider's explanation, then the error's own text.
 * Questions that fail validation and requests that are too large have their own builders. All of
 * them end in decisionFailure, which bounds the length of the message.
 */
import type { z } from 'zod';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import { DECISION_GATEWAY_MAX_BODY_BYTES } from '../../contracts/agents/decisions.ts';
import { fieldsOf } from '../../contracts/values/records.ts';
import { cutWhole, kilobytes, utf8Size } from '../../contracts/values/text.ts';
import type { DecisionAskResult } from '../../governance/bridge.ts';

export type DecisionFailure = Extract<DecisionAskResult, { ok: false }>;

/** The plugin refuses a longer one, and the agent would then learn nothing. */
const MAX_MESSAGE_LENGTH = 4000;
/**
 * Formatted once, so that both messages about an oversized request name the same limit.
 */
const LIMIT = kilobytes(DECISION_GATEWAY_MAX_BODY_BYTES);

export function decisionFailure(code: string, message: string): DecisionFailure {
  return { ok: false, code, message: cutWhole(message, MAX_MESSAGE_LENGTH) };
}

export const NOT_SET_UP = decisionFailure(
  'not_set_up',
  'Your organization has not set up a Decisions API, so decide is unavailable. An administrator can set one up in the admin portal under Models and search > Decisions API.',
);

/**
 * These answers are built once at load and returned as they are, without the error's own message
 * or detail. The key type admits null because an error may carry no provider code; such a lookup
 * simply misses.
 */
const GATEWAY_FAILURES: ReadonlyMap<string | null, DecisionFailure> = new Map([
  ['decision_api_not_configured', NOT_SET_UP],
  [
    'decision_gateway_rate_limited',
    decisionFailure(
      'rate_limited',
      'Too many decide calls this minute (each person may make 120 a minute). Wait a minute, or decide fewer items at a time.',
    ),
  ],
  [
    'request_too_large',
    decisionFailure(
      'too_much_text',
      `The request is larger than the decider accepts (about ${LIMIT}). Send less text per call.`,
    ),
  ],
  [
    'invalid_request',
    decisionFailure(
      'invalid_request',
      "The decider refused the request's format. Check the questions: each needs type and instructions, and choice and score need criteria.",
    ),
  ],
]);

/** The provider's own explanation is added to these. */
const PROVIDER_FAILURES: ReadonlyMap<string | null, readonly [code: string, message: string]> = new Map([
  [
    'decision_api_rate_limited',
    ['provider_rate_limited', 'The Decisions API is rate-limiting calls. Wait and try again.'],
  ],
  [
    'decision_api_timeout',
    ['timeout', 'The Decisions API did not answer in time. Try again, or send less text.'],
  ],
  [
    'decision_api_request_rejected',
    [
      'provider_rejected',
      'The Decisions API rejected this request, often because the text is too long for its model or a question is not supported.',
    ],
  ],
  [
    'decision_api_credentials_rejected',
    [
      'provider_credentials',
      "The Decisions API rejected the organization's key. Ask an administrator to check the Decisions API setup.",
    ],
  ],
  [
    'decision_api_contract_mismatch',
    [
      'provider_answer_invalid',
      "The Decisions API's answer did not match the questions. Try again, or simplify the questions.",
    ],
  ],
  [
    'decision_api_unreachable',
    ['provider_unreachable', 'The Decisions API could not be reached. Try again later.'],
  ],
]);

/**
 * An error of another class gives no code to look up, so it becomes a plain "unavailable" without
 * exposing its text.
 */
export function gatewayFailure(error: unknown): DecisionFailure {
  if (!(error instanceof CloudSupabaseError)) {
    return decisionFailure('unavailable', 'The decider could not be reached. Try again.');
  }
  const known = GATEWAY_FAILURES.get(error.providerCode);
  if (known) return known;
  // An unknown code falls back to the error's own message; only an unauthenticated error is then
  // told apart, as signed_out.
  const [code, message] = PROVIDER_FAILURES.get(error.providerCode) ?? [
    error.code === 'unauthenticated' ? 'signed_out' : 'unavailable',
    error.message,
  ];
  const { detail } = fieldsOf(error.details);
  // Without this check the message could end in "The provider said: undefined".
  if (typeof detail !== 'string' || detail === '') return decisionFailure(code, message);
  // The detail is cut first, so the patterns run over a bounded text. A rejection that is not
  // about length gives null and keeps the general sentence.
  const tooLong = code === 'provider_rejected' ? tooLongForModel(cutWhole(detail, MAX_MESSAGE_LENGTH)) : null;
  return tooLong ?? decisionFailure(code, `${message} The provider said: ${detail}`);
}

const ABOUT_LENGTH = /too long|max_len|maximum context|context length|exceed|too many tokens/i;
/**
 * Takes digit groups with separators, so "32,768" and "32 768" are both read as one number.
 */
const NUMBER = String.raw`(\d+(?:[,._\s]\d+)*)`;
const TOKENS_SENT = new RegExp(String.raw`${NUMBER}\s*(?:input )?tokens`, 'i');
const TOKEN_LIMIT = new RegExp(
  String.raw`(?:(?:max_len|maximum|max)(?: context)?(?: length)?|limit(?: of)?|exceeding)\D{0,24}${NUMBER}`,
  'i',
);

/**
 * Recognizes a length complaint from the provider's free wording and, where both sizes can be
 * read, says how much to send. "10000 tokens exceeds the maximum of 8192" gives sent 10000 and
 * limit 8192.
 */
function tooLongForModel(detail: string): DecisionFailure | null {
  if (!ABOUT_LENGTH.test(detail)) return null;
  // Separators are stripped before conversion. A pattern that finds nothing gives NaN, which fails
  // both comparisons below, so the sizes are then left out.
  const read = (pattern: RegExp) => Number(pattern.exec(detail)?.[1]?.replaceAll(/\D/g, ''));
  const [sent, limit] = [read(TOKENS_SENT), read(TOKEN_LIMIT)];
  // The first count before "tokens" may be the limit itself; sizes that do not show an excess are
  // not quoted.
  const hasSizes = limit > 0 && limit < sent;
  const sizes = hasSizes
    ? ` (about ${sent.toLocaleString('en-US')} tokens; the model takes ${limit.toLocaleString('en-US')})`
    : '';
  // Ninety instead of a hundred leaves a tenth spare: 8192 of 10000 gives 73%. The floor of 1
  // avoids advising 0%.
  const share = hasSizes
    ? `at most about ${Math.max(1, Math.floor((limit / sent) * 90))}% of it`
    : 'less of it';
  return decisionFailure(
    'too_much_text',
    `This call's text is longer than the organization's decider model takes${sizes}. Split the material and send ${share} per call.`,
  );
}

export function invalidQuestions({ issues }: z.ZodError): DecisionFailure {
  // Five issues at most keep the closing rules readable. The path is prefixed, so an issue at
  // ["a", "type"] reads "questions.a.type".
  const found = issues
    .slice(0, 5)
    .map(({ path, message }) => `${['questions', ...path].join('.')}: ${message}`);
  return decisionFailure(
    'invalid_questions',
    `The questions are not valid: ${found.join('; ')}. Each question needs type (choice, noul or score) and instructions; choice needs criteria with 2 to 255 options, score 2 to 10 levels; ask 1 to 32 questions.`,
  );
}

export function requestTooLarge(
  bytes: number,
  files: readonly { readonly name: string; readonly text: string }[],
): DecisionFailure {
  // With no files this is an empty string, and the sentence about file text drops out below. The
  // sizes are of the text alone and need not add up to the given total.
  const sizes = files.map(({ name, text }) => `${name} ${kilobytes(utf8Size(text))}`).join(', ');
  return decisionFailure(
    'too_much_text',
    `This call sends ${kilobytes(bytes)}; the decider accepts about ${LIMIT} per call.${sizes && ` File text: ${sizes}.`} Send fewer files per call, split long material into parts, or pass only the relevant part as context.`,
  );
}
