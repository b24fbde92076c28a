/*
 * Turns a template into a new task or workflow in the cloud. Both paths keep one order: take the
 * active member, load branch and template through the shared TemplateSources, refuse any version
 * but the one the input names, create the record, refresh, then answer with the record and the pin
 * of its source. The expected revision and content hash are compared here with what was read, and
 * also travel with the order to the cloud. A workflow has one more condition, that its assignments
 * fit the nodes of the template.
 */
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type {
  TaskTemplateMaterializationInput,
  TemplateMaterializationResult,
  WorkflowTemplateMaterializationInput,
} from '../../contracts/product-api/templates/materialization.ts';
import type {
  TemplateBranchPin,
  WorkflowTemplateNodeDraft,
} from '../../contracts/product-api/templates/editors.ts';
import type { LibraryRepository, TaskTemplate, WorkflowTemplate } from '../../repositories/library.ts';
import type { CloudProductContext } from '../context/context.ts';
import { workflowTemplateEditorParts } from './definition.ts';
import {
  TASK_TEMPLATE,
  TemplateSources,
  WORKFLOW_TEMPLATE,
  assertConsistent,
  assertStandalone,
  templateConflict,
  type TemplateSource,
} from './sources.ts';

type Input = TaskTemplateMaterializationInput | WorkflowTemplateMaterializationInput;

/** Makes tasks and workflows from the version of a template that the member has seen. */
export class TemplateMaterialization {
  readonly #context: CloudProductContext;
  readonly #cloud: LibraryRepository;
  readonly #sources: TemplateSources;

  constructor(context: CloudProductContext, cloud: LibraryRepository, sources: TemplateSources) {
    this.#context = context;
    this.#cloud = cloud;
    this.#sources = sources;
  }

  async makeTask(input: TaskTemplateMaterializationInput): Promise<TemplateMaterializationResult> {
    // A task made from a template stands alone, so a target workflow is refused before the member
    // or the template is read.
    if (input.targetWorkflowId !== null) {
      throw new ProductBoundaryError(
        'incompatible',
        'Workflow definitions are immutable. Create a workflow from a template instead.',
      );
    }
    const active = await this.#context.active();
    const source = await this.#sources.current(TASK_TEMPLATE, input, active, assertStandalone);
    // Nothing has been written when this throws, so a member with an outdated view can reload and
    // start again without leaving a record behind.
    assertSeen(source, input);
    const { id, revision, title, sourceLineage } = await this.#cloud.materializeTaskTemplate({
      ...this.#order(input, active.organizationId),
      workflowId: null,
      ownerId: input.ownerId,
      reviewerId: input.reviewerId,
      scheduledFor: input.scheduledFor,
      dueOn: input.dueOn,
      canvasPosition: { x: 0, y: 0 },
    });
    const targets = { taskIds: [id], workflowIds: [] };
    await this.#context.refreshAfterMutation({ resource: 'task', id, revision }, targets);
    return made('task', { id, title }, sourceLineage);
  }

  async makeWorkflow(input: WorkflowTemplateMaterializationInput): Promise<TemplateMaterializationResult> {
    const active = await this.#context.active();
    const source = await this.#sources.current(WORKFLOW_TEMPLATE, input, active, assertStandalone);
    assertSeen(source, input);
    assertConsistent(source);
    // The nodes come from the definition just loaded, not from the input, so the assignments are
    // measured against the same version that the order names.
    assertAssignments(workflowTemplateEditorParts(source.template.definition).nodes, input);
    const { id, revision, title, sourceLineage } = await this.#cloud.materializeWorkflowTemplate({
      ...this.#order(input, active.organizationId),
      description: input.description,
      settings: input.settings,
      nodeAssignments: input.assignments.map(({ nodeId, ownerId, reviewerId }) => ({
        node_id: nodeId,
        owner_id: ownerId,
        reviewer_id: reviewerId,
      })),
    });
    const targets = { taskIds: [], workflowIds: [id] };
    await this.#context.refreshAfterMutation({ resource: 'workflow', id, revision }, targets);
    // The function made reads the number from revision, while this lineage carries it as
    // sourceRevision: a sourceRevision of 7 becomes a pin with revision 7. A null lineage passes
    // through as null and is turned down in made.
    const pin = sourceLineage && { ...sourceLineage, revision: sourceLineage.sourceRevision };
    return made('workflow', { id, title }, pin);
  }

  /** What both orders have in common. */
  #order(input: Input, organizationId: string) {
    const { projectId, variableValues } = input;
    // The two optional fields are left out altogether when undefined, instead of being sent as
    // keys without a value.
    return {
      organizationId,
      ...(projectId !== undefined && { projectId }),
      ...(variableValues !== undefined && { variableValues }),
      templateId: input.templateId,
      expectedTemplateRevision: input.expectedRevision,
      expectedTemplateContentHash: input.expectedContentHash,
      title: input.title.trim(),
      idempotencyKey: this.#context.idempotencyKey(),
    };
  }
}

/**
 * Branch and template are each held to the expected revision and hash, so passing also means that
 * they agree with each other. If 4 is expected, a branch at 5 with a template at 4 is a conflict,
 * and so is a pair at 4 with another hash.
 */
function assertSeen(
  { branch, template }: TemplateSource<TaskTemplate | WorkflowTemplate>,
  input: Input,
): void {
  const isSeen = [branch, template].every(
    ({ revision, contentHash }) =>
      revision === input.expectedRevision && contentHash === input.expectedContentHash,
  );
  if (!isSeen || template.libraryBranchId !== branch.id) {
    throw templateConflict('This template changed. Reload it.');
  }
}

/** Every step has somebody to do it, and those of an agent that is reviewed also a reviewer. */
function assertAssignments(
  nodes: readonly WorkflowTemplateNodeDraft[],
  { assignments }: WorkflowTemplateMaterializationInput,
): void {
  // Size and lookup work together. For nodes a and b, assignments for a and x have the right size
  // but leave b without an entry; an assignment for a alone fails on size already.
  const byNode = new Map(assignments.map((assignment) => [assignment.nodeId, assignment]));
  const isComplete =
    byNode.size === nodes.length &&
    nodes.every(({ id, execution }) => {
      const assignment = byNode.get(id);
      return assignment && (assignment.reviewerId !== null) === (execution === 'agent_review');
    });
  if (!isComplete) throw new ProductBoundaryError('forbidden', 'The template assignment set is invalid.');
}

/**
 * Both callers come here after the record was created and the refresh awaited. A result needs its
 * source pin, so a null one ends in an error instead of a result with gaps.
 */
function made(
  kind: TemplateMaterializationResult['kind'],
  { id: recordId, title }: { readonly id: string; readonly title: string },
  source: TemplateBranchPin | null,
): TemplateMaterializationResult {
  if (!source) throw new ProductBoundaryError('unavailable', 'Materialized lineage data is missing.');
  return {
    kind,
    recordId,
    title,
    sourceBranchId: source.libraryBranchId,
    sourceLineageRootId: source.lineageRootId,
    sourceRevision: source.revision,
    sourceContentHash: source.contentHash,
  };
}
