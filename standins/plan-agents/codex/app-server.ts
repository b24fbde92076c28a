/*
 * Serves an agent's threads over JSON-RPC: it checks the parameters of each request strictly, then
 * passes the work to a Thread. A client must first send "initialize" and then "initialized"; until
 * both have come, other methods are refused. Starting, resuming and forking a thread all end in
 * #open, which registers it under its conversation's id. Turns, steering, compaction and injected
 * items then find it in that map, while resuming and forking read the saved conversation from the
 * account's folder. A turn goes on after its request was answered and reports through
 * notifications on the same peer.
 */
import process from 'node:process';
import { z } from 'zod';
import { fileOfDataUrl, type Entry } from '../../gateway/exchange.ts';
import { exitWith, type Account } from '../account.ts';
import { Conversation } from '../conversation.ts';
import { promptEntries } from '../model-step.ts';
import { ProductTools } from '../product-tools.ts';
import { RpcPeer } from '../rpc.ts';
import { MODELS } from './models.ts';
import { readSettings, type Settings } from './settings.ts';
import { Thread } from './thread.ts';

const MODELS_PER_PAGE = 2;
const text = z.string().min(1);

/**
 * Strict, like the other parameter objects here: a field that is not listed fails the request
 * instead of being ignored.
 */
const ThreadSchema = z.strictObject({
  cwd: text,
  developerInstructions: text,
  approvalPolicy: z.enum(['untrusted', 'never']),
  model: text.default('practice'),
});
/**
 * A saved conversation holds neither folder, instructions nor model, so they must be given again.
 * A model left out becomes "practice", whatever the thread used before.
 */
const ResumeSchema = ThreadSchema.extend({ threadId: text, excludeTurns: z.literal(true).optional() });
const OfThread = z.strictObject({ threadId: text });
/**
 * The transform yields conversation entries, not input items. One text can become several entries,
 * and an image must be given as a data URL.
 */
const InputSchema = z
  .array(
    z.discriminatedUnion('type', [
      z.strictObject({ type: z.literal('text'), text: z.string(), text_elements: z.tuple([]) }),
      z.strictObject({ type: z.literal('image'), url: text }),
    ]),
  )
  .min(1)
  .transform((items) =>
    items.flatMap((item) => (item.type === 'text' ? promptEntries(item.text) : [fileOfDataUrl(item.url)])),
  );
/**
 * Binds each role to its own content type and to exactly one part, which is why the handler can
 * read content[0] without a check.
 */
const carried = (role: string, type: string) =>
  z.strictObject({
    type: z.literal('message'),
    role: z.literal(role),
    content: z.tuple([z.strictObject({ type: z.literal(type), text: z.string() })]),
  });

const PARAMS = {
  initialize: z.strictObject({
    clientInfo: z.strictObject({ name: text, title: text, version: text }),
    capabilities: z.null(),
  }),
  list: z.strictObject({ cursor: text.optional() }),
  start: ThreadSchema.extend({ ephemeral: z.boolean().default(false) }),
  fork: ResumeSchema.extend({ lastTurnId: text }),
  inject: OfThread.extend({
    items: z.array(z.union([carried('user', 'input_text'), carried('assistant', 'output_text')])),
  }),
  turn: OfThread.extend({ effort: z.enum(['low', 'medium', 'high']).optional(), input: InputSchema }),
  steer: OfThread.extend({ expectedTurnId: text, clientUserMessageId: text, input: InputSchema }),
  interrupt: OfThread.extend({ turnId: text }),
};

/** JSON-RPC on the standard streams, until the input ends. */
export function serveAppServer(account: Account, overrides: readonly string[]): void {
  const peer = new RpcPeer(process.stdin, process.stdout, {
    // The peer and the server need each other. This closure reads `server` only when a message is
    // handled, which must not happen before the constant below is set.
    handle: (method, params) => server.handle(method, params),
    onGarbage: () => exitWith('The input is no JSON-RPC message.', 2),
  });
  const server: AppServer = new AppServer(account, readSettings(overrides), peer);
  // The end of the input ends the process at once, even in the middle of a turn.
  process.stdin.on('end', () => process.exit(0));
}

class AppServer {
  readonly #account: Account;
  readonly #settings: Settings;
  readonly #peer: RpcPeer;
  readonly #threads = new Map<string, Thread>();
  /**
   * Moves only forward, from "none" through "answered" to "done".
   */
  #handshake: 'none' | 'answered' | 'done' = 'none';

  constructor(account: Account, settings: Settings, peer: RpcPeer) {
    this.#account = account;
    this.#settings = settings;
    this.#peer = peer;
  }

