/*
 * Runs one prompt with a plan's agent and turns what the agent reports into stored replies. The
 * run method sets the order: #converse prepares the turn and calls the runner, the sink feeds its
 * reports to the replies meanwhile, #save writes the record, and #announce emits the end. A
 * steered message waits in #steers until the agent names it; #answerSteered then closes the
 * current reply and opens the next. Two signals divide the turn's life: #abort stops the work, and
 * #over silences reports once the runner has returned, so that the replies hold still while they
 * are saved.
 */
import type { TransportPrompt } from '../../harness/engine-transport.ts';
import { systemScheduler } from '../../support/deadline.ts';
import { filesNamedIn } from '../../support/snapshots/found-files.ts';
import { anySignal } from '../../support/wait.ts';
import {
  withMessages,
  withTurn,
  withTurnFields,
  type PlanSessionRecord,
  type StoredMessage,
} from '../records/record.ts';
import { planAttachmentContent } from '../runners/attachments.ts';
import { scalar } from '../runners/fields.ts';
import {
  EMPTY_USAGE,
  type PlanTodo,
  type PlanTurnInput,
  type PlanTurnResult,
  type PlanTurnSink,
} from '../runners/runner.ts';
import { PLAN_STALL_TIMEOUT_MS, watchPlanStall, type PlanStallWatch } from '../runners/stall-watch.ts';
import type { RunningTurn } from './chat-work.ts';
import type { PlanContext } from './context.ts';
import { failureCodeOf, replyError } from './failures.ts';
import { closeOpenTools, endedReply, openReply, promptMessage, timeAfter, toolCalls } from './messages.ts';
import type { PreparedTurn } from './options.ts';
import { TurnReplies } from './replies.ts';
import { SubagentChat } from './subagent-chat.ts';
import { attachmentPaths, promptText, transcriptText } from './transcript.ts';
import { TurnFiles } from './turn-files.ts';
import { recordUsage } from './usage.ts';

/**
 * What a turn starts from. The record does not hold the new message yet, so a transcript made from
 * it does not repeat the prompt that follows it.
 */
export interface AdmittedPrompt {
  /** The chat as it was before this prompt. */
  readonly record: PlanSessionRecord;
  readonly prompt: TransportPrompt;
  readonly message: StoredMessage;
  readonly reply: StoredMessage;
  /** The chat's folder before the message was answered. */
  readonly snapshot: string | null;
}

/** One turn, from its admission to its last record write. */
export class PlanTurn implements RunningTurn {
  readonly #context: PlanContext;
  readonly #record: PlanSessionRecord;
  readonly #prompt: TransportPrompt;
  /**
   * Comes from the caller, who can stop the turn with it. The stall watch aborts the same
   * controller.
   */
  readonly #abort: AbortController;
  /** Aborts when the runner has returned: whatever an agent reports after that is dropped. */
  readonly #over = new AbortController();
  readonly #replies: TurnReplies;
  /** Steered messages that the agent has not begun to answer, each with the function that stores it. */
  readonly #steers = new Map<
    string,
    { readonly message: StoredMessage; readonly accept: () => Promise<void> }
  >();
  /**
   * Kept so that run can close them and so that their tool calls count towards the turn's changes
   * to the folder.
   */
  readonly #subagents: SubagentChat[] = [];
  readonly #files: TurnFiles;
  /**
   * Undefined until the preparation succeeds. Until then authorize refuses, and run has nothing to
   * release.
   */
  #prepared: PreparedTurn | undefined;
  /**
   * The message that the current reply answers. It moves on with each steered message, and the
   * turn's fields in the record are stored under it.
   */
  #answeringId: string;
  /**
   * The conversation to resume at first, then the one that the runner reports.
   */
  #vendorSessionId: string | null;
  /**
   * Decides whether #save may clear resumeAt and carry.
   */
  #hasReportedSession = false;
  /**
   * The last checkpoint that was reported. It is stored with the message being answered when that
   * answer ends.
   */
  #checkpoint: string | null = null;
  #model: string;

