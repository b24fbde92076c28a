import { Check, Play, type LucideIcon } from 'lucide-react';
import { useTexts } from '../../i18n/context.tsx';
import type { PlainTextKey } from '../../i18n/texts.ts';
import { IconButton } from '../../parts/button.tsx';
import { useWaysOut } from '../boards/ways-out.tsx';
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

interface QuickStepsProps {
  readonly task: Task;
  readonly onOpen: (task: Task) => void;
}

export function QuickSteps({ task, onOpen }: QuickStepsProps) {
  const { t } = useTexts();
  const steps = useTaskSteps();
  const ways = useWaysOut(task);
  const run = (kind: QuickStep['kind']) => {
    // Who finishes a deciding task says how the work goes on, which only its panel asks.
    if (kind === 'complete' && ways?.length !== 0) onOpen(task);
    else void steps.runAndTell({ kind, taskId: task.id, expectedRevision: task.revision });
  };
  return quickSteps(task).map(({ kind, icon: Icon, label }) => (
    <IconButton
      key={kind}
      small
      tabIndex={-1}
      label={t(label)}
      off={steps.working !== null}
      onClick={() => run(kind)}
    >
      <Icon size={16} strokeWidth={1.75} aria-hidden="true" />
    </IconButton>
  ));
}
