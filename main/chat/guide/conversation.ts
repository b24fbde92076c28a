/*
 * Takes one member's questions through a hidden engine session, one at a time. Asking records the
 * question, publishes a snapshot and queues the send; engine events then fill the transcript or
 * end the question, and each such change is published as a whole snapshot. The question the member
 * waits for and the one the engine last received are tracked apart, because after a stop or a
 * failure the engine may still be busy with the old one. The serial queue bridges that gap by
 * holding the next send until the abandoned prompt has ended or a timeout has passed.
 */
import type { HarnessEvent } from '../../contracts/harness/events.ts';
import type { HarnessMessagePart } from '../../contracts/harness/messages.ts';
import { modelUnreachable } from '../../contracts/harness/model-failures.ts';
import { LearningGuideError, type LearningGuideSnapshot } from '../../contracts/ipc/learning-guide.ts';
import { SerialQueue } from '../../support/serial-queue.ts';
import { settlesWithin } from '../../support/wait.ts';
import { Transcript } from './transcript.ts';

/** The engine would retry for minutes, and the member is waiting. */
const GUIDE_RETRIES = 1;
/**
 * Bounds the wait for the engine's end event after a cancel. Without it, an end that never arrived
 * would block the queue and with it every later question.
 */
const CANCELLED_END_TIMEOUT_MS = 5000;

export interface ConversationPorts {
  readonly createSession: (organizationId: string) => Promise<string>;
  readonly deleteSession: (organizationId: string, sessionId: string) => Promise<void>;
  readonly send: (sessionId: string, text: string) => Promise<{ readonly messageId: string }>;
  readonly cancel: (sessionId: string, messageId: string) => Promise<unknown>;
  readonly createId: () => string;
}

type Identity = Pick<LearningGuideSnapshot, 'organizationId' | 'conversationId'>;
type Failure = NonNullable<LearningGuideSnapshot['failure']>;
type End = Extract<HarnessEvent, { kind: 'execution.finished' }>;

interface Question {
  readonly id: string;
  readonly text: string;
  /**
   * Resolved only when the engine reports the end of this prompt, not when the question is
   * finished for the member, which can happen earlier.
   */
  readonly ended: PromiseWithResolvers<void>;
  /** Null until the send has returned. */
  promptId: string | null;
  /** A run can end before its send returns. */
  readonly earlyEnds: End[];
  retries: number;
  /**
   * The state last seen, kept so that repeated retrying updates are counted as a single retry.
   */
  isRetrying: boolean;
}

/** One member's questions and the hidden engine chat in which they are answered. */
export class GuideConversation {
  readonly organizationId: Identity['organizationId'];
  readonly #conversationId: Identity['conversationId'];
  readonly #ports: ConversationPorts;
  readonly #onChange: (snapshot: LearningGuideSnapshot) => void;
  readonly #transcript = new Transcript();
  /** A cancel stops whatever the chat is running, so a question is sent only after the one before is over. */
  readonly #turns = new SerialQueue();
  /**
   * Kept as a promise so that later questions share one session and close can wait for a creation
   * still under way.
   */
  #creation: Promise<string> | null = null;
  #sessionId: string | null = null;
  /** The question that the member waits for. */
  #running: Question | null = null;
  /** The question last handed to the engine, which the chat's events are about. */
  #sent: Question | null = null;
  #failure: Failure | null = null;
  /**
   * Never reset. Once it is true, no snapshot is published and no new send is started.
   */
  #isClosed = false;

  constructor(
    identity: Identity,
    ports: ConversationPorts,
    onChange: (snapshot: LearningGuideSnapshot) => void,
  ) {
    this.organizationId = identity.organizationId;
    this.#conversationId = identity.conversationId;
    this.#ports = ports;
    this.#onChange = onChange;
  }

  get sessionId(): string | null {
    return this.#sessionId;
  }

  get snapshot(): LearningGuideSnapshot {
    const running = this.#running !== null;
    return {
      organizationId: this.organizationId,
      conversationId: this.#conversationId,
      running,
      messages: this.#transcript.messages(running),
      failure: this.#failure,
    };
  }

