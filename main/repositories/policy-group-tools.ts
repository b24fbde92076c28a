/*
 * Reads and saves which tools of a connector a policy group may use. Reading turns a stored review
 * into the state that an editor shows; saving turns the editor's decisions into a list of allowed
 * tool names bound to a manifest. An assignment is either unrestricted or reviewed, and a save
 * carries the revision it was based on. Replies are checked against schemas before use, and a
 * mismatch throws a `TypeError`.
 */
import { z } from 'zod';
import { hasDuplicates } from '../contracts/values/distinct.ts';
import { isPositiveInteger } from './shared/row-values.ts';
import type { RepositoryTransport } from './shared/transport.ts';

const wholeNumber = z.int();
const decision = z.enum(['allow', 'block']);

/**
 * Loose objects, here and below, keep fields that they do not know, so the procedures can add some
 * without breaking these reads.
 */
const ManifestBindingSchema = z.looseObject({ id: z.string(), revision: wholeNumber, hash: z.string() });
/**
 * A decision made in an earlier review. The fingerprint belongs to the tool as it was then, so the
 * name alone does not show that the tool is still the same.
 */
const ReviewedToolSchema = z.looseObject({ name: z.string(), fingerprint: z.string(), decision });
/**
 * A tool as the server offers it now. `drift` says how it compares with the reviewed one, and
 * `restrictionOf` relies on it to choose which decisions still hold.
 */
const CurrentToolSchema = z.looseObject({
  name: z.string(),
  title: z.string(),
  description: z.string(),
  fingerprint: z.string(),
  catalogueState: z.enum(['verified', 'discovered']),
  risk: z.enum(['low', 'medium', 'high', 'unknown']),
  requiresApproval: z.boolean(),
  decision,
  drift: z.enum(['unreviewed', 'added', 'changed', 'unchanged']),
});

/**
 * The final check keeps the two modes consistent: a review in `reviewed` mode must name the
 * manifest that was reviewed. An unrestricted one may still carry a manifest. `currentManifest`
 * may be null in both modes.
 */
const ReviewSchema = z
  .looseObject({
    assignmentId: z.string(),
    organizationId: z.string(),
    policyGroupId: z.string(),
    policyGroup: z.looseObject({ id: z.string(), name: z.string() }),
    revision: wholeNumber,
    mode: z.enum(['unrestricted', 'reviewed']),
    server: z.looseObject({
      id: z.string(),
      routeId: z.string(),
      name: z.string(),
      status: z.string(),
    }),
    requiresReview: z.boolean(),
    definitionUpdatesPreservePermissions: z.boolean().exactOptional(),
    reviewedTools: z.array(ReviewedToolSchema),
    removedTools: z.array(ReviewedToolSchema),
    reviewedManifest: ManifestBindingSchema.nullable(),
    currentManifest: ManifestBindingSchema.extend({ tools: z.array(CurrentToolSchema) }).nullable(),
  })
  .refine(({ mode, reviewedManifest }) => mode !== 'reviewed' || reviewedManifest !== null);
type AssignmentReview = z.infer<typeof ReviewSchema>;

const MutationResultSchema = z.looseObject({
  assignmentId: z.string(),
  revision: wholeNumber,
  mode: z.enum(['unrestricted', 'reviewed']),
});
type ToolAssignmentResult = z.infer<typeof MutationResultSchema>;

interface ManifestBinding {
  readonly id: string;
  readonly revision: number;
  readonly hash: string;
}

interface ToolDecision {
  readonly name: string;
  readonly decision: 'allow' | 'block';
}

/**
 * Lists just the allowed tools. A blocked tool is expressed by its absence, so the list has to be
 * complete and is not a set of changes.
 */
interface ToolReview {
  readonly assignmentId: string;
  readonly expectedRevision: number;
  readonly manifestId: string;
  readonly allowedToolNames: readonly string[];
  readonly idempotencyKey: string;
}

