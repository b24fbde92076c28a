/*
 * Defines what travels between window and main process while a connector is set up: strict schemas
 * for the input and answer of each step, joined with their channels in
 * LOCAL_CONNECTOR_SETUP_STEPS. Connecting yields a setupId, which testing, proposing, updating and
 * discarding hand back; a serverId comes from a proposal and names the connector in the update and
 * shared login steps. A failure is thrown as LocalConnectorSetupError and has its plain form in
 * LocalConnectorSetupFailureSchema. The small pieces near the top are shared by requests and
 * results, so changing a limit there moves both sides.
 */
import { z } from 'zod';
import { UuidSchema } from '../values/identifiers.ts';
import { LOCAL_CONNECTOR_SETUP_CHANNELS as CHANNELS } from './channels.ts';

// How an administrator sets up a connector whose calls run on the members' own computers.

export const LOCAL_CONNECTOR_SETUP_FAILURES = [
  'address_invalid',
  'address_not_allowed',
  'address_not_found',
  'certificate_untrusted',
  'definition_refused',
  'login_rejected',
  'not_odata',
  'not_permitted',
  'proposal_failed',
  'setup_expired',
  'test_failed',
  'test_required',
  'too_large',
  'unexpected_status',
  'unreachable',
  'update_conflict',
  'update_unsupported',
  'shared_login_conflict',
  'shared_login_load_failed',
  'shared_login_save_failed',
  'shared_login_unsupported',
] as const;
/**
 * Derived from the list, so a new code reaches the error class and the failure schema without a
 * second edit.
 */
export type LocalConnectorSetupFailure = (typeof LOCAL_CONNECTOR_SETUP_FAILURES)[number];

/** A step that failed in a way that the administrator can read. */
export class LocalConnectorSetupError extends Error {
  override readonly name = 'LocalConnectorSetupError';
  readonly code: LocalConnectorSetupFailure;
  readonly issue: string | null;

  /**
   * The message carries only the code; whoever needs the issue must read the property. The options
   * pass an underlying cause on to Error.
   */
  constructor(code: LocalConnectorSetupFailure, issue: string | null = null, options?: ErrorOptions) {
    super(`Local connector setup failed: ${code}`, options);
    this.code = code;
    this.issue = issue;
  }
}

/** The most reads that a shared login may be tested with. */
export const MAXIMUM_SHARED_LOGIN_READS = 640;

/**
 * Refuses an empty text, NUL and line breaks, also a break at the very end. Nothing is trimmed, so
 * a single space or a tab passes.
 */
export function singleLine(longest: number) {
  return z
    .string()
    .min(1)
    .max(longest)
    .regex(/^[^\0\r\n]*$/);
}

/**
 * Plain shapes rather than schemas, so that they can be spread into larger objects or wrapped
 * alone.
 */
const setup = { setupId: UuidSchema };
const server = { serverId: UuidSchema };
const dataSet = z.string().min(1).max(128);
/**
 * Needs at least one entry; duplicates are not refused, so the same name given twice counts twice
 * towards the 512.
 */
const dataSets = z.array(dataSet).min(1).max(512);
const toolName = singleLine(64);
const rows = z.int().min(0);
const token = singleLine(4096);

/**
 * Shared by both login unions below. The tuple keeps each member's own "kind" type when it is
 * spread.
 */
const passwords = [
  z.strictObject({ kind: z.literal('windows'), username: singleLine(256), password: singleLine(1024) }),
  z.strictObject({
    kind: z.literal('basic'),
    // A colon would end the name within the header.
    username: singleLine(256).regex(/^[^:]*$/),
    password: singleLine(1024),
  }),
  z.strictObject({ kind: z.literal('bearer'), token }),
] as const;

/**
 * The header name is limited to "api-key" or an "x-" name in any letter case: "X-Api-Key" passes,
 * while "Authorization" and "x-api--key" do not.
 */
export const LocalConnectorSetupLoginSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('none') }),
  ...passwords,
  z.strictObject({
    kind: z.literal('api_key'),
    headerName: z
      .string()
      .max(64)
      .regex(/^(?:api-key|x-[a-z0-9]+(?:-[a-z0-9]+)*)$/i),
    token,
  }),
]);
/**
 * Has no "none", and its API key comes without a header name; being strict, it refuses an input
 * that still carries one.
 */
export const LocalConnectorSharedLoginInputSchema = z.discriminatedUnion('kind', [
  ...passwords,
  z.strictObject({ kind: z.literal('api_key'), token }),
]);

/**
 * The data set may be null, but its key may not be left out.
 */
const sharedRead = z.strictObject({ tool: toolName, dataSet: dataSet.nullable() });

