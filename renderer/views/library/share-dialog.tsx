import { useState } from 'react';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Dialog, DialogActions, useRefusal } from '../../parts/dialog.tsx';
import { FaultLine } from '../../parts/fault-line.tsx';
import { PersonMark } from '../../parts/marks.tsx';
import { PersonPicker } from '../../parts/person-picker.tsx';
import { CloudButton } from '../tasks/cloud-button.tsx';
import { withVariableLabels } from '../templates/variables.tsx';
import { useLibraryCommand } from './commands.ts';
import type { LibraryItem } from './items.ts';
import css from './library.module.css';
import { useShares } from './shares.ts';

interface ShareDialogProps {
  readonly item: Pick<LibraryItem, 'id' | 'title' | 'componentType'>;
  readonly onClose: () => void;
}

/** Offers an item to colleagues, and shows who has been offered it. */
export function ShareDialog({ item, onClose }: ShareDialogProps) {
  const { id: branchId, title, componentType } = item;
  const { t } = useTexts();
  const execute = useLibraryCommand();
  const [recipientUserId, setRecipient] = useState<string | null>(null);
  const [working, setWorking] = useState<string | null>(null);
  const [fault, setFault] = useRefusal();
  const sent = useShares('sent').filter((share) => share.branchId === branchId && share.status !== 'revoked');
  const run = async (key: string, command: Parameters<typeof execute>[0]) => {
    if (working !== null) return;
    setWorking(key);
    const { fault: refusal } = await execute(command);
    setWorking(null);
    setFault(refusal);
    if (refusal === null) setRecipient(null);
  };
  const share = async () => {
    // Whoever has not answered yet needs no second offer.
    const isOffered = sent.some(
      ({ recipient, status }) => recipient.id === recipientUserId && status === 'pending',
    );
    if (isOffered) {
      setFault(null);
      setRecipient(null);
    } else if (recipientUserId !== null) await run('share', { kind: 'share', branchId, recipientUserId });
  };
  return (
    <Dialog
      title={t('library.shareTitle', { title: withVariableLabels(title) })}
      width={480}
      short
      onClose={onClose}
    >
      <p>
        {componentType === 'workflow_template'
          ? `${t('library.shareIsCopy')} ${t('library.shareKeepsItems')}`
          : t('library.shareIsShown')}
      </p>
      <div className={css.share}>
        <PersonPicker
          label={t('library.shareWith')}
          personId={recipientUserId}
          none={t('library.chooseSomebody')}
          context={{ purpose: 'library_share', contextId: branchId }}
          onChoose={setRecipient}
        />
        <CloudButton
          look="filled"
          off={recipientUserId === null}
          working={working === 'share'}
          onClick={() => void share()}
        >
          {t('library.share')}
        </CloudButton>
      </div>
      {fault && <FaultLine>{fault}</FaultLine>}
      {sent.length > 0 && (
        <ul className={css.sent} aria-label={t('library.sharedWith')}>
          {sent.map(({ id, recipient, status, revision }) => (
            <li key={id}>
              <PersonMark person={recipient} size={24} />
              <span>
                {recipient.name}
                <small>{t(`library.shareStates.${status}`)}</small>
              </span>
              {status === 'pending' && (
                <CloudButton
                  small
                  look="quiet"
                  working={working === id}
                  onClick={() =>
                    void run(id, { kind: 'revoke_share', shareId: id, expectedRevision: revision })
                  }
                >
                  {t('tasks.withdraw')}
                </CloudButton>
              )}
            </li>
          ))}
        </ul>
      )}
      <DialogActions>
        <Button onClick={onClose}>{t('common.close')}</Button>
      </DialogActions>
    </Dialog>
  );
}
