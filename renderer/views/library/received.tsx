import { useEffect, useState } from 'react';
import type { LibraryComponentType } from '../../../main/contracts/product-api/primitives/enumerations.ts';
import { useIsOffline } from '../../data/context.tsx';
import { useIsShown } from '../../data/shown.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Dialog, DialogActions, DialogText, useRefusal } from '../../parts/dialog.tsx';
import { FaultLine } from '../../parts/fault-line.tsx';
import { catchFocus } from '../../parts/focus.ts';
import { PersonMark } from '../../parts/marks.tsx';
import { Select } from '../../parts/menu.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { useRepair } from '../tasks/agent/context.tsx';
import { markVariables, withVariableLabels } from '../templates/variables.tsx';
import { useLibraryCommand } from './commands.ts';
import type { LibraryItem, Share } from './items.ts';
import css from './library.module.css';
import { useOffers } from './shares.ts';

type OpenItem = (item: Pick<LibraryItem, 'id' | 'componentType'>) => void;

/** Answers offers. Its question about a template that the member has already shows until it is answered. */
export function useOfferAnswers(onOpen: OpenItem) {
  const toast = useToast();
  const execute = useLibraryCommand();
  const repair = useRepair();
  const [working, setWorking] = useState<string | null>(null);
  const [choosing, setChoosing] = useState<Share | null>(null);
  const isShown = useIsShown();
  const open = (value: LibraryItem | Share) => {
    if ('componentType' in value) onOpen(value);
    else if (value.sharedComponentType)
      onOpen({ id: value.branchId, componentType: value.sharedComponentType });
  };
  const answer = async (share: Share, kind: 'accept_share' | 'ignore_share') => {
    if (working !== null) return;
    setWorking(share.id);
    const { fault, value } = await execute({ kind, shareId: share.id });
    const target = { kind: 'library_share', id: share.id } as const;
    const needsRepair =
      !value &&
      kind === 'accept_share' &&
      (await repair.offer({ target, onReady: () => void answer(share, kind) }));
    setWorking(null);
    if (needsRepair) return;
    if (fault) toast({ tone: 'critical', text: fault });
    else if (kind === 'accept_share' && value && isShown()) open(value);
  };
  return {
    working,
    accept: (share: Share) =>
      share.family && share.family.matches.length > 0
        ? setChoosing(share)
        : void answer(share, 'accept_share'),
    decline: (share: Share) => void answer(share, 'ignore_share'),
    question: choosing && <KnownTemplate share={choosing} onDone={open} onClose={() => setChoosing(null)} />,
  };
}

interface OfferButtonsProps {
  readonly share: Share;
  readonly answers: ReturnType<typeof useOfferAnswers>;
  /** Where a list's keys stop at the offer. */
  readonly tabIndex?: number;
}

export function OfferButtons({ share, answers, tabIndex }: OfferButtonsProps) {
  const { t } = useTexts();
  const offline = useIsOffline();
  const title = withVariableLabels(share.title);
  return (
    <>
      <Button
        small
        data-row
        aria-description={title}
        tabIndex={tabIndex}
        off={offline}
        working={answers.working === share.id}
        onClick={() => answers.accept(share)}
      >
        {t('tasks.accept')}
      </Button>
      <Button
        small
        look="quiet"
        aria-description={title}
        off={offline}
        onClick={() => answers.decline(share)}
      >
        {t('tasks.decline')}
      </Button>
    </>
  );
}

interface ReceivedSharesProps {
  readonly type: LibraryComponentType | null;
  readonly onOpen: OpenItem;
}

/** What colleagues offer and nobody has answered yet. */
export function ReceivedShares({ type, onOpen }: ReceivedSharesProps) {
  const { t } = useTexts();
  const answers = useOfferAnswers(onOpen);
  const waiting = useOffers().filter(
    ({ sharedComponentType }) => type === null || sharedComponentType === type,
  );
  // An answered offer takes its buttons with it.
  useEffect(catchFocus, [waiting.length]);
  if (waiting.length === 0) return answers.question;
  return (
    <section className={css.received}>
      <h2 className={css.kind}>{t('library.received')}</h2>
      <ul>
        {waiting.map((share) => (
          <li key={share.id} aria-busy={answers.working === share.id}>
            <PersonMark person={share.sender} size={22} />
            <p>
              <b>{markVariables(share.title)}</b>
              <small>{t('library.from', { name: share.sender.name })}</small>
            </p>
            <span className={css.answers}>
              <OfferButtons share={share} answers={answers} />
            </span>
          </li>
        ))}
      </ul>
      {answers.question}
    </section>
  );
}

interface KnownTemplateProps {
  readonly share: Share;
  readonly onDone: (value: LibraryItem | Share) => void;
  readonly onClose: () => void;
}

const DECISIONS = ['keep_both', 'replace', 'use_existing'] as const;

/** The member has versions of the same template already. */
function KnownTemplate({ share, onDone, onClose }: KnownTemplateProps) {
  const { t } = useTexts();
  const execute = useLibraryCommand();
  const matches = share.family?.matches ?? [];
  const [targetId, setTargetId] = useState(matches[0]?.branchId ?? '');
  const [decision, setDecision] = useState<(typeof DECISIONS)[number]>('keep_both');
  const [working, setWorking] = useState(false);
  const [fault, setFault] = useRefusal();
  const isShown = useIsShown();
  const target = matches.find(({ branchId }) => branchId === targetId);
  const send = async () => {
    if (!share.family) return;
    setWorking(true);
    const { fault: refusal, value } = await execute({
      kind: 'resolve_workflow_share',
      shareId: share.id,
      decision,
      expectedShareRevision: share.revision,
      expectedSourceRevision: share.family.sourceRevision,
      expectedSourceContentHash: share.family.sourceContentHash,
      ...(decision !== 'keep_both' &&
        target && {
          target: { branchId: target.branchId, revision: target.revision, contentHash: target.contentHash },
        }),
    });
    setWorking(false);
    setFault(refusal);
    if (refusal !== null || !isShown()) return;
    onClose();
    if (value) onDone(value);
  };
  return (
    <Dialog
      title={t('library.knownTitle', { title: withVariableLabels(share.title) })}
      width={480}
      short
      onClose={onClose}
    >
      <DialogText>{t('library.knownText', { name: share.sender.name })}</DialogText>
      <Select
        label={t('library.decision')}
        value={decision}
        options={DECISIONS.map((value) => ({ value, label: t(`library.decisions.${value}`) }))}
        onChange={setDecision}
      />
      {decision !== 'keep_both' && matches.length > 1 && (
        <Select
          label={t('library.ownVersion')}
          value={targetId}
          options={matches.map(({ branchId, title }) => ({ value: branchId, label: title }))}
          onChange={setTargetId}
        />
      )}
      {fault && <FaultLine>{fault}</FaultLine>}
      <DialogActions>
        <Button look="quiet" onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <Button look="filled" working={working} onClick={() => void send()}>
          {t('tasks.accept')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}
