import { createContext, use, useEffect, useMemo, useSyncExternalStore, type ReactNode } from 'react';
import type { Palette } from './landscapes.ts';

type Theme = Palette | 'system';

interface Appearance {
  readonly theme: Theme;
  readonly density: 'comfortable' | 'compact';
  readonly reducedMotion: boolean;
}

export const DEFAULT_APPEARANCE: Appearance = { theme: 'ostrel', density: 'compact', reducedMotion: false };

/** Told when the member's own setting changes, since no media query knows of it. */
export const REDUCED_MOTION_EVENT = 'ostrel:reduced-motion';

const AppearanceContext = createContext<Appearance & { readonly palette: Palette }>({
  ...DEFAULT_APPEARANCE,
  palette: 'ostrel',
});

export const useAppearance = () => use(AppearanceContext);

interface AppearanceProviderProps {
  readonly appearance: Appearance;
  /** The window's own buttons follow the palette. */
  readonly onChrome: (appearance: 'light' | 'dark') => void;
  readonly children: ReactNode;
}

export function AppearanceProvider({ appearance, onChrome, children }: AppearanceProviderProps) {
  const { theme, density, reducedMotion } = appearance;
  const computerIsDark = useSyncExternalStore(subscribeToDarkness, isDark);
  const palette = theme === 'system' ? (computerIsDark ? 'dark' : 'ostrel') : theme;
  const chrome = palette === 'dark' ? 'dark' : 'light';

  useEffect(() => {
    const root = document.documentElement;
    root.dataset['theme'] = palette;
    root.dataset['density'] = density;
  }, [palette, density]);

  useEffect(() => {
    document.documentElement.toggleAttribute('data-reduced-motion', reducedMotion);
    document.dispatchEvent(new Event(REDUCED_MOTION_EVENT));
  }, [reducedMotion]);

  useEffect(() => onChrome(chrome), [chrome, onChrome]);

  const value = useMemo(
    () => ({ theme, density, reducedMotion, palette }),
    [theme, density, reducedMotion, palette],
  );
  return <AppearanceContext value={value}>{children}</AppearanceContext>;
}

const darkness = () => matchMedia('(prefers-color-scheme: dark)');
const isDark = () => darkness().matches;

function subscribeToDarkness(listener: () => void): () => void {
  const query = darkness();
  query.addEventListener('change', listener);
  return () => query.removeEventListener('change', listener);
}
