import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { GatewayAuthority } from '../authority/gateway-authority.ts';
import type { PreferenceSnapshot } from '../coordinator/activation.ts';
import type { GenerationServices } from '../coordinator/options.ts';
import type { OwnedDesktopProductMcpGeneration } from '../product-session.ts';

/** What requests know of, and do to, the coordinator's state. */
export interface GenerationActivity {
  isActive(authority: GatewayAuthority): boolean;
  /** Keeps the generation from being replaced while the request runs. */
  hold<Value>(request: () => Promise<Value>): Promise<Value>;
}

/** All that one generation's requests work with. */
export interface RequestContext {
  readonly services: GenerationServices;
  readonly scope: LocalDataScope;
  readonly authority: GatewayAuthority;
  readonly productTools: OwnedDesktopProductMcpGeneration;
  readonly preferences: PreferenceSnapshot;
  readonly activity: GenerationActivity;
}
