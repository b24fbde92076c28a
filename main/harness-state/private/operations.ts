// The calls that a harness makes to local state. Both ends follow this table, and check as if a process lay between them.
import { z } from 'zod';
import { HarnessBindingFilterSchema, HarnessSessionBindingSchema } from '../../contracts/harness/bindings.ts';
import { HarnessEventSchema } from '../../contracts/harness/events.ts';
import {
  HarnessMessageIdSchema,
  HarnessSessionIdSchema as sessionId,
  OpaqueAttachmentHandleIdSchema,
  OpaqueWorkspaceFileReferenceIdSchema,
  OpaqueWorkspaceHandleIdSchema,
  schemaVersion,
} from '../../contracts/harness/identifiers.ts';
import {
  MAX_PRIVATE_URI_LENGTH,
  PrivateAttachmentSchema,
  PrivateLocationSchema,
  PrivateWorkspaceReferenceSchema,
  PromptAuthorizationSchema,
  PublicAttachmentSchema,
} from '../../contracts/harness/private-records.ts';
import { HarnessPromptSnapshotSchema, PinnedSkillSelectionSchema } from '../../contracts/harness/prompts.ts';
import {
  HarnessWorkspaceReferenceSchema,
  SearchHarnessWorkspaceReferencesRequestSchema,
} from '../../contracts/harness/references.ts';
import {
  HarnessWorkspaceSchema as workspace,
  ListHarnessWorkspacesRequestSchema,
  ReorderHarnessWorkspaceRequestSchema,
  SaveHarnessWorkspaceRequestSchema,
  SetHarnessWorkspaceLifecycleRequestSchema,
  SetHarnessWorkspacePinnedRequestSchema,
} from '../../contracts/harness/workspaces.ts';
import { areDistinct } from '../../contracts/values/distinct.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import type { DesktopPrivateHarnessApplication } from './application.ts';
import { MAX_PRIVATE_HARNESS_TOOLS, ToolEntrySchema } from './tool-entries.ts';

/** Throws unless the generation is still the engine's. */
type AssertGeneration = (generation: number) => void;

/**
 * One row of the table: how a request must look, how an answer looks and which method of the
 * application does the work. The defaults let code such as the invoker hold any row without
 * knowing its exact schemas.
 */
export interface PrivateOperation<
  Request extends z.ZodType = z.ZodType,
  Answer extends z.ZodType = z.ZodType,
> {
  /**
   * The invoker parses with this before `run` is called, and a request that does not fit is
   * answered with `invalid-request`.
   */
  readonly request: Request;
  /**
   * `PrivateResultSchema` lets any value through, so the shape of a good answer, with its nulls
   * and its limits on lists, is stated only here.
   */
  readonly answer: Answer;
  /**
   * Gets the parsed request, with the changes that parsing makes, such as ids in lower case. The
   * promise is of unknown type, so the compiler does not compare what it yields with `answer`.
   * `assertGeneration` is for operations whose request names a generation of its own.
   */
  run(
    application: DesktopPrivateHarnessApplication,
    request: z.output<Request>,
    assertGeneration: AssertGeneration,
  ): Promise<unknown>;
}

/**
 * Returns its arguments unchanged. It is there for the types: `run` gets its request type from the
 * schema beside it, while a bare object literal in the table would leave the parameters untyped.
 */
function operation<Request extends z.ZodType, Answer extends z.ZodType>(
  request: Request,
  answer: Answer,
  run: PrivateOperation<Request, Answer>['run'],
): PrivateOperation<Request, Answer> {
  return { request, answer, run };
}

/**
 * A strict object rejects keys that it does not know, so a field added on one end must be added to
 * this table too, or the whole request fails. `schemaVersion` is spread first, so fields of the
 * same name would replace it.
 */
function versioned<Fields extends z.core.$ZodLooseShape>(fields: Fields) {
  return z.strictObject({ schemaVersion, ...fields });
}

