import { z } from 'zod';
import { UuidSchema } from '../values/identifiers.ts';
import { JsonValueSchema } from '../values/json.ts';
import { jsonSize } from '../values/text.ts';
import { DateOnlySchema, OffsetDateTimeSchema } from '../values/times.ts';
import type { TaskRecurrence } from './recurrence.ts';

export const AUTOMATION_CHECK_SCRIPT_MAX_LENGTH = 50_000;
/** Also the most connectors that a review or an approval card lists. */
export const AUTOMATION_CHECK_TOOLS_MAX = 50;
export const AUTOMATION_CHECK_ITEMS_MAX = 200;
export const AUTOMATION_CHECK_ITEM_DATA_MAX_BYTES = 8192;
export const AUTOMATION_CHECK_CURSOR_MAX_BYTES = 8192;
export const AUTOMATION_CHECK_PROCESSED_MAX = 5000;
export const AUTOMATION_CHECK_LOOKBACK_MAX_DAYS = 365;
/** The most keys that a script may ask about in one "seen" call. */
export const AUTOMATION_CHECK_SEEN_MAX_KEYS = 1000;
/** From this many failed runs on end, a failing check is reported. */
export const AUTOMATION_CHECK_ALERT_FAILURES = 3;

const count = z.int().min(0);
const revision = z.int().positive();
const script = z.string().min(1).max(AUTOMATION_CHECK_SCRIPT_MAX_LENGTH);
/** A source's own stable id of one object. */
const itemKey = z.string().min(1).max(512);

export const AutomationCheckToolSchema = z.strictObject({
  /** The name that the script calls, the same as in a chat. */
  name: z.string().min(1).max(200),
  connectorId: UuidSchema,
  /** The connector's own name for it. */
  toolName: z.string().min(1).max(160),
});

const checkFields = {
  /** Empty when the check reads only the project folder. */
  tools: z.array(AutomationCheckToolSchema).max(AUTOMATION_CHECK_TOOLS_MAX),
  mode: z.enum(['per_item', 'batch']),
  /** What the scheduled run does when the check fails. */
  onFailure: z.enum(['skip', 'run']),
  /** Items dated earlier never start work. */
  startFrom: OffsetDateTimeSchema,
  lookbackDays: z.int().min(1).max(AUTOMATION_CHECK_LOOKBACK_MAX_DAYS),
};

export const AutomationCheckDefinitionSchema = z.strictObject({ script, ...checkFields });
export type AutomationCheckDefinition = z.infer<typeof AutomationCheckDefinitionSchema>;

const within = (bytes: number) => (value: unknown) => jsonSize(value) <= bytes;

/** What a check script must return. Nothing of it is removed or repaired: one fault refuses the whole output. */
export const AutomationCheckOutputSchema = z.strictObject({
  items: z
    .array(
      z.strictObject({
        key: itemKey,
        at: z.union([OffsetDateTimeSchema, DateOnlySchema]),
        data: JsonValueSchema.refine(
          within(AUTOMATION_CHECK_ITEM_DATA_MAX_BYTES),
          `Each item's data must stay under ${AUTOMATION_CHECK_ITEM_DATA_MAX_BYTES} bytes.`,
        ).exactOptional(),
      }),
    )
    .max(AUTOMATION_CHECK_ITEMS_MAX),
  processed: z.array(itemKey).max(AUTOMATION_CHECK_PROCESSED_MAX).exactOptional(),
  cursor: JsonValueSchema.refine(
    within(AUTOMATION_CHECK_CURSOR_MAX_BYTES),
    `The cursor must stay under ${AUTOMATION_CHECK_CURSOR_MAX_BYTES} bytes.`,
  ).exactOptional(),
});
export type AutomationCheckOutput = z.infer<typeof AutomationCheckOutputSchema>;

export const AutomationCheckOutcomeSchema = z.enum(['nothing_new', 'created', 'failed', 'ran_anyway']);

export const AutomationCheckRunSummarySchema = z.strictObject({
  outcome: AutomationCheckOutcomeSchema,
  itemCount: count,
  /** Items dated before the check's start: marked as processed, never started. */
  beforeStartCount: count,
  processedCount: count,
  createdCount: count,
  instanceIds: z.array(UuidSchema),
  consecutiveFailures: count,
  toolCalls: count,
  error: z.strictObject({ kind: z.string().nullable(), message: z.string().nullable() }).nullable(),
});
export type AutomationCheckRunSummary = z.infer<typeof AutomationCheckRunSummarySchema>;

const lastRunFields = { nominalAt: z.string(), outcome: AutomationCheckOutcomeSchema };

/** A check of the member's own automations, with its bookmark. */
export const AutomationCheckStateSchema = z.strictObject({
  automationId: UuidSchema,
  revision,
  check: AutomationCheckDefinitionSchema,
  cursor: JsonValueSchema,
  cursorRevision: count,
  consecutiveFailures: count,
  lastRun: z.strictObject({ ...lastRunFields, summary: AutomationCheckRunSummarySchema }).nullable(),
});
export type AutomationCheckState = z.infer<typeof AutomationCheckStateSchema>;

/** The same check as other members see it: never with its script or bookmark. */
export const AutomationCheckSummarySchema = z.strictObject({
  automationId: UuidSchema,
  revision,
  check: z.strictObject(checkFields),
  consecutiveFailures: count,
  lastRun: z.strictObject(lastRunFields).nullable(),
});
type AutomationCheckSummary = z.infer<typeof AutomationCheckSummarySchema>;

/** The automation with its check as it stands, of which a list holds only the beginning. */
export function withAutomationCheck<Automation extends TaskRecurrence>(
  automation: Automation,
  state: AutomationCheckSummary | AutomationCheckState | undefined,
): Automation {
  if (!state) return automation;
  const { mode, onFailure, startFrom, lookbackDays, tools } = state.check;
  const error = state.lastRun && 'summary' in state.lastRun ? state.lastRun.summary.error?.message : null;
  return {
    ...automation,
    check: {
      mode,
      onFailure,
      startFrom,
      lookbackDays,
      tools: tools.map(({ name }) => name),
      consecutiveFailures: state.consecutiveFailures,
      lastOutcome: state.lastRun?.outcome ?? null,
      lastRunAt: state.lastRun?.nominalAt ?? null,
      ...(error && { lastError: error }),
    },
  };
}

export const AutomationCheckScriptSchema = z.strictObject({
  automationId: UuidSchema,
  revision,
  script: script.nullable(),
});
export type AutomationCheckScript = z.infer<typeof AutomationCheckScriptSchema>;

/** Which of a list of keys the automation has not seen: for a test run that changes nothing. */
export const AutomationCheckPreviewSchema = z.strictObject({
  cursor: JsonValueSchema,
  cursorRevision: count,
  newKeys: z.array(z.string()),
});
export type AutomationCheckPreview = z.infer<typeof AutomationCheckPreviewSchema>;
