import type { ProductApplication, SignInRecovery } from '../../ipc/register.ts';
import type { LinkReceiver } from '../lifecycle/deep-links.ts';

/** The signed-in application as the shell starts, shows and stops it. */
export interface SignedInApplication {
  readonly product: ProductApplication;
  readonly recovery: SignInRecovery;
  readonly links: LinkReceiver;
  /** "authenticated" or another phase of the session. */
  readonly sessionPhase: () => string;
  /** After sleep, what the member sees may be old. */
  readonly refreshAfterSleep: () => void;
  /** Lets running work end until the signal fires, and answers whether it did. */
  readonly beginShutdown: (deadline: AbortSignal) => Promise<boolean>;
  readonly shutdown: (options: { readonly preserveUpdater: boolean }) => Promise<void>;
}
