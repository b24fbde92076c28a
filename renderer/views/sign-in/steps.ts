import type { AuthState } from '../../../main/contracts/product-api/auth/state.ts';

/** Every state of the session in which the window shows the way in. */
export type SignInState = Exclude<AuthState, { readonly kind: 'loading' | 'ready' | 'ai_setup_required' }>;

/** Where somebody who is not signed in can choose to go. */
export type SignInStep = 'password' | 'create' | 'recover' | 'invitation';
