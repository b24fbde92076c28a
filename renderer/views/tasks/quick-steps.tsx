import { Check, Play, type LucideIcon } from 'lucide-react';
import { useState } from 'react';
import { useTexts } from '../../i18n/context.tsx';
import type { PlainTextKey } from '../../i18n/texts.ts';
import { IconButton } from '../../parts/button.tsx';
import { FinishQuestion } from '../boards/finish-question.tsx';
import { useWaysOut } from '../boards/ways-out.tsx';
import { useTaskSteps, type TaskSteps } from './commands.ts';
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

/** The steps of a list's rows. The question before a final one outlives the pointer's stay on its row. */
export function useQuickSteps(onOpen: (task: Task) => void) {
  const steps = useTaskSteps();
  const [asked, ask] = useState<Task | null>(null);
  return {
    quick: (task: Task) =>
      quickSteps(task).length > 0 && <QuickSteps task={task} steps={steps} onOpen={onOpen} onAsk={ask} />,
    question: asked && (
      <FinishQuestion
        task={asked}
        onConfirm={() => steps.run(stepOf(asked, 'complete'))}
        onClose={() => ask(null)}
      />
    ),
  };
}

const stepOf = ({ id, revision }: Task, kind: QuickStep['kind']) => ({
  kind,
  taskId: id,
  expectedRevision: revision,
});

interface QuickStepsProps {
  readonly task: Task;
  readonly steps: TaskSteps;
  readonly onOpen: (task: Task) => void;
  readonly onAsk: (task: Task) => void;
}

function QuickSteps({ task, steps, onOpen, onAsk }: QuickStepsProps) {
  const { t } = useTexts();
  const ways = useWaysOut(task);
  const run = (kind: QuickStep['kind']) => {
    // Who finishes a deciding task says how the work goes on, which only its panel asks.
    if (kind === 'complete' && ways?.length !== 0) onOpen(task);
    // No board's step can be reopened.
    else if (kind === 'complete' && task.workflowBoard) onAsk(task);
    else void steps.runAndTell(stepOf(task, kind), task.title);
  };
  return quickSteps(task).map(({ kind, icon: Icon, label }) => (
    <IconButton
      icon={Icon}
      key={kind}
      small
      tabIndex={-1}
      label={t(label)}
      off={steps.working !== null}
      onClick={() => run(kind)}
    />
  ));
}