  handle(method: string, params: unknown): unknown {
    if (method === 'initialize' && this.#handshake === 'none') {
      // Parsed before the state changes, so a client whose "initialize" was refused can send it
      // again.
      PARAMS.initialize.parse(params);
      this.#handshake = 'answered';
    } else if (method === 'initialized' && this.#handshake === 'answered') this.#handshake = 'done';
    else if (this.#handshake === 'done') return this.#serve(method, params);
    else throw new Error('Not initialized');
    return {};
  }

  #serve(method: string, params: unknown): unknown {
    switch (method) {
      case 'model/list': {
        // The cursor is the index of the next model, as text. With four models and two to a page,
        // the first answer holds 0 and 1 with the cursor "2"; the second holds 2 and 3 with null,
        // because 4 is not below 4.
        const start = Number(PARAMS.list.parse(params).cursor ?? 0);
        const end = start + MODELS_PER_PAGE;
        return { data: MODELS.slice(start, end), nextCursor: end < MODELS.length ? String(end) : null };
      }
      case 'thread/start': {
        const given = PARAMS.start.parse(params);
        // Without a folder an ephemeral conversation is never written, so it cannot be resumed or
        // forked by its id later.
        return this.#open(new Conversation(given.ephemeral ? null : this.#account.folder), given);
      }
      case 'thread/resume': {
        const given = ResumeSchema.parse(params);
        return this.#open(this.#stored(given.threadId), given);
      }
      case 'thread/fork': {
        const given = PARAMS.fork.parse(params);
        // The turn ids are the checkpoints of the conversation, so a fork ends with the last entry
        // that was added under that turn.
        const copy = this.#stored(given.threadId).fork(given.lastTurnId);
        if (!copy) throw new Error(`There is no turn ${given.lastTurnId}.`);
        return this.#open(copy, given);
      }
      case 'thread/inject_items': {
        const { threadId, items } = PARAMS.inject.parse(params);
        const entries = items.map(({ role, content }): Entry => ({
          kind: role === 'user' ? role : 'assistant',
          text: content[0].text,
        }));
        // Added without a checkpoint, so there is no turn id to fork at for these entries alone.
        // They are part of a fork at any later turn.
        return this.#loaded(threadId).conversation.add(entries);
      }
      case 'thread/compact/start':
        return this.#loaded(OfThread.parse(params).threadId).startCompaction();
      case 'turn/start': {
        const { threadId, input } = PARAMS.turn.parse(params);
        return { turn: { id: this.#loaded(threadId).startTurn(input) } };
      }
      case 'turn/steer': {
        const {
          threadId,
          expectedTurnId,
          clientUserMessageId: clientId,
          input: entries,
        } = PARAMS.steer.parse(params);
        // Only queued here. The running turn takes the queue up after its current step, including
        // that step's tool calls.
        this.#loaded(threadId).runningTurn(expectedTurnId).steered.push({ clientId, entries });
        return {};
      }
      case 'turn/interrupt': {
        const { threadId, turnId } = PARAMS.interrupt.parse(params);
        // Answers before the turn has ended. Its end is reported by "turn/completed" with the
        // status "interrupted".
        return this.#loaded(threadId).runningTurn(turnId).stop.abort();
      }
      default:
        throw new Error(`Unknown method ${method}`);
    }
  }

  async #open(
    conversation: Conversation,
    { cwd, model, developerInstructions }: z.output<typeof ThreadSchema>,
  ) {
    const settings = this.#settings;
    // Each opened thread gets its own connection. It is awaited before the thread is registered,
    // so a failed connection fails the request and leaves no loaded thread behind.
    const productTools =
      settings.tools &&
      (await ProductTools.connect(
        settings.tools.url,
        { authorization: `Bearer ${settings.tools.token}` },
        'callId',
      ));
    const shared = { peer: this.#peer, account: this.#account, settings, productTools };
    const thread = new Thread(conversation, { ...shared, cwd, model, instructions: developerInstructions });
    // Resuming an id that is already loaded puts a new Thread, with the conversation as read from
    // its file, in place of the old one.
    this.#threads.set(conversation.id, thread);
    this.#peer.notify('thread/started', { thread: { id: conversation.id } });
    return { thread: { id: conversation.id }, model };
  }

  /**
   * Looks on disk, so it also finds threads that this process has not opened. #loaded is the
   * opposite: it knows only threads opened in this process.
   */
  #stored(id: string): Conversation {
    const conversation = Conversation.resume(this.#account.folder, id);
    if (!conversation) throw new Error(`thread ${id} not found`);
    return conversation;
  }

  #loaded(id: string): Thread {
    const thread = this.#threads.get(id);
    if (!thread) throw new Error(`The thread ${id} is not loaded.`);
    return thread;
  }
}
