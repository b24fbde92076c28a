/*
 * Carries shared workspace folders between the app and the cloud: company workspaces, proposals,
 * invitations, discovery hints, cloud locations and confirmations. Each function builds the
 * arguments for one server function, calls it and, where it returns typed data, checks the reply
 * first. Calls about a single workspace mostly start from two small helpers, one naming the
 * workspace and one adding the discovery key and device. Updates send the revision the caller
 * expects, and several give back a revision to use for the next change.
 */
import { z } from 'zod';
import type { CloudTransport } from '../../cloud/transport.ts';
import { parseCloudFolderLocation, type CloudFolderLocation } from '../../contracts/links/cloud-folder.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import { OPAQUE_ID_PATTERN, OpaqueIdSchema } from '../../contracts/values/text-forms.ts';
import { OffsetDateTimeSchema } from '../../contracts/values/times.ts';
import { positiveRevision } from '../shared/row-schemas.ts';
import { isPositiveInteger } from '../shared/row-values.ts';

/**
 * The bound is applied in two ways: proposals, company workspaces and hints are refused as a whole
 * when there are more, while cloud locations are cut to this number.
 */
const MAX_WORKSPACES = 1000;
const MAX_CONFIRMATIONS = 10_000;

const workspaceIdentifier = OpaqueIdSchema;
const workspaceName = z.string().min(1).max(120);

/**
 * Strict, so an assignment with an unlisted key is refused. The sources below extend this shape
 * with a label.
 */
const workspaceAssignmentSchema = z.strictObject({
  groupId: UuidSchema,
  /** "standard" brings the folder to every member of the group. */
  distribution: z.enum(['available', 'standard']),
});
export type WorkspaceAssignment = z.infer<typeof workspaceAssignmentSchema>;

const companyWorkspaceSchema = z.strictObject({
  id: workspaceIdentifier,
  name: workspaceName,
  description: z.string().max(2000),
  /** Where members should keep the folder. */
  storageGuidance: z.string().max(2000),
  revision: positiveRevision,
  assignments: z.array(workspaceAssignmentSchema).max(1000),
  sources: z.array(workspaceAssignmentSchema.extend({ label: z.string().max(240) })).max(1000),
});
/**
 * One malformed workspace refuses the whole list, since the array is parsed in one go.
 */
const CompanyWorkspacesSchema = z.array(companyWorkspaceSchema).max(MAX_WORKSPACES);
export type CompanyWorkspace = z.infer<typeof companyWorkspaceSchema>;

const workspaceProposalResultSchema = z.strictObject({
  workspaceId: workspaceIdentifier,
  state: z.enum(['pending', 'approved', 'rejected']),
});
export type WorkspaceProposalResult = z.infer<typeof workspaceProposalResultSchema>;

const workspaceProposalSchema = z.strictObject({
  id: workspaceIdentifier,
  name: workspaceName,
  revision: positiveRevision,
  proposedAt: OffsetDateTimeSchema,
});
const WorkspaceProposalsSchema = z.array(workspaceProposalSchema).max(MAX_WORKSPACES);
export type WorkspaceProposal = z.infer<typeof workspaceProposalSchema>;

/**
 * The checked record is passed to callers under the server's own key names. `workspace_id` is held
 * to a length only, and the two times are any strings, so code that sorts or compares them must
 * parse them itself.
 */
const workspaceInvitationSchema = z.strictObject({
  id: UuidSchema,
  workspace_id: z.string().min(1).max(128),
  sender_id: UuidSchema,
  recipient_id: UuidSchema,
  label: z.string().min(1).max(240),
  sender_name: z.string().max(120),
  recipient_name: z.string().max(120),
  state: z.enum(['pending', 'accepted', 'declined']),
  /** Whether the recipient's computer has found the folder. */
  discovery: z.enum(['unchecked', 'found', 'not_found']),
  failure_reason: z.enum(['missing', 'permission_denied', 'unavailable', 'invalid_marker']).nullable(),
  revision: positiveRevision,
  created_at: z.string(),
  updated_at: z.string(),
});
const WorkspaceInvitationsSchema = z.array(workspaceInvitationSchema).max(500);
export type WorkspaceInvitation = z.infer<typeof workspaceInvitationSchema>;

