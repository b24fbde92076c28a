/*
 * Turns an agent's need for a connector sign-in into a prompt for the member and a promise of the
 * member's choice. ask puts the prompt into the queue, subscribers receive a fresh snapshot when
 * the queue reports a change, and respond settles the prompt with the matching id.
 */
import { randomUUID } from 'node:crypto';
import { PromptQueue } from './prompt-queue.ts';

interface ConnectorAuthenticationPrompt {
  readonly id: string;
  readonly name: string;
  readonly reason?: 'connection_required' | 'reauthentication_required';
  readonly faviconUrl: string | null;
  /** The sign-in is under way in the browser. */
  readonly waiting: boolean;
  /** The last attempt did not connect. */
  readonly retry: boolean;
  readonly browserRequestedAt?: number;
}

interface ConnectorAuthenticationSnapshot {
  readonly revision: number;
  readonly prompt: ConnectorAuthenticationPrompt | null;
}

type ConnectorAuthenticationChoice = 'authenticate' | 'check' | 'cancel';

interface ConnectorAuthenticationResponse {
  readonly id: string;
  readonly choice: ConnectorAuthenticationChoice;
}

interface ConnectorAuthenticationInput extends Omit<ConnectorAuthenticationPrompt, 'id' | 'faviconUrl'> {
  readonly faviconUrl?: string | null;
  readonly signal: AbortSignal;
}

/** Asks the member to sign in to the connectors that agents need. */
export class ConnectorAuthenticationPrompts {
  readonly #queue = new PromptQueue<ConnectorAuthenticationPrompt, ConnectorAuthenticationChoice>();

  snapshot(): ConnectorAuthenticationSnapshot {
    return { revision: this.#queue.revision, prompt: this.#queue.shown };
  }

  subscribe(listener: (snapshot: ConnectorAuthenticationSnapshot) => void): () => void {
    return this.#queue.subscribe(() => listener(this.snapshot()));
  }

  ask({
    signal,
    faviconUrl = null,
    ...fields
  }: ConnectorAuthenticationInput): Promise<ConnectorAuthenticationChoice> {
    // The signal is taken out beforehand, so it does not end up in the snapshot. A missing icon
    // becomes null.
    const prompt = { ...fields, id: randomUUID(), faviconUrl };
    return this.#queue.ask(prompt, signal, () => new Error('Connector authentication cancelled.'));
  }

  respond({ id, choice }: ConnectorAuthenticationResponse): void {
    // An answer to a prompt that the queue no longer finds, such as a late click, is ignored.
    this.#queue.find(id)?.settle(choice);
  }
}
