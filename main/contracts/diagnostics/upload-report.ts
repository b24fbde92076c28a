/*
 * Sets the bounds of a diagnostic upload and checks it from the inside out. Small patterns for
 * codes, versions, statuses, counts and source locations form the permitted attributes; these form
 * an event, events and resource samples form a report, and reports form an upload, which a receipt
 * of ids answers. Its objects are strict, so an unknown key fails the parse rather than being
 * dropped. A sender therefore has to filter and shorten its data before it parses.
 */
import { z } from 'zod';
import { areDistinct } from '../values/distinct.ts';
import { UuidSchema } from '../values/identifiers.ts';
import { SHA256_HEX_PATTERN } from '../values/text-forms.ts';
import { jsonSize } from '../values/text.ts';
import { OffsetDateTimeSchema } from '../values/times.ts';

/**
 * A bound on the whole report besides those on its lists, which do not suffice: an event has ten
 * location attributes of up to 512 characters, so 20 events could reach 102,400 characters.
 */
export const MAX_REPORT_BYTES = 32_768;
export const MAX_RECENT_EVENTS = 20;
export const MAX_RESOURCE_SAMPLES = 60;
export const MAX_REPORTS_PER_UPLOAD = 10;

/**
 * One to 96 characters, the first a letter or digit. Blanks and slashes fail, which keeps out
 * sentences and paths.
 */
const code = z.string().regex(/^[A-Za-z0-9][A-Za-z0-9_.:-]{0,95}$/);
/**
 * Three numbers without leading zeros, then an optional pre-release and build: "1.2.3-beta.1"
 * passes, "1.2" and "01.2.3" do not.
 */
const version = z
  .string()
  .max(64)
  .regex(/^(?:0|[1-9]\d*)(?:\.(?:0|[1-9]\d*)){2}(?:-[A-Za-z0-9.-]+)?(?:\+[A-Za-z0-9.-]+)?$/);
const status = z.int().min(100).max(599);
/**
 * Fractions pass, as this is not limited to integers; negative numbers do not.
 */
const count = z.number().min(0).max(Number.MAX_SAFE_INTEGER);
/**
 * A bare file name with line and column, such as "main.ts:12:5". A slash does not match, so
 * folders must be cut off first. `String.raw` keeps the backslashes for the `RegExp` below.
 */
const LOCATION = String.raw`[\w.-]+\.(?:ts|tsx|mts|cts|js|jsx|mjs|cjs):\d+:\d+`;
const location = z
  .string()
  .max(512)
  .regex(new RegExp(`^${LOCATION}(?:; ${LOCATION})*$`));

/**
 * Gives each name the same optional form. `exactOptional` lets a key be absent but refuses an
 * explicit undefined, so leave out what has no value. The cast restores the names, which
 * `Object.fromEntries` loses.
 */
function each<const Name extends string, Form extends z.ZodType>(names: readonly Name[], form: Form) {
  const optional = form.exactOptional();
  return Object.fromEntries(names.map((name) => [name, optional])) as Record<Name, typeof optional>;
}

