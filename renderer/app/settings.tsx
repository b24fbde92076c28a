import { createContext, use, useCallback, useMemo, useState, type ReactNode } from 'react';
import type { Palette } from '../../main/contracts/desktop/palettes.ts';
import type { DeviceSettingsView } from '../../main/contracts/product-api/settings/device-settings.ts';
import { useReading, useRuntime } from '../data/context.tsx';
import { useLasting } from '../data/delayed.ts';
import { settle } from '../data/outcome.ts';
import { AppearanceProvider, currentAppearance } from '../theme/appearance.tsx';

interface Settings {
  /** Null until they have been read. */
  readonly settings: DeviceSettingsView | null;
  /** Acts at once. Returns false, and takes the change back, when it could not be kept. */
  readonly change: (change: Partial<DeviceSettingsView>) => Promise<boolean>;
}

const SettingsContext = createContext<Settings>({ settings: null, change: () => Promise.resolve(false) });

export const useSettings = () => use(SettingsContext);

/** The runtime may first have to renew the sign-in, which takes up to half a minute without a connection. */
const MAX_WAIT_MS = 1_000;

interface SettingsProviderProps {
  /** Shows until the settings have been read. */
  readonly meanwhile?: ReactNode;
  readonly children: ReactNode;
}

/** The member's settings, and the appearance that follows from them. */
export function SettingsProvider({ meanwhile = null, children }: SettingsProviderProps) {
  const { desktop, readings } = useRuntime();
  const { value, fault } = useReading('settings.load', {});
  const [draft, setDraft] = useState<DeviceSettingsView | null>(null);
  const settings = draft ?? value ?? null;
  const change = useCallback(
    async (changed: Partial<DeviceSettingsView>) => {
      if (!settings) return false;
      const wanted = { ...settings, ...changed };
      setDraft(wanted);
      const outcome = await settle(desktop.product['settings.save']({ settings: wanted }));
      if (outcome.ok) readings.put('settings.load', {}, outcome.value);
      setDraft((current) => (current === wanted ? null : current));
      return outcome.ok;
    },
    [settings, desktop, readings],
  );
  const access = useMemo(() => ({ settings, change }), [settings, change]);
  const onPalette = useShownPalette();
  const [before] = useState(currentAppearance);
  const isLate = useLasting(!settings, MAX_WAIT_MS);
  // A dark window would light up for a moment. Once it shows, a further try must not take it away.
  if (!settings && !fault && !isLate) return <DefaultAppearance>{meanwhile}</DefaultAppearance>;
  return (
    <SettingsContext value={access}>
      <AppearanceProvider appearance={settings ?? before} onPalette={onPalette}>
        {children}
      </AppearanceProvider>
    </SettingsContext>
  );
}

/** Nobody's settings: what the window looks like before it is known who works here. */
export function DefaultAppearance({ children }: { readonly children: ReactNode }) {
  const [appearance] = useState(currentAppearance);
  return (
    <AppearanceProvider appearance={appearance} onPalette={useShownPalette()}>
      {children}
    </AppearanceProvider>
  );
}

function useShownPalette(): (palette: Palette) => void {
  const { desktop } = useRuntime();
  return useCallback(
    (palette) => {
      void desktop.setWindowChromeAppearance(palette === 'dark' ? 'dark' : 'light').catch(() => undefined);
      void desktop.savePalettePreference(palette).catch(() => undefined);
    },
    [desktop],
  );
}

/** Lets a view lead to a part of the settings, and see when the member is back. */
export const SettingsDialogContext = createContext({
  isOpen: false,
  show: (_section: string) => {},
  showConnectors: () => {},
});