  /**
   * Resolves when the send has returned, not when the answer is complete; the answer arrives
   * through snapshots. A second question while one is running is refused before anything is
   * changed.
   */
  async ask(text: string, topicTitle: string | null): Promise<void> {
    if (this.#running) throw new LearningGuideError('busy');
    const question: Question = {
      id: this.#ports.createId(),
      text,
      ended: Promise.withResolvers(),
      promptId: null,
      earlyEnds: [],
      retries: 0,
      isRetrying: false,
    };
    this.#transcript.addQuestion(question.id, text);
    this.#running = question;
    this.#failure = null;
    this.#publish();
    try {
      await this.#turns.run(() => this.#send(question, promptText(text, topicTitle)));
    } catch (cause) {
      // The failure of a stopped question is nobody's concern, least of all the next one's.
      if (this.#running !== question) return;
      this.#transcript.withdrawUnanswered(question.id);
      this.#running = null;
      this.#publish();
      throw cause instanceof LearningGuideError ? cause : new LearningGuideError('unavailable', { cause });
    }
  }

  /** After a successful cancel the question runs on until the engine reports its end. */
  async stop(): Promise<void> {
    const question = this.#running;
    // A cancel counts as failed when no prompt id is known yet or the engine refuses it. No end
    // can be relied on then, so the question is finished here, and a send still under way cancels
    // its prompt later.
    if (question && !(await this.#cancel(question))) this.#finish(question, 'cancelled');
  }

  async close(): Promise<void> {
    // Set before the wait below, so that a question waiting for the same session finds it and is
    // refused instead of being sent into a chat about to be deleted.
    this.#isClosed = true;
    // A creation that failed leaves nothing to delete, so its error is dropped.
    const sessionId = await this.#creation?.catch(() => null);
    if (sessionId) await this.#ports.deleteSession(this.organizationId, sessionId).catch(() => undefined);
  }

  observe(event: HarnessEvent): void {
    const question = this.#sent;
    if (!question) return;
    const transcript = this.#transcript;
    switch (event.kind) {
      case 'message.upserted': {
        const { message } = event;
        if (message.role !== 'assistant') return;
        const isOwn = question === this.#running && isAbout(question, message.parentMessageId);
        if (isOwn && message.parts.some(reportsUnreachable)) return this.#giveUp(question);
        // A reply already in the transcript may still be updated after its question has ended, but
        // a late event must not add a new one.
        if (!isOwn && !transcript.has(message.id)) return;
        transcript.putReply(message);
        return this.#publish();
      }
      case 'message.part.upserted':
        if (reportsUnreachable(event.part)) return this.#giveUp(question);
        if (!transcript.has(event.messageId)) return;
        transcript.putPart(event.messageId, event.part);
        return this.#publish();
      case 'message.delta':
        if (event.channel !== 'text' || !transcript.has(event.messageId)) return;
        transcript.append(event.messageId, event.partId, event.delta);
        return this.#publish();
      case 'session.upserted': {
        const isRetrying = event.session.state === 'retrying';
        // Only the step into retrying counts: retrying, retrying, running gives 1 and is allowed,
        // while retrying, running, retrying gives 2 and exceeds GUIDE_RETRIES.
        if (isRetrying && !question.isRetrying) question.retries += 1;
        question.isRetrying = isRetrying;
        if (question.retries > GUIDE_RETRIES) this.#giveUp(question);
        return;
      }
      case 'execution.finished':
        return this.#end(question, event);
      default:
    }
  }

  async #send(question: Question, text: string): Promise<void> {
    const sessionId = await this.#session();
    if (this.#isClosed) throw new LearningGuideError('not_found');
    // The question may have been stopped while it waited in the queue or for the session. Nothing
    // has reached the engine, so there is nothing to cancel.
    if (this.#running !== question) return;
    // Must come before the send is awaited, because replies and even the end can arrive before the
    // prompt id does.
    this.#sent = question;
    question.promptId = (await this.#ports.send(sessionId, text)).messageId;
    // The prompt id is known now, so the stored ends can be matched; one that names another prompt
    // has no effect.
    for (const end of question.earlyEnds) this.#end(question, end);
    const hasEnded = question.earlyEnds.some((end) => isAbout(question, end.promptMessageId));
    // The question was stopped or given up during the send and its run is not known to be over.
    // Waiting here, inside the queue's turn, keeps the next question from being sent and then hit
    // by this cancel.
    if (this.#running !== question && !hasEnded) await this.#abandon(question);
  }

  async #session(): Promise<string> {
    if (this.#isClosed) throw new LearningGuideError('not_found');
    this.#creation ??= this.#ports.createSession(this.organizationId);
    try {
      return (this.#sessionId = await this.#creation);
    } catch (error) {
      // Forgetting the failed promise lets the next question try to create a session again.
      this.#creation = null;
      throw error;
    }
  }

  #end(question: Question, end: End): void {
    if (question.promptId === null) question.earlyEnds.push(end);
    else if (isAbout(question, end.promptMessageId)) {
      question.ended.resolve();
      this.#finish(question, end.status);
    }
  }

  /**
   * The failure is shown first and the cancel is queued after it, so the member does not wait for
   * the engine.
   */
  #giveUp(question: Question): void {
    if (this.#running !== question) return;
    this.#finish(question, 'failed', 'unreachable');
    // A send that is still under way cancels its own prompt.
    if (question.promptId !== null) void this.#turns.run(() => this.#abandon(question));
  }

  async #abandon(question: Question): Promise<void> {
    if (await this.#cancel(question)) await settlesWithin(question.ended.promise, CANCELLED_END_TIMEOUT_MS);
  }

  async #cancel({ promptId }: Question): Promise<boolean> {
    if (this.#sessionId === null || promptId === null) return false;
    return this.#ports.cancel(this.#sessionId, promptId).then(
      () => true,
      () => false,
    );
  }

  #finish(question: Question, status: End['status'], reason: Failure['reason'] = 'failed'): void {
    // The first ending wins: an end event that follows a stop or a give-up changes nothing.
    if (this.#running !== question) return;
    this.#running = null;
    // A cancelled run settles its replies as complete, so a partial answer stays as ordinary text.
    this.#transcript.settleReplies(status === 'failed' ? 'failed' : 'complete');
    if (status === 'failed') {
      const isWithdrawn = this.#transcript.withdrawUnanswered(question.id);
      // With no reply text the question leaves the transcript and its words travel in the failure.
      // After a partial reply such as 'Half' it stays, and the failure carries null.
      this.#failure = { id: this.#ports.createId(), reason, question: isWithdrawn ? question.text : null };
    }
    this.#publish();
  }

  #publish(): void {
    if (!this.#isClosed) this.#onChange(this.snapshot);
  }
}

function promptText(question: string, topicTitle: string | null): string {
  if (topicTitle === null) return question;
  return `<reading_article>${JSON.stringify(topicTitle)}</reading_article>\n\n${question}`;
}

/** The harness names no prompt where it is not certain. */
function isAbout({ promptId }: Question, named: string | null | undefined): boolean {
  // A missing name or a prompt id not yet known counts as a match, so early replies are not lost.
  return !named || promptId === null || named === promptId;
}

function reportsUnreachable(part: HarnessMessagePart): boolean {
  const failure = part.kind === 'error' ? part : part.kind === 'retry' ? part.failure : null;
  return failure ? modelUnreachable(failure) : false;
}
