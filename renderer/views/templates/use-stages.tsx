import { useRuntime } from '../../data/context.tsx';
import { useIntent } from '../../data/intent.ts';
import { settle } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Confirmation } from '../../parts/dialog.tsx';
import { boardFaultText } from '../boards/faults.ts';
import type { WorkflowTemplateEditorStore } from './use-editor.ts';

interface UseStagesDialogProps {
  readonly branchId: string;
  readonly store: WorkflowTemplateEditorStore;
  readonly onClose: () => void;
}

/** Gives a template whose tasks only wait for each other a board with stages. */
export function UseStagesDialog({ branchId, store, onClose }: UseStagesDialogProps) {
  const { t } = useTexts();
  const { desktop, readings } = useRuntime();
  const intent = useIntent();
  const migrate = async () => {
    // The cloud works on what it has.
    if (!(await store.flush())) return t('templates.notSavedYet');
    const { base } = store.get();
    if (!base) return null;
    const { revision: expectedRevision, contentHash: expectedContentHash } = base;
    const request = { action: 'template.migrate', branchId, expectedRevision, expectedContentHash } as const;
    const outcome = await intent.carryOut(request, (id) =>
      settle(desktop.product['workflowBoards.request'](request, id)),
    );
    await readings.reload('library.workflowTemplate.load', { branchId });
    return outcome.ok || outcome.fault === 'saved' ? null : boardFaultText(t, outcome.fault);
  };
  return (
    <Confirmation
      title={t('templates.useStagesTitle')}
      text={t('templates.useStagesText')}
      action={t('templates.useStages')}
      onConfirm={migrate}
      onClose={onClose}
    />
  );
}
