// A form's answer is an ordinary message, so the chat itself is the record of what was sent.
import type { InlineField } from '../../../../main/contracts/chat/inline-ui.ts';
import type { HarnessSession } from '../../../../main/contracts/harness/sessions.ts';
import { useCellValue } from '../../../data/cell.ts';
import type { Translate } from '../../../i18n/texts.ts';
import { useChats } from '../state/context.tsx';

/**
 * Writes the title, then one "label: value" line per filled field. For the title Trip, with City
 * set to Oslo and an empty Notes, the result is "Trip" and "City: Oslo" on two lines. answerValues
 * and useSentAnswer depend on this layout.
 */
export function answerText(
  title: string,
  fields: readonly InlineField[],
  values: readonly string[],
  t: Translate,
): string {
  const lines = fields.flatMap(({ type, label }, place) => {
    const given = values[place]?.trim() ?? '';
    // A checkbox counts as ticked for any value that is not blank, and it gets a line either way.
    const value = type === 'checkbox' ? t(given ? 'inline.yes' : 'inline.no') : given;
    return value === '' ? [] : [`${label}: ${value}`];
  });
  return [title, ...lines].join('\n');
}

/** The reverse of `answerText`. */
export function answerValues(fields: readonly InlineField[], answer: string, t: Translate): string[] {
  const values = fields.map(() => '');
  // Index of the field being filled; -1 means that no label has been met yet, and lines before the
  // first label are dropped.
  let current = -1;
  for (const line of answer.split('\n').slice(1)) {
    // Labels are sought only after the current field, in the order in which they were written. A
    // line that looks like an earlier field's label therefore stays part of the current,
    // multi-line value.
    const next = fields.findIndex(({ label }, place) => place > current && line.startsWith(`${label}: `));
    if (next >= 0) {
      current = next;
      values[next] = line.slice(`${fields[next]?.label}: `.length);
    } else if (current >= 0) values[current] += `\n${line}`;
  }
  // A ticked box is recognised by the word for yes in the language of t; anything else becomes an
  // empty value, which answerText reads as not ticked.
  return values.map((value, place) =>
    fields[place]?.type === 'checkbox' && value !== t('inline.yes') ? '' : value,
  );
}

/** The latest message that answered a form, also one that is on its way or waits in the queue. */
export function useSentAnswer(session: HarnessSession, partId: string, title: string): string | null {
  const chats = useChats();
  // The line feed after the title keeps a form called "Trip" from claiming a message that starts
  // with "Trip plan".
  const isAnswer = (text: string) => text === title || text.startsWith(`${title}\n`);
  // Only messages after the last one holding this part count, so an answer to an earlier form with
  // the same title is not taken for this one. If the part is not found, -1 plus 1 makes the search
  // cover the whole history.
  const sent = useCellValue(chats.conversation(session.id).history, ({ messages }) =>
    messages
      .slice(messages.findLastIndex(({ parts }) => parts.some(({ id }) => id === partId)) + 1)
      .flatMap(({ role, parts }) => (role === 'user' ? parts : []))
      .flatMap((part) => (part.kind === 'text' ? part.text : []))
      .findLast(isAnswer),
  );
  // The ordinary send stands before the queued follow-ups, so findLast prefers the one furthest
  // back in the queue.
  const waiting = useCellValue(chats.outbox(session.id).record, ({ ordinarySend, followUps }) =>
    [ordinarySend, ...followUps].flatMap((one) => one?.prompt.text ?? []).findLast(isAnswer),
  );
  // An answer that is still waiting is newer than one in the history, so it comes first.
  return waiting ?? sent ?? null;
}
