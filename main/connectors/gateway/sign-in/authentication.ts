import { CapabilityFailure } from '../../../contracts/agents/failures.ts';
import type { LocalDataScope } from '../../../contracts/cloud/local-data.ts';
import { BoundedMap } from '../../../contracts/values/recent-map.ts';
import { systemClock, type Clock } from '../../../support/clock.ts';
import { emitOperationDiagnostic } from '../../../support/request-diagnostics.ts';
import { SharedRuns } from '../../../support/shared-runs.ts';
import { raceSignal } from '../../../support/wait.ts';
import { SignInRun, usesBrowserSignIn, type AskToSignIn, type SignInEntry, type SignInPorts } from './run.ts';

const MAX_PENDING = 16;
const MAX_REMEMBERED = 256;

/** How long agents do not bring the prompt back after it ended in this way. */
const COOL_DOWN_MS = { authentication_cancelled: 300_000, connector_verification_failed: 30_000 } as const;
type CoolDownCode = keyof typeof COOL_DOWN_MS;

export interface ConnectorAuthenticationOptions extends SignInPorts {
  /** Returns a text that changes whenever the member's access may have. */
  readonly authority?: (scope: LocalDataScope, signal: AbortSignal) => Promise<string>;
}

interface Intent {
  /** The gateway has refused the connection, whatever the catalogue says of it. */
  force: boolean;
  /** The member asked for it, so no cool-down applies. */
  explicit: boolean;
}

interface Subject {
  readonly key: string;
  readonly scope: LocalDataScope;
  readonly connectorId: string;
  readonly intent: Intent;
}

/** Makes sure that the member's own connection to a cloud connector works, and asks for a sign-in when it does not. */
export class ConnectorAuthentication {
  readonly #options: ConnectorAuthenticationOptions;
  readonly #now: Clock;
  readonly #runs = new SharedRuns<boolean>();
  readonly #intents = new Map<string, Intent>();
  readonly #coolDowns = new BoundedMap<string, { from: number; until: number; code: CoolDownCode }>(
    MAX_REMEMBERED,
  );
  /** Spares a call the catalogue while the member's access is unchanged. */
  readonly #settled = new BoundedMap<string, { authority: string; entry: SignInEntry }>(MAX_REMEMBERED);
  #prompt: AskToSignIn | undefined;
  #closed = false;

  constructor(options: ConnectorAuthenticationOptions) {
    this.#options = options;
    this.#now = options.now ?? systemClock;
  }

  setPrompt(prompt: AskToSignIn): void {
    this.#prompt = prompt;
  }

  /** True after a sign-in; false when none was needed. All callers for one connector share one prompt. */
  async ensure(
    scope: LocalDataScope,
    connectorId: string,
    signal: AbortSignal,
    { force = false, explicit = false }: Partial<Intent> = {},
  ): Promise<boolean> {
    signal.throwIfAborted();
    if (this.#closed) throw cancelled();
    this.#options.assertScope(scope);
    const key = keyOf(scope, connectorId);
    const shared = this.#runs.has(key) ? this.#intents.get(key) : undefined;
    if (!shared && this.#intents.size >= MAX_PENDING) throw new CapabilityFailure('limit_exceeded');
    const intent = shared ?? { force, explicit };
    intent.force ||= force;
    intent.explicit ||= explicit;
    const signedIn = await this.#runs
      .join(key, (stopped) => this.#run({ key, scope, connectorId, intent }, stopped), signal)
      .catch((error: unknown) => {
        throw signal.aborted ? cancelled() : error;
      });
    signal.throwIfAborted();
    this.#options.assertScope(scope);
    return signedIn;
  }

  /** The member has written to an agent, which asks for the connector: a cool-down from before that ends. */
  askAgain(scope: LocalDataScope, connectorId: string, writtenAt: number): void {
    const key = keyOf(scope, connectorId);
    const coolDown = this.#coolDowns.get(key);
    if (coolDown && coolDown.from < writtenAt) this.#coolDowns.delete(key);
  }

  close(): void {
    this.#closed = true;
    this.#runs.abortAll(cancelled());
    this.#coolDowns.clear();
    this.#settled.clear();
  }

  async #run(subject: Subject, signal: AbortSignal): Promise<boolean> {
    const { key, intent } = subject;
    this.#intents.set(key, intent);
    try {
      const signedIn = await raceSignal(this.#signIn(subject, signal), signal);
      this.#coolDowns.delete(key);
      return signedIn;
    } finally {
      if (this.#intents.get(key) === intent) this.#intents.delete(key);
    }
  }

  async #signIn({ key, scope, connectorId, intent }: Subject, signal: AbortSignal): Promise<boolean> {
    const options = this.#options;
    const authority = await options.authority?.(scope, signal).catch(() => undefined);
    signal.throwIfAborted();
    options.assertScope(scope);
    const settled = this.#settled.get(key);
    this.#settled.delete(key);
    const entry =
      settled && settled.authority === authority
        ? settled.entry
        : await options.read(scope, connectorId, signal);
    const run = new SignInRun(options, { scope, entry, intent, signal });
    if (!usesBrowserSignIn(entry) || (await run.isReady())) {
      if (authority !== undefined) this.#settled.set(key, { authority, entry: run.entry });
      return false;
    }
    if (!intent.explicit) this.#assertNoCoolDown(key);
    if (!this.#prompt) throw new CapabilityFailure('authentication_required');
    try {
      await run.prompt(this.#prompt);
      return true;
    } catch (error) {
      if (!signal.aborted && error instanceof CapabilityFailure && startsCoolDown(error.code)) {
        const from = this.#now();
        this.#coolDowns.set(key, { from, until: from + COOL_DOWN_MS[error.code], code: error.code });
      }
      throw error;
    }
  }

  #assertNoCoolDown(key: string): void {
    const coolDown = this.#coolDowns.get(key);
    const now = this.#now();
    // One that is yet to begin is from before the computer's clock was set back.
    if (!coolDown || now < coolDown.from || now >= coolDown.until) return;
    emitOperationDiagnostic(this.#options.onDiagnostic, {
      level: 'info',
      component: 'connector-auth',
      code: 'reconnect.suppressed',
      attributes: { cause: coolDown.code, retryAfterMs: coolDown.until - now },
    });
    throw new CapabilityFailure(coolDown.code);
  }
}

const keyOf = ({ organizationId, accountId }: LocalDataScope, connectorId: string) =>
  JSON.stringify([organizationId, accountId, connectorId]);

const cancelled = () => new CapabilityFailure('authentication_cancelled');

function startsCoolDown(code: string): code is CoolDownCode {
  return Object.hasOwn(COOL_DOWN_MS, code);
}
