// How a tool call waits for the member's decision, between the engine plugin and the harness.
import { z } from 'zod';
import { AutomationApprovalFactsSchema, ProjectApprovalFactsSchema } from '../automations/approval.ts';
import { UuidSchema } from '../values/identifiers.ts';
import { ChatIdSchema, SHA256_HEX_PATTERN } from '../values/text-forms.ts';
import {
  CommandPermissionSchema,
  JoinedPermissionsSchema,
  SandboxGapSchema,
  TaskApprovalFactsSchema,
} from './approval-card.ts';

/** How long "approval.observe" holds a pending call before it answers "pending". */
export const APPROVAL_OBSERVE_HOLD_MS = 25_000;

export const MAX_APPROVAL_GRANTS = 500;
/** A command of 32,000 characters names fewer paths than this. */
const MAX_TARGETS = 16_384;

export const ToolCallIdSchema = z.string().min(1).max(256);

const digest = z.string().regex(SHA256_HEX_PATTERN);
const path = z.string().min(1).max(8192);
const toolPermission = z.string().regex(/^(?:file:read|file:change|tool:[\w.-]{1,200})$/);

/** The protected places that a call only reads. A decision on it may cover later reads of the same places. */
const SessionReadScopeSchema = z.strictObject({
  policyKey: digest,
  targets: z
    .array(z.strictObject({ path, directory: z.boolean(), boundaries: z.array(path).min(1) }))
    .min(1)
    .max(MAX_TARGETS),
});
export type SessionReadScope = z.infer<typeof SessionReadScopeSchema>;

const call = { sessionId: ChatIdSchema, callId: ToolCallIdSchema };

const waitFields = {
  ...call,
  tool: z.string().min(1).max(200),
  arguments: z.record(z.string(), z.unknown()).exactOptional(),
  targets: z.array(path).max(MAX_TARGETS).exactOptional(),
  /** Without it the card offers no lasting grant. */
  persistentKey: digest.exactOptional(),
  commandPermission: CommandPermissionSchema.exactOptional(),
  /** Where joined commands can be told apart. */
  joinedPermissions: JoinedPermissionsSchema.exactOptional(),
  toolPermission: toolPermission.exactOptional(),
  sessionRead: SessionReadScopeSchema.exactOptional(),
  /** Why a command asks although it was allowed before: nothing can keep it to its places. */
  sandboxGap: SandboxGapSchema.exactOptional(),
  browserRun: z.literal(true).exactOptional(),
  computerRun: z.literal(true).exactOptional(),
  browserDownload: z
    .strictObject({ filename: z.string().max(1024), totalBytes: z.number().min(0), large: z.boolean() })
    .exactOptional(),
  /** The desktop fills these three itself and discards what the plugin sent. */
  automation: AutomationApprovalFactsSchema.exactOptional(),
  project: ProjectApprovalFactsSchema.exactOptional(),
  task: TaskApprovalFactsSchema.exactOptional(),
};

export const ToolApprovalWaitRequestSchema = z.strictObject({
  action: z.literal('approval.wait'),
  ...waitFields,
});
export type ToolApprovalWaitRequest = z.infer<typeof ToolApprovalWaitRequestSchema>;

const ToolApprovalWaitResultSchema = z.strictObject({
  allowed: z.boolean(),
  browserSession: z.literal(true).exactOptional(),
  computerSession: z.literal(true).exactOptional(),
});
export type ToolApprovalWaitResult = z.infer<typeof ToolApprovalWaitResultSchema>;

const handle = z.string().min(1).max(160);
const registered = { ...call, invocationId: UuidSchema, handle };

export const ToolApprovalProtocolRequestSchema = z.discriminatedUnion('action', [
  z.strictObject({ action: z.literal('approval.ensure'), ...waitFields, invocationId: UuidSchema }),
  z.strictObject({ action: z.literal('approval.observe'), ...registered }),
  z.strictObject({ action: z.literal('approval.cancel'), ...registered }),
  z.strictObject({ action: z.literal('approval.release'), ...registered }),
]);
export type ToolApprovalProtocolRequest = z.infer<typeof ToolApprovalProtocolRequestSchema>;

export const ToolApprovalResponseSchema = z.strictObject({
  handle,
  state: z.enum(['pending', 'allowed', 'denied', 'cancelled', 'invalidated']),
});
export type ToolApprovalResponse = z.infer<typeof ToolApprovalResponseSchema>;

/** The error of a call that was not allowed. The chat tells a refusal from a failure by it. */
export function notAllowedMessage(state: ToolApprovalResponse['state']): string {
  return `Tool permission was ${state}. The tool was not executed.`;
}

/** What one "Always allow" covers. */
const PersistentApprovalGrantSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('command'), command: CommandPermissionSchema }),
  z.strictObject({ kind: z.literal('tool'), tool: toolPermission }),
  z.strictObject({ kind: z.literal('read'), read: SessionReadScopeSchema }),
  z.strictObject({ kind: z.literal('exact'), key: digest }),
]);
export type PersistentApprovalGrant = z.infer<typeof PersistentApprovalGrantSchema>;

export const PersistentApprovalGrantsSchema = z.array(PersistentApprovalGrantSchema).max(MAX_APPROVAL_GRANTS);
