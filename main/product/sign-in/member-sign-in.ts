import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { PRODUCT_DATA_UNAVAILABLE } from '../../contracts/product/messages.ts';
import type { ProductResult } from '../../contracts/product/result.ts';
import type {
  DesktopSessionController,
  DesktopSessionResult,
  DesktopSessionSnapshot,
} from '../../cloud/session.ts';
import type { AuthCommandResult } from '../../contracts/product-api/auth/results.ts';
import type { AuthState } from '../../contracts/product-api/auth/state.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { raceSignal } from '../../support/wait.ts';
import type { CloudProductContext } from '../context/context.ts';
import { openScope, type ProductLocalData } from '../context/local-data.ts';
import { LocalActivation } from './local-activation.ts';
import { SIGN_IN_UNAVAILABLE, localObstacle, signedInState } from './sign-in-state.ts';

const VALIDATION_MILLISECONDS = 30_000;
const USAGE_DELIVERY_MILLISECONDS = 3_000;

interface MemberSignInOptions {
  readonly context: CloudProductContext;
  readonly localData: ProductLocalData;
  readonly session: DesktopSessionController;
}

/** Signing in and out and choosing an organization, each with the local data that goes with it. */
export class MemberSignIn {
  readonly #context: CloudProductContext;
  readonly #localData: ProductLocalData;
  readonly #session: DesktopSessionController;
  readonly #activation: LocalActivation;
  #selection: Promise<unknown> = Promise.resolve();

  constructor({ context, localData, session }: MemberSignInOptions) {
    this.#context = context;
    this.#localData = localData;
    this.#session = session;
    this.#activation = new LocalActivation(localData);
  }

  /** Never fails: whatever goes wrong is itself a state that the window shows. */
  async loadAuthState(): Promise<AuthState> {
    try {
      return (await this.#session.checkSignupVerification()) ?? (await this.#loadState());
    } catch {
      return SIGN_IN_UNAVAILABLE;
    }
  }

  signIn(): Promise<ProductResult<null>> {
    return this.#context.run(async () => {
      const { snapshot } = accepted(await this.#session.signIn());
      if (snapshot.phase === 'authenticated' && snapshot.selectedOrganizationId !== null) {
        await this.#activation.open(snapshot);
      }
      return null;
    });
  }

  signInWithPassword(email: string, password: string): Promise<AuthCommandResult> {
    this.#context.people.clear();
    return this.#session.signInWithPassword(email, password);
  }

  signOut(): Promise<ProductResult<null>> {
    const accountId = this.#session.snapshot.user?.id ?? openScope(this.#localData)?.accountId;
    return this.#context.run(async () => {
      await this.#deliverUsage();
      const result = await this.#session.signOut();
      const purged = accountId === undefined || (await settles(this.#localData.purgeAccount(accountId)));
      this.#context.people.clear();
      if (!purged) throw new ProductBoundaryError('unavailable', PRODUCT_DATA_UNAVAILABLE, true);
      accepted(result);
      return null;
    });
  }

  selectOrganization(organizationId: string): Promise<ProductResult<null>> {
    const selection = this.#context.run(async () => {
      const { phase, user, organizations, selectedOrganizationId } = this.#session.snapshot;
      if (phase !== 'authenticated' || !user || !organizations.some(({ id }) => id === organizationId)) {
        throw new ProductBoundaryError('forbidden', 'Organization access is not authorized.');
      }
      if (selectedOrganizationId !== organizationId) await this.#deliverUsage();
      // Only a choice that was accepted may cost the member the data of the organization they leave.
      const { snapshot } = accepted(await this.#session.selectOrganization(organizationId));
      await this.#activation.open(snapshot);
      this.#context.people.clear();
      return null;
    });
    this.#selection = settles(selection);
    return selection;
  }

  /** Opens saved data before a window asks for it. What goes wrong shows once one does. */
  async prepareLocalData(): Promise<void> {
    const { snapshot } = this.#session;
    const { phase, validation, organizations, selectedOrganizationId } = snapshot;
    if (phase !== 'authenticated' || validation !== undefined) return;
    if (!organizations.some(({ id }) => id === selectedOrganizationId)) return;
    await settles(this.#activation.open(snapshot));
  }

  async #loadState(): Promise<AuthState> {
    const hasOtherAccess = await this.#session.hasOtherAccess();
    // A switch that began meanwhile is removing the data of the organization that the snapshot still names.
    await this.#selection;
    let session = this.#session.snapshot;
    if (session.phase === 'not_restored') session = (await this.#session.restore()).snapshot;
    else if (session.phase === 'failed' || session.validation === 'unavailable') {
      session = await this.#revalidate();
    }
    // An invitation may have been accepted elsewhere meanwhile, or the member removed from an organization.
    if (session.phase === 'authenticated' && (hasOtherAccess || session.pendingInvitations.length > 0)) {
      session = await this.#revalidate();
    }
    const { phase, errorCode } = session;
    if (phase === 'authenticated') return this.#signedIn(session);
    if (phase !== 'signed_out' && phase !== 'failed') return { kind: 'loading' };
    // A failed sign-in alone says nothing against the saved data.
    if (phase === 'failed' && errorCode !== 'session_invalid') return SIGN_IN_UNAVAILABLE;
    await this.#purgeDetached();
    if (phase === 'signed_out') return { kind: 'signed_out' };
    return { kind: 'expired', message: 'Your session expired. Sign in again.' };
  }

  async #signedIn(session: DesktopSessionSnapshot): Promise<AuthState> {
    const state = signedInState(session);
    const open = openScope(this.#localData);
    if (state.kind === 'ready') {
      await this.#activation.open(session);
      return localObstacle(this.#localData) ?? state;
    }
    if (state.kind === 'suspended') await this.#purgeDetached();
    else if (state.kind === 'organization_required' && open) await this.#localData.purgeOrganization(open);
    return state;
  }

  async #revalidate(): Promise<DesktopSessionSnapshot> {
    return (await this.#session.refresh(deadlineSignal(VALIDATION_MILLISECONDS))).snapshot;
  }

  /** Removes the data of an account whose session has ended. */
  async #purgeDetached(): Promise<void> {
    const open = openScope(this.#localData);
    if (open) await this.#localData.purgeAccount(open.accountId);
    this.#context.people.clear();
  }

  /** While data is being removed nobody gets a token, so what is to reach the backend must go before. */
  async #deliverUsage(): Promise<void> {
    const signal = deadlineSignal(USAGE_DELIVERY_MILLISECONDS);
    await settles(raceSignal(this.#localData.flushLibraryUsage(signal), signal));
  }
}

/** A session operation that reports errors has failed for the member, whatever the session became. */
function accepted(result: DesktopSessionResult): DesktopSessionResult {
  if (result.errors.length === 0) return result;
  const expired = result.errors.some(({ code }) => code === 'session_invalid');
  throw new ProductBoundaryError(expired ? 'auth_expired' : 'unavailable', PRODUCT_DATA_UNAVAILABLE, true);
}

async function settles(work: Promise<unknown>): Promise<boolean> {
  try {
    await work;
    return true;
  } catch {
    return false;
  }
}
