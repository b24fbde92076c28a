/*
 * Lets a member choose whether an automation runs for one person or for each member of the
 * project. The choice is kept as one value, a member's id or a fixed marker, and translated into
 * the run mode and runner id that the command takes.
 */
import { useState } from 'react';
import type { ProjectView } from '../../../main/contracts/product-api/projects/views.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Confirmation } from '../../parts/dialog.tsx';
import { PersonPicker } from '../../parts/person-picker.tsx';
import { useAutomationCommands, type Automation } from './commands.ts';

const EACH_MEMBER = 'each_member';

interface RunnerChoiceProps {
  readonly project: ProjectView;
  readonly automation: Automation;
  readonly onClose: () => void;
}

export function RunnerChoice({ project, automation, onClose }: RunnerChoiceProps) {
  const { t } = useTexts();
  const { setRunner } = useAutomationCommands();
  const { id: automationId, revision: expectedRevision, runMode, ownerId } = automation;
  const current = runMode === EACH_MEMBER ? EACH_MEMBER : ownerId;
  const [chosen, choose] = useState(current);
  // Viewers cannot be chosen, but the owner stays in the list even as a viewer, so that the
  // current choice can be shown.
  const people = project.members.filter(({ id, role }) => role !== 'viewer' || id === ownerId);
  const runner =
    chosen === EACH_MEMBER
      ? ({ runMode: EACH_MEMBER, runnerId: null } as const)
      : ({ runMode: 'one_person', runnerId: chosen } as const);
  // Saving an unchanged choice sends no command and returns null, the same result as a save
  // without a refusal.
  return (
    <Confirmation
      title={t('automations.runner.title')}
      text={t('automations.runner.text')}
      action={t('common.save')}
      onConfirm={async () =>
        chosen === current
          ? null
          : setRunner({ projectId: project.id, automationId, expectedRevision, ...runner })
      }
      onClose={onClose}
    >
      <PersonPicker
        label={t('automations.runsFor')}
        personId={chosen === EACH_MEMBER ? null : chosen}
        none={t('projects.eachMember')}
        among={{ people }}
        onChoose={(id) => choose(id ?? EACH_MEMBER)}
      />
    </Confirmation>
  );
}
