// The small plugin that the engine loads once for each model provider.
import type { Hooks, PluginInput } from '../contracts/engine/plugin.ts';
import { GatewayPluginOptionsSchema } from '../governance/records.ts';
import { compatibilityModelMetadata } from './entry/model-metadata.ts';

export async function server(_input: PluginInput, rawOptions: unknown): Promise<Hooks> {
  return compatibilityModelMetadata(GatewayPluginOptionsSchema.parse(rawOptions));
}