export const LocalConnectorSetupConnectSchema = z.strictObject({
  serviceAddress: singleLine(2048),
  login: LocalConnectorSetupLoginSchema,
});
export const LocalConnectorSetupTestSchema = z.strictObject({ ...setup, dataSet });
/**
 * The description may be empty and may span lines, unlike the name.
 */
export const LocalConnectorSetupProposeSchema = z.strictObject({
  ...setup,
  name: singleLine(160),
  description: z
    .string()
    .max(500)
    .regex(/^[^\0]*$/),
  dataSets,
  tools: z.enum(['query', 'per_data_set']),
});
export const LocalConnectorSetupUpdateTargetSchema = z.strictObject(server);
export const LocalConnectorSetupUpdateSchema = z.strictObject({ ...setup, ...server, dataSets });
export const LocalConnectorSetupDiscardSchema = z.strictObject(setup);
export const LocalConnectorSharedLoginTargetSchema = z.strictObject(server);
export const LocalConnectorSaveSharedLoginSchema = z.strictObject({
  ...server,
  login: LocalConnectorSharedLoginInputSchema,
  read: sharedRead,
});

/**
 * Up to 5000 data sets can be offered, yet a proposal takes at most 512 of them.
 */
export const LocalConnectorSetupConnectResultSchema = z.strictObject({
  ...setup,
  origin: singleLine(2048),
  dataSets: z.array(z.strictObject({ key: dataSet, toolName, description: z.string().max(2048) })).max(5000),
  /** What the service offers beyond the data sets. */
  skipped: z.int().min(0),
});
/**
 * Zero rows is a valid answer. A list of 41 fields fails as a whole and is not cut to 40.
 */
export const LocalConnectorSetupTestResultSchema = z.strictObject({
  rows,
  fields: z.array(z.string().max(256)).max(40),
});
export const LocalConnectorSetupProposeResultSchema = z.strictObject(server);
/**
 * Tells only the kind of login and the header name, no password or token.
 */
export const LocalConnectorSetupUpdateTargetResultSchema = z.strictObject({
  name: singleLine(160),
  serviceAddress: singleLine(2048),
  login: z.enum(['none', 'windows', 'basic', 'bearer', 'api_key']),
  headerName: z.string().max(64).nullable(),
  dataSets,
});
export const LocalConnectorSetupUpdateResultSchema = z.strictObject({
  ...server,
  /** The tools that came with the update. */
  added: z.array(toolName).max(128),
});
export const LocalConnectorSharedLoginTargetResultSchema = z.strictObject({
  name: singleLine(160),
  login: z.enum(['windows', 'basic', 'bearer', 'api_key']),
  reads: z.array(sharedRead).min(1).max(MAXIMUM_SHARED_LOGIN_READS),
});
export const LocalConnectorSaveSharedLoginResultSchema = z.strictObject({ rows, read: sharedRead });

/** The steps that answer something: what each takes, and what it answers when it went well. */
export const LOCAL_CONNECTOR_SETUP_STEPS = {
  connect: {
    channel: CHANNELS.connect,
    request: LocalConnectorSetupConnectSchema,
    result: LocalConnectorSetupConnectResultSchema,
  },
  test: {
    channel: CHANNELS.test,
    request: LocalConnectorSetupTestSchema,
    result: LocalConnectorSetupTestResultSchema,
  },
  propose: {
    channel: CHANNELS.propose,
    request: LocalConnectorSetupProposeSchema,
    result: LocalConnectorSetupProposeResultSchema,
  },
  updateTarget: {
    channel: CHANNELS.updateTarget,
    request: LocalConnectorSetupUpdateTargetSchema,
    result: LocalConnectorSetupUpdateTargetResultSchema,
  },
  update: {
    channel: CHANNELS.update,
    request: LocalConnectorSetupUpdateSchema,
    result: LocalConnectorSetupUpdateResultSchema,
  },
  sharedLoginTarget: {
    channel: CHANNELS.sharedLoginTarget,
    request: LocalConnectorSharedLoginTargetSchema,
    result: LocalConnectorSharedLoginTargetResultSchema,
  },
  saveSharedLogin: {
    channel: CHANNELS.saveSharedLogin,
    request: LocalConnectorSaveSharedLoginSchema,
    result: LocalConnectorSaveSharedLoginResultSchema,
  },
} as const;
export type LocalConnectorSetupSteps = typeof LOCAL_CONNECTOR_SETUP_STEPS;

export const LocalConnectorSetupFailureSchema = z.strictObject({
  ok: z.literal(false),
  code: z.enum(LOCAL_CONNECTOR_SETUP_FAILURES),
  /** Details the code, such as "too_many_tools". */
  issue: z.string().max(64).nullable(),
});
/**
 * Check "ok" first: only then does the type give access to either the value or the code.
 */
export type LocalConnectorSetupOutcome<Value> =
  | { readonly ok: true; readonly value: Value }
  | z.infer<typeof LocalConnectorSetupFailureSchema>;