/**
 * A list with at most `most` items, no two of which share a key. The key is taken from the parsed
 * item: two skill selections with the same `libraryBranchId` are refused even if they differ
 * elsewhere. An empty list passes.
 */
function distinct<Item extends z.ZodType>(item: Item, most: number, key: (item: z.output<Item>) => string) {
  return z
    .array(item)
    .max(most)
    .refine((items) => areDistinct(items.map(key)));
}

/**
 * Lower case gives each UUID a single spelling. Without it, AB… and ab… would pass as two
 * different ids in a distinct list, and plain string comparisons further on could miss a match.
 */
const id = UuidSchema.toLowerCase();
const organizationId = id;
/**
 * Counts from 1, so 0 is refused as an invalid request before it is ever compared with the current
 * generation.
 */
const generation = z.int().min(1);
const binding = HarnessSessionBindingSchema;
/**
 * The answer of operations that only do something. It matches the null that the invoker sends when
 * `run` yields undefined.
 */
const nothing = z.null();

/** By the last part of their channel names. */
export const PRIVATE_OPERATIONS = {
  'binding-recover': operation(
    versioned({ generation, binding, location: PrivateLocationSchema }),
    binding.nullable(),
    (application, request, assertGeneration) =>
      application.recoverBinding(request, () => assertGeneration(request.generation)),
  ),
  'binding-get': operation(versioned({ sessionId }), binding.nullable(), (application, request) =>
    application.getBinding(request),
  ),
  'binding-list': operation(
    HarnessBindingFilterSchema.safeExtend({ schemaVersion }),
    z.array(binding).max(100),
    (application, request) => application.listBindings(request),
  ),
  'binding-save': operation(versioned({ binding }), nothing, (application, request) =>
    application.saveBinding(request),
  ),
  'binding-delete': operation(versioned({ sessionId }), nothing, (application, request) =>
    application.deleteBinding(request),
  ),
  'execution-finished-report': operation(
    versioned({
      generation,
      event: HarnessEventSchema.refine((event) => event.kind === 'execution.finished'),
    }),
    nothing,
    (application, request, assertGeneration) => {
      // The report is dropped here if its generation has been replaced, before any task is settled
      // by it. `binding-recover` hands the check on instead, because it has to be repeated between
      // the steps of the recovery.
      assertGeneration(request.generation);
      return application.reportExecutionFinished(request);
    },
  ),
  'workspace-list': operation(
    ListHarnessWorkspacesRequestSchema,
    z.array(workspace).max(100),
    (application, request) => application.listWorkspaces(request),
  ),
  'workspace-save': operation(SaveHarnessWorkspaceRequestSchema, workspace, (application, request) =>
    application.saveWorkspace(request),
  ),
  'workspace-lifecycle': operation(
    SetHarnessWorkspaceLifecycleRequestSchema,
    workspace,
    (application, request) => application.setWorkspaceLifecycle(request),
  ),
  'workspace-pinned': operation(SetHarnessWorkspacePinnedRequestSchema, workspace, (application, request) =>
    application.setWorkspacePinned(request),
  ),
  'workspace-reorder': operation(
    ReorderHarnessWorkspaceRequestSchema,
    z.array(workspace).max(1000),
    (application, request) => application.reorderWorkspace(request),
  ),
  'workspace-resolve': operation(
    versioned({
      organizationId,
      workspaceHandleId: OpaqueWorkspaceHandleIdSchema.nullable(),
      taskId: id.nullable().exactOptional(),
      sessionId: sessionId.exactOptional(),
    }),
    PrivateLocationSchema,
    (application, request) => application.resolveWorkspace(request),
  ),
  'workspace-reference-search': operation(
    SearchHarnessWorkspaceReferencesRequestSchema,
    z.array(HarnessWorkspaceReferenceSchema).max(50),
    (application, request) => application.searchWorkspaceReferences(request),
  ),
  'workspace-reference-resolve': operation(
    versioned({
      organizationId,
      workspaceHandleId: OpaqueWorkspaceHandleIdSchema,
      referenceId: OpaqueWorkspaceFileReferenceIdSchema,
    }),
    PrivateWorkspaceReferenceSchema,
    (application, request) => application.resolveWorkspaceReference(request),
  ),
  'prompt-snapshot-get': operation(
    versioned({ organizationId, sessionId, messageId: HarnessMessageIdSchema }),
    HarnessPromptSnapshotSchema.nullable(),
    (application, request) => application.getPromptSnapshot(request),
  ),
  'prompt-snapshot-save': operation(
    versioned({ snapshot: HarnessPromptSnapshotSchema }),
    nothing,
    (application, request) => application.savePromptSnapshot(request),
  ),
  'prompt-snapshot-delete-session': operation(
    versioned({ organizationId, sessionId }),
    nothing,
    (application, request) => application.deletePromptSnapshotsForSession(request),
  ),
  'attachment-input-resolve': operation(
    versioned({
      organizationId,
      attachmentHandleId: OpaqueAttachmentHandleIdSchema,
      sessionId: sessionId.exactOptional(),
    }),
    PrivateAttachmentSchema,
    (application, request) => application.resolveInputAttachment(request),
  ),
  'attachment-output-resolve': operation(
    versioned({ organizationId, uri: z.string().min(1).max(MAX_PRIVATE_URI_LENGTH) }),
    PublicAttachmentSchema.nullable(),
    (application, request) => application.resolveOutputAttachment(request),
  ),
  'prompt-authorize': operation(
    versioned({
      organizationId,
      selectedModelId: id,
      skillSelections: distinct(
        PinnedSkillSelectionSchema.extend({ libraryBranchId: id }),
        64,
        ({ libraryBranchId }) => libraryBranchId,
      ),
      connectorServerIds: distinct(id, 64, String),
      sessionId: sessionId.exactOptional(),
    }),
    PromptAuthorizationSchema,
    (application, request) => application.authorizePrompt(request),
  ),
  'tool-list': operation(
    versioned({ organizationId }),
    distinct(ToolEntrySchema, MAX_PRIVATE_HARNESS_TOOLS, ({ openCodeName }) => openCodeName),
    (application, request) => application.listTools(request),
  ),
} as const;

