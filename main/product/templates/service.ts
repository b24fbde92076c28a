/*
 * Answers a window's requests about templates: list, load, save, keep local drafts, and make tasks
 * or workflows. Requests run inside the context, and most go through #run, which hands them the
 * active member first. Reads and checks of cloud rows are left to TemplateSources, which the
 * materialization shares. Workflow editing also has state of its own: #given remembers views
 * handed to windows so that changes can be made whole again, #saves queues the saves of a branch,
 * and #drafts holds local drafts by account scope. A save checks version and rights, writes,
 * refreshes, and then builds its answer.
 */
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { PRODUCT_DATA_UNAVAILABLE } from '../../contracts/product/messages.ts';
import type { ProductResult } from '../../contracts/product/result.ts';
import type { TaskTemplateOption } from '../../contracts/product-api/tasks/queries.ts';
import type {
  TaskTemplateEditorView,
  WorkflowTemplateChanges,
  WorkflowTemplateEditorView,
} from '../../contracts/product-api/templates/editors.ts';
import type {
  LocalTemplateChanges,
  LocalTemplateEdit,
  UntouchedLocalDraft,
  WorkflowTemplateLocalDraft,
} from '../../contracts/product-api/templates/local-draft.ts';
import type {
  TaskTemplateMaterializationInput,
  TemplateMaterializationContext,
  TemplateMaterializationResult,
  WorkflowTemplateMaterializationInput,
} from '../../contracts/product-api/templates/materialization.ts';
import { isSameVersion } from '../../contracts/templates/version.ts';
import type { LibraryBranch, LibraryRepository } from '../../repositories/library.ts';
import { KeyedQueue } from '../../support/serial-queue.ts';
import type { ActiveMember, CloudProductContext } from '../context/context.ts';
import { displayPerson } from '../people/display-person.ts';
import type { CloudProductReads } from '../reads/product-reads.ts';
import { workflowTemplateDefinition } from './definition.ts';
import { asSaved, hasSameContent, hasSameTaskContent } from './draft-content.ts';
import { DraftOperations } from './draft-operations.ts';
import { GivenTemplates } from './given-templates.ts';
import { WorkflowTemplateRecoveryConflict } from './local-drafts.ts';
import { TemplateMaterialization } from './materialization.ts';
import {
  TASK_TEMPLATE,
  TemplateSources,
  WORKFLOW_TEMPLATE,
  assertConsistent,
  assertStandalone,
  templateConflict,
} from './sources.ts';
import { loadTaskTemplateOptions } from './task-template-options.ts';
import { taskTemplateView, workflowTemplateView } from './views.ts';

interface TemplateServiceOptions {
  readonly context: CloudProductContext;
  readonly cloud: LibraryRepository;
  readonly reads: CloudProductReads;
}

/** The editors of task and workflow templates, and what is made from them. */
export class CloudTemplateService {
  readonly #context: CloudProductContext;
  readonly #cloud: LibraryRepository;
  readonly #sources: TemplateSources;
  readonly #materialization: TemplateMaterialization;
  readonly #drafts: DraftOperations;
  /**
   * Shared by loading, saving and local drafts. The changes a window sends are completed from what
   * was given here earlier, so these methods have to use the same instance.
   */
  readonly #given = new GivenTemplates();
  /**
   * Keyed by branch id, so that saves wait for others of the same branch and not for those of
   * different templates.
   */
  readonly #saves = new KeyedQueue();

  constructor({ context, cloud, reads }: TemplateServiceOptions) {
    this.#context = context;
    this.#cloud = cloud;
    this.#sources = new TemplateSources(context, cloud, reads);
    this.#materialization = new TemplateMaterialization(context, cloud, this.#sources);
    this.#drafts = new DraftOperations(context.clock);
  }

  /** Settles once the drafts that a window has handed over are on the disk. */
  draftsKept(): Promise<void> {
    return this.#drafts.idle();
  }

  listTaskTemplates(): Promise<ProductResult<readonly TaskTemplateOption[]>> {
    return this.#run((active) => loadTaskTemplateOptions(this.#context, this.#cloud, active));
  }

