/*
 * Holds the table of the bridge's operations and derives from it both the type and the schema of
 * their names. A request envelope is parsed first; its operation then leads to the entry whose
 * request record fits the payload, and the entry's value record fits the answer. The envelope lets
 * any payload through, so that second step must not be left out. Some operations share a record:
 * restoring a message takes the same request as cancelling one, and exporting a session the same
 * as undoing a revert, so a change to one changes the other.
 */
import { z } from 'zod';
import { approvalRecord, approvalResponse } from '../harness/approvals.ts';
import { schemaVersion } from '../harness/identifiers.ts';
import { promptRequests } from '../harness/prompts.ts';
import { questionRecord, questionRequests } from '../harness/questions.ts';
import { referenceRecord, referenceSearch } from '../harness/references.ts';
import { sessionExport, sessionRequests } from '../harness/sessions.ts';
import { todoRecord } from '../harness/todos.ts';
import { usageRecord } from '../harness/usage.ts';
import { workspaceRecord, workspaceRequests } from '../harness/workspaces.ts';
import { OrganizationIdSchema } from '../values/identifiers.ts';
import {
  RuntimeBridgeMessageSchema,
  RuntimeBridgePromptSnapshotSchema,
  RuntimeBridgeSendRequestSchema,
  RuntimeBridgeSessionCreateRequestSchema,
  RuntimeBridgeSessionListRequestSchema,
  RuntimeBridgeSessionRevertRequestSchema,
  RuntimeBridgeSessionSchema,
  RuntimeBridgeUiStateLoadRequestSchema,
  RuntimeBridgeUiStateSaveRequestSchema,
  RuntimeBridgeUiStateSchema,
} from './chats.ts';
import {
  RuntimeBridgeArtifactHandleRequestSchema,
  RuntimeBridgeArtifactPrepareRequestSchema,
  RuntimeBridgeArtifactPreviewChunkSchema,
  RuntimeBridgeArtifactReadRequestSchema,
  RuntimeBridgeAttachmentReleaseRequestSchema,
  RuntimeBridgeNativeAttachmentSelectionListSchema,
  RuntimeBridgePreparedArtifactPreviewSchema,
  RuntimeBridgeWorkspaceSaveRequestSchema,
  RuntimeBridgeWorkspaceSelectionSchema,
} from './files.ts';
import {
  LOCAL_RUNTIME_BRIDGE_PROTOCOL_VERSION,
  RuntimeCapabilitiesSchema,
  RuntimeCatalogueSchema,
  RuntimeHarnessStatusSchema,
  RuntimeRequestIdSchema,
} from './protocol.ts';

/**
 * Both records may be missing: "harness.status" takes no request record, "harness.messages.cancel"
 * gives no value record, and "runtime.configuration.changed" has neither. Code that looks up an
 * entry must allow for that. For "harness.sessions.list" the value is the schema of one session,
 * whereas "native.attachments.select" names the schema of the whole array, because the check for
 * repeated handles needs to see all of them together.
 */
type OperationRecords = {
  readonly request?: z.ZodType;
  /** The value of a successful answer; for a list, one of its records. */
  readonly value?: z.ZodType;
};

/**
 * For operations that need to know the organization and nothing more: picking attachments and
 * reading the catalogue. The record is strict, so a field meant for one of them would be accepted
 * for both if it were added here.
 */
const organization = z.strictObject({ schemaVersion, organizationId: OrganizationIdSchema });

