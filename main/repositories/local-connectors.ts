/*
 * Reports and lists the status of local connectors, reads the details of a shared login and
 * records tool calls. Each method of the repository turns its arguments into one remote procedure
 * call on the transport it was given. Tool-call batches are checked before sending, and replies
 * that carry data are checked before they are returned. The repository keeps no state besides the
 * transport, so its calls need no particular order.
 */
import { z } from 'zod';
import { hasDuplicates } from '../contracts/values/distinct.ts';
import { UuidSchema } from '../contracts/values/identifiers.ts';
import { isWholeNumberWithin } from '../contracts/values/records.ts';
import { OffsetDateTimeSchema } from '../contracts/values/times.ts';
import { localConnectorSharedLoginMetadataSchema } from './connections/shared-login.ts';
import { checkedReply, invalidArgument } from './shared/replies.ts';
import { backendKey, positiveRevision } from './shared/row-schemas.ts';
import { invalidRow } from './shared/row-values.ts';
import type { RepositoryTransport } from './shared/transport.ts';

export {
  LocalConnectorSharedLoginClient,
  type SharedLoginRelease,
  type SharedLoginSecret,
} from './connections/shared-login.ts';

export const LOCAL_TOOL_CALL_MAX_EVENTS = 100;
/**
 * 24 hours in milliseconds: 24 × 60 × 60 × 1000. A longer latency makes the event invalid.
 */
const MAX_CALL_MS = 86_400_000;

/**
 * An unlisted column or an unknown status in one row fails the whole list, so a new status has to
 * be added here before it can be read.
 */
const StatusRowsSchema = z
  .array(
    z.strictObject({
      user_id: UuidSchema,
      device_id: UuidSchema,
      status: z.enum(['credentials_rejected', 'not_configured', 'reachable', 'unreachable']),
      server_revision: positiveRevision,
      reported_at: OffsetDateTimeSchema,
    }),
  )
  .max(500);
export type LocalConnectorStatus = z.infer<typeof StatusRowsSchema>[number]['status'];

interface DeviceStatus {
  readonly userId: string;
  readonly deviceId: string;
  readonly status: LocalConnectorStatus;
  readonly serverRevision: number;
  readonly reportedAt: string;
}

/**
 * A report says neither who sends it nor when; those two fields appear only in the listed
 * statuses.
 */
interface StatusReport extends Omit<DeviceStatus, 'userId' | 'reportedAt'> {
  readonly organizationId: string;
  readonly serverId: string;
}

/**
 * The projectId may be left out, but a key that is present with the value undefined is refused.
 * Nullable fields, by contrast, must be present.
 */
const LocalToolCallEventSchema = z
  .strictObject({
    runtimeEventId: UuidSchema,
    eventType: z.string(),
    mcpServerId: UuidSchema,
    mcpToolId: UuidSchema,
    decision: z.enum(['allowed', 'denied']),
    terminalStatus: z.enum(['cancelled', 'completed', 'failed', 'rejected', 'timeout']),
    reasonCode: backendKey.nullable(),
    latencyMs: z.int().min(0).max(MAX_CALL_MS).nullable(),
    managedConfigurationRevision: positiveRevision.nullable(),
    occurredAt: OffsetDateTimeSchema,
    projectId: UuidSchema.exactOptional(),
  })
  .refine(({ eventType, decision, terminalStatus }) => {
    // A call is denied exactly when its terminal status is 'rejected', and the event type must
    // follow. Denied with 'rejected' needs 'mcp.tool_call.denied'; allowed with 'timeout' needs
    // 'mcp.tool_call.timeout'. Denied with 'failed', or allowed with 'rejected', is refused
    // whatever the event type.
    const outcome = decision === 'denied' ? 'denied' : terminalStatus;
    return (
      (decision === 'denied') === (terminalStatus === 'rejected') && eventType === `mcp.tool_call.${outcome}`
    );
  }, 'Event type, decision and terminal status disagree.');
/** One call of a connector's tool on this computer. */
export type LocalToolCallEvent = z.infer<typeof LocalToolCallEventSchema>;

const ToolCallsSchema = z.array(LocalToolCallEventSchema).min(1).max(LOCAL_TOOL_CALL_MAX_EVENTS);

/**
 * A null sharedLogin still comes with a revision, so a first login can name one as well.
 */
const SharedLoginSchema = z.strictObject({
  serverId: UuidSchema,
  revision: positiveRevision,
  sharedLogin: localConnectorSharedLoginMetadataSchema.nullable(),
});

/** What members' computers tell of the connectors that run on them. */
export class LocalConnectorsRepository {
  readonly #transport: RepositoryTransport;

  constructor(transport: RepositoryTransport) {
    this.#transport = transport;
  }

  async reportStatus(report: StatusReport, signal?: AbortSignal): Promise<void> {
    const input = {
      target_organization_id: report.organizationId,
      target_server_id: report.serverId,
      target_device_id: report.deviceId,
      reported_status: report.status,
      observed_server_revision: report.serverRevision,
    };
    // The reply is ignored; the report has succeeded if the call does not reject.
    await this.#transport.rpc('report_local_connector_status', input, signal);
  }

  async listStatuses(serverId: string, signal?: AbortSignal): Promise<readonly DeviceStatus[]> {
    const input = { target_server_id: serverId };
    const reply = await this.#transport.rpc('list_local_connector_statuses', input, signal);
    return checkedReply(StatusRowsSchema, reply, 'Local connector statuses are invalid.').map((row) => ({
      userId: row.user_id,
      deviceId: row.device_id,
      status: row.status,
      serverRevision: row.server_revision,
      reportedAt: row.reported_at,
    }));
  }

  /** Who set the connector's shared login and when, and the revision that the next change must name. */
  async getSharedLogin(serverId: string, signal?: AbortSignal) {
    const input = { target_server_id: serverId };
    const reply = await this.#transport.rpc('get_local_connector_shared_login', input, signal);
    const invalid = 'The shared login details are invalid.';
    // The server id is split off only for the comparison below. A reply about another connector is
    // refused, and callers get just the revision and the login details.
    const { serverId: answered, ...details } = checkedReply(SharedLoginSchema, reply, invalid);
    return answered === serverId ? details : invalidRow(invalid);
  }

  /** Returns how many of the calls were new. */
  async recordToolCalls(
    organizationId: string,
    events: readonly LocalToolCallEvent[],
    signal?: AbortSignal,
  ): Promise<number> {
    const { success, data, error } = ToolCallsSchema.safeParse(events);
    if (!success) throw invalidArgument('Local tool-call events are invalid.', error);
    // Runs on the parsed events and refuses the whole batch, so the count returned below refers to
    // distinct events.
    if (hasDuplicates(data.map(({ runtimeEventId }) => runtimeEventId))) {
      throw invalidArgument('Local tool-call event ids must be unique within a batch.');
    }
    const input = { target_organization_id: organizationId, events: data };
    const recorded = await this.#transport.rpc('record_local_mcp_tool_calls', input, signal);
    // The count can be lower than the batch, and zero is valid. For three events, 0 to 3 is
    // accepted, while 4 or a value that is not a whole number is rejected.
    if (isWholeNumberWithin(recorded, 0, data.length)) return recorded;
    return invalidRow('Local tool-call recording returned invalid data.');
  }
}
