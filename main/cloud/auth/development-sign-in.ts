/*
 * Answers a request for a session by signing in with the configured e-mail address and password,
 * without asking anyone.
 */
import type { DevelopmentSignInConfiguration } from '../configuration.ts';
import type { AuthRepository } from './auth-repository.ts';
import type { CloudAuthSession, InteractiveSignInPort } from './cloud-session.ts';

/** Takes the place of the browser in development runs. */
export class DevelopmentPasswordSignInPort implements InteractiveSignInPort {
  readonly #auth: Pick<AuthRepository, 'signInWithPassword'>;
  readonly #configuration: DevelopmentSignInConfiguration;

  constructor(
    auth: Pick<AuthRepository, 'signInWithPassword'>,
    configuration: DevelopmentSignInConfiguration,
  ) {
    this.#auth = auth;
    // A frozen copy, so later changes to the caller's object do not alter the credentials.
    this.#configuration = Object.freeze({ ...configuration });
  }

  async requestSession(
    signal?: AbortSignal,
  ): Promise<{ readonly organizationId: null; readonly session: CloudAuthSession }> {
    const { email, password } = this.#configuration;
    // A password names no organization, hence the null; a failed sign-in rejects, it does not
    // answer null.
    return { organizationId: null, session: await this.#auth.signInWithPassword(email, password, signal) };
  }
}
