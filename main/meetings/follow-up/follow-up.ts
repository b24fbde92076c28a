import { z } from 'zod';
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { MeetingRecord } from '../../contracts/meetings/records.ts';
import type { Source } from '../../contracts/values/listeners.ts';
import { firstVersionCodec, OrganizationRecords, type DeviceData } from '../../local-data/device-records.ts';
import { timestamp } from '../../support/clock.ts';
import type { MeetingDiagnostics } from '../diagnostics.ts';
import type { MeetingsService } from '../service.ts';
import type { AfterMeetingAdmission } from './automations.ts';
import { MeetingSummaryChatError, startMeetingSummaryChat, type SummaryChatPorts } from './summary-chat.ts';

const REASON_PATTERN = /^[a-z][\w.-]{0,63}$/i;

const ProgressSchema = z.strictObject({
  chatId: z.string().nullable(),
  /** The automations that the cloud has yet to admit; null stands for all of them. */
  pending: z.array(z.string()).nullable(),
});
type Progress = z.infer<typeof ProgressSchema>;
const NOT_BEGUN: Progress = { chatId: null, pending: null };

/** By meeting, from the start of its follow-up until nothing is left to do. On disk, so that it outlasts a kill. */
const unfinished = new OrganizationRecords(
  'meeting-follow-up',
  firstVersionCodec(ProgressSchema, 'Invalid meeting follow-up'),
);

type Summaries = Pick<
  MeetingsService,
  'pendingSummaries' | 'begunSummaries' | 'meeting' | 'beginSummary' | 'finishSummary'
>;

export interface FollowUpOptions {
  /** Null while the meetings runtime is not up. */
  readonly summaries: () => Summaries | null;
  readonly localData: DeviceData;
  readonly locale: () => string;
  readonly summaryChat: (scope: LocalDataScope) => SummaryChatPorts;
  /** Admits the automations with these ids, or all that wait for a meeting. */
  readonly admitAfterMeeting: (
    scope: LocalDataScope,
    meeting: MeetingRecord,
    only: readonly string[] | null,
  ) => Promise<readonly AfterMeetingAdmission[]>;
  readonly engine: { ready(): boolean; subscribe(listener: () => void): () => void };
  /** Tells of each chat whose agent has ended its turn, and of each that was deleted. */
  readonly subscribeEndedTurns: Source<string>;
  readonly diagnostics: MeetingDiagnostics;
}

/** Gives each transcribed meeting its summary chat and its automations, once, and catches up on what failed. */
export class MeetingFollowUp {
  readonly #options: FollowUpOptions;
  readonly #running = new Map<string, Promise<boolean>>();
  /** An agent's turn ends with the application, so only these chats can still be at work. */
  readonly #chatsOfThisRun = new Set<string>();

  constructor(options: FollowUpOptions) {
    this.#options = options;
  }

  /**
   * True when the summary has started. Never rejects. Whoever asks while it is under way gets the same answer. A summary
   * that was begun and not written is begun again only for a member who asks.
   */
  followUp({ id }: Pick<MeetingRecord, 'id'>, { isAsked = true } = {}): Promise<boolean> {
    const running =
      this.#running.get(id) ?? this.#followUp(id, isAsked).finally(() => this.#running.delete(id));
    this.#running.set(id, running);
    return running;
  }

  async #followUp(id: string, isAsked: boolean): Promise<boolean> {
    const { summaries, localData, diagnostics } = this.#options;
    let chatId: string | null = null;
    try {
      const scope = localData.access?.scope;
      const service = summaries();
      const meeting = scope && service?.meeting(scope, id);
      if (!scope || !service || !meeting) return false;
      const isFirst = meeting.summarySessionId === null;
      const known = unfinished.find(this.#access(scope), id);
      const begun = this.#save(scope, id, known ?? { ...NOT_BEGUN, ...(!isFirst && { pending: [] }) });
      chatId =
        meeting.status === 'transcribed' && (isFirst || isAsked)
          ? await this.#summarize(scope, service, meeting, begun)
          : meeting.summarySessionId;
      await this.#admit(scope, { ...meeting, summarySessionId: chatId });
    } catch {
      diagnostics.record('meeting-automation-admission-failed');
    }
    return chatId !== null;
  }

  /** Tries each unfinished meeting of the member once, and sees what became of the summaries. Never rejects. */
  async retryPending(): Promise<void> {
    const { engine, diagnostics, summaries } = this.#options;
    const tried = new Set<string>();
    try {
      const begun = engine.ready() ? (summaries()?.begunSummaries() ?? []) : [];
      for (const meeting of begun) if (meeting.status === 'summarizing') await this.#settle(meeting);
      while (engine.ready()) {
        const meeting = this.#unfinished().find(({ id }) => !tried.has(id) && !this.#running.has(id));
        if (!meeting) return;
        tried.add(meeting.id);
        const retried = meeting.summarySessionId === null ? 'summary' : 'automations';
        diagnostics.record(`meeting-${retried}-retried`);
        await this.followUp(meeting, { isAsked: false });
      }
    } catch (error) {
      diagnostics.record('meeting-follow-up-retry-failed', { reason: failureReason(error) });
    }
  }

