/*
 * Shows a saved fact as a card whose button has it forgotten after a question. The click opens the
 * confirmation, which calls `forget`; that asks the desktop to reject the fact and, on success,
 * sets a mark stored as a draft. The mark then turns the button off and drops the line that tells
 * what was done.
 */
import { Brain } from 'lucide-react';
import { useState } from 'react';
import { z } from 'zod';
import type { MemoryFactCard } from '../../../../main/contracts/agents/memory-facts.ts';
import type { HarnessSession } from '../../../../main/contracts/harness/sessions.ts';
import { useDraft } from '../../../app/drafts.tsx';
import { useRuntime } from '../../../data/context.tsx';
import { settlePlain } from '../../../data/outcome.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { Confirmation } from '../../../parts/dialog.tsx';
import { Receipt } from './receipts.tsx';

interface MemoryFactProps {
  readonly session: HarnessSession;
  /** Of the tool call that saved it. */
  readonly id: string;
  readonly card: MemoryFactCard;
}

/** A fact that the agent saved in the project's memory, which the member can take back. */
export function MemoryFact({ session, id, card }: MemoryFactProps) {
  const { t } = useTexts();
  const { desktop } = useRuntime();
  const [asking, setAsking] = useState(false);
  // The runtime cannot be asked whether a fact is still there, so the card keeps its own mark.
  const mark = useDraft(`forgotten-fact:${session.id}:${id}`, z.boolean(), () => false);
  // The mark belongs to one tool call, so a fact saved by two calls has two cards with separate
  // marks.
  const forgotten = mark.draft;
  const { projectId, workflowId, name, action } = card;
  // Without a description the name serves, with its hyphens as spaces: 'release-date' reads
  // 'release date'.
  const title = card.description ?? name.replaceAll('-', ' ');
  const forget = async () => {
    const chat = { organizationId: session.organizationId, sessionId: session.id };
    const outcome = await settlePlain(
      desktop.files.rejectMemoryFact({ ...chat, projectId, workflowId, name }),
    );
    // Set only after the desktop has agreed; after a failure the button stays on for another
    // attempt.
    if (outcome.ok) mark.setDraft(true);
    // Null means done; otherwise the dialog is handed the text of the fault.
    return outcome.ok ? null : t('common.faults.unknown');
  };
  return (
    <Receipt
      icon={<Brain size={16} strokeWidth={1.75} aria-hidden="true" />}
      title={title}
      facts={[!forgotten && t(`files.fact.${action}`)]}
    >
      <div>
        <Button small off={forgotten} onClick={() => setAsking(true)}>
          {t(forgotten ? 'files.fact.forgotten' : 'files.fact.forget')}
        </Button>
      </div>
      {asking && (
        <Confirmation
          title={t('files.fact.question')}
          text={t('files.fact.text', { fact: title })}
          action={t('files.fact.forget')}
          onConfirm={forget}
          onClose={() => setAsking(false)}
        />
      )}
    </Receipt>
  );
}