  loadTaskTemplateEditor(branchId: string): Promise<ProductResult<TaskTemplateEditorView>> {
    return this.#run(async (active) => {
      const { branch, template } = await this.#sources.consistent(TASK_TEMPLATE, branchId, active);
      return taskTemplateView(template, await this.#sources.mayEdit(branch, active));
    });
  }

  saveTaskTemplateEditor(draft: TaskTemplateEditorView): Promise<ProductResult<TaskTemplateEditorView>> {
    return this.#run(async (active) => {
      const { branch, template } = await this.#sources.current(TASK_TEMPLATE, draft, active);
      await this.#sources.assertEditable(branch, active);
      // The view is marked editable without asking again, because assertEditable has just passed
      // for this branch.
      const current = taskTemplateView(template, true);
      // Nothing to save, or saved already by an attempt whose answer was lost.
      if (isSameVersion(branch, template) && hasSameTaskContent(current, draft)) return current;
      // Both rows must still be at the draft's version. A draft from revision 4 is refused if the
      // branch is at 5, even while the template still reads 4, because writing then would go over
      // somebody else's change.
      if (!isSameVersion(branch, draft) || !isSameVersion(template, draft)) {
        throw templateConflict(TASK_TEMPLATE.changed);
      }
      const saved = await this.#cloud.updateTaskTemplate({
        templateId: template.id,
        expectedRevision: template.revision,
        title: draft.title.trim(),
        description: draft.description,
        instructions: draft.instructions,
        executionType: draft.execution,
        priority: draft.priority,
        agentConfiguration: draft.agentConfiguration,
        guideStorageReference: draft.guideStorageReference,
      });
      // Comes straight after the write, ahead of the second read of the branch: if that read
      // fails, the refresh for the saved revision has already been made.
      await this.#committed(branch.id, saved.revision);
      // The branch read at the start still has the version from before the save. It is read anew
      // to be compared with the saved template and to decide the edit right in the answer.
      const after = await this.#cloud.loadBranch(active.organizationId, branch.id);
      if (!after) throw new ProductBoundaryError('unavailable', PRODUCT_DATA_UNAVAILABLE);
      assertConsistent({ branch: after, template: saved });
      return taskTemplateView(saved, await this.#sources.mayEdit(after, active));
    });
  }

  loadWorkflowTemplateEditor(
    branchId: string,
    selection?: 'default',
  ): Promise<ProductResult<WorkflowTemplateEditorView>> {
    return this.#run(async (active) => {
      // With 'default' the given id is only a starting point. The cloud resolves it to the branch
      // that is opened, and that one must be standalone; a branch asked for by its own id may also
      // belong to a workflow.
      const chosenId = selection === 'default' ? await this.#defaultBranch(branchId, active) : branchId;
      const { branch, template } = await this.#sources.consistent(WORKFLOW_TEMPLATE, chosenId, active);
      if (selection === 'default') assertStandalone(branch);
      return this.#given.give(workflowTemplateView(template, await this.#sources.mayEdit(branch, active)));
    });
  }

  saveWorkflowTemplateEditor(sent: WorkflowTemplateChanges): Promise<ProductResult<WorkflowTemplateChanges>> {
    return this.#run((active) => {
      // The changes are completed before the save joins the queue, as the branch id that serves as
      // its key is taken from the whole draft.
      const draft = this.#given.whole(sent);
      // A page that was loaded again may save while the save of the one before is under way.
      return this.#saves.run(draft.branchId, () => this.#saveWorkflowTemplate(sent, draft, active));
    });
  }

  loadWorkflowTemplateLocalDraft(
    branchId: string,
    expectedScope: string,
    selection?: 'unsaved',
  ): Promise<ProductResult<WorkflowTemplateLocalDraft | UntouchedLocalDraft>> {
    return this.#run(async (active) => {
      const drafts = this.#expectedDrafts(active, expectedScope);
      // For 'unsaved' the local copy of the template is read only if the branch has a journal.
      // Otherwise saved stays null, and that null goes on as the view, so the drafts must cope
      // without one. Without a selection the copy is looked up in any case, and may still turn out
      // to be null.
      const isNeeded = selection !== 'unsaved' || (await drafts('isJournaled', branchId));
      const saved = isNeeded ? this.#sources.saved(branchId, active) : null;
      const view =
        saved && workflowTemplateView(saved.template, await this.#sources.mayEdit(saved.branch, active));
      return this.#given.giveEdit(
        await drafts(selection === 'unsaved' ? 'loadUnsaved' : 'loadOffline', branchId, view),
      );
    });
  }

  saveWorkflowTemplateLocalDraft(
    state: LocalTemplateEdit | LocalTemplateChanges,
    expectedScope: string,
  ): Promise<ProductResult<null>> {
    return this.#run(async (active) => {
      try {
        const drafts = this.#expectedDrafts(active, expectedScope);
        // Changes marked as ahead are journaled just as they came. Everything else, a full edit or
        // changes that are not ahead, is first made whole from the given views and then saved as a
        // draft.
        if ('changes' in state && state.isAhead) await drafts('journal', state);
        else await drafts('save', this.#given.wholeEdit(state));
        return null;
      } catch (error) {
        // Only the recovery conflict is put into a product error that keeps its message. Any other
        // error, such as the expired scope thrown by #expectedDrafts, goes on unchanged.
        if (!(error instanceof WorkflowTemplateRecoveryConflict)) throw error;
        throw new ProductBoundaryError('conflict', error.message);
      }
    });
  }

  /** The window has its own pickers for people and workflows. */
  loadTemplateMaterializationContext(): Promise<ProductResult<TemplateMaterializationContext>> {
    return this.#run(async ({ userId, userName }) => ({
      currentUser: displayPerson(userId, userName),
      organizationMembers: [],
      targetWorkflows: [],
    }));
  }

  materializeTaskTemplate(
    input: TaskTemplateMaterializationInput,
  ): Promise<ProductResult<TemplateMaterializationResult>> {
    return this.#context.run(() => this.#materialization.makeTask(input));
  }

  materializeWorkflowTemplate(
    input: WorkflowTemplateMaterializationInput,
  ): Promise<ProductResult<TemplateMaterializationResult>> {
    return this.#context.run(() => this.#materialization.makeWorkflow(input));
  }

  /**
   * The member is looked up inside the context's run, so a failure there is handled in the same
   * way as one in the operation itself.
   */
  #run<Value>(operation: (active: ActiveMember) => Promise<Value>): Promise<ProductResult<Value>> {
    return this.#context.run(async () => operation(await this.#context.active()));
  }

  async #saveWorkflowTemplate(
    sent: WorkflowTemplateChanges,
    given: WorkflowTemplateEditorView,
    active: ActiveMember,
  ): Promise<WorkflowTemplateChanges> {
    // The branch is read first because its revision and hash decide which template view
    // #currentWorkflowTemplate looks for.
    const branch = await this.#sources.branch(WORKFLOW_TEMPLATE, given.branchId, active);
    const current = await this.#currentWorkflowTemplate(branch, given, active);
    await this.#sources.assertEditable(branch, active);
    const isConsistent = isSameVersion(current, branch);
    const drafts = this.#localDrafts(active);
    // A draft based on another version is handed to followUp together with the current view. Every
    // check below, and the save itself, uses the draft that comes back, while settle still gets
    // the one the window sent.
    const draft = isSameVersion(current, given) ? given : await drafts('followUp', given, current);
    // Two rows that disagree cannot prove that anything is saved, so isSaved is not asked then,
    // and the next check ends in a conflict.
    if (isConsistent && (await isSaved(draft, current, () => drafts('isPending', draft)))) {
      drafts('acknowledge', draft, current).catch(() => undefined);
      return this.#given.settle(sent, given, current);
    }
    // What is left has to be written, and that needs a draft at exactly the current version. If
    // the draft is still at 3 while the cloud has 4, and the content was not found to be saved,
    // the member must reload.
    if (!isConsistent || !isSameVersion(current, draft)) throw templateConflict(WORKFLOW_TEMPLATE.changed);
    // Whether it could be noted or not, the template is saved.
    await drafts('markPending', draft).catch(() => undefined);
    // The draft is marked as pending before this call, not after it: if the answer gets lost, that
    // mark is what tells the next attempt in isSaved that this one was under way. The expected
    // revision and hash go along, as somebody may save between the read and this write.
    const saved = await this.#cloud.saveWorkflowTemplateDraft({
      templateId: current.templateId,
      expectedTemplateRevision: current.revision,
      expectedTemplateContentHash: current.contentHash,
      title: draft.title.trim(),
      description: draft.description,
      definition: workflowTemplateDefinition(draft),
      idempotencyKey: this.#context.idempotencyKey(),
    });
    // First of all: whatever fails from here on, the member learns that the template is saved.
    await this.#committed(branch.id, saved.revision);
    const answer = this.#given.settle(sent, given, workflowTemplateView(saved, true));
    // Whatever the window keeps next comes after it, so the answer need not wait.
    drafts('acknowledge', draft, this.#given.whole(answer)).catch(() => undefined);
    return answer;
  }

  /** As the cloud has it. A version that a window was given last is not loaded again: a long one takes a second. */
  async #currentWorkflowTemplate(
    { revision, contentHash }: LibraryBranch,
    draft: WorkflowTemplateEditorView,
    active: ActiveMember,
  ): Promise<WorkflowTemplateEditorView> {
    // Looks for the branch's version, not the draft's. With a draft at 3 and a branch at 4, a view
    // given at 4 is used if there is one; the view at 3 would hide the newer save.
    const known = this.#given.find({ ...draft, revision, contentHash });
    if (!known) {
      return workflowTemplateView(await this.#sources.template(WORKFLOW_TEMPLATE, draft, active), true);
    }
    // Loading through the sources includes this check of the member. The shortcut skips that load
    // and has to make the check itself.
    await this.#context.assertSameMember(active);
    // The remembered view may have been given as not editable. It is set to true as in the loaded
    // case, and the caller asserts the real right before anything is written.
    return { ...known, editable: true };
  }

  #committed(branchId: string, revision: number): Promise<void> {
    return this.#context.refreshAfterMutation({ resource: 'library', id: branchId, revision });
  }

  async #defaultBranch(branchId: string, { organizationId }: ActiveMember): Promise<string> {
    const branch = await this.#cloud.resolveDefaultWorkflowTemplateBranch(organizationId, branchId);
    if (branch) return branch.id;
    throw new ProductBoundaryError('forbidden', 'No accessible workflow template is available.');
  }

  #localDrafts({ scope }: ActiveMember) {
    return this.#drafts.on(this.#context.deviceState(scope), scope);
  }

  /**
   * The window names the scope it was opened under, and a mismatch is refused before any draft is
   * touched. A window from a1:o1 gets an error once a1:o2 is active, so drafts of one organization
   * do not end up under another.
   */
  #expectedDrafts(active: ActiveMember, expectedScope: string) {
    const { accountId, organizationId } = active.scope;
    if (expectedScope === `${accountId}:${organizationId}`) return this.#localDrafts(active);
    throw new ProductBoundaryError('auth_expired', 'The active account changed. Reload the item.');
  }
}

/**
 * Tells whether a save can be skipped. At equal versions, say both at 5, equal content is enough
 * unless an earlier save is pending; then the answer is no and the draft is written again. At
 * different versions equal content means saved, and a pending draft is first put into its saved
 * form with asSaved. The pending state is a function because different content at the same version
 * settles the matter without asking for it.
 */
async function isSaved(
  draft: WorkflowTemplateEditorView,
  current: WorkflowTemplateEditorView,
  isPending: () => Promise<boolean>,
): Promise<boolean> {
  // An unanswered save may still reach the cloud; only a newer version keeps it out.
  if (isSameVersion(current, draft)) return hasSameContent(current, draft) && !(await isPending());
  // A save whose answer was lost has pinned the steps already, which the member's draft cannot know.
  return hasSameContent(current, (await isPending()) ? asSaved(draft, current) : draft);
}
