/*
 * Turns a provider's search text into a Condition that is then run on each message. The text is
 * parsed once, before the first message is tested. Gmail's side is lenient and looks for an
 * unknown operator as plain text, while Outlook's refuses a filter that it cannot read from start
 * to end.
 */
import { includesFolded } from '../../../main/contracts/values/text.ts';
import { isSamePerson, type Person } from '../people.ts';
import { ToolRefusal } from '../tool-refusal.ts';
import type { Message } from './message.ts';

type Condition = (message: Message) => boolean;

/**
 * In -from:mona the groups are the minus, the operator and the word. A quoted phrase is one term,
 * spaces included.
 */
const GMAIL_TERM = /(-?)(?:([a-z]+):)?(?:"([^"]*)"|(\S+))/g;
/**
 * Sticky, so a clause must begin where the last one ended and nothing is skipped in between.
 */
const OUTLOOK_CLAUSE =
  /(?:receivedDateTime ge (\d{4}-\d\d-\d\dT[\d:.]+Z)|(isRead|hasAttachments) eq (true|false)|(flag\/flagStatus|conversationId) eq '((?:[^']|'')*)'|contains\(subject,'((?:[^']|'')*)'\))(?: and |$)/gy;

/**
 * Style blocks go with their content, before the tags. A tag becomes a space, so the words of
 * neighbouring paragraphs do not run together.
 */
export const plainText = ({ text, html }: Pick<Message, 'text' | 'html'>) =>
  (text ?? html?.replace(/<style.*?<\/style>|<[^<>]*>/gs, ' ') ?? '').replace(/\s+/g, ' ').trim();

const names = (people: readonly Person[]) =>
  people.map(({ name, address }) => `${name ?? ''} ${address}`).join();

/** Gmail's search syntax. Spam and Trash are left out unless they are asked for. */
export function gmailQuery(query: string, owner: Person, places: readonly string[]): Condition {
  const terms = [...query.matchAll(GMAIL_TERM)].map(([, minus, operator, quoted, word]) => ({
    wanted: minus === '',
    operator,
    value: quoted ?? word ?? '',
  }));
  // A negated term does not count as asking: -in:spam leaves Spam hidden.
  const asked = [
    ...places,
    ...terms.filter((term) => term.wanted && term.operator === 'in').map(({ value }) => value),
  ];
  const hidden = ['spam', 'trash'].filter((place) => !asked.includes(place));
  return (message) =>
    !message.places.some((place) => hidden.includes(place)) &&
    terms.every(({ wanted, operator, value }) => matchesTerm(message, operator, value, owner) === wanted);
}

function matchesTerm(message: Message, operator: string | undefined, value: string, owner: Person): boolean {
  const includes = (people: readonly Person[]) =>
    value === 'me'
      ? people.some((person) => isSamePerson(person, owner))
      : includesFolded(names(people), value);
  switch (operator) {
    case 'in':
      return message.places.includes(value);
    case 'is':
      // A value other than starred, unread or read matches no message.
      return value === 'starred' ? message.starred : value === (message.unread ? 'unread' : 'read');
    case 'has':
      return value === 'attachment' && message.attachments.length > 0;
    case 'label':
      return message.labels.some((label) => includesFolded(label, value));
    case 'from':
      return includes([message.from]);
    case 'to':
      return includes([...message.to, ...message.cc]);
    case 'subject':
      return includesFolded(message.subject, value);
    default:
      return includesFolded(
        `${names([message.from, ...message.to])} ${message.subject} ${plainText(message)}`,
        operator ? `${operator}:${value}` : value,
      );
  }
}

/** The OData clauses that Outlook's list takes, joined by "and". It is sorted by time, so the filter must begin with that. */
export function outlookFilter(filter: string): Condition {
  const clauses = [...filter.matchAll(OUTLOOK_CLAUSE)];
  // The matches add up to the filter only if every character belongs to a clause.
  if (clauses.map(([text]) => text).join('') !== filter)
    throw new ToolRefusal('Invalid filter clause. (400 BadRequest)');
  // The first group is the timestamp, so its absence means another kind of clause came first.
  if (clauses.length > 0 && !clauses[0]?.[1])
    throw new ToolRefusal('The filter does not fit the sort order. (400 BadRequest)');
  return (message) =>
    clauses.every(([, since, flag, truth, field, quoted, part]) => {
      if (since) return message.at >= Date.parse(since);
      // A doubled quote stands for one: 'it''s' looks for it's.
      const value = (quoted ?? part ?? '').replaceAll("''", "'");
      // truth is the text "true" or "false", hence the comparison as strings.
      if (flag) return String(flag === 'isRead' ? !message.unread : message.attachments.length > 0) === truth;
      if (field === 'conversationId') return message.threadId === value;
      if (field) return value === (message.starred ? 'flagged' : 'notFlagged');
      return includesFolded(message.subject, value);
    });
}