/** What may leave the computer of an event: codes, versions, counts and durations. There is no field for a text. */
export const DIAGNOSTIC_UPLOAD_ATTRIBUTES = {
  ...each(['errorcode', 'errorname', 'failurecode'], code),
  ...each(
    ['currentversion', 'checkedversion', 'downloadedversion', 'targetversion', 'fallbackversion'],
    version,
  ),
  ...each(['errorstatus'], status),
  ...each(['cause1code', 'cause1name'], code),
  ...each(['cause1locations'], location),
  ...each(['cause1status'], status),
  ...each(['cause2code', 'cause2name'], code),
  ...each(['cause2locations'], location),
  ...each(['cause2status'], status),
  ...each(['cause3code', 'cause3name'], code),
  ...each(['cause3locations'], location),
  ...each(['cause3status'], status),
  ...each(['reason', 'surface', 'messagekind', 'sourcekind', 'stage', 'area', 'operation'], code),
  ...each(['httpstatus'], status),
  ...each(['exitcode'], z.int()),
  ...each(['durationms'], count),
  ...each(['observedat'], OffsetDateTimeSchema),
  ...each(['fingerprint'], z.string().regex(/^[0-9a-f]{16,64}$/)),
  ...each(
    [
      ...(['policyms', 'approvalms', 'preparems', 'shellenvms', 'executionms'] as const),
      ...(['sidecarcpums', 'sidecarrssmb', 'sidecarheapmb', 'workspacems', 'reservationms'] as const),
      ...(['nativecreatems', 'bindingms', 'locationms', 'modelms', 'mcpms', 'admissionms'] as const),
      ...(['dialogms', 'registerms', 'walkms', 'files', 'megabytes', 'oldestdays', 'newestdays'] as const),
      ...(['chatfolders', 'attachmentfiles', 'attachmentmegabytes'] as const),
      ...(['pythonchat', 'pythonshared', 'pythonlegacy'] as const),
      ...(['opencodedbmb', 'opencodewalmb', 'cachedbmb'] as const),
    ],
    count,
  ),
  ...each(['signature', 'profilekind'], code),
  ...each(['errorlocations', 'frame0', 'frame1', 'frame2', 'frame3', 'frame4', 'frame5'], location),
};

/**
 * `attributes` itself is required, though it may be empty. One attribute outside the table fails
 * the event, and with it the report that holds it.
 */
export const desktopDiagnosticEventSchema = z.strictObject({
  occurredAt: OffsetDateTimeSchema,
  level: z.enum(['debug', 'info', 'warning', 'error']),
  component: code,
  code,
  attributes: z.strictObject(DIAGNOSTIC_UPLOAD_ATTRIBUTES),
});
export type DesktopDiagnosticEvent = z.infer<typeof desktopDiagnosticEventSchema>;

const measure = count.nullable();
/**
 * Has the fields of the runtime snapshot's sample but is stricter: a negative measure fails, and
 * `recordedAt` must satisfy the date schema.
 */
export const desktopDiagnosticSampleSchema = z.strictObject({
  recordedAt: OffsetDateTimeSchema,
  mainResidentKiB: measure,
  rendererResidentKiB: measure,
  gpuResidentKiB: measure,
  mainCpuPercent: measure,
  rendererCpuPercent: measure,
  gpuCpuPercent: measure,
});
export type DesktopDiagnosticSample = z.infer<typeof desktopDiagnosticSampleSchema>;

export const desktopDiagnosticReportSchema = z
  .strictObject({
    schemaVersion: z.literal(1),
    id: UuidSchema,
    runId: UuidSchema,
    /** Equal for the same failure, whatever run or version it comes from. */
    fingerprint: z.string().regex(SHA256_HEX_PATTERN),
    appVersion: code,
    buildFlavor: z.enum(['release', 'staging', 'semilocal']),
    platform: z.enum(['darwin', 'win32']),
    architecture: z.enum(['arm64', 'x64']),
    osRelease: code,
    shellVersion: code,
    event: desktopDiagnosticEventSchema,
    recentEvents: z.array(desktopDiagnosticEventSchema).max(MAX_RECENT_EVENTS).readonly(),
    resources: z.array(desktopDiagnosticSampleSchema).max(MAX_RESOURCE_SAMPLES).readonly(),
  })
  .refine((report) => jsonSize(report) <= MAX_REPORT_BYTES, 'The report is too large.');
export type DesktopDiagnosticReport = z.infer<typeof desktopDiagnosticReportSchema>;

/**
 * Takes one to ten reports; an empty upload fails, and so does one in which two reports share an
 * id.
 */
export const desktopDiagnosticUploadSchema = z.strictObject({
  organizationId: UuidSchema,
  reports: z
    .array(desktopDiagnosticReportSchema)
    .min(1)
    .max(MAX_REPORTS_PER_UPLOAD)
    .refine((reports) => areDistinct(reports.map(({ id }) => id)), 'Doubled reports.'),
});

/**
 * The list may be empty. The schema does not compare it with the ids that were sent.
 */
export const desktopDiagnosticReceiptSchema = z.strictObject({
  acceptedIds: z.array(UuidSchema).max(MAX_REPORTS_PER_UPLOAD),
});
