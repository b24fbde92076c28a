import { randomUUID } from 'node:crypto';
import { cutWhole } from '../../contracts/values/text.ts';
import type { LocalConnectorCredentialResponse } from '../../contracts/ipc/connector-credentials.ts';
import { PromptQueue } from './prompt-queue.ts';

const MAX_NAME_LENGTH = 500;

type LocalCredentialKind = 'token' | 'basic' | 'windows';

interface LocalCredentialPrompt {
  readonly id: string;
  readonly name: string;
  readonly kind: LocalCredentialKind;
  readonly reason: 'missing' | 'rejected' | 'update';
}

/** The service refused the login that the organization shares: only an administrator can mend that. */
interface SharedLoginNotice {
  readonly id: string;
  readonly kind: 'shared_login_rejected';
  readonly name: string;
}

interface LocalCredentialSnapshot {
  readonly revision: number;
  readonly prompt: LocalCredentialPrompt | null;
  readonly notice: SharedLoginNotice | null;
}

type LocalConnectorCredential =
  | { readonly kind: 'token'; readonly token: string }
  | { readonly kind: 'basic' | 'windows'; readonly username: string; readonly password: string };

interface LocalCredentialInput extends Omit<LocalCredentialPrompt, 'id'> {
  readonly signal: AbortSignal;
  readonly save: (credential: LocalConnectorCredential) => Promise<unknown>;
}

/** Asks the member for the credentials of connectors that run on this computer. */
export class LocalConnectorCredentialPrompts {
  readonly #queue = new PromptQueue<LocalCredentialPrompt, boolean>();
  readonly #saves = new Map<string, LocalCredentialInput['save']>();
  /** The prompt whose credential is being saved: a double click saves once. */
  #saving: string | null = null;
  #notice: SharedLoginNotice | null = null;

  snapshot(): LocalCredentialSnapshot {
    return { revision: this.#queue.revision, prompt: this.#queue.shown, notice: this.#notice };
  }

  subscribe(listener: (snapshot: LocalCredentialSnapshot) => void): () => void {
    return this.#queue.subscribe(() => listener(this.snapshot()));
  }

  /** Returns whether a credential was saved. */
  async ask({ signal, save, ...fields }: LocalCredentialInput): Promise<boolean> {
    const id = randomUUID();
    this.#saves.set(id, save);
    try {
      return await this.#queue.ask({ ...fields, id }, signal, (reason) =>
        reason instanceof Error ? reason : new Error('aborted'),
      );
    } finally {
      this.#saves.delete(id);
    }
  }

  /** Fails when the answer is no credential of that kind or cannot be saved; the prompt then stays. */
  async respond(response: LocalConnectorCredentialResponse): Promise<void> {
    const { id } = response;
    const open = this.#queue.find(id);
    if (!open || this.#saving === id) return;
    if (response.choice === 'cancel') return open.settle(false);
    const credential = credentialFor(open.prompt.kind, response);
    this.#saving = id;
    try {
      await this.#saves.get(id)?.(credential);
    } finally {
      // Withdrawn while it was saved, it may have made way for the next one.
      if (this.#saving === id) this.#saving = null;
    }
    open.settle(true);
  }

  notifySharedLoginRejected({ name: given }: { readonly name: string }): void {
    const name = cutWhole(given.trim(), MAX_NAME_LENGTH);
    if (name === '') return;
    this.#notice = { id: randomUUID(), kind: 'shared_login_rejected', name };
    this.#queue.publish();
  }
}

type SavedResponse = Exclude<LocalConnectorCredentialResponse, { readonly choice: 'cancel' }>;

function credentialFor(kind: LocalCredentialKind, response: SavedResponse): LocalConnectorCredential {
  if ('token' in response) {
    if (kind === 'token') return { kind, token: response.token };
  } else if (kind !== 'token') {
    const { username, password } = response;
    // Basic authentication joins the two with a colon.
    if (kind === 'windows' || !username.includes(':')) return { kind, username, password };
  }
  throw new Error('Invalid local connector credential');
}
