/*
 * Covers how language tags are matched and how the stores for language, sign-in address and
 * palette behave across saves, failures and restarts. The language and palette tests use real
 * folders, where a second store on the same path plays the next start. The address test hands its
 * store a file kept in memory.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { matchLocale, resolveLocale } from '../../contracts/desktop/locales.ts';
import { testFolder } from '../../support/testing/folder.ts';
import { FileDesktopLocalePreferenceStore } from './locale-preference.ts';
import { FilePalettePreferenceStore } from './palette-preference.ts';
import { FileAuthEmailPreferenceStore } from './sign-in-email.ts';

// Blanks, letter case and underscores do not matter, and a region without texts of its own falls
// back to its language.
test.each([
  [' PT_pt ', 'pt-PT'],
  ['pt-BR', 'pt-PT'],
  ['fr-CA', 'fr'],
  ['zh-Hans', null],
  ['', null],
])('the tag %j is read as %s', (tag, locale) => {
  expect(matchLocale(tag)).toBe(locale);
});

test('the stored language comes before those of the system', () => {
  // `ja` has no texts, so the search moves on to `de-CH`. With nothing left to try, the answer is
  // `en`.
  expect(resolveLocale({ browserLocales: ['ja', 'de-CH'] })).toBe('de');
  expect(resolveLocale({ storedLocale: 'nl', browserLocales: ['de'] })).toBe('nl');
  expect(resolveLocale({ browserLocales: ['ja'] })).toBe('en');
});

test('a chosen language counts at once and is there at the next start', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'preference-'));
  const file = path.join(folder, 'private', 'locale.json');
  const store = new FileDesktopLocalePreferenceStore(file);
  expect(await store.load()).toBeNull();
  // Neither save is awaited: the queue writes them in order, so the file ends with `fr`.
  void store.save('de');
  void store.save('fr');
  expect(store.current).toBe('fr');
  // The wrapping function is needed because `save` throws at once rather than rejecting.
  expect(() => store.save('it' as 'fr')).toThrow();
  await store.flush();
  expect(await readFile(file, 'utf8')).toBe('{"schemaVersion":1,"locale":"fr"}');
  expect(await new FileDesktopLocalePreferenceStore(file).load()).toBe('fr');
  // A stored value must be spelled exactly, unlike a tag from the system. The failed load leaves
  // `fr` in place.
  await writeFile(file, '{"schemaVersion":1,"locale":"EN"}');
  await expect(store.load()).rejects.toMatchObject({ code: 'invalid-preference-file' });
  expect(store.current).toBe('fr');
  await rm(folder, { recursive: true });
});

test('an address is remembered trimmed, and nothing else passes for one', async () => {
  let stored: Uint8Array | null = null;
  const store = new FileAuthEmailPreferenceStore({
    read: () => Promise.resolve(stored),
    write: async (bytes) => {
      stored = bytes;
    },
  });
  await store.save(' ann@example.com ');
  expect(await store.load()).toBe('ann@example.com');
  // One has no dot in its domain, the other is 324 characters long.
  for (const address of ['ann@example', `${'a'.repeat(320)}@b.c`]) {
    await expect(store.save(address)).rejects.toThrow('Invalid email preference');
  }
  stored = new TextEncoder().encode('{"schemaVersion":1,"email":"x"}');
  await expect(store.load()).rejects.toThrow('Invalid email preference file');
});

test('a palette that could not be stored is stored when it is shown again', async () => {
  // A plain file stands where the folder should be, so the first write must fail.
  const folder = path.join(testFolder({ private: 'in the way' }), 'private');
  const file = path.join(folder, 'palette.json');
  const store = new FilePalettePreferenceStore(file);
  await expect(store.save('dark')).rejects.toThrow();
  await rm(folder);
  // The same palette is written this time because the failed save never marked it as stored.
  await store.save('dark');
  const next = new FilePalettePreferenceStore(file);
  await next.load();
  expect(next.current).toBe('dark');
});
