/*
 * Turns status, update, recording and login item into the list of entries for the tray menu. It
 * keeps no state: a click runs a callback that was handed in, and after a change the caller asks
 * for a whole new list. The status wording lives here too, so that tooltip and menu say the same.
 */
import type { TrayEntry } from '../../../platform/ports.ts';
import type { LoginItemState } from './login-item.ts';
import type { TrayRecordingPresentation } from './recording.ts';
import type { TrayUpdatePresentation } from './updates.ts';

export type TrayStatus = 'starting' | 'ready' | 'degraded';

/**
 * Typed over every status, so a new one does not compile without its label.
 */
const STATUS_LABELS: Readonly<Record<TrayStatus, string>> = {
  starting: 'Ostrel Runtime is starting',
  ready: 'Ostrel Runtime is ready',
  degraded: 'Ostrel Runtime needs attention',
};

export function statusLabel(status: TrayStatus): string {
  return STATUS_LABELS[status];
}

interface TrayMenuState {
  readonly status: TrayStatus;
  readonly update: TrayUpdatePresentation;
  readonly recording: TrayRecordingPresentation | null;
  readonly loginItem: LoginItemState;
}

export type RecordingAction = 'pause' | 'resume' | 'stop';

interface TrayMenuActions {
  readonly controlRecording: (action: RecordingAction) => void;
  readonly openWebApp: () => void;
  readonly openDiagnostics: () => void;
  readonly setOpenAtLogin: (enabled: boolean) => void;
  readonly checkForUpdates: () => void;
  readonly quit: () => void;
}

const SEPARATOR: TrayEntry = { kind: 'separator' };

export function createRuntimeTrayMenuTemplate(
  { status, update, recording, loginItem }: TrayMenuState,
  actions: TrayMenuActions,
): readonly TrayEntry[] {
  // Two meanings of enabled meet here: the login item's available decides whether the checkbox can
  // be clicked, its enabled whether it is ticked.
  const { available, enabled, requiresApproval } = loginItem;
  // The recording group comes first and brings its own separator, so without a recording the menu
  // starts with the status.
  return [
    ...(recording ? recordingMenuItems(recording, actions.controlRecording) : []),
    fact(statusLabel(status)),
    SEPARATOR,
    action('Open Ostrel', actions.openWebApp),
    action('Debug Runtime…', actions.openDiagnostics),
    {
      kind: 'checkbox',
      label: requiresApproval ? 'Launch at login (approval required)' : 'Launch at login',
      enabled: available,
      checked: enabled,
      click: actions.setOpenAtLogin,
    },
    action(update.actionLabel, actions.checkForUpdates, update.actionEnabled),
    SEPARATOR,
    action('Quit Ostrel Runtime', actions.quit),
  ];
}

function recordingMenuItems(
  { statusLabel: status, levelsLabel, pauseLabel, stopLabel, paused }: TrayRecordingPresentation,
  control: (action: RecordingAction) => void,
): readonly TrayEntry[] {
  // Pause and resume share one entry: paused decides which action it sends, and its label was
  // chosen by the same flag.
  return [
    fact(status),
    fact(levelsLabel),
    action(pauseLabel, () => control(paused ? 'resume' : 'pause')),
    action(stopLabel, () => control('stop')),
    SEPARATOR,
  ];
}

/**
 * An entry to read, not to click: disabled and without a handler.
 */
function fact(label: string): TrayEntry {
  return { kind: 'item', label, enabled: false };
}

function action(label: string, click: () => void, enabled = true): TrayEntry {
  return { kind: 'item', label, enabled, click };
}
