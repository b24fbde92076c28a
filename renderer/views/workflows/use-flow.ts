import { useMemo } from 'react';
import { useReading } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { itemRequest } from '../boards/requests.ts';
import { runningFlow } from './flow.ts';

/** A workflow with the way that its tasks take. */
export function useFlow(workflowId: string) {
  const { t } = useTexts();
  const work = useReading('workflows.load', { workflowId });
  const board = useReading('workflowBoards.request', itemRequest(workflowId));
  const workflow = work.value;
  const item = board.value?.context ?? null;
  // Without the board it would be drawn twice, and differently.
  const known = board.value !== undefined || board.fault !== null;
  const running = useMemo(() => {
    if (!workflow || !known) return null;
    return runningFlow(workflow, item, {
      end: t('workflowFlow.end'),
      afterFailure: t('workflows.afterFailure'),
    });
  }, [workflow, item, known, t]);
  return { workflow, item, running, fault: work.fault, reload: work.reload };
}
