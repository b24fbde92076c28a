/*
 * Holds the link parser to the table of link kinds in the prompt text for agents. The links are
 * built from that table, so a kind or page added there without a route fails here.
 */
import { expect, test } from 'vitest';
import { CONDUCT } from '../../main/governance/prompts/conduct.ts';
import { productRoute, settingsSection } from './product-links.ts';

test('every kind of link that agents are told of opens something', () => {
  const [, table = ''] = /\| Kind \| Id \|\n\|---\|---\|\n((?:\|.*\n)+)/.exec(CONDUCT) ?? [];
  const rows = table
    .trim()
    .split('\n')
    .map((row) => row.split('|').map((cell) => cell.trim()));
  const kinds = rows.flatMap(([, names = '']) => names.split(', '));
  const pages = rows.find(([, name]) => name === 'page')?.[2]?.split(/, | or /) ?? [];
  // The dialog of settings is no place of its own.
  const places = kinds.filter((kind) => kind !== 'page' && kind !== 'settings');
  const links = [...places.map((kind) => `ostrel:${kind}/a1`), ...pages.map((page) => `ostrel:page/${page}`)];
  // Guards the next check: if the pattern no longer finds the table, hardly any links are built.
  expect(links.length).toBeGreaterThan(15);
  expect(links.filter((link) => productRoute(link) === null)).toEqual([]);
  expect(['connectors', 'permissions', 'else'].map((id) => settingsSection(`ostrel:settings/${id}`))).toEqual(
    ['connectors', 'permissions', undefined],
  );
});

// In order: an inherited object key that is no page, characters an id may not have, an unknown
// kind, and a prefix before the scheme.
test.each(['ostrel:page/constructor', 'ostrel:task/../x', 'ostrel:other/a1', 'https://ostrel:task/a1'])(
  '%s leads nowhere',
  (href) => expect(productRoute(href)).toBeNull(),
);
