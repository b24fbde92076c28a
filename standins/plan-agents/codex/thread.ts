/*
 * Plays the turns of one conversation and tells the client about them. A turn is begun, which
 * claims the thread, and then played, which reports its start, runs the work and reports its end,
 * however that comes about. The work of a normal turn is a loop: ask the model, store the answer,
 * run its calls, store their results, add what the user sent meanwhile, and ask again until there
 * is nothing left to answer. A subagent is a second Thread with the same options and a
 * conversation that is not saved, played within a tool call of its parent.
 */
import { randomUUID } from 'node:crypto';
import type { PlainRecord } from '../../../main/contracts/values/records.ts';
import { raceSignal } from '../../../main/support/wait.ts';
import { textOf, type Entry, type Piece, type Usage } from '../../gateway/exchange.ts';
import type { Account } from '../account.ts';
import { BUILT_INS, isBuiltIn, offerBuiltIn, subagentReport } from '../built-ins.ts';
import { Conversation } from '../conversation.ts';
import { misbehave } from '../misbehaviour.ts';
import { answerEntries, compact, CONTEXT_WINDOW, modelStep, SUBAGENT_OPENING } from '../model-step.ts';
import type { ProductTools } from '../product-tools.ts';
import type { RpcPeer } from '../rpc.ts';
import { VendorFailure, type FailureKind } from '../vendor.ts';
import type { Settings } from './settings.ts';
import { OWN_SHELL, runTool, type ToolScope } from './tools.ts';

const ERRORS: Readonly<Record<FailureKind, string>> = {
  limit: 'usageLimitExceeded',
  'signed-out': 'unauthorized',
  overloaded: 'serverOverloaded',
  'context-full': 'contextWindowExceeded',
  'no-model': 'modelNotFound',
  other: 'other',
};

interface ThreadOptions {
  readonly peer: RpcPeer;
  readonly account: Account;
  readonly settings: Settings;
  readonly productTools: ProductTools | undefined;
  readonly cwd: string;
  readonly model: string;
  readonly instructions: string;
  readonly isSubagent?: boolean;
}

interface Turn {
  readonly id: string;
  readonly stop: AbortController;
  /**
   * Filled by the server while the turn runs and emptied by #converse between two steps.
   */
  readonly steered: { readonly clientId: string; readonly entries: readonly Entry[] }[];
}

export class Thread {
  readonly conversation: Conversation;
  readonly #options: ThreadOptions;
  #turn: Turn | undefined;

  constructor(conversation: Conversation, options: ThreadOptions) {
    this.conversation = conversation;
    this.#options = options;
  }

  /** Returns the turn's id at once; the turn goes on in notifications. */
  startTurn(entries: readonly Entry[]): string {
    const turn = this.#begin();
    // Not awaited: #play reports a failed turn to the client itself. It runs up to its first await
    // at once, so "turn/started" is sent before the id is returned.
    void this.#play(turn, () => this.#converse(turn, entries));
    return turn.id;
  }

