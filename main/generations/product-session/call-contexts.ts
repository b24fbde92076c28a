import { ProductMcpApplicationError, refusal } from '../../product-tools/errors.ts';
import type { Clock } from '../../support/clock.ts';
import { OneUseTokens } from './one-use-tokens.ts';

const MAX_CALL_CONTEXTS = 1024;

/** Throws unless the chat is bound to the organization and active. */
export type ChatValidator = (sessionId: string, signal: AbortSignal) => Promise<void> | void;

/** All chats share one bearer, so each call proves its chat with a context that the engine plugin fetched for it. */
export class ProductCallContexts {
  readonly #validate: ChatValidator;
  readonly #tokens: OneUseTokens<string>;
  readonly #closed: AbortSignal;

  constructor(validate: ChatValidator, now: Clock, closed: AbortSignal) {
    this.#validate = validate;
    this.#tokens = new OneUseTokens(MAX_CALL_CONTEXTS, now);
    this.#closed = closed;
  }

  async issue(sessionId: string, toolName: string, input: unknown, signal: AbortSignal): Promise<string> {
    await this.#validateWhileOpen(sessionId, signal);
    return this.#tokens.issue([toolName, input], sessionId);
  }

  async resolve(context: unknown, toolName: string, input: unknown, signal: AbortSignal): Promise<string> {
    const sessionId = this.#tokens.take(context, [toolName, input]);
    if (sessionId === undefined) throw refusal('unauthenticated', 'native_call_context_unavailable');
    await this.#validateWhileOpen(sessionId, signal);
    return sessionId;
  }

  async #validateWhileOpen(sessionId: string, signal: AbortSignal): Promise<void> {
    if (!this.#closed.aborted) await this.#validate(sessionId, signal);
    signal.throwIfAborted();
    if (this.#closed.aborted) throw new ProductMcpApplicationError('unauthenticated');
  }
}