  /** Returns the stop. */
  retryWhenEngineReady(): () => void {
    const { engine } = this.#options;
    let wasReady = false;
    const check = () => {
      const becameReady = engine.ready() && !wasReady;
      wasReady = engine.ready();
      if (becameReady) void this.retryPending();
    };
    const unsubscribe = engine.subscribe(check);
    check();
    return unsubscribe;
  }

  /** Returns the stop. */
  watchSummaries(): () => void {
    return this.#options.subscribeEndedTurns((sessionId) => {
      const meetings = this.#options.summaries()?.begunSummaries() ?? [];
      const meeting = meetings.find((one) => one.summarySessionId === sessionId);
      if (meeting) void this.#settle(meeting, { hasEnded: true });
    });
  }

  /**
   * A summary is written once its agent has ended and its file is there; until then, and after its chat was deleted, it can
   * be asked for again.
   */
  async #settle({ id, summarySessionId: chatId }: MeetingRecord, { hasEnded = false } = {}): Promise<void> {
    const { summaries, localData, summaryChat, diagnostics } = this.#options;
    try {
      const scope = localData.access?.scope;
      if (!scope || chatId === null) return;
      const chat = summaryChat(scope);
      if (!hasEnded && this.#chatsOfThisRun.has(chatId) && (await chat.isWorking(chatId))) return;
      const meeting = summaries()?.meeting(scope, id);
      const isDeleted = await chat.hasMessages(chatId).then(
        (found) => found === null,
        () => false,
      );
      const isWritten = !isDeleted && meeting != null && (await chat.isWritten(meeting));
      const service = summaries();
      const now = service?.meeting(scope, id);
      // Asked for again meanwhile, it is written in another chat.
      if (!service || now?.summarySessionId !== chatId) return;
      // The member may have gone on with the chat after a turn that had written nothing.
      if (now.status === 'transcribed' && isWritten) service.beginSummary(id, chatId);
      else if (now.status !== 'summarizing' && !(now.status === 'summarized' && isDeleted)) return;
      service.finishSummary(id, isWritten ? 'summarized' : 'failed');
    } catch (error) {
      diagnostics.record('meeting-summary-check-failed', { reason: failureReason(error) });
    }
  }

  #unfinished(): MeetingRecord[] {
    const service = this.#options.summaries();
    const { access } = this.#options.localData;
    if (!service || !access) return [];
    const meetings = [...service.pendingSummaries()];
    for (const id of unfinished.keys(access)) {
      const meeting = service.meeting(access.scope, id);
      if (meeting) meetings.push(meeting);
      else unfinished.delete(access, id);
    }
    return meetings;
  }

  async #summarize(scope: LocalDataScope, service: Summaries, meeting: MeetingRecord, progress: Progress) {
    const { summaryChat, locale, diagnostics } = this.#options;
    try {
      const chatId = await startMeetingSummaryChat(summaryChat(scope), meeting, locale(), {
        // The chat of a summary that was begun has had its turn.
        id: progress.chatId === meeting.summarySessionId ? null : progress.chatId,
        keep: (id) => void this.#save(scope, meeting.id, { ...progress, chatId: id }),
      });
      this.#chatsOfThisRun.add(chatId);
      // A quick turn may have ended before anybody knew whose it was.
      void this.#settle(service.beginSummary(meeting.id, chatId));
      return chatId;
    } catch (error) {
      diagnostics.record('meeting-summary-start-failed', { reason: failureReason(error) });
      return null;
    }
  }

  async #admit(scope: LocalDataScope, meeting: MeetingRecord): Promise<void> {
    const { admitAfterMeeting, diagnostics } = this.#options;
    const { chatId, pending: only } = unfinished.find(this.#access(scope), meeting.id) ?? NOT_BEGUN;
    const admissions = only?.length === 0 ? [] : await admitAfterMeeting(scope, meeting, only);
    for (const admission of admissions) {
      if (admission.outcome === 'started') continue;
      diagnostics.record(`meeting-automation-admission-${admission.outcome}`, attributesOf(admission));
    }
    const pending = admissions.filter(({ outcome }) => outcome === 'pending').map((one) => one.automationId);
    if (pending.length === 0 && meeting.summarySessionId !== null) {
      unfinished.delete(this.#access(scope), meeting.id);
    } else this.#save(scope, meeting.id, { chatId, pending });
  }

  #save(scope: LocalDataScope, meetingId: string, progress: Progress): Progress {
    unfinished.set(this.#access(scope), meetingId, progress, timestamp());
    return progress;
  }

  /** Another member may have signed in since the follow-up began. */
  #access(scope: LocalDataScope) {
    const { access } = this.#options.localData;
    if (!access || !scopesEqual(access.scope, scope)) throw new MeetingSummaryChatError('signed_out');
    return access;
  }
}

function attributesOf(admission: AfterMeetingAdmission) {
  const failure = admission.outcome === 'rejected' ? admission.failure : null;
  const reason = admission.outcome === 'skipped' ? admission.reason : failure?.reason;
  const issue = failure && 'issue' in failure ? failure.issue : undefined;
  return { automationid: admission.automationId, ...(reason && { reason }), ...(issue && { issue }) };
}

/** A code or a class name, never a message: that may quote the meeting. */
function failureReason(error: unknown): string {
  const names = error instanceof Error ? ['code' in error && error.code, error.name] : [];
  return (
    names.find((name): name is string => typeof name === 'string' && REASON_PATTERN.test(name)) ?? 'unknown'
  );
}
