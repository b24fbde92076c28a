import { ManagedDesktopHarnessCatalog, type ManagedLocalMcpResolver } from '../governance/catalogue.ts';
import { webApplicationOrigin } from '../product/web-origin.ts';
import type { ApplicationContext } from './context.ts';

export function createGovernance(
  { cloud, options, record }: ApplicationContext,
  { localMcpResolver }: { readonly localMcpResolver: ManagedLocalMcpResolver },
) {
  const catalog = new ManagedDesktopHarnessCatalog({
    cloud: cloud.cloud,
    localMcp: localMcpResolver,
    // Absent: installed skills, and connectors that run on this computer.
    skills: null,
    localConnectors: null,
    catalogueWebOrigin: webApplicationOrigin(cloud.configuration.supabaseUrl),
    faviconService: options.faviconService,
    onDiagnostic: record,
  });
  return { catalog };
}
