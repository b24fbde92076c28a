/*
 * Shows one pending approval with its facts, an optional explanation and a button for each
 * decision on offer. A click sends the decision through the chats' waits and holds all buttons
 * until the result is back. Success is reported to the parent through onAnswered; a failure stays
 * on the card as a fault line, and the buttons work again.
 */
import { ShieldCheck } from 'lucide-react';
import { useId, useState, type MouseEvent } from 'react';
import type {
  HarnessApprovalDecision,
  HarnessApprovalRequest,
} from '../../../../main/contracts/harness/approvals.ts';
import { useReading } from '../../../data/context.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { FaultLine } from '../../../parts/fault-line.tsx';
import { useChats } from '../state/context.tsx';
import { failureKey, type ChatFault } from '../state/failures.ts';
import { ApprovalFacts } from './approval-facts.tsx';
import {
  alwaysAllowText,
  approvalHeading,
  approvalSubtitle,
  coversEveryCommand,
  offeredPermissions,
  revealHidden,
} from './approval-texts.ts';
import { CardFrame, type CardProps } from './card-frame.tsx';
import css from './dock.module.css';

export function ApprovalCard({ wait: approval, onAnswered, onFold }: CardProps<HarnessApprovalRequest>) {
  const texts = useTexts();
  const { t, locale } = texts;
  const { waits } = useChats();
  const { sessionId, approvalId } = approval;
  const explanation = useReading('chat.approvalText', { sessionId, approvalId, locale }).value;
  const [deciding, setDeciding] = useState<HarnessApprovalDecision | null>(null);
  const [failure, setFailure] = useState<ChatFault | null>(null);
  // Ties the allow_always button to the paragraph that says what it covers, so that a screen
  // reader reads both together.
  const coverId = useId();
  const cover = alwaysAllowText(approval, texts);

  // A press from the keyboard has a click count of 0 and goes through like a single click, which
  // has 1.
  const decide = async (decision: HarnessApprovalDecision, { detail }: MouseEvent) => {
    // The second half of a double click would land on the next card, unread.
    if (detail > 1) return;
    // Set before the wait, since any value but null turns every button off and marks the chosen
    // one as working.
    setDeciding(decision);
    const decided = await waits.decide(approval, decision);
    setDeciding(null);
    // A success also clears the fault of an earlier try.
    setFailure(decided.ok ? null : decided.code);
    if (decided.ok) onAnswered();
  };
  // Deny comes last and looks quiet, unless no permission is offered: then it is first, and the
  // first button is filled whatever it decides.
  return (
    <CardFrame
      icon={ShieldCheck}
      heading={approvalHeading(approval, t)}
      aside={approvalSubtitle(approval, t)}
      onFold={onFold}
    >
      {approval.computerRun ? (
        <p>{t('chats.approval.computerReach')}</p>
      ) : (
        <ApprovalFacts approval={approval} />
      )}
      {explanation && (
        <p className={css.quiet}>
          <strong>{t('chats.approval.plainly')}</strong> {revealHidden(explanation)}
        </p>
      )}
      {approval.sandboxGap && (
        <p className={css.quiet}>{t(`chats.approval.sandboxGap.${approval.sandboxGap}`)}</p>
      )}
      <div className={css.buttons}>
        {[...offeredPermissions(approval), 'deny' as const].map((decision, index) => (
          <Button
            key={decision}
            small
            look={index === 0 ? 'filled' : decision === 'deny' ? 'quiet' : 'outlined'}
            aria-describedby={decision === 'allow_always' ? coverId : undefined}
            working={deciding === decision}
            off={deciding !== null}
            onClick={(event) => void decide(decision, event)}
          >
            {decision === 'allow_always' && coversEveryCommand(approval)
              ? t('chats.approval.allowEveryCommand')
              : t(`chats.approval.${decision}`)}
          </Button>
        ))}
      </div>
      {cover && (
        <p id={coverId} className={css.quiet}>
          {cover} {t('chats.approval.always.reset')}
        </p>
      )}
      {failure && <FaultLine>{t(failureKey(failure))}</FaultLine>}
    </CardFrame>
  );
}
