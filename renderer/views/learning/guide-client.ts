/*
 * Holds one conversation with the guide outside any view, in a cell that views can read. A
 * question goes out through the bridge, and the messages come back as snapshots to a listener that
 * the first question sets up. The conversation id ties the two together: whatever bears an older
 * id is dropped. The draft is kept in a store besides, and a question that failed is put back into
 * it.
 */
import { z } from 'zod';
import type { DesktopApi } from '../../../bridge/desktop-api.ts';
import type { LearningGuideSnapshot } from '../../../main/contracts/ipc/learning-guide.ts';
import { containsCredentialLikeValue } from '../../../main/contracts/safety/credentials.ts';
import { Cell } from '../../data/cell.ts';
import type { DraftStore } from '../../data/draft-store.ts';
import { settlePlain } from '../../data/outcome.ts';

type Failure = NonNullable<LearningGuideSnapshot['failure']>;

interface GuideState extends Pick<LearningGuideSnapshot, 'messages' | 'running'> {
  readonly draft: string;
  readonly failure: Failure['reason'] | null;
}

/**
 * Leaves out the draft, so starting over keeps what is being written.
 */
const EMPTY: Omit<GuideState, 'draft'> = { messages: [], running: false, failure: null };

/** The member's conversation with the guide. It goes on while they try things in other views. */
export class GuideClient {
  readonly state = new Cell<GuideState>({ ...EMPTY, draft: '' });
  readonly #guide: DesktopApi['learning'];
  readonly #organizationId: LearningGuideSnapshot['organizationId'];
  readonly #drafts: DraftStore<string>;
  #conversationId = crypto.randomUUID();
  #stopListening: (() => void) | null = null;
  #seenFailureId: string | null = null;

  constructor(guide: DesktopApi['learning'], organizationId: string, drafts: DraftStore<string>) {
    this.#guide = guide;
    this.#organizationId = organizationId as LearningGuideSnapshot['organizationId'];
    this.#drafts = drafts;
    void drafts.load(z.string()).then((saved) => {
      // Loading takes a while, and what was typed in the meantime must not be overwritten.
      if (saved !== null && this.state.get().draft === '') this.state.patch({ draft: saved });
    });
  }

  write(draft: string): void {
    this.state.patch({ draft });
    // A password that was typed by mistake must not reach the disk.
    this.#drafts.save(draft === '' || containsCredentialLikeValue(draft) ? null : draft);
  }

  async ask(topicTitle: string): Promise<void> {
    const { draft, running } = this.state.get();
    const text = draft.trim();
    if (running || text === '') return;
    // Set up before the question is sent, so that no snapshot is missed, and only once per
    // conversation.
    this.#stopListening ??= this.#guide.onChanged((snapshot) => this.#show(snapshot));
    this.state.patch({ running: true, failure: null });
    this.write('');
    // Taken before the wait, because startOver may change the id meanwhile; a failure of the old
    // conversation then touches nothing.
    const conversation = this.#conversation();
    const outcome = await settlePlain(this.#guide.invoke({ kind: 'ask', ...conversation, text, topicTitle }));
    if (outcome.ok || conversation.conversationId !== this.#conversationId) return;
    this.state.patch({ running: false, failure: 'failed' });
    this.#giveBack(text);
  }

  async stop(): Promise<void> {
    await settlePlain(this.#guide.invoke({ kind: 'stop', ...this.#conversation() }));
  }

  startOver(): void {
    // The closing call has to be built before the new id is set, or it would name the new
    // conversation.
    void settlePlain(this.#guide.invoke({ kind: 'close', ...this.#conversation() }));
    this.#conversationId = crypto.randomUUID();
    this.#stopListening?.();
    this.#stopListening = null;
    this.state.patch(EMPTY);
  }

  [Symbol.dispose](): void {
    this.#stopListening?.();
  }

  #show({ conversationId, messages, running, failure }: LearningGuideSnapshot): void {
    if (conversationId !== this.#conversationId) return;
    this.state.patchThrottled({ messages, running });
    // Snapshots can repeat a failure. Its id is remembered so that the question is given back
    // once, and not again with each snapshot.
    if (!failure || failure.id === this.#seenFailureId) return;
    this.#seenFailureId = failure.id;
    this.state.patch({ failure: failure.reason });
    if (failure.question !== null) this.#giveBack(failure.question);
  }

  #giveBack(question: string): void {
    // The question goes above anything written since: "A" and a draft "B" become two lines. An
    // empty draft is filtered out and adds no line break.
    this.write([question, this.state.get().draft].filter(Boolean).join('\n'));
  }

  #conversation() {
    return { organizationId: this.#organizationId, conversationId: this.#conversationId };
  }
}
