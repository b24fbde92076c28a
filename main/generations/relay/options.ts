import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import type { Clock } from '../../support/clock.ts';
import type { GatewayAudience, GatewayCapabilityPair } from '../gateway/capability-client.ts';
import type { DesktopGatewayConfiguration } from '../gateway/configuration.ts';
import type { DesktopUsageQuotas } from '../quotas.ts';

export type LocalRequestHandler = (request: unknown, signal: AbortSignal) => Promise<unknown>;
export type MediaRequestHandler = (
  request: unknown,
  signal: AbortSignal,
  onProgress?: () => void,
) => Promise<unknown>;
export type UsageLookup = (sessionId: string) => Promise<string | null | undefined>;

/** What a relay asks of its generation. */
export interface RelayOptions {
  readonly configuration: Pick<DesktopGatewayConfiguration, 'llmBaseUrl' | 'mcpBaseUrl'>;
  readonly initialCapabilities: GatewayCapabilityPair;
  readonly issueCapabilities: (
    signal: AbortSignal,
    audience: GatewayAudience,
  ) => Promise<GatewayCapabilityPair>;
  /** False once another member is signed in; "unavailable" while the session is being validated. */
  readonly isAuthorized: () => boolean | 'unavailable';
  /** Runs first for every admitted request. */
  readonly prepareRequest: (signal: AbortSignal) => Promise<void>;
  readonly authorizeModel: (modelId: string | null, signal: AbortSignal) => Promise<void>;
  readonly authorizeMcpCall: (path: string, body: unknown, signal: AbortSignal) => Promise<void>;
  /** The task and the project that a chat's usage is attributed to. */
  readonly chatTask: UsageLookup;
  readonly chatProject: UsageLookup;
  readonly capabilityRequest: LocalRequestHandler;
  readonly mediaRequest: MediaRequestHandler;
  /** The route exists only where the organization's policy offers web search. */
  readonly searchRequest?: LocalRequestHandler | undefined;
  readonly templateRequest: LocalRequestHandler;
  readonly quotas: Pick<DesktopUsageQuotas, 'accept'>;
  readonly record: RecordDiagnostic;
  readonly now: Clock;
  /** The coordinator's lifetime. */
  readonly signal: AbortSignal;
}
