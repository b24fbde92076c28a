// What an agent asked to do, made safe to show on a card.
import {
  containsCredentialLikeValue,
  CREDENTIAL_REDACTION,
  redactCredentialLikeValues,
} from '../../contracts/safety/credentials.ts';
import { redactBasicCredentials } from '../../contracts/safety/public-text.ts';
import { cutWhole, revealBidi } from '../../contracts/values/text.ts';
import { isDestructive, shellPolicyInput } from '../../governance/policy.ts';

export const MAX_CARD_TEXT = 1024;

const ADDRESS_REDACTION = '[address redacted]';
const CREDENTIAL_FIELD =
  /access.?token|api.?key|authorization|cookie|credential|password|private.?key|refresh.?token|secret|session.?token|token$/i;
const PRIVATE_HOST =
  /^(?:(?:localhost|0\.0\.0\.0|\[::1\])$|127\.|10\.|192\.168\.|172\.(?:1[6-9]|2\d|3[01])\.)|\.localhost$/;

const VALUE = String.raw`("[^"]*"|'[^']*'|[^\s;&|]+)`;
const SECRET_NAME = '(?:TOKEN|SECRET|PASSWORD|API_?KEY|AUTHORIZATION)';
const ASSIGNMENT = new RegExp(String.raw`(${SECRET_NAME}[ \t]*=[ \t]*)${VALUE}`, 'gi');
/** To a shell, what stands after white space is another word, and may be a file. */
const SHELL_ASSIGNMENT = new RegExp(`(${SECRET_NAME}=)${VALUE}`, 'gi');
const SECRET_VARIABLE = new RegExp(String.raw`\$\{?\w*${SECRET_NAME}`, 'i');
const OPTION = new RegExp(
  String.raw`(-(?:api[-_]?key|authorization|password|secret|token)(?:[ \t]+|=))${VALUE}`,
  'gi',
);
const BEARER_OUTSIDE_HEADER = /\b(Bearer)(?<!Authorization: ?Bearer)\s(?=\s*[\w.~+/=-]{12})/gi;
/** A value with one of these may be a command, whatever the quotes around it seem to say. */
const MAY_RUN = /\$\(|[`<>;&|\n]/;
const PRIVATE_KEY = /-----BEGIN (?:[A-Z ]+ )?PRIVATE KEY-----(?:(?:\s|\\[rn])+[A-Za-z\d+/=]{40,})*/g;

type Redact = (text: string) => string;

export function namesCredential(key: string | undefined): boolean {
  return key !== undefined && CREDENTIAL_FIELD.test(key);
}

/** Hides secrets in place, and never anything that a shell would run: the rest must stay readable. */
function redactApprovalText(text: string, assignment = ASSIGNMENT): string {
  const hide = (match: string, before: string, value: string) =>
    MAY_RUN.test(value) || value.startsWith('[credential') ? match : before + CREDENTIAL_REDACTION;
  return redactKeys(redactBasicCredentials(text).replace(assignment, hide).replace(OPTION, hide));
}

/** What the page's boundary refuses wherever it stands. */
function redactKeys(text: string): string {
  return redactCredentialLikeValues(text.replace(PRIVATE_KEY, CREDENTIAL_REDACTION));
}

/**
 * How to redact a command or script and the parts of it. Where it destroys something or uses its own secret,
 * a word that is merely named like one may be what it acts on, so only the form of a key is hidden.
 * Direction marks are written out.
 */
export function scriptRedaction(script: string): Redact {
  if (!SECRET_VARIABLE.test(script) && !isDestructive(shellPolicyInput(script))) {
    return (text) => redactApprovalText(revealBidi(text), SHELL_ASSIGNMENT);
  }
  return (text) =>
    redactKeys(
      revealBidi(text).replace(
        BEARER_OUTSIDE_HEADER,
        (match, word: string) => word + visibleSpace(match.slice(-1)),
      ),
    );
}

export function visibleSpace(space: string): string {
  return space === '\n' ? '↵' : '␣';
}

/** Makes texts safe, and notes whether any of them lost something to a limit. */
export class CardText {
  truncated = false;
  readonly #redact: Redact;

  constructor(redact: Redact = redactApprovalText) {
    this.#redact = redact;
  }

  label(text: string, maximum = MAX_CARD_TEXT): string {
    return this.#cut(this.#redact(text).trim(), maximum);
  }

  /** With its white space, which is part of a file. */
  content(text: string, maximum: number): string {
    return this.#cut(this.#redact(text), maximum);
  }

  first<Item>(items: readonly Item[], maximum: number): Item[] {
    this.truncated ||= items.length > maximum;
    return items.slice(0, maximum);
  }

  value(value: unknown, key: string | undefined, maximum = MAX_CARD_TEXT): string {
    if (namesCredential(key)) return CREDENTIAL_REDACTION;
    if (value === undefined) return 'Not provided';
    if (typeof value === 'string') return this.label(value, maximum);
    if (typeof value === 'boolean') return value ? 'Yes' : 'No';
    if (typeof value === 'bigint' || (typeof value === 'number' && Number.isFinite(value)))
      return String(value);
    return value === null || typeof value === 'number' ? 'Not set' : 'Unsupported value';
  }

  address(text: string): string {
    const url = URL.parse(text);
    if (!url) return this.label(text);
    const isPublic = /^https?:$/.test(url.protocol) && !PRIVATE_HOST.test(url.hostname);
    if (!isPublic && url.protocol !== 'mailto:') return ADDRESS_REDACTION;
    url.username = '';
    url.password = '';
    url.search = withoutCredentials(url.search.slice(1));
    url.hash = withoutCredentials(url.hash.slice(1));
    return this.#cut(redactCredentialLikeValues(url.href), MAX_CARD_TEXT);
  }

  /** A cut can make a credential-like value, and the boundary would refuse the whole card for it. */
  #cut(text: string, maximum: number): string {
    this.truncated ||= text.length > maximum;
    const cut = cutWhole(text, maximum);
    return containsCredentialLikeValue(cut) ? CREDENTIAL_REDACTION : cut;
  }
}

export function safeLabel(text: string, maximum = MAX_CARD_TEXT): string {
  return new CardText().label(text, maximum);
}

function withoutCredentials(query: string): string {
  const parameters = new URLSearchParams(query);
  const secret = query.includes('=') ? [...parameters.keys()].filter(namesCredential) : [];
  for (const name of secret) parameters.set(name, CREDENTIAL_REDACTION);
  return secret.length > 0 ? parameters.toString() : query;
}
