import { useCallback } from 'react';
import type { LibraryCommand } from '../../../main/contracts/product-api/library/commands.ts';
import { useRuntime } from '../../data/context.tsx';
import { settle, type Outcome } from '../../data/outcome.ts';
import type { ValueOf } from '../../data/readings.ts';
import { useTexts } from '../../i18n/context.tsx';
import { boardFaultText } from '../boards/faults.ts';
import { useIntent } from '../../data/intent.ts';
import { createTemplate } from './create-template.ts';

type Result = ValueOf<'library.execute'>;

/** Carries out what a member asks for once, however often it has to be sent. */
export function useLibraryCommand() {
  const { desktop, readings } = useRuntime();
  const { t } = useTexts();
  const intent = useIntent();
  return useCallback(
    async (command: LibraryCommand): Promise<{ readonly fault: string | null; readonly value?: Result }> => {
      const outcome: Outcome<Result> = await (command.kind === 'create'
        ? createTemplate(desktop.product, intent, command)
        : intent.carryOut(command, (id) => settle(desktop.product['library.execute']({ command }, id))));
      // With a target, it may be the member's own version that is missing.
      const accepts =
        command.kind === 'accept_share' || (command.kind === 'resolve_workflow_share' && !command.target);
      if (accepts && !outcome.ok && outcome.fault === 'not_found') {
        // The template has been deleted. The offer would wait for ever.
        const decline = { kind: 'ignore_share', shareId: command.shareId } as const;
        await settle(desktop.product['library.execute']({ command: decline }, crypto.randomUUID()));
      }
      void readings.reloadAll('library.list');
      void readings.reloadAll('library.sharesPage');
      if (outcome.ok) return { fault: null, value: outcome.value };
      if (outcome.fault === 'failed_precondition') return { fault: t('library.tooLate') };
      return { fault: outcome.fault === 'saved' ? null : boardFaultText(t, outcome.fault) };
    },
    [desktop, readings, intent, t],
  );
}
