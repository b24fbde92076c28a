import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { DesktopLocalDataRuntimeError } from './errors.ts';

/** Stops what runs for a scope as soon as it is to be closed, so that closing need not wait for a long download. */
export class ScopeLifetimes {
  /** Of the scope that is open and of those about to be. */
  readonly #lifetimes = new Set<{ readonly scope: LocalDataScope; readonly closing: AbortController }>();

  /** Fires when the scope's present lifetime ends. */
  of(scope: LocalDataScope): AbortSignal {
    const known = [...this.#lifetimes].find((lifetime) => scopesEqual(lifetime.scope, scope));
    const lifetime = known ?? { scope, closing: new AbortController() };
    this.#lifetimes.add(lifetime);
    return lifetime.closing.signal;
  }

  end(concerns: (scope: LocalDataScope) => boolean): void {
    for (const lifetime of this.#lifetimes) {
      if (!concerns(lifetime.scope)) continue;
      lifetime.closing.abort(new DesktopLocalDataRuntimeError('not_active'));
      this.#lifetimes.delete(lifetime);
    }
  }
}
