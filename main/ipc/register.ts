import type { RecordDiagnostic } from '../contracts/diagnostics/events.ts';
import type { ChannelsPort } from '../../platform/ports.ts';
import { WindowChannels } from './handlers/channels.ts';
import { registerDesktopHandlers, type DesktopFacts } from './handlers/desktop.ts';
import { ProductHandlers, type ProductApplication, type SignInRecovery } from './handlers/product.ts';
import { FailClosedDesktopProductApplication } from './product-contract/fail-closed.ts';
import type { TrustedWindow } from './trusted-sender.ts';

export type { ProductApplication, SignInRecovery } from './handlers/product.ts';

export interface DesktopIpcOptions extends TrustedWindow, DesktopFacts {
  readonly channels: ChannelsPort;
  readonly diagnostics: { record: RecordDiagnostic };
  readonly recovery: SignInRecovery;
  /** Without one every operation answers that it is unavailable. */
  readonly product?: ProductApplication;
}

/** Opens the product window's channels and answers the one function that closes them all. */
export function registerDesktopIpc(options: DesktopIpcOptions): () => void {
  const record: RecordDiagnostic = (request) => options.diagnostics.record(request);
  const channels = new WindowChannels(options.channels, options, record);
  const { recovery, product = new FailClosedDesktopProductApplication() } = options;
  const desktop = registerDesktopHandlers(channels, options);
  const products = new ProductHandlers(channels, { product, recovery, record });
  return () => {
    for (const remove of desktop) remove();
    products.dispose();
  };
}
