/*
 * Shares the current interface texts, and a function that changes their language, with the React
 * components below TextsProvider. Choosing a locale loads its catalogue, builds new texts from it
 * and puts them in state, which renders the readers of useTexts again. Two contexts keep the texts
 * and the chooser apart.
 */
import { createContext, use, useCallback, useEffect, useMemo, useState, type ReactNode } from 'react';
import type { DesktopLocale } from '../../main/contracts/desktop/locales.ts';
import { en } from './en/index.ts';
import { loadCatalogue } from './languages.ts';
import { createTexts, type Texts } from './texts.ts';

/**
 * English is the fallback for components rendered without a provider.
 */
const TextsContext = createContext<Texts>(createTexts('en', en));
const ChooseLanguageContext = createContext<(locale: DesktopLocale) => void>(() => undefined);

export const useTexts = (): Texts => use(TextsContext);
export const useChooseLanguage = (): ((locale: DesktopLocale) => void) => use(ChooseLanguageContext);

interface TextsProviderProps {
  readonly initial: Texts;
  /** Keeps the choice; the page has changed already. */
  readonly onChoose: (locale: DesktopLocale) => void;
  readonly children: ReactNode;
}

export function TextsProvider({ initial, onChoose, children }: TextsProviderProps) {
  // initial counts only on the first render; later changes come through choose.
  const [texts, setTexts] = useState(initial);
  useEffect(() => {
    document.documentElement.lang = texts.locale;
  }, [texts]);
  const choose = useCallback(
    (locale: DesktopLocale) => {
      // Promise.resolve accepts a catalogue returned directly or as a promise; the old texts stay
      // until it settles.
      void Promise.resolve(loadCatalogue(locale)).then((catalogue) =>
        setTexts(createTexts(locale, catalogue)),
      );
      onChoose(locale);
    },
    [onChoose],
  );
  return (
    <ChooseLanguageContext value={choose}>
      <TextsContext value={useMemo(() => texts, [texts])}>{children}</TextsContext>
    </ChooseLanguageContext>
  );
}