/**
 * The reply is handed on as unknown, so the caller has to check its shape before using it.
 */
export async function workspaceInvitationRecipients(
  transport: CloudTransport,
  organizationId: string,
  cursor: string | null,
  search: string,
): Promise<unknown> {
  const input = { target_organization_id: organizationId, after_user_id: cursor, search_text: search };
  return transport.rpc('workspace_invitation_recipients', input);
}

export async function inviteWorkspace(
  transport: CloudTransport,
  organizationId: string,
  workspaceId: string,
  label: string,
  recipients: readonly string[],
  key: string,
): Promise<void> {
  // The reply is not read. The promise resolves once the call itself has succeeded, and nothing
  // here tells how many of the recipients were invited.
  await transport.rpc('invite_workspace', {
    target_organization_id: organizationId,
    target_workspace_id: workspaceId,
    workspace_label: label,
    recipient_ids: recipients,
    request_key: key,
  });
}

export async function listWorkspaceInvitations(
  transport: CloudTransport,
  organizationId: string,
): Promise<readonly WorkspaceInvitation[]> {
  const input = { target_organization_id: organizationId };
  return WorkspaceInvitationsSchema.parse(await transport.rpc('list_workspace_invitations', input));
}

/**
 * One call takes both kinds of answer: accepting or declining, and whether the folder was found.
 * The reason uses the values of `failure_reason` and is sent as null when the caller leaves it
 * out.
 */
export async function resolveWorkspaceInvitation(
  transport: CloudTransport,
  id: string,
  revision: number,
  decision: 'accept' | 'decline' | 'found' | 'not_found',
  reason: WorkspaceInvitation['failure_reason'] = null,
): Promise<void> {
  const input = { target_invitation_id: id, expected_revision: revision, decision, reason };
  await transport.rpc('resolve_workspace_invitation', input);
}

export async function listCompanyWorkspaces(
  transport: CloudTransport,
  organizationId: string,
  administration = false,
): Promise<readonly CompanyWorkspace[]> {
  // The flag is sent even when left out, as false, so the administration view has to be asked for
  // explicitly.
  const input = { target_organization_id: organizationId, administration };
  return CompanyWorkspacesSchema.parse(await transport.rpc('list_company_workspaces', input));
}

interface WorkspaceTarget {
  readonly organizationId: string;
  readonly workspaceId: string;
}

/** The key lies in the folder itself, so only who has the folder can speak for it. */
interface WorkspaceOnDevice extends WorkspaceTarget {
  readonly discoveryKey: string;
  readonly deviceId: string;
}

/**
 * Picks the two ids by name, so passing a larger input object here does not send its other fields.
 */
const target = ({ organizationId, workspaceId }: WorkspaceTarget) => ({
  target_organization_id: organizationId,
  target_workspace_id: workspaceId,
});

/**
 * Builds on `target`, so calls made from a device name the workspace under the same arguments as
 * those that are not.
 */
const onDevice = (input: WorkspaceOnDevice) => ({
  ...target(input),
  discovery_key: input.discoveryKey,
  execution_device_id: input.deviceId,
});

export interface NewWorkspaceProposal extends WorkspaceOnDevice {
  readonly name: string;
}

export async function proposeCompanyWorkspace(
  transport: CloudTransport,
  input: NewWorkspaceProposal,
): Promise<WorkspaceProposalResult> {
  const proposal = { ...onDevice(input), target_name: input.name };
  // The result carries a state and not just an id, so a caller must look at it: a proposal can
  // come back as `pending`, `approved` or `rejected`.
  return workspaceProposalResultSchema.parse(await transport.rpc('propose_company_workspace', proposal));
}

