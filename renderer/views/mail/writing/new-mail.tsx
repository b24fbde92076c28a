/*
 * Keeps one unsent letter under a fixed draft key and gives the caller a dialog element with two
 * ways to open it. `open` goes on with the kept letter, while `openWith` puts a given letter in
 * its place and asks first if the kept one has content. Both only set state, so the caller has to
 * render `dialog` for either to show. The draft feeds the composer, whose edits go straight back
 * into it.
 */
import { X } from 'lucide-react';
import { useState } from 'react';
import type { MailAccount } from '../../../../main/contracts/mail/mail-records.ts';
import { useDraft } from '../../../app/drafts.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import { IconButton } from '../../../parts/button.tsx';
import { Confirmation, Dialog } from '../../../parts/dialog.tsx';
import { Select } from '../../../parts/menu.tsx';
import { useToast } from '../../../parts/toasts.tsx';
import { accountName } from '../folders.tsx';
import { Composer, Note } from './composer.tsx';
import { useResumedForward } from './forwarded-files.tsx';
import { blankLetter, hasContent, LetterSchema, type Letter } from './letter.ts';
import css from './writing.module.css';

const DRAFT_KEY = 'mail:new';
const NewLetterSchema = LetterSchema.nullable();

/** Opens the dialog with a letter, once `prepare` has worked; that returns a sentence if it has not. */
export type OpenLetter = (letter: Letter, prepare?: () => Promise<string | null>) => void;

/** The dialog for a new mail. Closing it keeps what was written. */
export function useNewMail(accounts: readonly MailAccount[], current: MailAccount) {
  const { t } = useTexts();
  const toast = useToast();
  const { draft, setDraft, changeDraft, clearDraft, draftWarning } = useDraft(
    DRAFT_KEY,
    NewLetterSchema,
    () => null,
  );
  const [isOpen, setOpen] = useState(false);
  // The function is wrapped in an object because a React state setter would call a bare function
  // as an updater.
  const [replacing, setReplacing] = useState<{ readonly replace: () => Promise<string | null> } | null>(null);
  const isBegun = draft !== null && hasContent(draft);
  const close = () => setOpen(false);

  const openWith: OpenLetter = (letter, prepare) => {
    // `prepare` runs before the draft is touched, so a refusal leaves the earlier letter as it
    // was. The refusal goes to the confirmation if one was asked for, and otherwise into a toast.
    const replace = async () => {
      const refusal = (await prepare?.()) ?? null;
      if (refusal !== null) return refusal;
      setDraft(letter);
      setReplacing(null);
      setOpen(true);
      return null;
    };
    if (isBegun) setReplacing({ replace });
    else void replace().then((text) => text !== null && toast({ tone: 'warning', text }));
  };

  const chosen = accounts.find(({ id }) => id === draft?.accountId);
  // Only the member may let the letter leave from another one.
  const isMailboxGone = isBegun && !chosen;
  // If the draft names mailbox "b" and only "a" is connected, this is the current account's data
  // under the id "b", so the letter stays bound to "b" instead of moving silently to "a". A draft
  // without content just falls back to the current account.
  const account = isMailboxGone ? { ...current, id: draft.accountId } : (chosen ?? current);
  const letter = { ...(draft ?? blankLetter(account.id)), accountId: account.id };
  const { isWaiting, notes } = useResumedForward({
    draftKey: DRAFT_KEY,
    account,
    letter: isOpen ? letter : null,
    // A draft that is null stays null, so an edit that arrives after the draft was cleared does
    // not bring the letter back.
    change: (edit) => changeDraft((current) => current && edit(current)),
  });
  const dialog = replacing ? (
    <Confirmation
      critical
      title={t('mail.replaceTitle')}
      text={t('mail.replaceText')}
      action={t('mail.discard')}
      onConfirm={replacing.replace}
      onClose={() => setReplacing(null)}
    />
  ) : (
    isOpen && (
      <Dialog
        title={t(letter.mode === 'new' ? 'mail.new' : `mail.modes.${letter.mode}`)}
        width={680}
        className={css.dialog}
        onClose={close}
      >
        {(accounts.length > 1 || isMailboxGone) && letter.mode === 'new' && (
          <Select
            label={t('mail.account')}
            value={letter.accountId}
            options={[
              ...(isMailboxGone
                ? [{ value: letter.accountId, label: t('connectors.status.available') }]
                : []),
              ...accounts.map((one) => ({ value: one.id, label: accountName(one) })),
            ]}
            onChange={(accountId) => setDraft({ ...letter, accountId })}
          />
        )}
        <Composer
          autoFocus
          draftKey={DRAFT_KEY}
          provider={account.provider}
          letter={letter}
          isWaiting={isWaiting}
          onChange={setDraft}
          onDone={() => {
            // Closing alone keeps the draft, so a finished letter has to be cleared here or it
            // would be there again at the next opening.
            clearDraft();
            close();
          }}
        >
          {isMailboxGone && <Note>{t('mail.faults.notConnected')}</Note>}
          {notes}
          {draftWarning}
        </Composer>
        <IconButton
          small
          icon={X}
          data-dialog-dismiss
          className={css.close}
          label={t('common.close')}
          onClick={close}
        />
      </Dialog>
    )
  );
  const open = () => {
    // A draft without content may still name an account chosen earlier; dropping it starts a blank
    // letter from the current one.
    if (!isBegun) clearDraft();
    setOpen(true);
  };
  return { dialog, open, openWith };
}
