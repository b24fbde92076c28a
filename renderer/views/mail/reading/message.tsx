/*
 * Shows one message of a conversation as a head that folds and unfolds it, with the body and files
 * beneath. Folded, the head carries the start of the plain text; open, it names the recipients,
 * and the body is linked plain text or the HTML view, depending on whether the message has HTML. A
 * file is a button that downloads it and reports the result in a toast, from which the saved file
 * can be revealed. While the mail is queued, the names of its files stand there without buttons.
 */
import { FileText, PencilLine } from 'lucide-react';
import { useState } from 'react';
import type {
  MailAccount,
  MailAttachmentSummary,
  MailMessage,
  ShownAddress,
} from '../../../../main/contracts/mail/mail-records.ts';
import { shownFileName } from '../../../../main/contracts/values/text.ts';
import { useNow } from '../../../data/now.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { classes } from '../../../parts/classes.ts';
import { Pill } from '../../../parts/status.tsx';
import { useToast } from '../../../parts/toasts.tsx';
import { momentText } from '../../../rules/days.ts';
import { fileSizeText } from '../../../rules/files.ts';
import { AddressMark } from '../../mail-calendar/address-field.tsx';
import { isSameAddress, nameOf } from '../../mail-calendar/addresses.ts';
import { failureText, useCall } from '../../mail-calendar/calls.ts';
import { LinkedText } from '../../mail-calendar/linked-text.tsx';
import { HtmlBody } from './body.tsx';
import css from './reading.module.css';

/**
 * Keeps a long mail from putting its whole text into the folded head: of 5,000 characters, 200 go
 * there.
 */
const PREVIEW_CHARACTERS = 200;

interface MessageProps {
  readonly account: MailAccount;
  readonly message: MailMessage;
  readonly isNewest: boolean;
  /** The files of a scheduled mail still lie on this computer. */
  readonly isQueued: boolean;
  readonly onMailTo: (address: URL) => void;
}

export function Message({ account, message, isNewest, isQueued, onMailTo }: MessageProps) {
  const texts = useTexts();
  const { t, region } = texts;
  const now = useNow();
  // Null until the head is first clicked, and until then isNewest decides. A message that is open
  // just for being the newest therefore folds when a newer one arrives, while one that the member
  // opened or closed stays as chosen.
  const [chosen, setOpen] = useState<boolean | null>(null);
  const open = chosen ?? isNewest;
  const { from, attachments } = message;
  // A person without an address is ruled out first, so that an empty address is never taken for
  // the member's own.
  const isOwn = ({ address }: ShownAddress) => address !== '' && isSameAddress(address, account.address);
  // ListFormat sets the commas and the joining word as the region's language has them, which a
  // plain join could not.
  const names = (people: readonly ShownAddress[]) =>
    new Intl.ListFormat(region).format(
      people.map((person) => (isOwn(person) ? t('mail.toYou') : nameOf(person))),
    );
  // Outlook names a nameless sender by the address.
  const address = from.name && from.name !== from.address ? from.address : null;
  const recipients = [...message.to, ...message.cc];
  return (
    <article className={css.message}>
      <button type="button" className={css.head} aria-expanded={open} onClick={() => setOpen(!open)}>
        <AddressMark person={from} size={open ? 28 : 24} />
        <span className={css.who}>
          <span>
            <bdi className={css.name}>{isOwn(from) ? t('mail.you') : nameOf(from) || t('mail.noSender')}</bdi>{' '}
            <bdi>{open ? address : message.text.slice(0, PREVIEW_CHARACTERS)}</bdi>
          </span>
          {open && recipients.length > 0 && (
            <span className={css.recipients} title={recipients.map(({ address }) => address).join(', ')}>
              {t('mail.sentTo', { names: names(recipients) })}
            </span>
          )}
        </span>
        {message.draft && <Pill icon={PencilLine}>{t('mail.draft')}</Pill>}
        <time dateTime={message.sentAt}>{momentText(new Date(message.sentAt), now, texts)}</time>
      </button>
      {open &&
        (message.html === null ? (
          <div dir="auto" className={classes(css.body, css.text)}>
            <LinkedText text={message.text} />
          </div>
        ) : (
          <HtmlBody accountId={account.id} messageId={message.id} html={message.html} onMailTo={onMailTo} />
        ))}
      {open && attachments.length > 0 && (
        <ul className={css.files} aria-label={t('mail.attachments')}>
          {attachments.map((attachment) => (
            <li key={attachment.id}>
              {isQueued ? (
                attachment.name
              ) : (
                <Attachment accountId={account.id} messageId={message.id} attachment={attachment} />
              )}
            </li>
          ))}
        </ul>
      )}
    </article>
  );
}

interface AttachmentProps {
  readonly accountId: string;
  readonly messageId: string;
  readonly attachment: MailAttachmentSummary;
}

/**
 * What is left besides the attachment is gathered into message. It holds accountId and messageId,
 * so it can be spread into the request below; a further prop would end up in that request too.
 */
function Attachment({ attachment: { id, name, size }, ...message }: AttachmentProps) {
  const { t, region } = useTexts();
  const call = useCall();
  const toast = useToast();
  const [working, setWorking] = useState(false);
  // Runs from the success toast, when the download is already over, so the path comes in as an
  // argument and a failure gets a toast of its own.
  const reveal = async (path: string) => {
    const outcome = await call('revealDownload', { path });
    if (!outcome.ok) toast({ tone: 'warning', text: failureText(outcome, t) });
  };
  const download = async () => {
    setWorking(true);
    // The flag is cleared before the outcome is looked at, so the button is free again after a
    // failure as well as after a success.
    const outcome = await call('downloadAttachment', { ...message, attachmentId: id });
    setWorking(false);
    if (outcome.ok) {
      const action = { label: t('mail.reveal'), run: () => void reveal(outcome.value) };
      toast({ tone: 'success', text: t('mail.downloaded', { name }), action, topic: id });
    } else {
      // The fault 'incompatible' gets a text that names the file; other faults keep the shared
      // wording.
      const text =
        outcome.fault === 'incompatible' ? t('mail.notDownloadable', { name }) : failureText(outcome, t);
      toast({ tone: 'warning', text, topic: id });
    }
  };
  return (
    <Button small working={working} title={t('mail.download', { name })} onClick={() => void download()}>
      {!working && <FileText size={14} strokeWidth={1.75} aria-hidden="true" />}
      <bdi>{shownFileName(name)}</bdi>
      {size > 0 && <span className={css.size}>{fileSizeText(size, region)}</span>}
    </Button>
  );
}
