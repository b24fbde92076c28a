/*
 * Asks before a sign-out during a recording, and stops the recording as part of the answer.
 */
import { useRuntime } from '../../data/context.tsx';
import { settle } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Confirmation } from '../../parts/dialog.tsx';

interface SignOutQuestionProps {
  readonly onSignOut: () => Promise<void>;
  readonly onClose: () => void;
}

/** A recording outlives a sign-out, and would record whoever uses the computer next. */
export default function SignOutQuestion({ onSignOut, onClose }: SignOutQuestionProps) {
  const { t } = useTexts();
  const { meetings } = useRuntime().desktop;
  // The stop has to succeed first. If it fails, the sentence is returned and `onSignOut` is not
  // called, so the member stays signed in.
  const stopAndSignOut = async () => {
    if (!(await settle(meetings.invoke('stop'))).ok) return t('meetings.actionFailed');
    await onSignOut();
    return null;
  };
  return (
    <Confirmation
      title={t('meetings.signOut.title')}
      text={t('meetings.signOut.text')}
      action={t('meetings.signOut.action')}
      onConfirm={stopAndSignOut}
      onClose={onClose}
    />
  );
}
