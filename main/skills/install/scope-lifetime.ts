/*
 * Follows the member's session and ties one abort signal to each scope. Work started under a scope
 * holds its signal, while new work reads `signal` again and checks its own scope with
 * `assertScope`.
 */
import { signedInScope, type MemberSession } from '../../cloud/session.ts';
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { guardScope } from '../../local-data/member-guard.ts';
import { DesktopSkillPackageResolverError } from './failure.ts';

/** A signal that aborts when the member signs out or moves to another organization, and then a new one. */
export class SkillPackageScopeLifetime {
  readonly #unsubscribe: () => void;
  #scope: LocalDataScope | null;
  #current = new AbortController();

  constructor(session: MemberSession) {
    this.#scope = signedInScope(session.snapshot);
    this.#unsubscribe = session.subscribe((snapshot) => {
      const scope = signedInScope(snapshot);
      // Session updates that leave the scope as it was must not abort running work.
      if (scopesEqual(scope, this.#scope)) return;
      // Abort listeners run synchronously, so the new scope and controller are in place before the
      // old one ends.
      const ended = this.#current;
      this.#scope = scope;
      this.#current = new AbortController();
      ended.abort(new DOMException('The active skill scope changed.', 'AbortError'));
    });
  }

  get signal(): AbortSignal {
    return this.#current.signal;
  }

  assertScope(scope: LocalDataScope): void {
    const refusal = () => new DesktopSkillPackageResolverError('authentication_unavailable');
    guardScope(scope, () => this.#scope, refusal).check();
  }

  /**
   * The aborted controller stays current, so later requests are refused.
   */
  dispose(): void {
    this.#unsubscribe();
    this.#current.abort(new DOMException('Skill resolution stopped.', 'AbortError'));
  }
}
