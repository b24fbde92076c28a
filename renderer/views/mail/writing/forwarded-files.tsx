/*
 * Gets copies of a forwarded message's files into the letter when the mail service will not add
 * them itself, and tells the caller whether sending has to wait and what to show meanwhile. One
 * hook works with a source message at hand; the other first reads the conversation of a resumed
 * letter to find it, then hands it on to the first. The letter's `forwarded` field ends the work:
 * once it is set, after success or failure, neither hook asks again.
 */
import { useEffect, useEffectEvent, type ReactNode } from 'react';
import { MAIL_CALENDAR_LIMITS as LIMITS } from '../../../../main/contracts/mail/fields.ts';
import type { MailAccount, MailMessage, MailThread } from '../../../../main/contracts/mail/mail-records.ts';
import { Cell, useCell } from '../../../data/cell.ts';
import { useKept } from '../../../data/kept.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import { LinkButton } from '../../../parts/button.tsx';
import { FaultLine } from '../../../parts/fault-line.tsx';
import { failureText, useCall, useLoaded } from '../../mail-calendar/calls.ts';
import { Note } from './composer.tsx';
import { needsAttachments, type Letter } from './letter.ts';

interface Writing {
  readonly draftKey: string;
  readonly account: MailAccount;
  readonly letter: Letter | null;
  /** Builds on what the letter is by now. */
  readonly change: (change: (letter: Letter) => Letter) => void;
}

interface ForwardedFiles {
  /** The mail must not go out before they are there. */
  readonly isWaiting: boolean;
  readonly notes: ReactNode;
}

/** Lists the original's files among those of a forward, once no service takes them along by itself. */
export function useForwardedFiles(writing: Writing, source: MailMessage | undefined): ForwardedFiles {
  const { draftKey, account, letter, change } = writing;
  const { t, region } = useTexts();
  const call = useCall();
  const fetching = useKept(`${draftKey}:fetching`, () => new Cell(false));
  const isNeeded = letter !== null && source !== undefined && needsAttachments(letter, account, source);
  const fetchFiles = useEffectEvent(async () => {
    if (!source || fetching.get()) return;
    fetching.set(true);
    const copied = await call('copyAttachments', { accountId: account.id, messageId: source.id });
    // A failed call counts as a finished one with each of the original's files missing, so the
    // letter is still marked and no endless retry follows.
    const { paths, missing } = copied.ok
      ? copied.value
      : { paths: [], missing: source.attachments.map(({ name }) => name) };
    change((current) => ({
      ...current,
      attachmentPaths: [...current.attachmentPaths, ...paths].slice(0, LIMITS.attachmentPaths),
      forwarded: { missing },
    }));
    // Cleared after the letter has changed, so that waiting does not end before the paths are in
    // it.
    fetching.set(false);
  });
  // The need can arise late: a plain Outlook forward has none until, say, a Cc is filled in.
  useEffect(() => {
    if (isNeeded) void fetchFiles();
  }, [isNeeded]);
  // `isNeeded` covers the render before the effect has started the fetch.
  const isWaiting = useCell(fetching) || isNeeded;
  const missing = letter?.forwarded?.missing ?? [];
  return {
    isWaiting,
    notes: (
      <>
        {isWaiting && <Note>{t('mail.fetchingAttachments')}</Note>}
        {missing.length > 0 && (
          <Note>{t('mail.attachmentsMissing', { names: new Intl.ListFormat(region).format(missing) })}</Note>
        )}
      </>
    ),
  };
}

/** The same for a letter that is taken up again away from its original, which is read for this. */
export function useResumedForward(writing: Writing): ForwardedFiles {
  const { account, letter } = writing;
  const { t } = useTexts();
  const call = useCall();
  // Null for a letter that needs no original; the load then yields null without a call.
  const threadId = letter?.mode === 'forward' && !letter.forwarded ? letter.sourceThreadId : null;
  const request = { accountId: account.id, threadId };
  const { value, failure, reload } = useLoaded<MailThread | null>(
    'mail',
    JSON.stringify(['readThread', request]),
    async () => (threadId === null ? { ok: true, value: null } : call('readThread', request)),
  );
  const source = value?.messages.find(({ id }) => id === letter?.sourceMessageId);
  // Called before the early return, as hooks must run on each render. Without a source it fetches
  // nothing.
  const files = useForwardedFiles(writing, source);
  if (threadId === null || source) return files;
  // A loaded conversation that lacks the message ends the wait, as does `not_found`. Other
  // failures keep the letter waiting and offer a retry.
  const isGone = value !== undefined || failure?.fault === 'not_found';
  return {
    isWaiting: !isGone,
    notes: isGone ? (
      <Note>{t('mail.sourceGone')}</Note>
    ) : (
      failure && (
        <FaultLine>
          {failureText(failure, t)} <LinkButton onClick={reload}>{t('common.retry')}</LinkButton>
        </FaultLine>
      )
    ),
  };
}
