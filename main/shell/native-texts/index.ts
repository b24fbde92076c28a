import type { DesktopLocale } from '../../contracts/desktop/locales.ts';
import { de } from './de.ts';
import { en, type NativeTexts } from './en.ts';
import { es } from './es.ts';
import { fr } from './fr.ts';
import { nl } from './nl.ts';
import { ptPT } from './pt-PT.ts';

export type { NativeTexts };

export const nativeTexts: Readonly<Record<DesktopLocale, NativeTexts>> = {
  en,
  es,
  nl,
  de,
  fr,
  'pt-PT': ptPT,
};
