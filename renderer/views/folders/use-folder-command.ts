import { useState } from 'react';
import type { SharedWorkspaceCommand } from '../../../main/contracts/workspaces/shared-workspace-commands.ts';
import type { SharedWorkspaceResult } from '../../../main/contracts/workspaces/shared-workspace-results.ts';
import { useRuntime } from '../../data/context.tsx';
import { settle } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import { faultText } from '../tasks/faults.ts';

/** Their `reason` is about any folder on the way, and the caller judges by what was found. */
const SEARCHES: ReadonlySet<SharedWorkspaceCommand['kind']> = new Set(['list', 'search', 'retry_recovery']);

/** Sends commands on shared folders, and words why the last one was refused. */
export function useFolderCommand() {
  const { t } = useTexts();
  const { desktop } = useRuntime();
  const [working, setWorking] = useState<SharedWorkspaceCommand | null>(null);
  const [refusal, setRefusal] = useState<string | null>(null);

  /** Null when it was refused, or the member closed the folder picker. */
  const send = async (command: SharedWorkspaceCommand): Promise<SharedWorkspaceResult | null> => {
    setWorking(command);
    setRefusal(null);
    const outcome = await settle(desktop.product['sharedWorkspaces.execute'](command));
    setWorking((current) => (current === command ? null : current));
    if (!outcome.ok) {
      const fault = outcome.fault === 'saved' ? 'unknown' : outcome.fault;
      setRefusal(fault === 'conflict' ? t('folders.refusals.conflict') : faultText(t, fault));
      return null;
    }
    const { status, reason } = outcome.value;
    if (reason === null || SEARCHES.has(command.kind)) return status === 'cancelled' ? null : outcome.value;
    setRefusal(t(`folders.refusals.${reason}`));
    return null;
  };
  return { send, working, refusal };
}
