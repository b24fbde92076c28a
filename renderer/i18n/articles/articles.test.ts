import { expect, test } from 'vitest';
import { DESKTOP_LOCALES } from '../../../main/contracts/desktop/locales.ts';
import { en } from '../en/index.ts';
import { findMessage } from '../message.ts';
import { loadArticles, type Articles } from './index.ts';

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
    expect(keys.filter((key) => typeof findMessage(en, key) !== 'string')).toEqual([]);
  },
);