  startCompaction(): void {
    const turn = this.#begin();
    void this.#play(turn, async () => {
      this.#reportUsage(await compact(this.conversation, this.#options.model, turn.id, turn.stop.signal));
      this.#notify('thread/compacted', {});
      return '';
    });
  }

  runningTurn(id: string): Turn {
    // Also throws when no turn runs, so a late request cannot reach a turn that has ended or
    // another one that followed it.
    if (this.#turn?.id !== id) throw new Error('This is not the active turn.');
    return this.#turn;
  }

  #reportUsage(last: Usage): void {
    const counts = ({ input, output }: Usage) => ({ inputTokens: input, outputTokens: output });
    // `total` covers the whole conversation and `last` one report. After two steps with 100 and
    // 150 input tokens they show 250 and 150.
    const tokenUsage = {
      total: counts(this.conversation.usage),
      last: counts(last),
      modelContextWindow: CONTEXT_WINDOW,
    };
    this.#notify('thread/tokenUsage/updated', { tokenUsage });
  }

  #begin(): Turn {
    // One turn at a time: the check and the claim happen without an await between them, so two
    // requests cannot both pass.
    if (this.#turn) throw new Error('A turn is already running.');
    this.#turn = { id: randomUUID(), stop: new AbortController(), steered: [] };
    return this.#turn;
  }

  /** Returns the closing text, or null when the turn did not complete. */
  async #play({ id, stop }: Turn, work: () => Promise<string>): Promise<string | null> {
    this.#notify('turn/started', { turn: { id } });
    const end = (outcome: PlainRecord) => {
      this.#notify('turn/completed', { turn: { id, ...outcome } });
      // Cleared only after the notification, because #notify takes the turn's id from this field.
      this.#turn = undefined;
    };
    try {
      const text = await raceSignal(work(), stop.signal);
      end({ status: 'completed' });
      return text;
    } catch (failure) {
      // A failure of the vendor keeps its kind, so "limit" is reported as "usageLimitExceeded".
      // Anything else that is thrown becomes "other".
      const kind = failure instanceof VendorFailure ? failure.kind : 'other';
      const error = { message: (failure as Error).message, codexErrorInfo: ERRORS[kind] };
      if (kind === 'limit') this.#reportLimit(true);
      // Once the turn was stopped, whatever was thrown counts as the interruption: no error is
      // sent, and the status is "interrupted".
      if (!stop.signal.aborted) this.#notify('error', { error, willRetry: false });
      end(stop.signal.aborted ? { status: 'interrupted' } : { status: 'failed', error });
      return null;
    }
  }

  async #converse(turn: Turn, prompt: readonly Entry[]): Promise<string> {
    const { account, settings, productTools, model, instructions: system, isSubagent } = this.#options;
    const { conversation } = this;
    const { signal } = turn.stop;
    // Saved before the model is asked, so the prompt outlives a kill. Each later addition under
    // the same id moves the checkpoint on, so a fork at this turn includes all that it got to.
    conversation.add(prompt, turn.id);
    const notices = {
      limit: (reached: boolean) => this.#reportLimit(reached),
      retry: () => this.#notify('error', { error: { message: 'Reconnecting…' }, willRetry: true }),
    };
    // Only the user texts of this prompt count, not earlier turns or steered messages, and a
    // read-only agent passes none on.
    const orders = settings.isReadOnly
      ? []
      : prompt.flatMap((entry) => (entry.kind === 'user' ? [entry.text] : []));
    await misbehave(orders.join('\n'), account, notices, signal);

    const builtIns = Object.keys(BUILT_INS)
      .filter(isBuiltIn)
      .filter((name) => !settings.isReadOnly && !(isSubagent && name === 'subagent'))
      .map(offerBuiltIn);
    for (;;) {
      // Asked again before every step, so a change in the product's tools shows in the next one.
      const hosted = (await productTools?.list(signal)) ?? [];
      const hostsCommands = hosted.some(({ name }) => name === 'bash');
      // Two tools must not share the name "bash": the product's keeps it, and the agent's own is
      // offered as "shell".
      const own = builtIns.map((tool) =>
        hostsCommands && tool.name === 'bash' ? { ...tool, name: OWN_SHELL } : tool,
      );
      const tools = [...own, ...hosted];
      // Deltas and completed items build their ids alike from this and the index, which lets a
      // client match a streamed text with its finished item.
      const stepId = randomUUID();
      const step = await modelStep(
        { model, system, entries: conversation.context, tools },
        signal,
        (piece, index) => this.#stream(piece, `${stepId}-${index}`),
      );
      // Stored before its calls run. If the turn stops in between, the conversation closes the
      // open calls itself when the next user entry is added.
      conversation.add(answerEntries(step), turn.id);
      // Charged before the report, which reads the conversation's total.
      conversation.charge(step.usage);
      this.#reportUsage(step.usage);
      for (const [index, block] of step.blocks.entries()) {
        if (block.kind !== 'call') {
          const item =
            block.kind === 'text'
              ? { type: 'agentMessage', text: block.text }
              : { type: 'reasoning', summary: [block.text] };
          this.#notify('item/completed', { item: { ...item, id: `${stepId}-${index}` } });
          continue;
        }
        // A tool that fails does not end the turn. Its message, also that of input the schema
        // refuses, becomes the result that the model reads.
        const text = await runTool(this.#scope(signal, hostsCommands), block).catch(
          ({ message }: Error) => message,
        );
        // The catch above swallows the error of a stop as well, so the stop has to be raised again
        // before a result is stored.
        signal.throwIfAborted();
        conversation.add([{ kind: 'result', id: block.id, text }], turn.id);
      }

      // Text alone does not end the turn if a message was steered in during the step; the loop
      // then goes round once more to answer it.
      if (turn.steered.length === 0 && step.blocks.every(({ kind }) => kind !== 'call'))
        return textOf(step.blocks, 'text');
      // Taken out of the queue so that each is added once, and only after the results: a user
      // entry added while a call is open would mark that call as interrupted.
      for (const { clientId, entries } of turn.steered.splice(0)) {
        this.#notify('item/started', { item: { type: 'userMessage', id: randomUUID(), clientId } });
        conversation.add(entries, turn.id);
      }
    }
  }

  #stream(piece: Piece, itemId: string): void {
    if (piece.kind === 'call') return;
    const method = piece.kind === 'text' ? 'item/agentMessage/delta' : 'item/reasoning/summaryTextDelta';
    this.#notify(method, { itemId, delta: piece.text });
  }

  #scope(signal: AbortSignal, hostsCommands: boolean): ToolScope {
    const { peer, cwd, settings, productTools } = this.#options;
    return {
      cwd,
      settings,
      productTools,
      hostsCommands,
      signal,
      notify: (method, params) => this.#notify(method, params),
      // The client's requests need the same ids as the notifications, so that it can tell which
      // turn is asking.
      request: (method, params) => peer.request(method, { ...this.#ids(), ...params }),
      delegate: (callId, prompt) => this.#delegate(callId, prompt, signal),
    };
  }

  async #delegate(id: string, prompt: string, signal: AbortSignal): Promise<string> {
    // Never entered in the server's map, so requests by the client cannot reach this thread. It
    // can be stopped only through its parent.
    const child = new Thread(new Conversation(null), { ...this.#options, isSubagent: true });
    const item = { type: 'collabAgentToolCall', id, tool: 'spawnAgent', prompt };
    this.#notify('item/started', { item: { ...item, status: 'inProgress' } });
    this.#options.peer.notify('thread/started', { thread: { id: child.conversation.id } });
    // The item stands for the start of the subagent, not for its work, so it is completed before
    // the child's turn begins. The work is reported under the child's own thread id.
    this.#notify('item/completed', {
      item: { ...item, status: 'completed', receiverThreadIds: [child.conversation.id] },
    });
    const turn = child.#begin();
    // Interrupting the parent's turn also stops the child, which otherwise has its own controller.
    signal.addEventListener('abort', () => turn.stop.abort());
    const text = await child.#play(turn, () =>
      child.#converse(turn, [{ kind: 'user', text: SUBAGENT_OPENING + prompt }]),
    );
    // Null stands for a failed as well as a stopped child. The parent goes on with this text as
    // the call's result, unless it was stopped itself.
    return text === null ? 'The subagent stopped.' : subagentReport(text);
  }

  #reportLimit(reached: boolean): void {
    // In seconds, not milliseconds, and one hour from now.
    const resetsAt = Math.round(Date.now() / 1000) + 3600;
    const primary = { usedPercent: reached ? 100 : 90, windowDurationMins: 300, resetsAt };
    const rateLimits = {
      primary,
      secondary: null,
      rateLimitReachedType: reached ? 'rate_limit_reached' : null,
    };
    // Sent through the peer directly, without thread and turn ids, because the limit belongs to
    // the account.
    this.#options.peer.notify('account/rateLimits/updated', { rateLimits });
  }

  #ids() {
    return { threadId: this.conversation.id, turnId: this.#turn?.id };
  }

  #notify(method: string, params: PlainRecord): void {
    this.#options.peer.notify(method, { ...this.#ids(), ...params });
  }
}
