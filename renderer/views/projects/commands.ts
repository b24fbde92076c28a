import { useCallback } from 'react';
import type { ProjectCommand } from '../../../main/contracts/product-api/projects/commands.ts';
import { useOwnDepartures } from '../../app/current-project.ts';
import { useRuntime } from '../../data/context.tsx';
import { useIntent } from '../../data/intent.ts';
import { settle, type Fault } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import type { Translate } from '../../i18n/texts.ts';
import { commonFaultText } from '../../rules/faults.ts';

/** Those that need no folder of this computer. */
type Command = Extract<ProjectCommand, { readonly kind: 'update' | 'set_member' | 'leave' | 'archive' }>;

/** Sends a change of a project. Returns why it was not made, else null. */
export function useProjectCommand() {
  const { desktop, readings } = useRuntime();
  const { t } = useTexts();
  const intent = useIntent();
  const departures = useOwnDepartures();
  return useCallback(
    async (command: Command): Promise<string | null> => {
      // Before the answer, since the local copy may lose the project first.
      if (command.kind === 'archive' || command.kind === 'leave') departures.add(command.projectId);
      const outcome = await intent.carryOut(command, (id) =>
        settle(desktop.product['projects.execute']({ command }, id)),
      );
      if (!outcome.ok && outcome.fault !== 'saved') departures.delete(command.projectId);
      if (outcome.ok && outcome.value) {
        readings.put('projects.load', { projectId: command.projectId }, outcome.value);
      }
      await Promise.all([
        readings.reloadAll('projects.list'),
        !outcome.ok && readings.reload('projects.load', { projectId: command.projectId }),
      ]);
      return outcome.ok || outcome.fault === 'saved' ? null : projectFaultText(t, outcome.fault);
    },
    [desktop, readings, intent, departures, t],
  );
}

const OWN_FAULTS = ['conflict', 'forbidden', 'not_found', 'failed_precondition'] as const;

export function projectFaultText(t: Translate, fault: Fault | 'saved'): string {
  const own = OWN_FAULTS.find((candidate) => candidate === fault);
  return own ? t(`projects.faults.${own}`) : commonFaultText(t, fault);
}
