import { useMemo } from 'react';
import type { IpcResult } from '../../../../main/contracts/ipc/envelope.ts';
import type { ProductResult } from '../../../../main/contracts/product/result.ts';
import type { LibraryCommand } from '../../../../main/contracts/product-api/library/commands.ts';
import { useRuntime } from '../../../data/context.tsx';
import { Intents } from '../../../data/intent.ts';
import { useKept } from '../../../data/kept.tsx';
import { settle } from '../../../data/outcome.ts';
import type { ValueOf } from '../../../data/readings.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { boardFaultText } from '../../boards/faults.ts';
import type { LibraryItem } from '../items.ts';
import { refusalText } from './refusals.ts';

type Reply = Promise<IpcResult<ProductResult<ValueOf<'library.execute'>>>>;

type SkillResult =
  /** Without `skill` it was saved, but could not be read back. */
  | { readonly kind: 'done'; readonly skill: LibraryItem | null }
  | { readonly kind: 'cancelled' }
  | { readonly kind: 'failed'; readonly text: string };

/** What publishes a skill. Each is carried out once, however often it has to be sent. */
export function useSkillCommands() {
  const { desktop, readings } = useRuntime();
  const { t } = useTexts();
  const intents = useKept('skill-intents', () => new Intents());
  return useMemo(() => {
    async function run(
      key: string,
      payload: object,
      send: (commandId: string) => Reply,
    ): Promise<SkillResult> {
      let refusal = null as string | null;
      const outcome = await intents.of(key).carryOut(payload, async (commandId) => {
        const reply = send(commandId);
        refusal = await refusalText(t, reply);
        return settle(reply);
      });
      for (const name of ['library.list', 'library.load'] as const) void readings.reloadAll(name);
      if (outcome.ok) return { kind: 'done', skill: 'componentType' in outcome.value ? outcome.value : null };
      if (outcome.fault === 'saved') return { kind: 'done', skill: null };
      return refusal === ''
        ? { kind: 'cancelled' }
        : { kind: 'failed', text: refusal ?? boardFaultText(t, outcome.fault) };
    }
    return {
      execute: (command: LibraryCommand) =>
        run(command.kind, command, (id) => desktop.product['library.execute']({ command }, id)),
      /** Without a selection from a search, the member chooses a folder or a ZIP file. */
      importSkill: (selectionId?: string) => {
        const payload = selectionId === undefined ? {} : { selectionId };
        return run(`import:${selectionId}`, payload, (id) =>
          desktop.product['library.importSkill'](payload, id),
        );
      },
    };
  }, [desktop, readings, intents, t]);
}
