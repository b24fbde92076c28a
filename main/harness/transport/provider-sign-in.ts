/*
 * Signs a provider account in and out through the engine, for one fixed provider and sign-in
 * method. The public methods go through a common runner, which refuses other providers or methods
 * before contacting the engine, reports failures and converts them. Authorizing first reads the
 * account, so the engine must list the expected method before a sign-in address is requested; the
 * callback is a separate later call.
 */
import { z } from 'zod';
import {
  observeOpenCodeFailure,
  OpenCodeTransportError,
  type FailureObserver,
} from '../../contracts/harness/failures.ts';
import { EngineClient, engineConnectionSchema, type EngineConnection } from './engine-client.ts';

const PROVIDER_ID = 'openai';
/**
 * A zero-based index, so it picks the second entry in the provider's list of methods.
 */
const METHOD_INDEX = 1;

const ProviderAuthClientOptionsSchema = engineConnectionSchema();
/**
 * Only an OAuth method with a label of 1 to 160 characters passes; another kind at that index
 * makes the account call fail.
 */
const MethodSchema = z.object({ type: z.literal('oauth'), label: z.string().min(1).max(160) });
const ProviderAuthorizationSchema = z
  .object({ instructions: z.string().max(4096), method: z.literal('auto'), url: z.url().max(4096) })
  .readonly();

export interface ProviderAccount {
  readonly connected: boolean;
  readonly label: string;
  readonly methodIndex: number;
  readonly providerId: string;
}

interface ProviderAuthClientOptions extends EngineConnection {
  readonly onFailure?: FailureObserver | undefined;
}

/**
 * The failure observer is split off first, so that only connection settings reach the schema.
 * Invalid settings throw here, before a client exists.
 */
export function createOpenCodeProviderAuthClient({ onFailure, ...connection }: ProviderAuthClientOptions) {
  return new OpenCodeProviderAuthClient(
    new EngineClient(ProviderAuthClientOptionsSchema.parse(connection)),
    onFailure,
  );
}

/** Connects the member's own provider account to the engine. Every failure is "unavailable". */
export class OpenCodeProviderAuthClient {
  readonly #engine: EngineClient;
  readonly #onFailure: FailureObserver | undefined;

  constructor(engine: EngineClient, onFailure: FailureObserver | undefined) {
    this.#engine = engine;
    this.#onFailure = onFailure;
  }

  account(providerId: string, methodIndex: number): Promise<ProviderAccount> {
    return this.#run('account', providerId, methodIndex, async () => {
      // Both questions are asked at once, and either failing fails the whole call.
      const [{ connected }, methods] = await Promise.all([
        this.#engine.call('provider.list', {}),
        this.#engine.call('provider.auth', {}),
      ]);
      // A missing provider or index gives undefined, which the schema rejects, so a missing method
      // ends as 'unavailable'.
      const { label } = MethodSchema.parse(methods[providerId]?.[methodIndex]);
      return Object.freeze({ connected: connected.includes(providerId), label, methodIndex, providerId });
    });
  }

  async authorize(providerID: string, method: number): Promise<z.infer<typeof ProviderAuthorizationSchema>> {
    // Acts as a check; its result is not used. A failure here is reported as 'account', not
    // 'authorize', because it has its own run.
    await this.account(providerID, method);
    // The answer is parsed inside the run, so a malformed one is reported and converted like a
    // failed call.
    return this.#run('authorize', providerID, method, async () =>
      ProviderAuthorizationSchema.parse(
        await this.#engine.call('provider.oauth.authorize', { providerID, method, inputs: {} }),
      ),
    );
  }

  /** Resolves when the member has finished in the browser. */
  async callback(providerID: string, method: number): Promise<void> {
    await this.#run('callback', providerID, method, () =>
      this.#engine.call('provider.oauth.callback', { providerID, method }),
    );
  }

  async remove(providerID: string): Promise<void> {
    // Removal takes no method from its caller; the fixed index is passed to satisfy the check in
    // the runner.
    await this.#run('remove', providerID, METHOD_INDEX, () =>
      this.#engine.call('auth.remove', { providerID }),
    );
  }

  async #run<Value>(
    operation: string,
    providerId: string,
    methodIndex: number,
    work: () => Promise<Value>,
  ): Promise<Value> {
    try {
      // Thrown inside the try, so a refused provider or method is observed as well.
      if (providerId !== PROVIDER_ID || methodIndex !== METHOD_INDEX)
        throw new OpenCodeTransportError('unavailable');
      return await work();
    } catch (error) {
      // The observer receives the original error. The caller gets an existing transport error
      // unchanged, and 'unavailable' for anything else, such as a schema error.
      observeOpenCodeFailure(this.#onFailure, operation, error);
      throw error instanceof OpenCodeTransportError ? error : new OpenCodeTransportError('unavailable');
    }
  }
}
