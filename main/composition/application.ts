import type { ProductApplication } from '../ipc/register.ts';
import { InteractiveAuthRecovery } from '../cloud/session.ts';
import { FailClosedDesktopProductApplication } from '../ipc/product-contract/fail-closed.ts';

export async function createSignedInApplication() {
  const product: ProductApplication = new FailClosedDesktopProductApplication();
  return {
    product,
    recovery: new InteractiveAuthRecovery(),
    links: { confirmSignup: async () => undefined, finishSignIn: null },
    sessionPhase: () => 'not_restored',
    refreshAfterSleep: () => undefined,
    beginShutdown: async () => true,
    shutdown: async () => undefined,
  };
}
