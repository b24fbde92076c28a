import { nullable } from '../values/field-kit.ts';
import { boundedText, choice, flag, invalid, strictRecord, wholeNumber } from '../values/strict-records.ts';
import { isUuidShaped } from '../values/uuid-shape.ts';
import { optional } from '../values/record-reader.ts';

const MESSAGE = 'authentication message';
const SNAPSHOT = 'authentication snapshot';
const PROMPT = 'authentication prompt';
const RESPONSE = 'authentication response';

function parsePromptId(value: unknown): string {
  if (!isUuidShaped(value)) throw invalid('authentication request');
  return value;
}

/** What the member chose when a connector asked for a sign-in. */
export const parseConnectorAuthResponse = strictRecord(
  MESSAGE,
  { choice: choice(RESPONSE, ['authenticate', 'check', 'cancel']), id: parsePromptId },
  RESPONSE,
);
export type ConnectorAuthResponse = ReturnType<typeof parseConnectorAuthResponse>;

const parsePrompt = strictRecord(
  MESSAGE,
  {
    id: parsePromptId,
    /** The connector was never connected, or its connection has run out. */
    reason: optional(choice(PROMPT, ['connection_required', 'reauthentication_required'])),
    name: boundedText(PROMPT, 500),
    /** A sign-in in the browser is under way. */
    waiting: flag(PROMPT),
    /** The last attempt did not connect. */
    retry: flag(PROMPT),
    browserRequestedAt: optional(wholeNumber(PROMPT)),
    faviconUrl: nullable(boundedText(PROMPT, 2048)),
  },
  PROMPT,
);

/** The oldest connector that waits for a sign-in. The revision grows with every change. */
export const parseConnectorAuthSnapshot = strictRecord(
  MESSAGE,
  { revision: wholeNumber(SNAPSHOT), prompt: nullable(parsePrompt) },
  SNAPSHOT,
);
export type ConnectorAuthSnapshot = ReturnType<typeof parseConnectorAuthSnapshot>;
