/*
 * Sends the commands that create, edit and import skills, and turns their replies into one
 * SkillResult for the forms. Each public method passes a function to `run`, which gives it
 * `settle` and `refuse`; these note why a skill was refused while the outcome travels back through
 * the intent. `run` then has the Library's readings reloaded and joins outcome and reason. The
 * intents supply the ids under which commands are sent, and they are kept outside the memo.
 */
import { useMemo } from 'react';
import type { IpcResult } from '../../../../main/contracts/ipc/envelope.ts';
import type { ProductResult } from '../../../../main/contracts/product/result.ts';
import type { LibraryCommand } from '../../../../main/contracts/product-api/library/commands.ts';
import { newSkillDocument } from '../../../../main/contracts/product-api/library/skill-document.ts';
import { useRuntime } from '../../../data/context.tsx';
import { Intents } from '../../../data/intent.ts';
import { useKept } from '../../../data/kept.tsx';
import { settle, type Outcome } from '../../../data/outcome.ts';
import type { ValueOf } from '../../../data/readings.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { boardFaultText } from '../../boards/faults.ts';
import type { LibraryItem } from '../items.ts';
import { findingText, refusalText } from './refusals.ts';

type Value = ValueOf<'library.execute'>;
type Reply = Promise<IpcResult<ProductResult<Value>>>;
type Answer = Outcome<Value>;
type NewSkill = Readonly<Record<'title' | 'description' | 'instructions', string>>;

/** Through these pass all answers to a command, so that the member learns why a skill was refused. */
interface Replies {
  settle(reply: Reply): Promise<Answer>;
  refuse(reason: string): Answer;
}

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
    const { product } = desktop;
    async function run(ask: (replies: Replies) => Promise<Answer>): Promise<SkillResult> {
      // The cast keeps TypeScript from narrowing this to null: it doesn't follow the assignments
      // made inside the two closures below.
      let refusal = null as string | null;
      const outcome = await ask({
        async settle(reply) {
          // Each settled reply overwrites the reason of the one before, so after several commands
          // the last one counts.
          refusal = await refusalText(t, reply);
          return settle(reply);
        },
        refuse(reason) {
          refusal = reason;
          // Makes a failure of a reply that itself succeeded, as when an edit comes back with
          // findings.
          return { ok: false, fault: 'invalid_argument', retryable: false };
        },
      });
      // Done after failures too, because a command whose answer was lost may have changed the
      // Library. Nothing waits for the reloads.
      for (const name of ['library.list', 'library.load'] as const) void readings.reloadAll(name);
      if (outcome.ok) return { kind: 'done', skill: 'componentType' in outcome.value ? outcome.value : null };
      if (outcome.fault === 'saved') return { kind: 'done', skill: null };
      // An empty reason means cancelled, a sentence is shown as it is, and null falls back to the
      // general text for the fault.
      return refusal === ''
        ? { kind: 'cancelled' }
        : { kind: 'failed', text: refusal ?? boardFaultText(t, outcome.fault) };
    }
    const send = (command: LibraryCommand, id?: string) => product['library.execute']({ command }, id);
    // Brings a skill that already exists up to the text now in the form: load it, compare, and
    // send an edit if they differ.
    async function rewrite(branchId: string, skill: NewSkill, replies: Replies): Promise<Answer> {
      const loaded = await replies.settle(send({ kind: 'load_skill_package', branchId }));
      if (!loaded.ok || !('componentType' in loaded.value)) return loaded;
      const { revision, contentHash, files } = loaded.value;
      const content = newSkillDocument(skill.title, skill);
      // A retry with unchanged text can end here, without an edit that would change nothing.
      if (files.some((file) => file.content === content)) return loaded;
      // Taken from the load just made, so the edit names the very state that was compared.
      const version = { expectedBranchRevision: revision, expectedBranchContentHash: contentHash };
      const edit = { kind: 'update_skill_file', branchId, ...version, path: 'SKILL.md', content } as const;
      // A fresh id, since the text may differ from one rewrite to the next.
      const edited = await replies.settle(send(edit, crypto.randomUUID()));
      // With findings it was not published.
      const [finding] = edited.ok && 'componentType' in edited.value ? edited.value.diagnostics : [];
      // Of several findings the member is told the first.
      return finding ? replies.refuse(findingText(t, finding.message, finding.path)) : edited;
    }
    return {
      execute: (command: LibraryCommand) =>
        run((replies) =>
          intents.of(command.kind).carryOut(command, (id) => replies.settle(send(command, id))),
        ),
      /** With `again`, the skill is the one of the try before, which may exist already and gets the text typed since. */
      create: (skill: NewSkill, again: boolean) =>
        run((replies) => {
          const intent = intents.of('create');
          const publish = (sent: NewSkill, id: string) =>
            replies.settle(send({ kind: 'create', componentType: 'skill', ...sent }, id));
          if (!again) return intent.carryOut(skill, (id) => publish(skill, id));
          // Say "Roast it." was sent and lost, and the form now has "Roast it gently.". `publish`
          // sends the first text again under its old id, then `rewrite` puts the new text into the
          // skill that comes back.
          return intent.create(skill, { send: publish, revise: ({ id }) => rewrite(id, skill, replies) });
        }),
      /** Without a selection from a search, the member chooses a folder or a ZIP file. */
      importSkill: (selectionId?: string) => {
        // The intent is named after the selection, so imports of different found skills don't
        // share one. Without a selection the name is 'import:undefined'.
        const payload = selectionId === undefined ? {} : { selectionId };
        return run((replies) =>
          intents
            .of(`import:${selectionId}`)
            .carryOut(payload, (id) => replies.settle(product['library.importSkill'](payload, id))),
        );
      },
    };
  }, [desktop, readings, intents, t]);
}
