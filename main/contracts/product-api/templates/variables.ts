import { capitalized } from '../../values/text.ts';
import {
  ProductContractError,
  asRecord,
  assertJsonBound,
  boundedString,
  refusedAs,
} from '../primitives/index.ts';

const ID = '[A-Za-z0-9_]+(?: [A-Za-z0-9_]+)*';
const ID_PATTERN = new RegExp(`^${ID}$`);
const TOKEN_PATTERN = new RegExp(`\\{\\{(${ID})\\}\\}`, 'g');
const MAX_VALUES = 200;
const MAX_ID_LENGTH = 240;
const MAX_VALUE_LENGTH = 32_768;
const MAX_VALUES_LENGTH = 128 * 1024;
const TOO_MANY = 'Too many template variable values';

/** What a member gives for each variable of a template, by canonical id. */
export type TemplateVariableValues = Readonly<Record<string, string>>;

/** "client name" and "client_name" are the same variable. */
export function canonicalVariableId(id: string): string {
  return id.replaceAll(' ', '_');
}

const requireSmallValues = refusedAs(TOO_MANY, (value) =>
  assertJsonBound(value, MAX_VALUES_LENGTH, TOO_MANY),
);

export function parseTemplateVariableValues(value: unknown): TemplateVariableValues {
  const given = asRecord(value);
  const ids = Object.keys(given);
  if (ids.length > MAX_VALUES) throw new ProductContractError(TOO_MANY);
  requireSmallValues(given);
  // Without a prototype: a variable may be called "constructor".
  const values = Object.create(null) as Record<string, string>;
  for (const id of ids) {
    if (id.length > MAX_ID_LENGTH || !ID_PATTERN.test(id)) {
      throw new ProductContractError('Invalid template variable ID');
    }
    const text = boundedString(given[id], 'variable value', MAX_VALUE_LENGTH);
    if (text.trim() === '') throw new ProductContractError('Variable value is required');
    const key = canonicalVariableId(id);
    if ((values[key] ?? text) !== text) {
      throw new ProductContractError('Conflicting values for the same template variable');
    }
    values[key] = text;
  }
  return values;
}

interface TemplateVariableToken {
  readonly id: string;
  /** As the template spells it, with its braces. */
  readonly text: string;
}

/** The variables that a text names, each spelling once. */
export function templateVariableTokens(text: string): readonly TemplateVariableToken[] {
  const tokens = new Map<string, TemplateVariableToken>();
  for (const [token, id = ''] of text.matchAll(TOKEN_PATTERN)) {
    if (!tokens.has(token)) tokens.set(token, { id: canonicalVariableId(id), text: token });
  }
  return [...tokens.values()];
}

export interface TemplateVariable {
  readonly id: string;
  readonly label: string;
}

/** The variables of a template's texts, with the labels that a member reads. */
export function templateVariables(
  ...texts: readonly (string | null | undefined)[]
): readonly TemplateVariable[] {
  const ids = new Set(texts.flatMap((text) => templateVariableTokens(text ?? '').map(({ id }) => id)));
  const variables = [...ids].map((id) => ({ id, label: labelOf(id) }));
  const uses = new Map<string, number>();
  for (const { label } of variables) uses.set(label, (uses.get(label) ?? 0) + 1);
  return variables.map(({ id, label }) => ({ id, label: uses.get(label) === 1 ? label : id }));
}

function labelOf(id: string): string {
  const words = id.replaceAll('_', ' ');
  return capitalized(words);
}