export async function listWorkspaceProposals(
  transport: CloudTransport,
  organizationId: string,
): Promise<readonly WorkspaceProposal[]> {
  const input = { target_organization_id: organizationId };
  return WorkspaceProposalsSchema.parse(await transport.rpc('list_workspace_proposals', input));
}

export interface WorkspaceProposalReview extends WorkspaceTarget {
  readonly expectedRevision: number;
  /**
   * Typed as any string and sent unchanged; the set of accepted words is not fixed on this side.
   */
  readonly decision: string;
}

export async function reviewWorkspaceProposal(
  transport: CloudTransport,
  input: WorkspaceProposalReview,
): Promise<number> {
  const review = { ...target(input), expected_revision: input.expectedRevision, decision: input.decision };
  // The reply is a bare number, not an object. It is parsed like the other revisions, so null or 0
  // throws instead of reaching the caller as a revision.
  return positiveRevision.parse(await transport.rpc('review_workspace_proposal', review));
}

export interface CompanyWorkspaceUpdate extends WorkspaceTarget {
  readonly expectedRevision: number;
  readonly name: string;
  readonly description: string;
  readonly storageGuidance: string;
  readonly assignments: readonly WorkspaceAssignment[];
}

export async function updateCompanyWorkspace(
  transport: CloudTransport,
  input: CompanyWorkspaceUpdate,
): Promise<number> {
  const update = {
    ...target(input),
    expected_revision: input.expectedRevision,
    target_name: input.name,
    target_description: input.description,
    target_storage_guidance: input.storageGuidance,
    target_assignments: input.assignments.map(({ groupId, distribution }) => ({ groupId, distribution })),
  };
  return positiveRevision.parse(await transport.rpc('update_company_workspace', update));
}

/**
 * A directory containing a NUL character is refused, since file system calls do not accept one in
 * a path. A label of blanks alone, such as three spaces, is refused as well, but a label with
 * blanks around it passes and is not trimmed.
 */
const HintSchema = z.strictObject({
  workspaceId: workspaceIdentifier,
  platform: z.enum(['darwin', 'win32', 'linux']),
  directory: z
    .string()
    .min(1)
    .max(32_768)
    .refine((directory) => !directory.includes('\0')),
  label: z
    .string()
    .max(120)
    .refine((label) => label.trim() !== ''),
  revision: positiveRevision,
});
/** Where the member has a folder on one kind of computer. */
export type WorkspaceDiscoveryHint = z.infer<typeof HintSchema>;

export async function listSharedWorkspaceDiscoveryHints(
  transport: CloudTransport,
  organizationId: string,
): Promise<readonly WorkspaceDiscoveryHint[]> {
  const input = { target_organization_id: organizationId };
  const reply = await transport.rpc('list_shared_workspace_discovery_hints', input);
  // The length is looked at before any entry is parsed, so an oversized reply costs no further
  // work.
  if (!Array.isArray(reply) || reply.length > MAX_WORKSPACES) {
    throw new TypeError('Invalid workspace discovery hints');
  }
  return reply.map((entry) => {
    // A single malformed hint throws and the caller gets no hints at all, unlike the cloud
    // locations further down. The fixed message replaces the schema's own error, so its details
    // about the entry do not reach the caller.
    const { success, data } = HintSchema.safeParse(entry);
    if (!success) throw new TypeError('Invalid workspace discovery hint');
    return data;
  });
}

export interface DiscoveryHintSave extends WorkspaceOnDevice {
  readonly platform: WorkspaceDiscoveryHint['platform'];
  readonly directory: string;
  readonly label: string;
  /** 0 while there is no hint yet. */
  readonly expectedRevision: number;
}

export async function saveSharedWorkspaceDiscoveryHint(
  transport: CloudTransport,
  input: DiscoveryHintSave,
): Promise<number> {
  // The platform is part of what is saved, and the directory only makes sense together with it.
  const hint = {
    ...onDevice(input),
    target_platform: input.platform,
    target_directory: input.directory,
    target_label: input.label,
    expected_revision: input.expectedRevision,
  };
  const revision = await transport.rpc('save_shared_workspace_discovery_hint', hint);
  // 0 may be sent as the expected revision but is not accepted as an answer, because a saved hint
  // has at least revision 1.
  if (!isPositiveInteger(revision)) throw new TypeError('Invalid workspace hint revision');
  return revision;
}

