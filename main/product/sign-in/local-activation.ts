import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { AUTH_REQUIRED } from '../../contracts/product/messages.ts';
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { DesktopSessionSnapshot } from '../../cloud/session.ts';
import { activeScope } from '../context/active-scope.ts';
import { settlesWithin } from '../../support/wait.ts';
import { openScope, type ProductLocalData } from '../context/local-data.ts';

const NEVER = new AbortController().signal;
/** What a small organization needs for its first load. That of a large one takes minutes, and shows in the window. */
const FIRST_LOAD_PATIENCE_MS = 5_000;

/** Opens the local data of the organization that the member works in. What another one left open is removed first. */
export class LocalActivation {
  readonly #localData: ProductLocalData;
  #running: { readonly scope: LocalDataScope; readonly done: Promise<void> } | null = null;

  constructor(localData: ProductLocalData) {
    this.#localData = localData;
  }

  async open(session: DesktopSessionSnapshot): Promise<void> {
    const scope = activeScope(session);
    if (!scope) throw new ProductBoundaryError('auth_expired', AUTH_REQUIRED);
    if (scopesEqual(openScope(this.#localData), scope)) return;
    const running =
      this.#running && scopesEqual(this.#running.scope, scope)
        ? this.#running
        : { scope, done: this.#activate(scope) };
    this.#running = running;
    try {
      await running.done;
    } finally {
      if (this.#running === running) this.#running = null;
    }
  }

  async #activate(scope: LocalDataScope): Promise<void> {
    const open = openScope(this.#localData);
    if (open) await this.#localData.purgeOrganization(open);
    // The runtime publishes what went wrong, and the member may work with what it has.
    const activation = this.#localData.activate(scope, NEVER);
    while (!(await settlesWithin(activation, FIRST_LOAD_PATIENCE_MS))) {
      if (scopesEqual(openScope(this.#localData), scope)) return;
    }
  }
}
