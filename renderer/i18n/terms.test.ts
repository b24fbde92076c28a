import { expect, test } from 'vitest';
import { ACHIEVEMENT_TEXTS } from '../../main/contracts/achievements/texts.ts';
import { DESKTOP_LOCALES, type DesktopLocale } from '../../main/contracts/desktop/locales.ts';
import { currentNativeCatalog } from '../../main/shell/native-texts/index.ts';
import { loadAchievementCatalogue } from './achievements/index.ts';
import { loadArticles } from './articles/index.ts';
import { loadCatalogue } from './languages.ts';

/** Terms that were given up and are wrong wherever they occur. terms.md has those to use instead. */
const GIVEN_UP: Readonly<Record<DesktopLocale, readonly RegExp[]>> = {
  en: [
    /\b(this|new) mail\b/i,
    /\bmail address/i,
    /\b(un)?fold\b/i,
    /\bways? out\b/i,
    /\bworkflow run\b/i,
    /\bworkspace/i,
    /look(ing)? for updates/i,
    /open(ed)? outside/i,
  ],
  es: [/espacios? de trabajo/i],
  nl: [/werkruimte/i],
  de: [/Arbeitsbereich/],
  fr: [/espaces? de travail/i],
  'pt-PT': [/espaços? de trabalho/i],
};

function listTexts(texts: unknown, key = ''): { readonly key: string; readonly text: string }[] {
  return typeof texts === 'object' && texts !== null
    ? Object.entries(texts).flatMap(([name, below]) => listTexts(below, `${key}.${name}`))
    : [{ key, text: String(texts) }];
}

const load = async (locale: DesktopLocale) =>
  listTexts({
    window: await loadCatalogue(locale),
    articles: await loadArticles(locale),
    achievements: (await loadAchievementCatalogue(locale)) ?? ACHIEVEMENT_TEXTS,
    system: currentNativeCatalog(locale, []),
  });

test.each(DESKTOP_LOCALES)('no %s text uses a term that was given up', async (locale) => {
  const texts = await load(locale);
  expect(texts.filter(({ text }) => GIVEN_UP[locale].some((term) => term.test(text)))).toEqual([]);
});

test('no sign of a French text can stand alone on a new line', async () => {
  const texts = await load('fr');
  expect(texts.filter(({ text }) => /« | [:;?!»]|[\d}] %/.test(text))).toEqual([]);
});
