/*
 * Lets a member approve or decline an automation. The hook reloads the list before it opens the
 * dialog, so the dialog starts from the current entry, or stays closed if that entry is gone. The
 * dialog holds on to this entry while it reads further details by its id, and both decisions stay
 * off until those have arrived. A refusal is shown in the dialog; success closes it.
 */
import { useState } from 'react';
import type { TaskRecurrence } from '../../../main/contracts/automations/recurrence.ts';
import { useReading, useRuntime } from '../../data/context.tsx';
import { useNow } from '../../data/now.ts';
import { useIsShown } from '../../data/shown.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button, LinkButton } from '../../parts/button.tsx';
import { CheckBox } from '../../parts/choices.tsx';
import { Dialog, DialogActions, DialogText, Refusal, useRefusal } from '../../parts/dialog.tsx';
import { FaultLine } from '../../parts/fault-line.tsx';
import { focusView } from '../../parts/focus.ts';
import { SkeletonRows } from '../../parts/states.tsx';
import { checkReach } from '../../rules/automations.ts';
import { CloudButton } from '../tasks/cloud-button.tsx';
import { automationFaultText, useAutomationCommands } from './commands.ts';
import { AutomationFacts, Fact } from './facts.tsx';

/**
 * Reload and read must name the same arguments, or the second would look at a different reading
 * than the one just refreshed.
 */
const ALL_TEMPLATES = { taskId: null };

/** Asks for the decision on an automation as it is now. */
export function useReview() {
  const { readings } = useRuntime();
  const [reviewed, setReviewed] = useState<TaskRecurrence | null>(null);
  // Only the id is taken from the automation passed in. The reload has to be awaited before the
  // lookup, which could otherwise find the earlier state.
  const review = async ({ id }: TaskRecurrence) => {
    await readings.reload('tasks.recurrences', ALL_TEMPLATES);
    setReviewed(readings.get('tasks.recurrences', ALL_TEMPLATES).value?.find((run) => run.id === id) ?? null);
  };
  return { review, dialog: reviewed && <Review automation={reviewed} onClose={() => setReviewed(null)} /> };
}

interface ReviewProps {
  /** As it was when the dialog opened: the decision covers what the member saw, and nothing newer. */
  readonly automation: TaskRecurrence;
  readonly onClose: () => void;
}

/** The runner's decision on an automation that is to run on their computer. */
export function Review({ automation, onClose }: ReviewProps) {
  const { t } = useTexts();
  const { decide } = useAutomationCommands();
  const now = useNow();
  const { id: automationId, title, approval, nextRunAt } = automation;
  const { value: review, fault, reload } = useReading('automations.review', { automationId });
  const [runMissed, setRunMissed] = useState(false);
  const [working, setWorking] = useState<'approved' | 'declined' | null>(null);
  const [refusal, setRefusal] = useRefusal();
  const isShown = useIsShown();
  const name = approval?.setUpByName;
  // The time of the next run has come without an approval: with nextRunAt at 09:00 this holds from
  // 09:00 on. An automation without any approval record counts as not approved too.
  const wasMissed = approval?.state !== 'approved' && nextRunAt !== null && new Date(nextRunAt) <= now;
  const reach = review?.checkConnectors && checkReach(review.checkConnectors, t);

  // Builds the props of one decision button. A decision under way turns both buttons off, but only
  // the chosen one shows as working.
  const answer = (decision: 'approved' | 'declined') => ({
    off: !review || working !== null,
    working: working === decision,
    onClick: async () => {
      setWorking(decision);
      const fingerprint = approval?.fingerprint ?? '';
      // A ticked box counts only together with an approval; declining sends runMissed as false
      // whatever the box says.
      const reason = await decide({
        automationId,
        fingerprint,
        decision,
        runMissed: runMissed && decision === 'approved',
      });
      setWorking(null);
      setRefusal(reason);
      // Asked after the wait, because the dialog may have gone in the meantime; then it must
      // neither close again nor pull the focus away from where the member is now.
      if (reason !== null || !isShown()) return;
      onClose();
      focusView();
    },
  });
  // Decline is missing once the automation is declined. Approve is missing once it is approved,
  // unless that approval was automatic, which the member can still confirm.
  return (
    <Dialog title={title} width={560} onClose={onClose}>
      <DialogText>
        {name && `${t('automations.review.setUpBy', { name })} `}
        {t('automations.review.text')}
      </DialogText>
      <AutomationFacts automation={automation}>
        {reach?.map(([label, text]) => (
          <Fact key={label} label={label}>
            {text}
          </Fact>
        ))}
      </AutomationFacts>
      {!review &&
        (fault ? (
          <FaultLine>
            {automationFaultText(t, fault)} <LinkButton onClick={reload}>{t('common.retry')}</LinkButton>
          </FaultLine>
        ) : (
          <SkeletonRows count={2} />
        ))}
      {wasMissed && (
        <CheckBox checked={runMissed} onChange={(event) => setRunMissed(event.currentTarget.checked)}>
          {t('automations.review.runMissed')}
        </CheckBox>
      )}
      <Refusal text={refusal} />
      <DialogActions>
        <Button autoFocus look="quiet" onClick={onClose}>
          {t('common.close')}
        </Button>
        {approval?.state !== 'declined' && (
          <CloudButton {...answer('declined')}>{t('automations.review.decline')}</CloudButton>
        )}
        {(approval?.state !== 'approved' || approval.automatic) && (
          <CloudButton look="filled" {...answer('approved')}>
            {t('automations.review.approve')}
          </CloudButton>
        )}
      </DialogActions>
    </Dialog>
  );
}
