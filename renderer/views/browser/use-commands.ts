import { useRef, useState } from 'react';
import { CAPABILITY_FAILURES } from '../../../main/contracts/agents/capability-failure-table.ts';
import type { BrowserState, BrowserUiRequest } from '../../../main/contracts/ipc/browser.ts';
import { useTexts } from '../../i18n/context.tsx';

type Command<Request = BrowserUiRequest> = Request extends unknown ? Omit<Request, 'sessionId'> : never;

/** The member's requests to the browser. Only the newest one can fail: nobody waits for those before it any more. */
export function useBrowserCommands({ sessionId, mode }: BrowserState) {
  const { t } = useTexts();
  const [fault, setFault] = useState<string | null>(null);
  // The member has control for the length of each navigation, which is no reason for the bar to change.
  const [heldMode, holdMode] = useState<BrowserState['mode'] | null>(null);
  const newest = useRef<Command | null>(null);

  const explain = (command: Command, { message }: Error) => {
    if (message.includes('tab limit')) return t('browser.faults.tabLimit');
    if (message === 'Browser is unavailable.') return t('browser.faults.unavailable');
    if (command.kind === 'control' && command.action === 'continue') return t('browser.faults.runEnded');
    if (command.kind !== 'navigate') return t('browser.faults.general');
    const isRefused = message === CAPABILITY_FAILURES.browser_address_not_permitted.message;
    return t(isRefused ? 'browser.faults.refused' : 'browser.faults.load', { address: command.url });
  };

  const send = async (command: Command): Promise<boolean> => {
    newest.current = command;
    setFault(null);
    holdMode((held) => (command.kind === 'control' ? null : (held ?? mode)));
    try {
      await ostrelBrowser.request({ ...command, sessionId });
      return true;
    } catch (error) {
      if (newest.current !== command) return true;
      setFault(explain(command, error as Error));
      return false;
    } finally {
      if (newest.current === command) holdMode(null);
    }
  };
  return { send, fault, setFault, mode: heldMode ?? mode };
}

export type BrowserCommands = ReturnType<typeof useBrowserCommands>;
