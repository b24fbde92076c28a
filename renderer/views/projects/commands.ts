import { useCallback } from 'react';
import type { ProjectCommand } from '../../../main/contracts/product-api/projects/commands.ts';
import type { ProjectView } from '../../../main/contracts/product-api/projects/views.ts';
import { useOwnDepartures } from '../../app/current-project.ts';
import { useRuntime } from '../../data/context.tsx';
import { useIntent } from '../../data/intent.ts';
import { settle, type Fault } from '../../data/outcome.ts';
import type { Readings } from '../../data/readings.ts';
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
      const changed = outcome.ok ? outcome.value : null;
      if (changed) readings.put('projects.load', { projectId: command.projectId }, changed);
      await Promise.all([
        readings.reloadAll('projects.list'),
        !outcome.ok && readings.reload('projects.load', { projectId: command.projectId }),
      ]);
      if (changed) showInList(readings, changed);
      return outcome.ok || outcome.fault === 'saved' ? null : projectFaultText(t, outcome.fault);
    },
    [desktop, readings, intent, departures, t],
  );
}

/** The local copy, which the list is read from, learns of a change only later, and the next one needs its revision. */
function showInList(readings: Readings, changed: ProjectView): void {
  const { value: projects, loading } = readings.get('projects.list', {});
  const before = projects?.find(({ id }) => id === changed.id);
  // While the list is being read again, a newer one is on its way.
  if (!projects || !before || loading || before.revision >= changed.revision) return;
  const shown = projects.map((project) => (project === before ? changed : project));
  readings.put('projects.list', {}, shown);
}

const OWN_FAULTS = ['conflict', 'forbidden', 'not_found', 'failed_precondition'] as const;

export function projectFaultText(t: Translate, fault: Fault | 'saved'): string {
  const own = OWN_FAULTS.find((candidate) => candidate === fault);
  return own ? t(`projects.faults.${own}`) : commonFaultText(t, fault);
}
