/*
 * Tells a member that their template was changed or deleted elsewhere and lets them settle it.
 * They can drop their own version after a confirmation, or move it into a new branch. The copy
 * runs in a fixed order: get a branch, write the draft into it, and only then let the store give
 * up that draft. A failure at any of these steps shows a toast, and the next attempt goes on with
 * the branch that was already made.
 */
import { TriangleAlert } from 'lucide-react';
import { useRef, useState } from 'react';
import { cutText } from '../../../main/contracts/values/text.ts';
import { useAccount } from '../../app/account.tsx';
import { useIsOffline, useRuntime } from '../../data/context.tsx';
import { useIntent } from '../../data/intent.ts';
import { settle } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Confirmation } from '../../parts/dialog.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { MAX_TITLE_LENGTH, type TaskTemplate, type WorkflowTemplate } from './content.ts';
import { copyTaskTemplate, copyWorkflowTemplate } from './copy.ts';
import type { TemplateEditorStore } from './editor-store.ts';
import css from './templates.module.css';

/** For the words that a language adds to the title of a copy. */
const COPY_MARK_ROOM = 20;

interface ConflictNoteProps<View> {
  readonly branchId: string;
  readonly store: TemplateEditorStore<View & (WorkflowTemplate | TaskTemplate)>;
  readonly onCopied: (branchId: string) => void;
}

/** Somebody else has changed or deleted the same template. No version is given up until the member says so. */
export function ConflictNote<View extends WorkflowTemplate | TaskTemplate>({
  branchId,
  store,
  onCopied,
}: ConflictNoteProps<View>) {
  const { t } = useTexts();
  const { desktop } = useRuntime();
  const { userId, organizationId } = useAccount();
  const offline = useIsOffline();
  const toast = useToast();
  const [working, setWorking] = useState(false);
  const [asking, setAsking] = useState(false);
  // Tried again after a failure, it is the same copy.
  const [commandId] = useState(() => crypto.randomUUID());
  const creation = useIntent();
  // The branch that was made for the copy. It outlives a failed attempt, so that trying again
  // fills the same branch and does not make a second one.
  const copied = useRef<string | null>(null);
  const isGone = store.get().fault === 'not_found';
  // Null means that it worked; otherwise the result is the text to show.
  const takeTheirs = async () => ((await store.takeTheirs()) ? null : t('templates.theirsFailed'));
  // Forks the branch first. Only when the fork is refused with "not_found" and the store still has
  // a base does it create an empty template of the same kind; other faults go back to the caller
  // unchanged.
  const makeBranch = async () => {
    const fork = { kind: 'fork', branchId } as const;
    const forked = await settle(desktop.product['library.execute']({ command: fork }, commandId));
    const { base } = store.get();
    if (forked.ok || forked.fault !== 'not_found' || !base) return forked;
    // Only workflow templates have nodes, so that key tells the two kinds apart, here and in the
    // copy below.
    const componentType = 'nodes' in base ? 'workflow_template' : 'task_template';
    const command = { kind: 'create', componentType, title: base.title } as const;
    return creation.carryOut(command, (id) => settle(desktop.product['library.execute']({ command }, id)));
  };
  const copy = async () => {
    const { draft } = store.get();
    if (!draft) return;
    // The title is cut before the mark is added, so that title and mark together fit the limit as
    // long as the mark takes no more than the 20 characters kept free.
    const title = t('templates.copyTitle', {
      title: cutText(draft.title, MAX_TITLE_LENGTH - COPY_MARK_ROOM),
    });
    const mine = { ...draft, title };
    setWorking(true);
    if (copied.current === null) {
      const outcome = await makeBranch();
      if (outcome.ok) copied.current = outcome.value.id;
    }
    const newId = copied.current;
    // The order matters: takeTheirs replaces the draft in the store, so it may run only once the
    // copy has been written. If an earlier step gives false, the member's text stays in the
    // editor.
    const done =
      newId !== null &&
      ('nodes' in mine
        ? await copyWorkflowTemplate(desktop.product, newId, `${userId}:${organizationId}`, mine)
        : await copyTaskTemplate(desktop.product, newId, mine)) &&
      (await store.takeTheirs());
    setWorking(false);
    if (done) onCopied(newId);
    else toast({ tone: 'critical', text: t('templates.copyFailed') });
  };
  return (
    <div className={css.conflict} role="alert">
      <TriangleAlert size={16} strokeWidth={1.75} aria-hidden="true" />
      <p>{t(isGone ? 'templates.goneText' : 'templates.conflictText')}</p>
      {!isGone && (
        <Button small onClick={() => setAsking(true)}>
          {t('templates.takeTheirs')}
        </Button>
      )}
      <Button small look="filled" off={offline} working={working} onClick={() => void copy()}>
        {t('templates.keepAsCopy')}
      </Button>
      {asking && (
        <Confirmation
          critical
          title={t('templates.takeTheirsTitle')}
          text={t('templates.takeTheirsText')}
          action={t('templates.takeTheirs')}
          onConfirm={takeTheirs}
          onClose={() => setAsking(false)}
        />
      )}
    </div>
  );
}