  constructor(
    context: PlanContext,
    { record, prompt, message, reply, snapshot }: AdmittedPrompt,
    abort: AbortController,
  ) {
    this.#context = context;
    this.#record = record;
    this.#prompt = prompt;
    this.#abort = abort;
    this.#replies = new TurnReplies(context, reply);
    this.#answeringId = message.id;
    // The calls are passed as a function because they grow during the turn: each snapshot step has
    // to see those made up to then, the subagents' included.
    this.#files = new TurnFiles(context, record.sessionId, snapshot, () => [
      ...toolCalls(this.#replies.all),
      ...this.#subagents.flatMap(({ tools }) => tools),
    ]);
    // After a rewind the point to continue from can lie in another conversation than the latest
    // one, so it goes first.
    this.#vendorSessionId = record.resumeAt?.vendorSessionId ?? record.vendorSessionId;
    this.#model = context.upstreamModel(prompt.model.modelId);
  }

  /** Calls `release` when the record is written and before the end is announced. */
  async run(release: () => void): Promise<void> {
    const startedAtMs = this.#context.now();
    const watch = watchPlanStall(this.#sink(), {
      scheduler: this.#context.options.scheduler ?? systemScheduler,
      timeoutMs: PLAN_STALL_TIMEOUT_MS,
      // A stall looks like a member's stop from here on, apart from what watch.stalled() says.
      onStall: () => this.#abort.abort(),
    });
    // A thrown error becomes a failed result, so that the release, the save and the announcement
    // below still follow.
    const reported = await this.#converse(watch).catch((error: unknown) => {
      const code = failureCodeOf(error);
      // The reply's general sentence tells nobody the cause.
      if (code === 'tool_error' && !this.#abort.signal.aborted) this.#context.options.onUsageError(error);
      return failedResult(code);
    });
    const isStopped = this.#abort.signal.aborted;
    // The stall is asked for first because it has aborted the signal too. Tested the other way
    // round, a stalled turn would read as cancelled.
    const status = watch.stalled() ? 'failed' : isStopped ? 'cancelled' : reported.status;
    // Used only when the status is failed. A failure without a code of its own counts as
    // tool_error.
    const code = watch.stalled() ? 'stalled' : (reported.failureCode ?? 'tool_error');
    watch.stop();
    // Has to come before the save: a late report would change replies that are being written. It
    // also removes the tool listeners and ends questions that are still open.
    this.#over.abort();
    await this.#prepared?.release().catch(() => undefined);
    // The signal is aborted after a stall as well, so the children then close as cancelled while
    // the parent's reply fails.
    await Promise.all(this.#subagents.map((subagent) => subagent.close(isStopped ? 'cancelled' : 'failed')));
    const { result, replies } = await this.#save({
      ...reported,
      status,
      failureCode: status === 'failed' ? code : null,
      vendorSessionId: reported.vendorSessionId ?? this.#vendorSessionId,
      model: reported.model ?? this.#model,
    });
    release();
    this.#announce(result, replies);
    // Takes the result that #save returned, so a turn whose record could not be written is counted
    // as failed.
    recordUsage(this.#context, this.#record, startedAtMs, result);
  }

  /**
   * Null means that the running turn did not take the message, which then needs a turn of its own.
   */
  async steer(prompt: TransportPrompt): Promise<StoredMessage | null> {
    // A turn gets pictures and the right to read files only at its start.
    if (prompt.files.length > 0) return null;
    const { options, records } = this.#context;
    const { sessionId, cli } = this.#record;
    // The new message must sort after the open reply and after the steered messages that still
    // wait, even when the clock gives them the same time.
    const before = [this.#replies.current, ...Array.from(this.#steers.values(), ({ message }) => message)];
    const message = promptMessage(prompt, timeAfter(before, this.#context.now()));
    // The fields stay null until #answerSteered and #save know the conversation and the
    // checkpoint.
    const entry = { messageId: message.id, vendorSessionId: null, checkpoint: null, before: null };
    let stored: Promise<unknown> | undefined;
    // The agent may begin to answer before the runner has said that it took the message.
    const accept = async () => {
      // Both steer and #answerSteered call this. The first call writes and emits, and later ones
      // only wait for the same write.
      if (!stored) {
        stored = records.quietUpdate(sessionId, (record) =>
          withTurn(record, { ...entry, steered: true }, [message]),
        );
        this.#context.emitMessage(message);
      }
      await stored;
    };
    // Must happen before the runner is called, because it may report the message as steered while
    // that call is still open.
    this.#steers.set(message.id, { message, accept });
    const isTaken = await options.runners[cli]
      .steer(sessionId, promptText(prompt), message.id)
      .catch(() => false);
    // A refusal counts only while nothing is stored. If the agent has begun to answer, the message
    // is already in the chat and is treated as taken.
    if (!isTaken && !stored) {
      this.#steers.delete(message.id);
      return null;
    }
    await accept();
    return message;
  }

  /**
   * Throws when the turn is aborted between two steps; run turns that into a cancelled or stalled
   * end.
   */
  async #converse(watch: PlanStallWatch): Promise<PlanTurnResult> {
    const { options } = this.#context;
    const { sessionId, cli, messages } = this.#record;
    const { text, files } = this.#prompt;
    const { signal } = this.#abort;
    signal.throwIfAborted();
    // Files of earlier messages are included, so the agent can still be asked about them.
    const attachments = attachmentPaths(messages, files);
    const prepared = await options.prepareTurn({ sessionId, cli, attachments }, signal);
    // Stored before the abort check, so that run releases the preparation even when the next line
    // throws.
    this.#prepared = prepared;
    signal.throwIfAborted();
    for (const unsubscribe of [
      prepared.toolResults?.((result) => this.#replies.toolResult(result)),
      prepared.toolProgress?.((progress) => this.#replies.toolProgress(progress)),
    ]) {
      // Tied to #over and not to #abort: a tool's result that arrives while a stopped runner winds
      // down still joins its call.
      this.#over.signal.addEventListener('abort', () => unsubscribe?.());
    }
    prepared.beginTurn(this.#replies.current.id);
    // A failure here does not end the turn. An abort is caught by the check that follows.
    await prepared.prepareMessage(this.#answeringId, text, signal).catch(() => undefined);
    signal.throwIfAborted();
    const input = await this.#input(prepared, watch.sink);
    // Starts only now, so slow preparation or the conversion of attachments does not count as a
    // stall.
    watch.start();
    const result = await options.runners[cli].run(input);
    const isLost = result.status === 'failed' && result.failureCode === 'session_missing';
    // Only a resumed conversation can have been lost. Without a resumeSessionId the failure is
    // final.
    if (!isLost || input.resumeSessionId === null || signal.aborted) return result;
    // What the first run reported no longer holds. Unless the second run reports a session, #save
    // leaves resumeAt and carry for the next turn.
    this.#hasReportedSession = false;
    const anew = { resumeSessionId: null, resumeAt: null, costBaseline: null, carry: [] };
    // The transcript stands in for the lost conversation, so nothing is resumed or carried. This
    // result is returned as it is, which limits a turn to two runs.
    return options.runners[cli].run({ ...input, ...anew, text: transcriptText(messages) + input.text });
  }

  async #input(prepared: PreparedTurn, sink: PlanTurnSink): Promise<PlanTurnInput> {
    const { binary, environment, workingDirectory, systemPrompt, filesystem, tools } = prepared;
    const { sessionId, cli, resumeAt, carry, vendorCost } = this.#record;
    const { files, variant } = this.#prompt;
    const { signal } = this.#abort;
    const { images, documents, notes } = await planAttachmentContent(
      { cli, sessionId, files, convert: this.#context.options.convertMedia },
      signal,
    );
    // The cost baseline is the total at which the same conversation stood after its last turn. If
    // that turn saved a total of 1, this one gets 1; after a rewind, or in another conversation,
    // it gets null.
    return {
      sessionId,
      binary,
      environment,
      workingDirectory,
      model: this.#model,
      systemPrompt,
      resumeSessionId: this.#vendorSessionId,
      resumeAt: resumeAt?.checkpoint ?? null,
      ...(carry?.length && { carry }),
      costBaseline: !resumeAt && vendorCost?.sessionId === this.#vendorSessionId ? vendorCost.total : null,
      effort: variant,
      filesystem,
      text: [promptText(this.#prompt), ...notes].join('\n\n'),
      images,
      documents,
      tools,
      signal,
      sink,
    };
  }

  #sink(): PlanTurnSink {
    const context = this.#context;
    const replies = this.#replies;
    const { cli } = this.#record;
    // A question or a permission request must end with the turn, whether it is stopped or the
    // runner returns.
    const ended = anySignal(this.#abort.signal, this.#over.signal);
    const live =
      <Values extends unknown[]>(report: (...values: Values) => void) =>
      (...values: Values) => {
        // Only #over drops a report. After a stop, what the runner still delivers before it
        // returns is kept.
        if (!this.#over.signal.aborted) report(...values);
      };
    return {
      session: live((vendorSessionId, model) => {
        // Serves #save when the runner's result names no conversation, for example because the run
        // threw an error.
        this.#vendorSessionId = vendorSessionId;
        this.#hasReportedSession = true;
        this.#model = model ?? this.#model;
      }),
      checkpoint: live((checkpoint) => (this.#checkpoint = checkpoint)),
      textDelta: live((blockId, piece) => replies.textDelta(blockId, piece)),
      text: live((blockId, text) => replies.text(blockId, text)),
      reasoning: live((blockId, text, done) => replies.reasoning(blockId, text, done)),
      tool: live((update) => replies.tool(update)),
      todos: live((todos) => this.#saveTodos(todos)),
      steered: live((messageId) => this.#answerSteered(messageId)),
      compacted: live(() => replies.compacted()),
      retrying: live(() => replies.setRetrying(true)),
      // Not wrapped in live, so a limit that is reported late still counts. A reached limit is
      // kept by cli, where #finalReplies looks up its reset time.
      limit: (status) => {
        if (status.state === 'reached') context.reached.set(cli, status);
        else context.options.onLimit(cli, status);
      },
      subagent: (callId, info) => {
        const subagent = new SubagentChat(context, {
          ...info,
          parent: this.#record,
          modelId: this.#prompt.model.modelId,
          signal: this.#abort.signal,
          // Joins the child chat to the tool call that started it, once that chat exists.
          onCreated: (sessionId) => replies.linkChildChat(callId, sessionId),
        });
        this.#subagents.push(subagent);
        return subagent;
      },
      question: (request, signal) =>
        context.questions.ask(replies.current, request, anySignal(signal, ended)),
      authorize: async (request, signal) => {
        const prepared = this.#prepared;
        // Refuses without asking anyone when there is no preparation to ask or the turn is ending.
        if (!prepared || ended.aborted) return { allowed: false };
        const decision = await prepared.authorize(
          { ...request, messageId: replies.current.id },
          anySignal(signal, ended),
        );
        if (decision.allowed) {
          const { callId, tool, input } = request;
          // Runs before the decision is returned, and so before the tool may start: what is found
          // is the state ahead of the tool's own changes. A filePath goes before a command.
          const found = await filesNamedIn(
            scalar(input['filePath'] ?? input['command']),
            prepared.workingDirectory,
          );
          replies.toolResult({ callId, tool, title: '', metadata: { startedAt: Date.now(), found } });
        }
        return decision;
      },
    };
  }

  #saveTodos(todos: readonly PlanTodo[]): void {
    const context = this.#context;
    const { sessionId } = this.#record;
    const items = todos.map(({ content, status }, index) => {
      return { id: `todo-${index + 1}`, content, status, priority: 'medium' } as const;
    });
    void context.records.quietUpdate(sessionId, (record) => {
      // Counted from the record inside the update, so the event and the stored list carry the same
      // revision.
      const revision = record.todoRevision + 1;
      context.emit({ type: 'todo.updated', sessionId, revision, updatedAtMs: context.now(), items });
      return { ...record, todos: items, todoRevision: revision };
    });
  }

  #answerSteered(messageId: string): void {
    const steer = this.#steers.get(messageId);
    // A second report of the same message finds no entry and changes nothing.
    if (!steer) return;
    this.#steers.delete(messageId);
    // Starts storing the message before the update below, which sets fields on that message's
    // entry.
    void steer.accept();
    const context = this.#context;
    const { sessionId, cli } = this.#record;
    // Copied now, because the update below can run after a later report has changed these fields.
    const [vendorSessionId, checkpoint, answeredId] = [
      this.#vendorSessionId,
      this.#checkpoint,
      this.#answeringId,
    ];
    // A point to resume from needs both the conversation and the checkpoint in it.
    const point = vendorSessionId && checkpoint ? { vendorSessionId, checkpoint } : null;
    const { current } = this.#replies;
    const next = openReply(current, timeAfter([current, steer.message], context.now()));
    // Claude Code names the message that it answers only after it has streamed the answer's first blocks.
    const ended = this.#replies.continueIn({ ...next, parentMessageId: messageId }, cli === 'claude-code');
    // Read again after continueIn, which has replaced the current reply.
    const reply = this.#replies.current;
    this.#answeringId = messageId;
    void context.records.quietUpdate(sessionId, (record) => {
      // The point ends the answer to the earlier message, and it is also where the steered one
      // begins; hence the same value on two entries.
      const answered = withTurnFields(withMessages(record, [ended, reply]), answeredId, { ...point });
      // Codex continues copies only from whole turns.
      return withTurnFields(answered, messageId, { before: cli === 'codex' ? null : point });
    });
    context.emitMessage(ended);
    context.emitMessage(reply);
    this.#prepared?.beginTurn(reply.id);
    // Needs the earlier id as well, since #answeringId already names the new message and the
    // changes so far belong to the old one.
    this.#files.continueWith(messageId, answeredId);
  }

  async #save(result: PlanTurnResult) {
    const { vendorSessionId, contextWindow, costTotal } = result;
    const replies = this.#finalReplies(result);
    // Waits for the snapshots of earlier messages that are still being taken, so the last step
    // starts from the right one.
    const files = await this.#files.finish();
    try {
      // Replies, turn fields and the conversation change in one update, so no reader finds a
      // finished reply without its checkpoint. A null from the runner keeps the value that was
      // stored.
      await this.#context.records.update(this.#record.sessionId, (record) => ({
        ...withTurnFields(withMessages(record, replies), this.#answeringId, {
          vendorSessionId,
          checkpoint: this.#checkpoint,
          ...files,
        }),
        vendorSessionId: vendorSessionId ?? record.vendorSessionId,
        contextWindow: contextWindow ?? record.contextWindow,
        // Until the agent has made its copy, the next turn must try again.
        ...(this.#hasReportedSession && { resumeAt: null, carry: null }),
        ...(vendorSessionId && typeof costTotal === 'number'
          ? { vendorCost: { sessionId: vendorSessionId, total: costTotal } }
          : {}),
      }));
      return { result, replies };
    } catch (error) {
      this.#context.options.onUsageError(error);
      const unsaved = { ...result, status: 'failed', failureCode: 'store_failed' } as const;
      // The replies are built again with the failure, so that the member sees the reason even
      // though the record lacks this result.
      return { result: unsaved, replies: this.#finalReplies(unsaved) };
    }
  }

  #finalReplies({ status, failureCode, usage, context: lastRequest }: PlanTurnResult): StoredMessage[] {
    const { cli } = this.#record;
    const now = this.#context.now();
    // Zero when no limit was reached. A reset time that has passed is left out of the error below,
    // so an old limit gives no misleading time.
    const resetsAtMs = this.#context.reached.get(cli)?.resetsAtMs ?? 0;
    // The context meter reads what went in, and so needs the last request alone.
    const { inputTokens, cachedInputReadTokens, cachedInputWriteTokens } = lastRequest ?? usage;
    // With 900 input tokens for the turn and 500 in its last request, the reply shows 500. Output
    // and reasoning still come from the whole turn.
    const last: StoredMessage = {
      ...endedReply(this.#replies.current, status, now),
      tokens: {
        input: inputTokens,
        output: usage.outputTokens,
        reasoning: usage.reasoningTokens,
        cacheRead: cachedInputReadTokens,
        cacheWrite: cachedInputWriteTokens,
      },
      error: failureCode === null ? null : replyError(cli, failureCode, resetsAtMs > now ? resetsAtMs : null),
    };
    // Earlier replies ended when a steered message was answered, so only tools that are still open
    // change there. Tokens and the error go to the last reply alone.
    return this.#replies.all.map((reply) =>
      reply.id === last.id ? last : closeOpenTools(reply, status, now),
    );
  }

  #announce({ failureCode }: PlanTurnResult, replies: readonly StoredMessage[]): void {
    const context = this.#context;
    const { sessionId, providerId } = this.#record;
    // The final replies go out before the state, so whoever reacts to the end already has them.
    for (const reply of replies) context.emitMessage(reply);
    // A cancelled turn has no failure code and so ends as idle, like a complete one.
    if (failureCode === null) return context.emit({ type: 'session.state', sessionId, state: 'idle' });
    const errorCode = failureCode === 'usage_limit' ? 'model_rate_limited' : 'execution_failed';
    context.emit({ type: 'execution.failed', sessionId, failureKind: 'failed', errorCode });
    if (failureCode === 'not_signed_in' || failureCode === 'tool_missing') {
      context.options.onPlanNotReady({ providerId, sessionId, recheck: true });
    }
  }
}

/**
 * Stands in for the result of a run that threw. The nulls let run and #save fall back to the
 * conversation, model and context window that they already know.
 */
function failedResult(failureCode: string): PlanTurnResult {
  const unknown = { vendorSessionId: null, model: null, costUsd: null, contextWindow: null };
  return { ...unknown, status: 'failed', failureCode, turns: 0, usage: EMPTY_USAGE };
}
