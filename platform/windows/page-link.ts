/*
 * Receives the pieces that the bridge sends through a binding, joins and decodes them, and passes
 * them to the owner's answer or hear; answers and pushes go back as calls of fromHost in the
 * bridge's world. The browser's context events drive the state: a map of the live contexts and the
 * current one among them. A push goes to the current document, an answer to the one that asked.
 */
import { Buffer } from 'node:buffer';
import { messageOf } from '../../main/contracts/values/errors.ts';
import type { PageTarget } from '../chromium/page-targets.ts';
import { cutMessage, MessageJoiner, type FromPage, type ToPage } from '../page/messages.ts';
import { decode, encode } from '../page/values.ts';
import type { Frame } from '../ports.ts';

const BINDING = 'toHost';
export const BRIDGE_WORLD = 'bridge';

/**
 * The offset and length matter, as an array may show only part of its buffer: 3 bytes of a buffer
 * of 300 must not send all 300.
 */
const toBase64 = (bytes: Uint8Array) =>
  Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64');
const toBytes = (text: string) => new Uint8Array(Buffer.from(text, 'base64'));

/** One document's bridge. The browser uses context numbers again, so answers go to the unique one. */
interface BridgeContext {
  readonly uniqueId: string;
  readonly frame: Frame;
  /**
   * Belongs to one document, so pieces of a message cut off by a navigation never mix with those
   * of the next document.
   */
  readonly joiner: MessageJoiner;
}

interface LinkOptions {
  readonly target: PageTarget;
  readonly mainFrame: () => Frame;
  readonly answer: (
    kind: 'ask' | 'request',
    frame: Frame,
    name: string,
    values: unknown[],
  ) => Promise<unknown>;
  readonly hear: (kind: 'tell' | 'report', frame: Frame, name: string, values: unknown[]) => void;
}

/** Carries messages between this process and the bridge of the page's present document. */
export class PageLink {
  readonly #options: LinkOptions;
  readonly #contexts = new Map<number, BridgeContext>();
  #current: BridgeContext | null = null;

  constructor(options: LinkOptions) {
    this.#options = options;
    const { id, session } = options.target;
    session.post('Runtime.addBinding', { name: BINDING, executionContextName: BRIDGE_WORLD });
    session.on('Runtime.executionContextCreated', ({ context }) => {
      // Frames inside the page have this world too, but no part of the bridge.
      if (context.name !== BRIDGE_WORLD || context.auxData?.frameId !== id) return;
      const { uniqueId } = context;
      this.#current = { uniqueId, frame: options.mainFrame(), joiner: new MessageJoiner() };
      this.#contexts.set(context.id, this.#current);
    });
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      // The next document's context may exist before the old one is destroyed; the comparison
      // keeps the new one current then, and must come before the delete.
      if (this.#contexts.get(executionContextId) === this.#current) this.#current = null;
      this.#contexts.delete(executionContextId);
    });
    session.on('Runtime.executionContextsCleared', () => this.clear());
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      const context = this.#contexts.get(executionContextId);
      const text = name === BINDING ? context?.joiner.add(payload) : null;
      // Until the last piece has come there is no text, and nothing is passed on.
      if (context && typeof text === 'string') this.#receive(context, text);
    });
  }

  /** The number by which the browser knows the bridge's world now, or null between two documents. */
  get contextId(): string | null {
    return this.#current?.uniqueId ?? null;
  }

  has(executionContextId: number | undefined): boolean {
    return executionContextId !== undefined && this.#contexts.has(executionContextId);
  }

  clear(): void {
    this.#contexts.clear();
    this.#current = null;
  }

  push(name: string, value: unknown): void {
    const encoded = encode(value, toBase64);
    // Between two documents the message is dropped, not kept for the next one.
    if (this.#current !== null) this.#send(this.#current, ['push', name, encoded]);
  }

  #receive(context: BridgeContext, text: string): void {
    const message = JSON.parse(text) as FromPage;
    const { answer, hear } = this.#options;
    // Three parts mean that no answer is expected; a fourth, the call number, ties an answer to
    // its question.
    if (message.length === 3) {
      const [kind, name, values] = message;
      hear(kind, context.frame, name, decode(values, toBytes) as unknown[]);
      return;
    }
    const [kind, call, name, values] = message;
    // The catch follows the then, so a value that cannot be encoded reaches the page as a failure
    // too, instead of leaving its call open.
    answer(kind, context.frame, name, decode(values, toBytes) as unknown[])
      .then((value) => this.#send(context, ['answer', call, encode(value, toBase64)]))
      .catch((error: unknown) => {
        this.#send(context, ['failure', call, messageOf(error)]);
      });
  }

  #send({ uniqueId }: BridgeContext, message: ToPage): void {
    // The message is JSON already; each piece is quoted once more to stand as a string literal in
    // the script.
    cutMessage(JSON.stringify(message), (piece) => {
      this.#options.target.session.post('Runtime.evaluate', {
        expression: `fromHost(${JSON.stringify(piece)})`,
        uniqueContextId: uniqueId,
      });
    });
  }
}
