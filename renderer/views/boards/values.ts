/*
 * Translates the values of an item into text and back. One way out is meant for reading, with
 * local number and date formats, the other for a field, in a form that readTyped can take in
 * again. Reading trims the text, checks it by kind and returns a value or the name of a fault. The
 * decimal sign of the region is shared by writing and reading, so that both agree.
 */
import type {
  WorkflowEntityData,
  WorkflowEntityField,
  WorkflowEntityValue,
} from '../../../main/contracts/boards/definition.ts';
import { isEmptyFieldValue } from '../../../main/contracts/boards/field-values.ts';
import type { Texts } from '../../i18n/texts.ts';
import { startOfDay } from '../../rules/days.ts';

export type Field = WorkflowEntityField;

const DAY = /^\d{4}-\d{2}-\d{2}$/;
/**
 * Asks for a dot inside the domain: "ann@northfold" is refused.
 */
const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;
const LIST_LIMIT = 100;
const ENTRY_LIMIT = 240;

/** A value as it is read; empty when there is none. */
export function valueText(
  value: WorkflowEntityValue | undefined,
  { type }: Pick<Field, 'type'>,
  { t, numbers, date }: Pick<Texts, 't' | 'numbers' | 'date'>,
): string {
  if (isEmptyFieldValue(value)) return '';
  if (typeof value === 'boolean') return t(value ? 'boards.yes' : 'boards.no');
  if (typeof value === 'number') return numbers.format(value);
  if (Array.isArray(value)) return value.join(', ');
  const text = String(value);
  // A date that does not have the expected shape is shown as it stands.
  return type === 'date' && DAY.test(text) ? date(startOfDay(text), 'dayWithYear') : text;
}

/** A value as it is written in a field. */
export function typedText(value: WorkflowEntityValue | undefined, { region }: Pick<Texts, 'region'>): string {
  if (isEmptyFieldValue(value)) return '';
  if (Array.isArray(value)) return value.join('\n');
  // Group signs are left out. In "de" 1250.5 becomes "1250,5".
  if (typeof value === 'number') return String(value).replace('.', decimalSign(region));
  return String(value);
}

type Typed =
  | { readonly ok: true; readonly value: WorkflowEntityValue }
  | { readonly ok: false; readonly fault: 'number' | 'email' | 'url' | 'list' };

/** What a typed text says; a blank one takes the value away. */
export function readTyped(
  typed: string,
  { type }: Pick<Field, 'type'>,
  { region }: Pick<Texts, 'region'>,
): Typed {
  const text = typed.trim();
  if (text === '') return { ok: true, value: null };
  switch (type) {
    case 'number': {
      const value = readNumber(text, decimalSign(region));
      return value === null ? { ok: false, fault: 'number' } : { ok: true, value };
    }
    case 'email':
      return EMAIL.test(text) ? { ok: true, value: text } : { ok: false, fault: 'email' };
    case 'url': {
      const address = /^[a-z][a-z0-9+.-]*:/i.test(text) ? text : `https://${text}`;
      const isWebsite = URL.canParse(address) && /^https?:\/\/[^/]*[^/.]\.[^/]/i.test(address);
      return isWebsite ? { ok: true, value: address } : { ok: false, fault: 'url' };
    }
    case 'list': {
      const entries = text.split('\n').map((line) => line.trim());
      const value = entries.filter((entry) => entry !== '');
      // Blank lines do not count towards the limit. A single entry that is too long refuses the
      // whole list; nothing is cut off silently.
      const fits = value.length <= LIST_LIMIT && value.every((entry) => entry.length <= ENTRY_LIMIT);
      return fits ? { ok: true, value } : { ok: false, fault: 'list' };
    }
    case 'text':
    case 'date':
    case 'boolean':
      return { ok: true, value: text };
  }
}

/** Reads figures as the member's country writes them: a group sign is no decimal sign. */
function readNumber(text: string, decimal: string): number | null {
  const group = decimal === ',' ? '.' : ',';
  // Spaces and apostrophes go first, as they can only group. In "de" "1.250,5" then splits into
  // "1.250" and "5"; anything in `rest` means a second decimal sign.
  const [whole = '', fraction, ...rest] = text.replace(/[\s’']/gu, '').split(decimal);
  const isGrouped = whole.includes(group);
  const grouped = new RegExp(`^[-+]?\\d{1,3}(\\${group}\\d{3})+$`);
  // Groups need three digits each. In "de" "2.5" is therefore refused instead of being read as 25.
  if (rest.length > 0 || (isGrouped && !grouped.test(whole))) return null;
  const plain = `${whole.replaceAll(group, '')}${fraction === undefined ? '' : `.${fraction}`}`;
  // Infinity stands for text that is no number, so the finite check below turns it down along with
  // figures that overflow, such as "1e999".
  const value = /^[-+]?(\d+\.?\d*|\.\d+)(e[-+]?\d+)?$/i.test(plain) ? Number(plain) : Infinity;
  return Number.isFinite(value) ? value : null;
}

function decimalSign(region: string): string {
  // Formats a number with a fraction, since a whole one would have no decimal part to find.
  const parts = new Intl.NumberFormat(region).formatToParts(1.5);
  return parts.find(({ type }) => type === 'decimal')?.value ?? '.';
}

/** The required fields that are still empty. */
export function missingFields(fields: readonly Field[], data: WorkflowEntityData): readonly Field[] {
  return fields.filter(({ id, required }) => required && isEmptyFieldValue(data[id]));
}
