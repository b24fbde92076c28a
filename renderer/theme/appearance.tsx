import {
  createContext,
  use,
  useEffect,
  useLayoutEffect,
  useMemo,
  useSyncExternalStore,
  type ReactNode,
} from 'react';
import type { Palette } from '../../main/contracts/desktop/palettes.ts';

type Theme = Palette | 'system';

interface Appearance {
  readonly theme: Theme;
  readonly density: 'comfortable' | 'compact';
  readonly reducedMotion: boolean;
}

const DEFAULT_APPEARANCE: Appearance = { theme: 'ostrel', density: 'compact', reducedMotion: false };

/** The runtime tells a page only what was shown before its window opened; what came later is kept under this key. */
const SHOWN_PALETTE_KEY = 'palette';

/** Before anything is drawn: the member's settings are read only later. */
export function showFirstPalette(palette: Palette | null): void {
  const shown = sessionStorage.getItem(SHOWN_PALETTE_KEY) ?? palette ?? DEFAULT_APPEARANCE.theme;
  document.documentElement.dataset['theme'] = shown;
}

/** Until a member's own settings are known, the window stays as it is. */
export function currentAppearance(): Appearance {
  const shown = document.documentElement.dataset['theme'] as Palette | undefined;
  return { ...DEFAULT_APPEARANCE, theme: shown ?? DEFAULT_APPEARANCE.theme };
}

/** Told when the member's own setting changes, since no media query knows of it. */
export const REDUCED_MOTION_EVENT = 'ostrel:reduced-motion';

const AppearanceContext = createContext<Appearance & { readonly palette: Palette }>({
  ...DEFAULT_APPEARANCE,
  palette: 'ostrel',
});

export const useAppearance = () => use(AppearanceContext);

interface AppearanceProviderProps {
  readonly appearance: Appearance;
  /** The window's own buttons follow it, and the next start begins with it. */
  readonly onPalette: (palette: Palette) => void;
  readonly children: ReactNode;
}

export function AppearanceProvider({ appearance, onPalette, children }: AppearanceProviderProps) {
  const { theme, density, reducedMotion } = appearance;
  const computerIsDark = useSyncExternalStore(subscribeToDarkness, isDark);
  const palette = theme === 'system' ? (computerIsDark ? 'dark' : 'ostrel') : theme;

  useLayoutEffect(() => {
    const root = document.documentElement;
    root.dataset['theme'] = palette;
    sessionStorage.setItem(SHOWN_PALETTE_KEY, palette);
    root.dataset['density'] = density;
  }, [palette, density]);

  useEffect(() => {
    document.documentElement.toggleAttribute('data-reduced-motion', reducedMotion);
    document.dispatchEvent(new Event(REDUCED_MOTION_EVENT));
  }, [reducedMotion]);

  useEffect(() => onPalette(palette), [palette, onPalette]);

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
