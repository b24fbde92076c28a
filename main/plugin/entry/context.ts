/*
 * Declares the one object from which hook sets and connector providers are built; each takes out
 * the fields it needs. The fields are readonly, but the services behind them keep state that their
 * users share.
 */
import type { EngineClient } from '../../contracts/engine/plugin.ts';
import type { GatewayPluginOptions } from '../../governance/records.ts';
import type { RequestCapability } from '../bridge/client.ts';
import type { NativeConnectors } from '../connectors/native.ts';
import type { OwnAttachmentReads } from '../media/own-attachments.ts';
import type { OfficeServices } from '../office/services.ts';
import type { PromptCacheEvents } from '../prompts/cache-events.ts';
import type { SearchSlots } from '../search/slots.ts';
import type { ToolStageTimings } from '../tools/stage-timings.ts';

/** What the hook sets of one plugin instance share. */
export interface PluginContext {
  readonly client: EngineClient;
  /** The chat folder that this instance serves. */
  readonly directory: string;
  readonly options: GatewayPluginOptions;
  readonly request: RequestCapability;
  /**
   * The hooks and the providers need the same instance, because a chat's end seen by the hooks
   * aborts sign-ins that a preparation began.
   */
  readonly nativeConnectors: NativeConnectors;
  readonly office: OfficeServices;
  readonly ownAttachments: OwnAttachmentReads;
  readonly cacheEvents: PromptCacheEvents;
  readonly timings: ToolStageTimings;
  readonly searchSlots: SearchSlots;
}
