/*
 * Checks that withFirstNames translates the names its table holds, here into German, and leaves
 * others alone.
 */
import { expect, test } from 'vitest';
import { de } from '../../i18n/de/index.ts';
import { createTexts } from '../../i18n/texts.ts';
import type { Board } from './board.ts';
import { withFirstNames } from './use-stages.tsx';

test('a new board speaks the language of whoever made it, except where it was given a name', () => {
  const names = ['In progress', 'Tasting', 'Done'];
  // 'Tasting' is no key of the table, so it comes back unchanged between two translated stages.
  const board = { entity: { name: 'Item' }, states: names.map((name) => ({ name })) } as unknown as Board;
  const { entity, states } = withFirstNames(board, createTexts('de', de).t);
  expect([entity.name, ...states.map(({ name }) => name)]).toEqual([
    'Eintrag',
    'In Arbeit',
    'Tasting',
    'Erledigt',
  ]);
});
