import { CapabilityFailure } from '../../../contracts/agents/failures.ts';
import { SharedRuns } from '../../../support/shared-runs.ts';
import {
  credentialKind,
  type CredentialScope,
  type LocalConnectorBinding,
  type LocalConnectorCredential,
  type LocalConnectorEngine,
} from '../../local.ts';

export interface CredentialPrompt {
  readonly name: string;
  readonly kind: LocalConnectorCredential['kind'];
  /** "update" is requested by the member. */
  readonly reason: 'missing' | 'rejected' | 'update';
  /** Aborts when the prompt is withdrawn. */
  readonly signal: AbortSignal;
  readonly save: (credential: LocalConnectorCredential) => Promise<void>;
}

/** Returns true once a credential was saved, false when the member cancels. */
type AskForCredential = (prompt: CredentialPrompt) => Promise<boolean>;

type Credentials = Pick<LocalConnectorEngine, 'needsCredentials' | 'saveCredentials'>;

interface Account {
  readonly prompts: SharedRuns<void>;
  /** How often each connector's credential was saved. */
  readonly saves: Map<string, number>;
}

/** Asks the member for their login to a connector on this computer: one prompt, however many calls wait for it. */
export class LocalConnectorAuthentication {
  readonly #engine: Credentials;
  readonly #isSignedIn: (userId: string) => boolean;
  readonly #accounts = new Map<string, Account>();
  #ask: AskForCredential | undefined;

  constructor(engine: Credentials, isSignedIn: (userId: string) => boolean) {
    this.#engine = engine;
    this.#isSignedIn = isSignedIn;
  }

  setPrompt(ask: AskForCredential): void {
    this.#ask = ask;
  }

  cancelAccount(userId: string): void {
    this.#accounts.get(userId)?.prompts.abortAll(new Error('signed_out'));
    this.#accounts.delete(userId);
  }

  /** Resolves when there is nothing to ask, or the member has saved a credential. */
  async ensure(
    scope: CredentialScope,
    { server, toolset }: LocalConnectorBinding,
    signal: AbortSignal | undefined,
    reason: CredentialPrompt['reason'],
  ): Promise<void> {
    signal?.throwIfAborted();
    const kind = credentialKind(toolset.authentication.kind);
    if (!kind || server.sharedLogin) return;
    if (reason === 'missing' && !(await this.#engine.needsCredentials(scope, server, toolset))) return;
    const ask = this.#ask;
    if (!ask) throw new CapabilityFailure('authentication_required');
    // Whoever came next would type their own login, and it would be kept as this member's.
    if (!this.#isSignedIn(scope.userId)) throw new Error('signed_out');
    const { prompts, saves } = this.#account(scope);
    const key = keyOf(scope, server.id);
    const save = async (credential: LocalConnectorCredential) => {
      await this.#engine.saveCredentials(scope, server.id, credential);
      saves.set(key, (saves.get(key) ?? 0) + 1);
    };
    const prompt = async (withdrawn: AbortSignal) => {
      const saved = await ask({ name: server.displayName, kind, reason, signal: withdrawn, save });
      if (!saved) throw new CapabilityFailure('authentication_cancelled');
    };
    await prompts.join(key, prompt, signal);
  }

  /** A call that was refused for its login has not run: the member is asked, and it is sent once more. */
  async executeWithLocalCredentials<Value>(
    scope: CredentialScope,
    target: LocalConnectorBinding,
    signal: AbortSignal,
    execute: () => Promise<Value>,
  ): Promise<Value> {
    const { saves } = this.#account(scope);
    const key = keyOf(scope, target.server.id);
    const savesBefore = saves.get(key);
    try {
      return await execute();
    } catch (error) {
      const code = error instanceof CapabilityFailure ? error.code : undefined;
      if (code !== 'authentication_required' && code !== 'reauthentication_required') throw error;
      // Otherwise it was the old login that was refused, and the new one is typed in already.
      if (saves.get(key) === savesBefore) {
        await this.ensure(scope, target, signal, code === 'authentication_required' ? 'missing' : 'rejected');
      }
    }
    return execute();
  }

  #account({ userId }: CredentialScope): Account {
    const account = this.#accounts.get(userId) ?? { prompts: new SharedRuns(), saves: new Map() };
    this.#accounts.set(userId, account);
    return account;
  }
}

const keyOf = ({ organizationId }: CredentialScope, connectorId: string) =>
  `${organizationId}/${connectorId}`;
