import { z } from 'zod';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { AuthState } from '../../contracts/product-api/auth/state.ts';
import type { CloudProductContext } from '../context/context.ts';
import { firstVersionCodec } from '../../local-data/device-records.ts';

const CHECK_MILLISECONDS = 15_000;
const completeCodec = firstVersionCodec(z.literal(true), 'Unsupported AI onboarding schema');

export interface AiSetupCheck {
  /** Whether the organization has set up its agents, and they can run on this device. */
  loadAiSetupReady(scope: LocalDataScope, deadlineMilliseconds: number): Promise<boolean>;
}

type ReadyState = Extract<AuthState, { readonly kind: 'ready' }>;

/** The last step of a first sign-in: agents must be set up. Once an organization has passed it here, it is not asked again. */
export class AiSetup {
  readonly #context: CloudProductContext;
  readonly #check: AiSetupCheck;
  readonly #passed = new Set<string>();

  constructor(context: CloudProductContext, check: AiSetupCheck) {
    this.#context = context;
    this.#check = check;
  }

  /** Returns what `load` does, with this step behind the others. */
  async loadAuthState(load: () => Promise<AuthState>): Promise<AuthState> {
    const state = await load();
    return state.kind === 'ready' ? this.#stateOf(state, load) : state;
  }

  /** `reload` answers the state anew, for when the member changed during the check. */
  async #stateOf(account: ReadyState, reload: () => Promise<AuthState>): Promise<AuthState> {
    const result = await this.#context.run(() => this.#isReady(account));
    if (result.ok) {
      return result.value ? account : { kind: 'ai_setup_required', account, checkFailed: false };
    }
    if (result.issue !== 'auth_expired' && result.issue !== 'forbidden') {
      return { kind: 'ai_setup_required', account, checkFailed: true };
    }
    const state = await reload();
    return state.kind === 'ready' ? { kind: 'ai_setup_required', account: state, checkFailed: true } : state;
  }

  async #isReady(account: ReadyState): Promise<boolean> {
    const { scope } = await this.#context.assertSameMember(account);
    const { organizationId } = account;
    const milestone = {
      scope: { kind: 'device' },
      namespace: 'desktop-ai-onboarding-v1',
      key: organizationId,
      codec: completeCodec,
    } as const;
    if (this.#passed.has(organizationId) || this.#wasPassed(milestone)) return true;
    if (!(await this.#check.loadAiSetupReady(scope, CHECK_MILLISECONDS))) return false;
    await this.#context.assertSameMember(account);
    this.#passed.add(organizationId);
    try {
      const updatedAt = this.#context.now();
      this.#context.deviceState().set({ ...milestone, value: true, updatedAt });
    } catch {
      // It is asked once more after the next start.
    }
    return true;
  }

  #wasPassed(milestone: Parameters<ReturnType<CloudProductContext['deviceState']>['get']>[0]): boolean {
    try {
      return this.#context.deviceState().get(milestone) !== null;
    } catch {
      return false;
    }
  }
}
