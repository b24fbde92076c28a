/*
 * Sends two kinds of usage to the backend and checks what it confirms. Library events go in
 * bounded batches through an edge call and need a receipt for each event, so a partial answer is
 * an error. Plan turns go through a procedure that may accept only some of them, and the accepted
 * ids are returned for the caller to work out the rest. The same plan repository also loads the
 * usage report for a time window.
 */
import { z } from 'zod';
import { LibraryUsageEventSchema } from '../contracts/agents/library-usage.ts';
import { hasDuplicates } from '../contracts/values/distinct.ts';
import { isUuid, UuidSchema } from '../contracts/values/identifiers.ts';
import { jsonSize } from '../contracts/values/text.ts';
import { checkedReply, invalidArgument } from './shared/replies.ts';
import { wholeCount } from './shared/row-schemas.ts';
import { invalidRow } from './shared/row-values.ts';
import { edgeCall, type RepositoryTransport } from './shared/transport.ts';

const LIBRARY_USAGE_INGEST_MAX_EVENTS = 100;
/**
 * Comes to 262,144 bytes, measured on the events wrapped in an `events` object and not on the bare
 * list.
 */
const LIBRARY_USAGE_INGEST_MAX_BYTES = 256 * 1024;
const MAX_PLAN_TURNS = 100;

const LibraryEventsSchema = z.array(LibraryUsageEventSchema);

const ReceiptListSchema = z
  .array(z.strictObject({ runtimeEventId: UuidSchema, status: z.enum(['duplicate', 'inserted']) }))
  .max(LIBRARY_USAGE_INGEST_MAX_EVENTS);
type LibraryUsageIngestReceipt = z.infer<typeof ReceiptListSchema>[number];

/** Delivers what members used of the Library, and proves that the backend has all of it. */
export class LibraryUsageIngestorRepository {
  readonly #transport: RepositoryTransport;

  constructor(transport: RepositoryTransport) {
    this.#transport = transport;
  }

  async ingestLibraryUsageEvents(
    events: readonly unknown[],
    signal?: AbortSignal,
  ): Promise<readonly LibraryUsageIngestReceipt[]> {
    if (events.length < 1 || events.length > LIBRARY_USAGE_INGEST_MAX_EVENTS) {
      throw invalidArgument(
        `Library usage ingestion requires 1 to ${LIBRARY_USAGE_INGEST_MAX_EVENTS} events.`,
      );
    }
    // The parsed events, not the caller's originals, are what is measured and sent from here on.
    const { success, data, error } = LibraryEventsSchema.safeParse(events);
    if (!success) throw invalidArgument('Library usage events are invalid.', error);
    // Receipts are matched to events by id alone. Two events with one id could not be told apart
    // in the answer, so such a batch is refused before it is sent.
    const sent = new Set<string>(data.map(({ runtimeEventId }) => runtimeEventId));
    if (sent.size !== data.length) {
      throw invalidArgument('Library usage runtime event ids must be unique within a batch.');
    }
    if (jsonSize({ events: data }) > LIBRARY_USAGE_INGEST_MAX_BYTES) {
      throw invalidArgument('Library usage ingestion exceeds 256 KiB.');
    }
    const reply = await edgeCall(this.#transport, 'libraryUsageIngest')(data, signal);
    const receipts = checkedReply(ReceiptListSchema, reply, 'Library usage ingestion returned invalid data.');
    const answered = receipts.map(({ runtimeEventId }) => runtimeEventId);
    // Together with the count below, this proves exactly one receipt for each event. For a batch
    // of `a`, `b` and `c`, the answers `a, a, b` and `a, b, d` fail here, and `a, b` fails as
    // incomplete. Order does not matter, and a `duplicate` status counts as delivered just like
    // `inserted`.
    if (hasDuplicates(answered) || !answered.every((id) => sent.has(id))) {
      invalidRow('Library usage ingestion returned an unexpected receipt set.');
    }
    if (answered.length !== sent.size) {
      invalidRow('Library usage ingestion returned an incomplete receipt set.');
    }
    return receipts;
  }
}

const acceptedSchema = z.strictObject({ acceptedIds: z.array(UuidSchema).max(MAX_PLAN_TURNS) });

/**
 * One invalid row refuses the whole report. The estimated cost is a number here, unlike the
 * decimal text of the usage report, and null is allowed for a row without an estimate.
 */
const reportSchema = z
  .array(
    z.strictObject({
      userId: UuidSchema,
      provider: z.enum(['claude', 'chatgpt']),
      billing: z.enum(['subscription', 'api_key', 'other']),
      model: z.string().min(1).max(120),
      requests: wholeCount,
      failed: wholeCount,
      turns: wholeCount,
      inputTokens: wholeCount,
      cachedInputReadTokens: wholeCount,
      cachedInputWriteTokens: wholeCount,
      outputTokens: wholeCount,
      estimatedCostUsd: z.number().nonnegative().nullable(),
      usageSource: z.literal('device'),
    }),
  )
  .max(10_000);
type PlanUsageRow = z.infer<typeof reportSchema>[number];

/** Reports the turns that members ran on subscriptions of their own. */
export class PlanProviderRepository {
  readonly #transport: RepositoryTransport;

  constructor(transport: RepositoryTransport) {
    this.#transport = transport;
  }

  /** Returns which turns the backend has now. The others are to be sent again. */
  async recordUsage(
    organizationId: string,
    events: readonly unknown[],
    signal?: AbortSignal,
  ): Promise<readonly string[]> {
    // An empty batch is refused here, so callers with nothing to report must skip the call.
    if (events.length < 1 || events.length > MAX_PLAN_TURNS) {
      throw invalidArgument('Plan usage batches hold 1 to 100 turns.');
    }
    // Building the input checks the organization id, so a bad one throws before any request is
    // made. The events themselves are passed on as they were given.
    const input = { target_organization_id: checkedOrganization(organizationId), usage_events: events };
    const reply = await this.#transport.rpc('record_device_plan_usage', input, signal);
    return checkedReply(acceptedSchema, reply, 'Plan provider response was invalid.').acceptedIds;
  }

  async loadUsageReport(
    window: { readonly organizationId: string; readonly from: string; readonly to: string },
    signal?: AbortSignal,
  ): Promise<readonly PlanUsageRow[]> {
    const input = {
      target_organization_id: checkedOrganization(window.organizationId),
      from_time: window.from,
      to_time: window.to,
    };
    const reply = await this.#transport.rpc('load_device_plan_usage_report', input, signal);
    return checkedReply(reportSchema, reply, 'Plan provider response was invalid.');
  }
}

function checkedOrganization(organizationId: string): string {
  // Returns the id unchanged so that the check can stand inside the object that is being built.
  if (isUuid(organizationId)) return organizationId;
  throw invalidArgument('Organization id is invalid.');
}