export interface WorkspaceCloudLocation {
  readonly workspaceId: string;
  readonly location: CloudFolderLocation;
  readonly revision: number;
  readonly mine: boolean;
}

/** Where members found shared folders in their cloud drives. One unreadable record does not hide the others. */
export async function listSharedWorkspaceCloudLocations(
  transport: CloudTransport,
  organizationId: string,
): Promise<readonly WorkspaceCloudLocation[]> {
  const input = { target_organization_id: organizationId };
  const reply = await transport.rpc('list_shared_workspace_cloud_locations', input);
  if (!Array.isArray(reply)) throw new TypeError('Invalid shared workspace cloud locations');
  // A longer list is cut, not refused, and `flatMap` lets an entry vanish by returning an empty
  // array. With three entries of which the second is malformed, the result holds the first and the
  // third.
  return reply.slice(0, MAX_WORKSPACES).flatMap((entry) => {
    // An entry that is not a plain object is read as an empty one. Its fields are then undefined,
    // so it fails the checks below instead of throwing here.
    const { workspaceId, location: value, revision, mine } = isPlainRecord(entry) ? entry : {};
    const location = parseCloudFolderLocation(value);
    // Kept as a const so that TypeScript narrows the four values in the line that returns them.
    const isRecord =
      location !== null &&
      typeof workspaceId === 'string' &&
      OPAQUE_ID_PATTERN.test(workspaceId) &&
      isPositiveInteger(revision) &&
      typeof mine === 'boolean';
    return isRecord ? [{ workspaceId, location, revision, mine }] : [];
  });
}

export interface CloudLocationSave extends WorkspaceOnDevice {
  readonly location: CloudFolderLocation;
  /** 0 while there is no record yet. */
  readonly expectedRevision: number;
}

export async function saveSharedWorkspaceCloudLocation(
  transport: CloudTransport,
  input: CloudLocationSave,
): Promise<number> {
  // Copies the four fields by name, so other properties on the caller's location object stay here.
  const { container, path, itemId, driveId } = input.location;
  const record = {
    ...onDevice(input),
    target_location: { container, path, itemId, driveId },
    expected_revision: input.expectedRevision,
  };
  const revision = await transport.rpc('save_shared_workspace_cloud_location', record);
  if (!isPositiveInteger(revision)) {
    throw new TypeError('Invalid shared workspace cloud location revision');
  }
  return revision;
}

/**
 * Lists the device fields itself instead of extending `WorkspaceOnDevice`, whose key may not be
 * null. For the same reason the command below starts from `target` and not from `onDevice`.
 */
export interface SharedWorkspaceCommand extends WorkspaceTarget {
  readonly kind: 'register' | 'confirm' | 'inspect';
  /** Null to inspect a folder that is not at hand. */
  readonly discoveryKey: string | null;
  readonly deviceId: string;
}

/** Returns who has confirmed the folder. */
export async function sharedWorkspaceCommand(
  transport: CloudTransport,
  input: SharedWorkspaceCommand,
): Promise<readonly string[]> {
  const command = {
    ...target(input),
    operation: input.kind,
    discovery_key: input.discoveryKey,
    execution_device_id: input.deviceId,
  };
  const reply = await transport.rpc('shared_workspace_command', command);
  // The list is checked before the duplicates are removed, so the bound counts repeated ids as
  // well.
  if (
    !Array.isArray(reply) ||
    reply.length > MAX_CONFIRMATIONS ||
    !reply.every((memberId) => typeof memberId === 'string')
  ) {
    throw new TypeError('Invalid shared workspace confirmations');
  }
  // Removes repeats and keeps the order of first appearance: a, b, a becomes a, b. The length of
  // the result is therefore the number of different members.
  return [...new Set(reply)];
}