/** Every operation with the records that it takes and gives, where the protocol defines them. */
export const RUNTIME_BRIDGE_OPERATIONS = {
  'native.attachments.release': { request: RuntimeBridgeAttachmentReleaseRequestSchema },
  'native.attachments.select': {
    request: organization,
    value: RuntimeBridgeNativeAttachmentSelectionListSchema,
  },
  'native.artifacts.close': { request: RuntimeBridgeArtifactHandleRequestSchema },
  'native.artifacts.open-external': { request: RuntimeBridgeArtifactHandleRequestSchema },
  'native.artifacts.prepare': {
    request: RuntimeBridgeArtifactPrepareRequestSchema,
    value: RuntimeBridgePreparedArtifactPreviewSchema,
  },
  'native.artifacts.read': {
    request: RuntimeBridgeArtifactReadRequestSchema,
    value: RuntimeBridgeArtifactPreviewChunkSchema,
  },
  'harness.approvals.list': { value: approvalRecord },
  'harness.approvals.respond': { request: approvalResponse },
  'harness.capabilities': { value: RuntimeCapabilitiesSchema },
  'harness.catalog': { request: organization, value: RuntimeCatalogueSchema },
  'harness.context.get': { request: promptRequests.readInteraction, value: usageRecord },
  'harness.messages.cancel': { request: promptRequests.cancel },
  'harness.messages.list': { request: promptRequests.listMessages, value: RuntimeBridgeMessageSchema },
  'harness.messages.restore': { request: promptRequests.cancel, value: RuntimeBridgePromptSnapshotSchema },
  'harness.messages.send': { request: RuntimeBridgeSendRequestSchema },
  'harness.questions.list': { value: questionRecord },
  'harness.questions.reject': { request: questionRequests.reject },
  'harness.questions.respond': { request: questionRequests.respond },
  'harness.sessions.create': { request: RuntimeBridgeSessionCreateRequestSchema },
  'harness.sessions.delete': { request: sessionRequests.delete },
  'harness.sessions.export': { request: sessionRequests.unrevert, value: sessionExport },
  'harness.sessions.fork': { request: sessionRequests.fork },
  'harness.sessions.lifecycle': { request: sessionRequests.lifecycle },
  'harness.sessions.list': {
    request: RuntimeBridgeSessionListRequestSchema,
    value: RuntimeBridgeSessionSchema,
  },
  'harness.sessions.rename': { request: sessionRequests.rename },
  'harness.sessions.revert': { request: RuntimeBridgeSessionRevertRequestSchema },
  'harness.sessions.unrevert': { request: sessionRequests.unrevert },
  'harness.status': { value: RuntimeHarnessStatusSchema },
  'harness.ui-state.load': {
    request: RuntimeBridgeUiStateLoadRequestSchema,
    value: RuntimeBridgeUiStateSchema,
  },
  'harness.ui-state.save': { request: RuntimeBridgeUiStateSaveRequestSchema },
  'harness.todos.get': { value: todoRecord },
  'harness.workspace-references.search': { request: referenceSearch, value: referenceRecord },
  'harness.workspaces.list': { request: workspaceRequests.list, value: workspaceRecord },
  'harness.workspaces.lifecycle': { request: workspaceRequests.lifecycle },
  'harness.workspaces.pinned': { request: workspaceRequests.pinned },
  'harness.workspaces.reorder': { request: workspaceRequests.reorder },
  'harness.workspaces.save': { request: RuntimeBridgeWorkspaceSaveRequestSchema },
  'native.workspace.select': { value: RuntimeBridgeWorkspaceSelectionSchema },
  'runtime.configuration.changed': {},
} as const satisfies Readonly<Record<string, OperationRecords>>;
/**
 * The union of the literal names. It depends on the table being checked with "satisfies": an
 * annotation as a record with string keys would widen this type to string, and a misspelt name
 * would then compile.
 */
export type RuntimeBridgeOperation = keyof typeof RUNTIME_BRIDGE_OPERATIONS;

/**
 * Object.keys is typed as string[], while the enum needs literal names and at least one of them.
 * The cast supplies both and is true as long as the table is not empty. The names are read from
 * the table when the module loads, so a new entry is accepted here without a second list to keep
 * up; the count of 39 in the bridge's test has to follow it.
 */
export const RuntimeBridgeOperationSchema = z.enum(
  Object.keys(RUNTIME_BRIDGE_OPERATIONS) as [RuntimeBridgeOperation, ...RuntimeBridgeOperation[]],
);

/** The payload is checked by the operation's own record. */
export const RuntimeBridgeRequestSchema = z.strictObject({
  protocolVersion: z.literal(LOCAL_RUNTIME_BRIDGE_PROTOCOL_VERSION),
  requestId: RuntimeRequestIdSchema,
  operation: RuntimeBridgeOperationSchema,
  payload: z.unknown(),
});
