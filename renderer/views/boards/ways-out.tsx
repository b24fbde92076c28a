import { ArrowRight } from 'lucide-react';
import { useId, useMemo, useState } from 'react';
import { useIsOffline, useReading } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { waysOut } from '../../rules/board.ts';
import css from './ways-out.module.css';

/**
 * How an item can go on after a task that decides about it: whoever finishes such a task has to name one of these ways.
 * Empty for every other task, null until it is known.
 */
export function useWaysOut({ id, workflowId }: { readonly id: string; readonly workflowId: string | null }) {
  const isStep = workflowId !== null;
  // A task outside of workflows asks for nothing, and gets nothing.
  const { value, fault } = useReading('workflowBoards.request', {
    action: 'context',
    workflowId: null,
    taskId: isStep ? id : null,
  });
  return useMemo(() => {
    if (!isStep || fault) return [];
    if (!value) return null;
    const item = value.context;
    const [nodeId] = Object.entries(item?.taskIds ?? {}).find(([, taskId]) => taskId === id) ?? [];
    if (!item || nodeId === undefined) return [];
    // The way after a failure is taken by itself.
    return waysOut(item.definition, nodeId).filter(({ outcome }) => outcome === 'completed');
  }, [isStep, id, value, fault]);
}

interface WaysOutProps {
  readonly ways: ReturnType<typeof useWaysOut>;
  readonly working: boolean;
  readonly onChoose: (outputId: string) => void;
}

/** Finishes a deciding task: one button for each way. */
export function WaysOut({ ways, working, onChoose }: WaysOutProps) {
  const { t } = useTexts();
  const id = useId();
  const offline = useIsOffline();
  const [chosen, setChosen] = useState<string | null>(null);
  return (
    <div role="group" aria-labelledby={id} className={css.ways}>
      <p id={id}>{t('boards.decision')}</p>
      {ways?.map((way) => (
        <Button
          key={way.id}
          small
          off={offline}
          working={working && way.id === chosen}
          onClick={() => {
            setChosen(way.id);
            onChoose(way.id);
          }}
        >
          {way.name ?? t('boards.finishWay')}
          <ArrowRight size={14} strokeWidth={1.75} aria-hidden="true" />
        </Button>
      ))}
    </div>
  );
}
