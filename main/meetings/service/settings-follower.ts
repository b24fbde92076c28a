import {
  DEFAULT_MEETING_SETTINGS,
  type MeetingSettings,
} from '../../contracts/product-api/settings/meeting-settings.ts';
import type { Source } from '../../contracts/values/listeners.ts';
import type { MeetingDiagnostics } from '../diagnostics.ts';
import { sameMeetingScope, type MeetingScope } from '../store/meeting.ts';

interface ScopedSettings {
  readonly scope: MeetingScope;
  readonly settings: MeetingSettings;
}

export interface SettingsFollowerOptions {
  readonly scope: () => MeetingScope | null;
  readonly loadSettings: (scope: MeetingScope) => Promise<MeetingSettings>;
  readonly subscribeScope: Source;
  /** Settings that a member has just saved. */
  readonly subscribeSettings: Source<ScopedSettings>;
  readonly diagnostics: MeetingDiagnostics;
}

/**
 * Keeps the signed-in member's meeting settings at hand, and knows whose they are. `onChange` hears of every sign-in,
 * even when the settings cannot be read.
 */
export function followMeetingSettings(
  options: SettingsFollowerOptions,
  onChange: (cause: 'loaded' | 'failed' | 'saved') => void,
) {
  let known: ScopedSettings | null = null;
  /** Whose settings were asked for last. Whoever signs out and in again is asked for again. */
  let followed: MeetingScope | null = null;
  let generation = 0;
  const loadedFor = (scope: MeetingScope | null) =>
    known && sameMeetingScope(known.scope, scope) ? known.settings : null;

  async function reload(): Promise<void> {
    const scope = options.scope();
    if (sameMeetingScope(followed, scope) && loadedFor(scope)) return;
    followed = scope;
    const mine = ++generation;
    if (!scope) return;
    try {
      const settings = await options.loadSettings(scope);
      if (mine !== generation) return;
      known = { scope, settings };
      onChange('loaded');
    } catch {
      if (mine !== generation) return;
      options.diagnostics.record('meeting-settings-load-failed');
      onChange('failed');
    }
  }

  const removers = [
    options.subscribeScope(() => void reload()),
    options.subscribeSettings((saved) => {
      // A load that still runs has read what was there before.
      generation += 1;
      known = saved;
      onChange('saved');
    }),
  ];
  void reload();
  return {
    current: () => loadedFor(options.scope()) ?? DEFAULT_MEETING_SETTINGS,
    /** Null unless this scope's settings were really read. */
    loadedFor,
    dispose(): void {
      generation += 1;
      for (const remove of removers) remove();
    },
  };
}