interface ToolAssignment {
  readonly assignmentId: string;
  readonly expectedAssignmentRevision: number;
  readonly idempotencyKey: string;
  /**
   * Only the reviewed form has a manifest and decisions; checking `mode` is what gives access to
   * them.
   */
  readonly restriction:
    | { readonly mode: 'unrestricted' }
    | {
        readonly mode: 'reviewed';
        readonly manifestBinding: ManifestBinding;
        readonly decisions: readonly ToolDecision[];
      };
}

/** Which tools of a connector a policy group may use: all of them, or those that a review allowed. */
export class PolicyGroupMcpRepository {
  readonly #transport: RepositoryTransport;

  constructor(transport: RepositoryTransport) {
    this.#transport = transport;
  }

  async getReview(assignmentId: string): Promise<AssignmentReview> {
    const input = { p_assignment_id: assignmentId };
    return assertAssignmentReview(await this.#transport.rpc('get_policy_group_mcp_assignment_review', input));
  }

  async getReviewForServer(policyGroupId: string, mcpServerId: string): Promise<AssignmentReview> {
    const input = { p_mcp_server_id: mcpServerId, p_policy_group_id: policyGroupId };
    const procedure = 'get_policy_group_mcp_assignment_review_for_server';
    return assertAssignmentReview(await this.#transport.rpc(procedure, input));
  }

  /**
   * Does not throw when the server has no current manifest; that comes back as a state with status
   * `error`. A failed call or malformed reply still throws.
   */
  async getEditorState(assignmentId: string) {
    return assignmentReviewToEditorState(await this.getReview(assignmentId));
  }

  async getEditorStateForServer(policyGroupId: string, mcpServerId: string) {
    return assignmentReviewToEditorState(await this.getReviewForServer(policyGroupId, mcpServerId));
  }

  async reviewTools(input: ToolReview): Promise<ToolAssignmentResult> {
    // The revision is checked while this object is built, so a bad one throws before the request.
    // Names are trimmed, deduplicated and sorted, so the same tools in a different order give the
    // same input under the same idempotency key.
    const review = {
      p_assignment_id: input.assignmentId,
      p_expected_revision: checkedRevision(input.expectedRevision),
      p_manifest_id: input.manifestId,
      p_allowed_tool_names: uniqueSorted(input.allowedToolNames),
      p_idempotency_key: input.idempotencyKey,
    };
    return assertMutationResult(await this.#transport.rpc('review_policy_group_mcp_tools', review));
  }

  async setUnrestricted(
    input: Pick<ToolReview, 'assignmentId' | 'expectedRevision' | 'idempotencyKey'>,
  ): Promise<ToolAssignmentResult> {
    const assignment = {
      p_assignment_id: input.assignmentId,
      p_expected_revision: checkedRevision(input.expectedRevision),
      p_idempotency_key: input.idempotencyKey,
    };
    return assertMutationResult(await this.#transport.rpc('set_policy_group_mcp_unrestricted', assignment));
  }

  async saveToolAssignment(command: ToolAssignment): Promise<ToolAssignmentResult> {
    const { assignmentId, idempotencyKey, restriction } = command;
    // Checked before the branch, so both modes refuse a bad revision in the same way. The method
    // chosen below checks it again because it can also be called directly.
    const expectedRevision = checkedRevision(command.expectedAssignmentRevision);
    const assignment = { assignmentId, expectedRevision, idempotencyKey };
    if (restriction.mode === 'unrestricted') return this.setUnrestricted(assignment);
    // The decisions become allowed names before the call, and an empty or repeated name throws
    // there, with nothing saved.
    return this.reviewTools({
      ...assignment,
      manifestId: restriction.manifestBinding.id,
      allowedToolNames: allowedNamesFromCompleteSnapshot(restriction.decisions),
    });
  }
}

function assertAssignmentReview(reply: unknown): AssignmentReview {
  // `data` is undefined when the parse fails, so testing it also covers the failure.
  const { data } = ReviewSchema.safeParse(reply);
  if (!data) throw new TypeError('Supabase returned an invalid policy-group MCP review projection');
  return data;
}

function assertMutationResult(reply: unknown): ToolAssignmentResult {
  const { data } = MutationResultSchema.safeParse(reply);
  if (!data) throw new TypeError('Supabase returned an invalid policy-group MCP mutation result');
  return data;
}

/**
 * Refuses 0, negative numbers and fractions.
 */
function checkedRevision(revision: number): number {
  if (isPositiveInteger(revision)) return revision;
  throw new TypeError('Expected assignment revision must be a positive safe integer');
}

function allowedNamesFromCompleteSnapshot(decisions: readonly ToolDecision[]): readonly string[] {
  // Trimmed before the test for duplicates: `read` and ` read` count as the same tool. Without
  // that, one could be allowed and the other blocked, and after `uniqueSorted` the tool would end
  // up allowed.
  const names = decisions.map(({ name }) => name.trim());
  if (names.includes('') || hasDuplicates(names)) {
    throw new TypeError('Reviewed MCP tool decisions must contain unique, non-empty names');
  }
  // `names` has the same order and length as `decisions`, so the index links a trimmed name to its
  // decision. From read allow, write block and list allow, the result is read and list.
  return names.filter((_, index) => decisions[index]?.decision === 'allow');
}

function uniqueSorted(names: readonly string[]): readonly string[] {
  // More lenient than the check above, as blanks and repeats are dropped and not refused. Names
  // from `saveToolAssignment` have already passed the stricter check; names given straight to
  // `reviewTools` have not.
  const unique = new Set(names.map((name) => name.trim()).filter((name) => name !== ''));
  return [...unique].toSorted((left, right) => left.localeCompare(right));
}

/**
 * Picks out the fields that the editor needs. The decisions are placed under the assignment's
 * restriction, apart from the tools in the manifest, and the two are matched by name.
 */
function assignmentReviewToEditorState(review: AssignmentReview) {
  const { currentManifest: manifest, server } = review;
  // Without a current manifest there are no tools to decide about, even if an earlier review
  // exists.
  if (!manifest) {
    const message = 'No current verified tool manifest is available for this assigned MCP server.';
    return { status: 'error', message } as const;
  }
  return {
    status: 'ready',
    data: {
      policyGroup: review.policyGroup,
      mcpServer: { id: server.id, name: server.name },
      assignment: { id: review.assignmentId, revision: review.revision, restriction: restrictionOf(review) },
      manifest: {
        ...bindingOf(manifest),
        tools: manifest.tools.map(({ name, title, description, fingerprint, catalogueState }) => ({
          name,
          title,
          description,
          fingerprint,
          catalogueState,
        })),
      },
    },
  } as const;
}

/**
 * Reduces a manifest to its three identifying fields, so that its tools and unknown extra fields
 * do not travel with the binding.
 */
const bindingOf = ({ id, revision, hash }: ManifestBinding) => ({ id, revision, hash });

function restrictionOf(review: AssignmentReview) {
  const { currentManifest, reviewedManifest, reviewedTools, removedTools } = review;
  // Null stands for unrestricted. The caller has already ruled out a missing manifest; the test is
  // repeated here so that the type below is not null.
  if (review.mode === 'unrestricted' || !currentManifest) return null;
  // A missing flag counts as false. The old review is then shown as it was made, bound to the
  // reviewed manifest and not to the current one.
  if (!review.definitionUpdatesPreservePermissions) {
    return { mode: 'reviewed', manifestBinding: reviewedManifest, decisions: reviewedTools } as const;
  }
  // A new tool under an old name must not inherit what was decided about the old one.
  const current = new Set(currentManifest.tools.map(({ name }) => name));
  // Carries the earlier decisions over to the current manifest. Say search is unchanged, write has
  // changed, and the removed tools are write and export: the result holds search and export. Write
  // is left out of both parts, the first because of its drift and the second because its name is
  // in use again, so it has no decision until somebody makes one.
  return {
    mode: 'reviewed',
    manifestBinding: bindingOf(currentManifest),
    decisions: [
      ...currentManifest.tools
        .filter(({ drift }) => drift === 'unchanged')
        .map((tool) => ({ name: tool.name, fingerprint: tool.fingerprint, decision: tool.decision })),
      ...removedTools.filter(({ name }) => !current.has(name)),
    ],
  } as const;
}
