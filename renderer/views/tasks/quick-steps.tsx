import { Check, Play, type LucideIcon } from 'lucide-react';
import { useTexts } from '../../i18n/context.tsx';
import type { PlainTextKey } from '../../i18n/texts.ts';
import { IconButton } from '../../parts/button.tsx';
import { useTaskSteps } from './commands.ts';
import { may, type Task } from './task.ts';

interface QuickStep {
  readonly kind: 'start' | 'complete';
  readonly icon: LucideIcon;
  readonly label: PlainTextKey;
}

const STEPS: readonly QuickStep[] = [
  { kind: 'start', icon: Play, label: 'tasks.start' },
  { kind: 'complete', icon: Check, label: 'tasks.finish' },
];

/** The work of an agent is looked at before anybody says that it is done. */
function quickSteps(task: Task): readonly QuickStep[] {
  return task.execution === 'user' ? STEPS.filter(({ kind }) => may(task, kind)) : [];
}

export function canBeQuick(task: Task): boolean {
  return quickSteps(task).length > 0;
}

export function QuickSteps({ task }: { readonly task: Task }) {
  const { t } = useTexts();
  const steps = useTaskSteps();
  return quickSteps(task).map(({ kind, icon: Icon, label }) => (
    <IconButton
      key={kind}
      small
      tabIndex={-1}
      label={t(label)}
      off={steps.working !== null}
      onClick={() => void steps.runAndTell({ kind, taskId: task.id, expectedRevision: task.revision })}
    >
      <Icon size={16} strokeWidth={1.75} aria-hidden="true" />
    </IconButton>
  ));
}
