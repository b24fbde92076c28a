/*
 * Shows who is driving the browser and offers the ways to change that. The mode from `commands`
 * selects the icon, the text and the main action, and both buttons answer through `send`. Nothing
 * is stored here, so the bar changes only when the mode does.
 */
import { Hand, MousePointer2, OctagonPause, Square } from 'lucide-react';
import { useRef } from 'react';
import { useTexts } from '../../i18n/context.tsx';
import css from './browser.module.css';
import type { BrowserCommands } from './use-commands.ts';

/** For each mode its mark, and the step that leads out of it. */
const MODES = {
  agent: { Icon: MousePointer2, action: 'take' },
  human: { Icon: Hand, action: 'continue' },
  stopped: { Icon: OctagonPause, action: 'block' },
} as const;

interface DrivingBarProps {
  readonly commands: BrowserCommands;
  readonly isAgentsTab: boolean;
}

export function DrivingBar({ commands: { mode, send }, isAgentsTab }: DrivingBarProps) {
  const { t } = useTexts();
  const step = useRef<HTMLButtonElement>(null);
  // `MODES` has no entry for 'idle', so this return must come before the lookup, and after the
  // hooks, which have to run on every render.
  if (mode === 'idle') return null;
  const { Icon, action } = MODES[mode];
  // Only the agent's mode tells apart the tab on show from another one; 'human' and 'stopped' are
  // text keys themselves.
  const who = mode === 'agent' ? (isAgentsTab ? 'here' : 'elsewhere') : mode;
  // The focus must not go with a button that disappears.
  const stop = () => {
    // The stop button is not drawn in the stopped mode, while the step button stays in all three.
    step.current?.focus();
    void send({ kind: 'control', action: 'stop' });
  };
  const leaveMode = () => {
    // Leaving 'stopped' can take the whole bar away, so the focus moves to the surrounding
    // `aside`. The other two actions keep this same button in place.
    if (action === 'block') step.current?.closest('aside')?.focus();
    void send({ kind: 'control', action });
  };
  return (
    <div className={css.bar}>
      <Icon size={16} strokeWidth={1.75} aria-hidden="true" />
      <p role="status">{t(`browser.driving.${who}`)}</p>
      <button ref={step} type="button" onClick={leaveMode}>
        {t(`browser.control.${action}`)}
      </button>
      {mode !== 'stopped' && (
        <button type="button" aria-label={t('browser.control.stopLabel')} onClick={stop}>
          <Square size={10} fill="currentColor" aria-hidden="true" />
          {t('browser.control.stop')}
        </button>
      )}
    </div>
  );
}