/**
 * Keeps the literal names and the schemas of every row, thanks to `as const`, so that types can be
 * derived for one operation at a time.
 */
export type PrivateOperations = typeof PRIVATE_OPERATIONS;

/**
 * The one place where a channel name is built. The invoker fills its lookup with it, and a caller
 * has to use it as well to reach an operation: tool-list gives a channel that ends in
 * harness-tool-list.
 */
export function privateChannel(name: string): string {
  return `ostrel:internal:harness-${name}`;
}

/**
 * The codes of `ApplicationErrorCode` with hyphens, and `invalid-request`, which the invoker gives
 * by itself when parsing fails. The invoker casts its code to this type, so the compiler does not
 * notice one that is missing here, and the result would then fail `PrivateResultSchema`.
 */
const FailureCodeSchema = z.enum([
  'conflict',
  'connector-not-ready',
  'internal-error',
  'invalid-request',
  'model-not-ready',
  'not-authorized',
  'not-found',
  'not-ready',
  'runtime-rotated',
  'skill-not-ready',
  'stale-selection',
]);
export type PrivateFailureCode = z.infer<typeof FailureCodeSchema>;

/** A failure has no message: the harness chooses its own words by the code. */
export const PrivateResultSchema = z.discriminatedUnion('ok', [
  versioned({ ok: z.literal(true), value: z.unknown() }),
  versioned({ ok: z.literal(false), error: z.strictObject({ code: FailureCodeSchema }) }),
]);
/**
 * Checking `ok` tells the two forms apart: only a success has `value`, and only a failure has
 * `error`.
 */
export type PrivateResult = z.infer<typeof PrivateResultSchema>;
