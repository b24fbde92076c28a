/*
 * Keeps the help articles and the guide skill in step with the labels of the window. The first
 * test takes the names in braces out of each article, compares them with the English ones topic by
 * topic, then looks each up in the English messages. The second flattens the catalogues of all
 * languages into table rows and expects each label row of the guide among them. Both end in a list
 * of offenders that must be empty, so a failure names what is wrong.
 */
import { expect, test } from 'vitest';
import { DESKTOP_LOCALES } from '../../../main/contracts/desktop/locales.ts';
import { GUIDE_SKILL_BODY } from '../../../main/plugin/skills/texts/guide.ts';
import { en } from '../en/index.ts';
import { loadCatalogue } from '../languages.ts';
import { findMessage, type Messages } from '../message.ts';
import { loadArticles, type Articles } from './index.ts';

/**
 * The order of topics counts, but labels are sorted, since a translation may name them in another
 * order. A label named twice stays twice. A text without braces gives undefined.
 */
const labelsOf = (articles: Articles) =>
  Object.entries(articles).map(
    ([topic, { text }]) => [topic, text.match(/(?<=\{)[^}]*/g)?.toSorted()] as const,
  );

test.each(DESKTOP_LOCALES)(
  'the %s articles name the same labels, and the window has them all',
  async (locale) => {
    const labels = labelsOf(await loadArticles(locale));
    expect(labels).toEqual(labelsOf(await loadArticles('en')));
    const keys = labels.flatMap(([, named]) => named ?? []);
    // A key that leads to a group of messages fails too, because only a string can stand in a
    // sentence.
    expect(keys.filter((key) => typeof findMessage(en, key) !== 'string')).toEqual([]);
  },
);

/** Each text of the window in all languages, as a row of a Markdown table. */
function rows(catalogues: readonly Messages[]): readonly string[] {
  // The first catalogue decides which keys are walked; a key that only another language has gives
  // no row.
  return Object.keys(catalogues[0] ?? {}).flatMap((key) => {
    const texts = catalogues.map((messages) => messages[key]);
    // One text that is not a string sends the whole key down a level, so groups must nest alike in
    // all languages.
    return texts.every((text) => typeof text === 'string')
      ? `| ${texts.join(' | ')} |`
      : rows(texts as readonly Messages[]);
  });
}

test('the labels that the guide reads are those of the window', async () => {
  const shown = rows(await Promise.all(DESKTOP_LOCALES.map(async (locale) => loadCatalogue(locale))));
  // The first two table lines of the guide, the heading and its rule, hold no labels.
  const [, , ...labels] = GUIDE_SKILL_BODY.split('\n').filter((line) => line.startsWith('|'));
  // Without this, a guide that lost its table would pass, as an empty list lacks nothing.
  expect(labels).not.toEqual([]);
  // A row must match to the letter, with the languages in the order of DESKTOP_LOCALES.
  expect(labels.filter((row) => !shown.includes(row))).toEqual([]);
});
