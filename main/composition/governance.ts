/*
 * Wires the managed harness catalogue from the application context and three collaborators the
 * caller supplies. The catalogue's web origin is derived from the configured Supabase URL rather
 * than set separately, and its diagnostics go to the same recorder as the rest of the application.
 */
import {
  ManagedDesktopHarnessCatalog,
  type LocalConnectorSupport,
  type ManagedLocalMcpResolver,
  type SkillPackageResolver,
} from '../governance/catalogue.ts';
import { webApplicationOrigin } from '../product/web-origin.ts';
import type { ApplicationContext } from './context.ts';

export function createGovernance(
  { cloud, options, record }: ApplicationContext,
  {
    localConnectors,
    localMcpResolver,
    skills,
  }: {
    readonly localConnectors: LocalConnectorSupport;
    readonly localMcpResolver: ManagedLocalMcpResolver;
    readonly skills: SkillPackageResolver;
  },
) {
  const catalog = new ManagedDesktopHarnessCatalog({
    cloud: cloud.cloud,
    localMcp: localMcpResolver,
    skills,
    localConnectors,
    catalogueWebOrigin: webApplicationOrigin(cloud.configuration.supabaseUrl),
    faviconService: options.faviconService,
    onDiagnostic: record,
  });
  return { catalog };
}
