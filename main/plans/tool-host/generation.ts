import { fieldsOf, isPlainRecord, itemsOf, type PlainRecord } from '../../contracts/values/records.ts';
import type { DesktopOpenCodeRuntime } from '../../engine/runtime.ts';
import type { PlanEnvironment } from '../runners/runner.ts';
import type { PlanPolicyRoots } from './types.ts';

/** What the plan tools share with the running engine, so that both are held to the same policy. */
export interface PlanToolGeneration {
  /** Grows with every activation of the engine. */
  readonly id: number;
  readonly organizationId: string;
  readonly pluginOptions: PlainRecord;
  readonly mcp: PlainRecord;
  readonly permission: PlainRecord;
  readonly pythonEnvironment: PlanEnvironment;
  readonly toolEnvironment: PlanEnvironment;
  readonly openCode: { readonly endpoint: string; readonly authorizationHeader: string };
}

/** Null while no governed engine is ready. */
export function planToolGenerationFromRuntime(
  runtime: Pick<DesktopOpenCodeRuntime, 'governedConfiguration' | 'getMainConnection'>,
): PlanToolGeneration | null {
  const governed = runtime.governedConfiguration();
  if (!governed) return null;
  const { generation: id, organizationId, pythonEnvironment, toolEnvironment } = governed;
  const { plugin, mcp, permission } = fieldsOf(governed.config);
  const [, pluginOptions] = itemsOf(itemsOf(plugin)[0]);
  if (!isPlainRecord(pluginOptions)) return null;
  // Both are read from the same running engine within this call.
  const { endpoint, authorizationHeader } = runtime.getMainConnection();
  return {
    id,
    organizationId,
    pluginOptions,
    mcp: fieldsOf(mcp),
    permission: fieldsOf(permission),
    pythonEnvironment,
    toolEnvironment,
    openCode: { endpoint, authorizationHeader },
  };
}

export function confinesCommands({ toolPolicy }: PlainRecord): boolean {
  return isPlainRecord(fieldsOf(toolPolicy)['commandPlaces']);
}

export function policyRoots({ toolPolicy }: PlainRecord): PlanPolicyRoots {
  const roots = (name: string) =>
    itemsOf(fieldsOf(toolPolicy)[name]).filter((root) => typeof root === 'string');
  return {
    protectedRoots: roots('protectedRoots'),
    readOnlyRoots: roots('readOnlyRoots'),
    scratchRoots: roots('scratchRoots'),
  };
}
