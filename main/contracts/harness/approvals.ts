import { z } from 'zod';
import {
  ApprovalDisplaySchema,
  ApprovalFileChangeSchema,
  ApprovalPresentationSchema,
  CommandPermissionSchema,
  JoinedPermissionsSchema,
  SandboxGapSchema,
  TaskApprovalFactsSchema,
} from '../agents/approval-card.ts';
import { AutomationApprovalFactsSchema, ProjectApprovalFactsSchema } from '../automations/approval.ts';
import { compareCodeUnits } from '../values/text.ts';
import { trimmedText } from '../values/trimmed-text.ts';
import { rendererBoundarySchema } from './boundary.ts';
import {
  HarnessApprovalIdSchema,
  HarnessMessageIdSchema,
  HarnessSessionIdSchema,
  HarnessToolCallIdSchema,
  OpaqueWorkspaceHandleIdSchema,
  schemaVersion,
  timestamp,
} from './identifiers.ts';

export const MAX_APPROVAL_PATTERNS = 64;

const flag = z.boolean();

export const approvalRecord = z.strictObject({
  schemaVersion,
  approvalId: HarnessApprovalIdSchema,
  sessionId: HarnessSessionIdSchema,
  messageId: HarnessMessageIdSchema.nullable(),
  toolCallId: HarnessToolCallIdSchema.nullable(),
  /** The calls behind one card, where several wait to read the same places. */
  members: z
    .array(z.strictObject({ sessionId: HarnessSessionIdSchema, toolCallId: HarnessToolCallIdSchema }))
    .max(128)
    .exactOptional(),
  kind: z.enum(['external_network', 'filesystem_access', 'filesystem_write', 'terminal', 'tool']),
  capabilityLabel: z.string().min(1).max(160),
  rationale: z.string().min(1).max(1024),
  /** The commands, places or targets that the call names. */
  patterns: z.array(trimmedText(1024)).max(MAX_APPROVAL_PATTERNS),
  onceOnly: flag.exactOptional(),
  browserDownload: z
    .strictObject({ filename: z.string(), totalBytes: z.number().min(0), large: flag })
    .exactOptional(),
  browserRun: flag.exactOptional(),
  automation: AutomationApprovalFactsSchema.exactOptional(),
  project: ProjectApprovalFactsSchema.exactOptional(),
  task: TaskApprovalFactsSchema.exactOptional(),
  fileChange: ApprovalFileChangeSchema.exactOptional(),
  computerRun: flag.exactOptional(),
  /** What an "Always allow" from this card would cover; absent when it offers none. */
  alwaysAllow: z
    .enum(['read_scope', 'exact_action', 'command', 'file_read', 'file_change', 'tool'])
    .exactOptional(),
  /** The families of commands that such a grant would cover; "shell" stands for all commands. */
  commandPermission: CommandPermissionSchema.exactOptional(),
  joinedPermissions: JoinedPermissionsSchema.exactOptional(),
  /** Why every command asks on this computer. */
  sandboxGap: SandboxGapSchema.exactOptional(),
  display: ApprovalDisplaySchema.exactOptional(),
  presentation: ApprovalPresentationSchema.nullable().default(null),
  workspaceHandleId: OpaqueWorkspaceHandleIdSchema.nullable(),
  risk: z.enum(['high', 'low', 'medium']),
  createdAt: timestamp,
});

/** A tool call that waits for the member's decision. */
export const HarnessApprovalRequestSchema = rendererBoundarySchema(approvalRecord);
export type HarnessApprovalRequest = z.infer<typeof HarnessApprovalRequestSchema>;

export const HarnessApprovalDecisionSchema = z.enum([
  'allow_once',
  'allow_session',
  'allow_always',
  'allow_run',
  'deny',
]);
export type HarnessApprovalDecision = z.infer<typeof HarnessApprovalDecisionSchema>;

export const approvalResponse = z.strictObject({
  schemaVersion,
  approvalId: HarnessApprovalIdSchema,
  sessionId: HarnessSessionIdSchema,
  decision: HarnessApprovalDecisionSchema,
});

export const RespondToHarnessApprovalRequestSchema = rendererBoundarySchema(approvalResponse);
export type RespondToHarnessApprovalRequest = z.infer<typeof RespondToHarnessApprovalRequestSchema>;

/** Begins the ids of approvals that the desktop's own tool policy asks for; the engine makes all others. */
export const TOOL_APPROVAL_PREFIX = 'policy_';

const SINGLE_USE_ACTIONS: ReadonlySet<string> = new Set([
  'ostrel_action_once',
  'ostrel_browser_run',
  'ostrel_computer_run',
]);

export function isSingleUseApproval(action: string): boolean {
  return SINGLE_USE_ACTIONS.has(action);
}

/** Guards an "allow for this chat": an approval without an action, or for a single use, never lasts that long. */
export function assertSessionApprovalAllowed(action: string | undefined): void {
  if (action === undefined || isSingleUseApproval(action)) {
    throw new Error('This action requires a single-use approval.');
  }
}

type ReusableRead = {
  readonly policyKey: string;
  readonly targets: readonly {
    readonly path: string;
    readonly directory: boolean;
    readonly boundaries: readonly string[];
  }[];
};

/** Reads of the same places under the same policy have the same key, and so share one card. */
export function readKey(scope: string, { policyKey, targets }: ReusableRead): string {
  const places = targets.map(({ path, directory, boundaries }) =>
    JSON.stringify([path, directory, boundaries.toSorted(compareCodeUnits)]),
  );
  return JSON.stringify([scope, policyKey, [...new Set(places)].toSorted(compareCodeUnits)]);
}
