import type { Person } from '../people.ts';

export interface MailFile {
  readonly name: string;
  readonly mimeType: string;
  readonly bytes: Buffer;
}

export interface Letter {
  readonly from: Person;
  readonly to: readonly Person[];
  readonly cc?: readonly Person[];
  readonly bcc?: readonly Person[];
  /** Where the sender wants answers to go, if not to their own address. */
  readonly replyTo?: readonly Person[] | undefined;
  readonly subject: string;
  readonly html?: string | undefined;
  readonly text?: string | undefined;
  readonly files?: readonly MailFile[];
  readonly internetId?: string;
  /** The internet id of the message that this one answers. */
  readonly inReplyTo?: string | undefined;
}

/** Where and how a mailbox keeps a message. */
export interface Filing {
  /** "inbox", "sent", "drafts", "spam", "trash" or a folder's name. Outlook has exactly one, Gmail any number. */
  readonly places: readonly string[];
  /** Gmail's labels or Outlook's categories, by name. */
  readonly labels: readonly string[];
  readonly unread: boolean;
  readonly starred: boolean;
  readonly at: number;
}

export interface Message
  extends Filing, Required<Omit<Letter, 'files' | 'inReplyTo' | 'replyTo'>>, Pick<Letter, 'replyTo'> {
  readonly id: string;
  readonly threadId: string;
  readonly attachments: readonly (Omit<MailFile, 'bytes'> & {
    readonly size: number;
    readonly digest: string;
  })[];
}

export interface Label {
  readonly id: string;
  readonly name: string;
  readonly color?: string;
}
