import { nullable } from '../values/field-kit.ts';
import { isPlainRecord } from '../values/records.ts';
import { boundedText, choice, invalid, strictRecord, wholeNumber } from '../values/strict-records.ts';
import { isUuidShaped } from '../values/uuid-shape.ts';

function typed(longest: number) {
  return boundedText('local connector credential', longest, 1, /^[^\0\r\n]*$/);
}

const MESSAGE = 'local connector credential message';
const RESPONSE = 'local connector credential response';
const prompt = {
  id: (value: unknown): string => {
    if (!isUuidShaped(value)) throw invalid('local connector credential request');
    return value;
  },
};
const save = { ...prompt, choice: choice(RESPONSE, ['save']) };

const readCancel = strictRecord(RESPONSE, { ...prompt, choice: choice(RESPONSE, ['cancel']) });
const readToken = strictRecord(RESPONSE, { ...save, token: typed(4096) });
const readLogin = strictRecord(RESPONSE, { ...save, username: typed(256), password: typed(1024) });

/** What the member typed into the prompt of a connector that runs on this computer. */
export type LocalConnectorCredentialResponse =
  | ReturnType<typeof readCancel>
  | ReturnType<typeof readToken>
  | ReturnType<typeof readLogin>;

export const LocalConnectorCredentialResponseSchema = Object.freeze({
  parse(value: unknown): LocalConnectorCredentialResponse {
    if (!isPlainRecord(value)) throw invalid(MESSAGE);
    if (value.choice === 'cancel') return readCancel(value);
    return 'token' in value ? readToken(value) : readLogin(value);
  },
});

const PROMPT = 'local connector credential prompt';
const NOTICE = 'local connector notice';
const SNAPSHOT = 'local connector credential snapshot';

const parsePrompt = strictRecord(
  MESSAGE,
  {
    ...prompt,
    name: boundedText(PROMPT, 500, 1),
    kind: choice(PROMPT, ['basic', 'token', 'windows']),
    /** "update" is requested by the member. */
    reason: choice(PROMPT, ['missing', 'rejected', 'update']),
  },
  PROMPT,
);

/** The service refused the login that the organization shares, which only an administrator can mend. */
const parseNotice = strictRecord(
  MESSAGE,
  {
    ...prompt,
    kind: choice(NOTICE, ['shared_login_rejected']),
    name: boundedText('local connector name', 500, 1),
  },
  NOTICE,
);

/** The oldest connector that waits for a login, and the last notice. The revision grows with every change. */
export const parseLocalConnectorCredentialSnapshot = strictRecord(
  MESSAGE,
  { revision: wholeNumber(SNAPSHOT), prompt: nullable(parsePrompt), notice: nullable(parseNotice) },
  SNAPSHOT,
);
export type LocalConnectorCredentialSnapshot = ReturnType<typeof parseLocalConnectorCredentialSnapshot>;
