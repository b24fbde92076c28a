/*
 * Guards the wording of each language against terms that were given up, and French against signs
 * that could slip onto a new line. load gathers the texts of the window, articles, achievements
 * and system into one tree, listTexts flattens it, and the tests expect no entry to match.
 * GIVEN_UP is keyed by DesktopLocale, so a new locale does not type-check until it has a list.
 */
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
  es: [
    /espacios? de trabajo/i,
    /(?<!\.)\bskills?\b/,
    /\bMonitor\b/,
    /\bapps?\b/i,
    /\bpapel\b/i,
    /cierra Ostrel/i,
    /buenas noches/i,
    /datos de acceso/i,
    /acceso compartido/i,
  ],
  nl: [
    /werkruimte/i,
    /(?<!\.)\b[Ss]kill/,
    /hulpmiddel/i,
    /aanmelding/i,
    /einddatum|\baf op\b/i,
    /takenlijst/i,
    /prullenmand/i,
    /aanmaken|aangemaakt/i,
    /\bbibliotheek\b/,
    /\be-mail\b|(?<!-)\bmailadres/i,
    /\bvraag het (een|de)\b/i,
    /\buw?\b/i,
  ],
  de: [
    /Arbeitsbereich/,
    /Fähigkeit/,
    /Sprachmodell/,
    /an(ge)?halten/i,
    /Anmeldedaten/,
    /Monitor/,
    /\bGuide\b/,
    /(?<!-)\bMails?\b/,
    /[^\u00A0]…/,
  ],
  fr: [
    /espaces? de travail/i,
    /(?<!\.)\bskills?\b/,
    /relecture/,
    /responsables? d[eu] (ce )?projet/i,
    /à rendre/i,
    /votre accord/i,
    /démarr\w+ (d’)?un workflow/i,
    /modèles de tâches/i,
    /une autre app\b/i,
    /liste à faire/i,
    /\bde \{(name|person)\}/i,
  ],
  'pt-PT': [
    /espaços? de trabalho/i,
    /(?<!\.)\bskills?\b/,
    /\bMonitor\b/,
    /\bapps?\b/i,
    /\bpapel\b/i,
    /\bapaga/i,
    /\b[Ff]eche o Ostrel/,
    /\bbem-vind/i,
    /\bvocê\b/i,
    /\bnovamente\b/i,
  ],
};

/**
 * Walks down to the leaves and joins the names on the way, so { window: { title: 'Voz' } } gives
 * the key ".window.title" with the text "Voz". Plural forms are objects too, and so each form is
 * listed and checked by itself.
 */
function listTexts(texts: unknown, key = ''): { readonly key: string; readonly text: string }[] {
  // typeof null is 'object' as well, and Object.entries would throw on it.
  return typeof texts === 'object' && texts !== null
    ? Object.entries(texts).flatMap(([name, below]) => listTexts(below, `${key}.${name}`))
    : [{ key, text: String(texts) }];
}

/**
 * A locale without achievement texts of its own is checked with ACHIEVEMENT_TEXTS in their place.
 */
const load = async (locale: DesktopLocale) =>
  listTexts({
    window: await loadCatalogue(locale),
    articles: await loadArticles(locale),
    achievements: (await loadAchievementCatalogue(locale)) ?? ACHIEVEMENT_TEXTS,
    system: currentNativeCatalog(locale, []),
  });

test.each(DESKTOP_LOCALES)('no %s text uses a term that was given up', async (locale) => {
  const texts = await load(locale);
  // Comparing the matches with an empty list makes a failure show the key and text of each
  // offender. The patterns must not get the g flag: test would then remember its position and
  // could pass over a match in the next text.
  expect(texts.filter(({ text }) => GIVEN_UP[locale].some((term) => term.test(text)))).toEqual([]);
});

test('no sign of a French text can stand alone on a new line', async () => {
  const texts = await load('fr');
  // Matches an ordinary space after «, before : ; ? ! or », and between a digit or a filled place
  // and %. "{percent} %" is caught when its space is ordinary and passes with a no-break space.
  expect(texts.filter(({ text }) => /« | [:;?!»]|[\d}] %/.test(text))).toEqual([]);
});
