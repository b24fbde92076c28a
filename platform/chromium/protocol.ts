// The browser's protocol over a pipe: messages in JSON, each ended by a NUL character.
import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
export type CommandName = keyof Commands;
type EventName = keyof Events;
export type Parameters<Name extends CommandName> = Commands[Name]['paramsType'];
export type Result<Name extends CommandName> = Commands[Name]['returnType'];
/**
 * An event's parameters are listed as a tuple of one entry or none; listeners get the entry
 * itself, or undefined.
 */
export type Detail<Name extends EventName> = Events[Name] extends [infer Only] ? Only : undefined;

class ProtocolError extends Error {
  override readonly name = 'ProtocolError';
  readonly command: string;

  constructor(command: string, message: string) {
    super(`${command}: ${message}`);
    this.command = command;
  }
}

interface Pending {
  readonly command: string;
  /**
   * Lets `forget` find the commands of one target among those of all sessions.
   */
  readonly session: string | undefined;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/**
 * With an `id` it answers a command, without one it reports an event. `sessionId` is absent when
 * the browser itself speaks.
 */
interface Message {
  readonly id?: number;
  readonly method?: EventName;
  readonly params?: unknown;
  readonly result?: unknown;
  readonly error?: { readonly message: string };
  readonly sessionId?: string;
}

export class ProtocolPipe {
  readonly #output: Writable;
  readonly #pending = new Map<number, Pending>();
  readonly #sessions = new Map<string | undefined, ProtocolSession>();
  readonly #report: (fault: unknown) => void;
  /**
   * The pieces of a message whose closing NUL has not arrived yet.
   */
  #rest: Buffer[] = [];
  /**
   * One count serves all sessions, so an answer finds its command by number alone.
   */
  #lastId = 0;
  #open = true;

  /** The browser itself; its other sessions belong to single targets. */
  readonly browser: ProtocolSession;
  readonly closed: Promise<void>;
  #settleClosed: () => void = () => {};

  /** `report` receives errors thrown by event listeners: they must neither vanish nor stop the messages behind them. */
  constructor(input: Readable, output: Writable, report: (fault: unknown) => void) {
    this.#output = output;
    this.#report = report;
    this.closed = new Promise((resolve) => (this.#settleClosed = resolve));
    // Comes after `#report` is set, because `session` hands that on at once.
    this.browser = this.session(undefined);
    input.on('data', (piece: Buffer) => this.#read(piece));
    input.on('close', () => this.#close());
    // A broken pipe shows at the input's end as well, and is dealt with there.
    input.on('error', () => {});
    output.on('error', () => {});
  }

  session(id: string | undefined): ProtocolSession {
    // The same id gives the same object until it is forgotten, so listeners added by different
    // callers meet in one place.
    let session = this.#sessions.get(id);
    if (session === undefined) {
      session = new ProtocolSession(
        (command, parameters) => this.#send(command, parameters, id),
        this.#report,
      );
      this.#sessions.set(id, session);
    }
    return session;
  }

  /** Ends everything that still waits on a target that has gone. */
  forget(id: string): void {
    // Events that still arrive for this id find no session and are dropped.
    this.#sessions.delete(id);
    for (const [number, pending] of this.#pending) {
      if (pending.session !== id) continue;
      this.#pending.delete(number);
      pending.reject(new ProtocolError(pending.command, 'the page has gone'));
    }
  }

  #send(command: string, parameters: unknown, session: string | undefined): Promise<unknown> {
    // After the end nothing would answer, and the promise would stay open for ever.
    if (!this.#open) return Promise.reject(new ProtocolError(command, 'the browser has ended'));
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      // Entered before the write, so that no answer can come ahead of its entry.
      this.#pending.set(id, { command, session, resolve, reject });
      // JSON leaves out an undefined `sessionId`, which addresses the browser itself. It also
      // escapes NUL inside strings, so the raw character can only mean the end of a message.
      this.#output.write(
        `${JSON.stringify({ id, method: command, params: parameters ?? {}, sessionId: session })}\0`,
      );
    });
  }

  /**
   * Pieces follow the pipe, not the messages. From `{"id":1}\0{"id` the first message is handled
   * and `{"id` is kept; when `":2}\0` follows, the two parts are joined into the second message.
   */
  #read(piece: Buffer): void {
    let start = 0;
    for (let end = piece.indexOf(0); end !== -1; end = piece.indexOf(0, start)) {
      this.#rest.push(piece.subarray(start, end));
      // Bytes are joined before they are decoded, since a piece may end in the middle of a UTF-8
      // character.
      const text = this.#rest.length === 1 ? this.#rest[0]! : Buffer.concat(this.#rest);
      this.#rest = [];
      start = end + 1;
      this.#receive(JSON.parse(text.toString('utf8')) as Message);
    }
    // A piece that ends with its NUL leaves nothing over.
    if (start < piece.length) this.#rest.push(piece.subarray(start));
  }

  #receive(message: Message): void {
    if (message.id === undefined) {
      if (message.method !== undefined) {
        this.#sessions.get(message.sessionId)?.receive(message.method, message.params);
      }
      return;
    }
    const pending = this.#pending.get(message.id);
    // The command was forgotten along with its target, and its promise has already been rejected.
    if (pending === undefined) return;
    this.#pending.delete(message.id);
    if (message.error) pending.reject(new ProtocolError(pending.command, message.error.message));
    else pending.resolve(message.result);
  }

  #close(): void {
    if (!this.#open) return;
    // Set ahead of the rejections, so that a command sent in reaction to one is refused at once
    // and not added to the list.
    this.#open = false;
    for (const pending of this.#pending.values()) {
      pending.reject(new ProtocolError(pending.command, 'the browser has ended'));
    }
    this.#pending.clear();
    this.#settleClosed();
  }
}

type Listener = (detail: never) => void;

/** The conversation with one target. Commands take effect in the order in which they are sent. */
export class ProtocolSession {
  readonly #transmit: (command: string, parameters: unknown) => Promise<unknown>;
  readonly #report: (fault: unknown) => void;
  readonly #listeners = new Map<EventName, Set<Listener>>();

  constructor(
    transmit: (command: string, parameters: unknown) => Promise<unknown>,
    report: (fault: unknown) => void,
  ) {
    this.#transmit = transmit;
    this.#report = report;
  }

  /**
   * The rest parameter lets commands without parameters be called with the name alone; `#send`
   * then puts in an empty object.
   */
  send<Name extends CommandName>(command: Name, ...parameters: Parameters<Name>): Promise<Result<Name>> {
    return this.#transmit(command, parameters[0]) as Promise<Result<Name>>;
  }

  /** Sends what needs no answer: it fails only when the target has gone, and then it no longer matters. */
  post<Name extends CommandName>(command: Name, ...parameters: Parameters<Name>): void {
    this.#transmit(command, parameters[0]).catch(() => {});
  }

  on<Name extends EventName>(event: Name, listener: (detail: Detail<Name>) => void): () => void {
    // A new function for each call: a listener added twice is called twice, and each returned
    // function removes only its own entry.
    const call: Listener = (detail) => listener(detail);
    const listeners = this.#listeners.get(event) ?? new Set();
    this.#listeners.set(event, listeners.add(call));
    return () => void listeners.delete(call);
  }

  receive(event: EventName, detail: unknown): void {
    // Goes through a copy, so listeners may add or remove others meanwhile. One removed during an
    // event still receives that event.
    for (const listener of Array.from(this.#listeners.get(event) ?? [])) {
      try {
        listener(detail as never);
      } catch (error) {
        this.#report(error);
      }
    }
  }
}
