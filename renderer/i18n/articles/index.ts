import { withFrenchSpaces } from '../../../main/contracts/desktop/french-spaces.ts';
import type { DesktopLocale } from '../../../main/contracts/desktop/locales.ts';
import type { PlainTextKey, Translate } from '../texts.ts';
import type { articles as source } from './en.ts';

export type Topic = keyof typeof source;

/** A text is Markdown, in which `{tasks.title}` stands for the window's own label of that key. */
export type Articles = Readonly<Record<Topic, { readonly title: string; readonly text: string }>>;

const LANGUAGES: Readonly<Record<DesktopLocale, () => Promise<{ readonly articles: Articles }>>> = {
  en: () => import('./en.ts'),
  es: () => import('./es.ts'),
  nl: () => import('./nl.ts'),
  de: () => import('./de.ts'),
  fr: async () => withFrenchSpaces(await import('./fr.ts')),
  'pt-PT': () => import('./pt-PT.ts'),
};

export async function loadArticles(locale: DesktopLocale): Promise<Articles> {
  return (await LANGUAGES[locale]()).articles;
}

/** Takes the labels from the catalogue, so that an article names a button exactly as the window does. */
export function withLabels(text: string, t: Translate): string {
  return text.replaceAll(/\{([\w.-]+)\}/g, (_, key: PlainTextKey) => `**${t(key)}**`);
}
