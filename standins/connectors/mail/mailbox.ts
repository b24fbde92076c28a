/*
 * Stores messages and labels per provider and address, and delivers mail by opening each
 * recipient's Mailbox on the same store. Sending, drafting and the first filling all end in add,
 * which gives the ids, finds the thread and puts the attachments away. File bytes lie in one space
 * for all mailboxes under their digest, so the copies of a letter share them.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { sha256 } from '../../../main/support/digest.ts';
import type { RowStore } from '../../backend/store/rows.ts';
import { Documents } from '../documents.ts';
import { personAt, type Person } from '../people.ts';
import { ToolRefusal } from '../tool-refusal.ts';
import type { Filing, Label, Letter, MailFile, Message } from './message.ts';
import { SAMPLE_LABELS, sampleMail } from './sample.ts';

export const MAIL_PROVIDERS = ['gmail', 'outlook'] as const;
type MailProvider = (typeof MAIL_PROVIDERS)[number];

const newInternetId = () => `<${randomUUID()}@mail.example>`;

/** One address at one provider. Every address has a mailbox at both, and its mail arrives in both. */
export class Mailbox {
  readonly owner: Person;
  readonly #store: RowStore;
  readonly #provider: MailProvider;
  readonly #messages: Documents<Message>;
  readonly #labels: Documents<Label>;
  readonly #files: Documents<{ readonly id: string; readonly base64: string }>;

  constructor(store: RowStore, provider: MailProvider, address: string) {
    this.owner = personAt(address);
    this.#store = store;
    this.#provider = provider;
    // In lower case, so that two spellings of an address open the same mailbox.
    const space = `${provider}/${this.owner.address.toLowerCase()}`;
    this.#messages = new Documents(store.database, `${space}/messages`);
    this.#labels = new Documents(store.database, `${space}/labels`);
    this.#files = new Documents(store.database, 'mail-files');
    // Labels mark a mailbox as filled: #fill saves them even for an address without sample mail,
    // so it runs once. It can happen inside the transaction of send, so transactions have to nest.
    if (this.labels().length === 0) store.database.transaction(() => this.#fill());
  }

  /** Newest first. */
  messages(): Message[] {
    // The sort is stable, so of two messages with the same time the one that all() gives last
    // comes first.
    return this.#messages
      .all()
      .reverse()
      .sort((left, right) => right.at - left.at);
  }

  find(id: string): Message | undefined {
    return this.#messages.find(id);
  }

  require(id: string): Message {
    const message = this.find(id);
    if (message) return message;
    throw new ToolRefusal(
      this.#provider === 'gmail'
        ? 'Requested entity was not found. (404 notFound)'
        : 'The specified object was not found in the store. (404 ErrorItemNotFound)',
    );
  }

  save(message: Message): void {
    this.#messages.save(message);
  }

  /** The message gets a new id, as it does at Outlook. */
  move(message: Message, place: string): Message {
    const moved = { ...message, id: this.#newId(), places: [place] };
    // Without this the message would stay in its old place under its old id.
    this.#messages.remove(message.id);
    this.save(moved);
    return moved;
  }

  labels(): Label[] {
    return this.#labels.all();
  }

  ensureLabel(name: string, color?: string): void {
    const labels = this.labels();
    if (labels.some((label) => label.name === name)) return;
    // Numbered by count, so the first label after the three samples is Label_4. This holds as long
    // as labels are not removed.
    this.#labels.save({ id: `Label_${labels.length + 1}`, name, ...(color && { color }) });
  }

  files({ attachments }: Message): MailFile[] {
    // A digest without stored bytes gives an empty file, not an error.
    return attachments.map(({ name, mimeType, digest }) => ({
      name,
      mimeType,
      bytes: Buffer.from(this.#files.find(digest)?.base64 ?? '', 'base64'),
    }));
  }

  add(letter: Letter, filing: Partial<Filing> & Pick<Filing, 'places'>, threadId?: string): Message {
    const { files = [], inReplyTo, ...fields } = letter;
    const id = this.#newId();
    // Searches this mailbox alone. Whoever lacks the original gets a new thread, which at Gmail
    // has the id of its first message.
    const answered = inReplyTo
      ? this.messages().find(({ internetId }) => internetId === inReplyTo)
      : undefined;
    // Later entries win: the letter and the filing override the defaults, and neither can replace
    // id, threadId or attachments.
    const message: Message = {
      cc: [],
      bcc: [],
      html: undefined,
      text: undefined,
      internetId: newInternetId(),
      ...fields,
      labels: [],
      unread: false,
      starred: false,
      at: this.#store.now,
      ...filing,
      id,
      threadId: threadId ?? answered?.threadId ?? (this.#provider === 'gmail' ? id : this.#newId()),
      attachments: files.map(({ bytes, ...file }) => {
        const digest = sha256(bytes);
        this.#files.save({ id: digest, base64: bytes.toString('base64') });
        return { ...file, size: bytes.length, digest };
      }),
    };
    this.save(message);
    return message;
  }

  /** Keeps the sender's copy and delivers one to every recipient, who never learns of a Bcc. */
  send(draft: Omit<Letter, 'from'>, threadId?: string): Message {
    // Made once for all copies. If add made one per copy, a reply could not find the original in
    // the other mailboxes.
    const letter = { ...draft, from: this.owner, internetId: newInternetId() };
    const recipients = [...letter.to, ...(letter.cc ?? []), ...(letter.bcc ?? [])];
    return this.#store.database.transaction(() => {
      const sent = this.add(letter, { places: ['sent'] }, threadId);
      // Somebody in both To and Cc gets one delivery. Two recipients make five messages: the sent
      // copy and two for each of them.
      for (const address of new Set(recipients.map((person) => person.address.toLowerCase()))) {
        for (const provider of MAIL_PROVIDERS) {
          new Mailbox(this.#store, provider, address).add(
            { ...letter, bcc: [] },
            { places: ['inbox'], unread: true },
          );
        }
      }
      return sent;
    });
  }

  #fill(): void {
    for (const [name, color] of SAMPLE_LABELS) this.ensureLabel(name, color);
    for (const { letter, filing } of sampleMail(this.owner, this.#store.now)) {
      // An archived Gmail message is one without any place.
      const isArchivedAtGmail = this.#provider === 'gmail' && filing.places.includes('archive');
      this.add(letter, isArchivedAtGmail ? { ...filing, places: [] } : filing);
    }
  }

  #newId(): string {
    // Neither form contains a slash, which the attachment uris rely on.
    return this.#provider === 'gmail'
      ? randomBytes(8).toString('hex')
      : `AAMk${randomBytes(32).toString('base64url')}=`;
  }
}
