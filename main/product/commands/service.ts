/*
 * Runs product commands and, once they have saved something, awards the achievements that go with
 * them. The command methods work out their keys first and hand them, with the command, to
 * #awardAfter. That captures the award before the command starts, runs it, and looks in the
 * outcome for the id and revision of what was saved. The caller is handed the command's own
 * result.
 */
import type { ProductCounterKind } from '../../contracts/achievements/keys.ts';
import type { ProductResult } from '../../contracts/product/result.ts';
import type { LibraryCommand } from '../../contracts/product-api/library/commands.ts';
import type { TaskCommand } from '../../contracts/product-api/tasks/commands.ts';
import type {
  TaskTemplateEditorView,
  WorkflowTemplateChanges,
} from '../../contracts/product-api/templates/editors.ts';
import type {
  TaskTemplateMaterializationInput,
  WorkflowTemplateMaterializationInput,
} from '../../contracts/product-api/templates/materialization.ts';
import type { WorkflowCommand } from '../../contracts/product-api/workflows/commands.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import type { SharedWorkspaceCommand } from '../../contracts/workspaces/shared-workspace-commands.ts';
import type { LocalAchievementService } from '../achievements/service.ts';
import type { CloudProductContext } from '../context/context.ts';
import type { CloudLibraryService } from '../library/service.ts';
import type { ProjectCommand } from '../projects/commands.ts';
import type { CloudProjectService } from '../projects/service.ts';
import type { CloudWorkspaceService } from '../projects/workspaces.ts';
import type { CloudTaskService } from '../tasks/service.ts';
import type { CloudTemplateService } from '../templates/service.ts';
import type { CloudWorkflowService } from '../workflows/service.ts';
import {
  libraryAchievementCandidates,
  taskAchievementCandidates,
  templateAchievementCandidates,
  when,
  workflowAchievementCandidates,
  type Candidates,
} from './candidates.ts';

/**
 * Tried in this order, and the first string wins: a saved value with recordId 'r1' and templateId
 * 't1' but no id is filed under 'r1'.
 */
const SOURCE_FIELDS = ['id', 'recordId', 'templateId', 'workspaceHandleId'];

interface CommandOptions {
  readonly context: Pick<CloudProductContext, 'withCommandId' | 'achievementActionId'>;
  readonly tasks: Pick<CloudTaskService, 'executeTask'>;
  readonly workflows: Pick<CloudWorkflowService, 'executeWorkflow'>;
  readonly library: Pick<CloudLibraryService, 'executeLibrary'>;
  readonly templates: CloudTemplateService;
  readonly projects: Pick<CloudProjectService, 'executeProject'>;
  readonly workspaces: Pick<CloudWorkspaceService, 'executeSharedWorkspace'>;
  readonly achievements: Pick<LocalAchievementService, 'access' | 'captureAward' | 'foreground'>;
  /**
   * A function, because the signed-in member can change while this service lives on; it is asked
   * anew for each command that compares people.
   */
  readonly actorId: () => string | undefined;
  /** A workflow's task that is done again is a new task, and counts once all the same. */
  readonly firstRunOf: (taskId: string) => string;
}

/**
 * The kind joins a family and a command, such as 'task:complete'. A counter goes along with the
 * keys and has no effect without them.
 */
interface Earning {
  readonly kind: string;
  readonly keys: Candidates;
  readonly counter?: ProductCounterKind | undefined;
}

/** Runs the commands that can earn an achievement, and awards it once they are saved. It never changes a result. */
export class CloudProductCommandService {
  readonly #options: CommandOptions;

  constructor(options: CommandOptions) {
    this.#options = options;
  }

  withCommandId<Answer>(commandId: string, operation: () => Promise<Answer>): Promise<Answer> {
    const { achievements, context } = this.#options;
    // Commands called inside the operation run under the given id, so a repeat with the same id
    // sends the same keys for its writes.
    return achievements.foreground(() => context.withCommandId(commandId, operation));
  }

  executeTask(command: TaskCommand) {
    const { tasks, actorId } = this.#options;
    // Judged from what was asked, before the outcome is known; #awardAfter lets the keys go if
    // nothing was saved.
    const keys = taskAchievementCandidates(command, actorId());
    const counter = command.kind === 'complete' ? 'task_completed' : undefined;
    return this.#awardAfter({ kind: `task:${command.kind}`, keys, counter }, () =>
      tasks.executeTask(command),
    );
  }

  executeWorkflow(command: WorkflowCommand) {
    const { workflows, actorId } = this.#options;
    const keys = workflowAchievementCandidates(command, actorId());
    return this.#awardAfter({ kind: `workflow:${command.kind}`, keys }, () =>
      workflows.executeWorkflow(command),
    );
  }

  executeProject(command: ProjectCommand) {
    const earning = {
      kind: `project:${command.kind}`,
      keys: when(command.kind === 'create', 'workspace_ready'),
    };
    return this.#awardAfter(earning, () => this.#options.projects.executeProject(command));
  }

  executeSharedWorkspace(command: SharedWorkspaceCommand) {
    // Adding a shared workspace earns the same key as creating a project.
    const earning = {
      kind: `workspace:${command.kind}`,
      keys: when(command.kind === 'add', 'workspace_ready'),
    };
    return this.#awardAfter(earning, () => this.#options.workspaces.executeSharedWorkspace(command));
  }

  executeLibrary(command: LibraryCommand) {
    const { library, actorId } = this.#options;
    const keys = libraryAchievementCandidates(command, actorId());
    return this.#awardAfter({ kind: `library:${command.kind}`, keys }, () => library.executeLibrary(command));
  }

  saveTaskTemplateEditor(draft: TaskTemplateEditorView) {
    // At revision 0 only the creation key applies; from 1 on, saving counts as customizing too.
    const keys: Candidates = ['task_template_created', ...when(draft.revision >= 1, 'template_customized')];
    return this.#awardAfter({ kind: 'task-template:save', keys }, () =>
      this.#options.templates.saveTaskTemplateEditor(draft),
    );
  }

  materializeTaskTemplate(input: TaskTemplateMaterializationInput) {
    const keys: Candidates = ['task_created', 'reusable_by_design'];
    return this.#awardAfter({ kind: 'task-template:materialize', keys }, () =>
      this.#options.templates.materializeTaskTemplate(input),
    );
  }

  saveWorkflowTemplateEditor(draft: WorkflowTemplateChanges) {
    // Only ids and the ends of connections are passed, since the keys depend on the shape of the
    // graph and not on what its nodes contain.
    const keys = templateAchievementCandidates(
      draft.nodes.map(({ id }) => id),
      draft.connections.map(({ fromNodeId, toNodeId }) => [fromNodeId, toNodeId]),
      draft.revision >= 1,
    );
    return this.#awardAfter({ kind: 'workflow-template:save', keys }, () =>
      this.#options.templates.saveWorkflowTemplateEditor(draft),
    );
  }

  materializeWorkflowTemplate(input: WorkflowTemplateMaterializationInput) {
    const keys: Candidates = ['workflow_created', 'workflow_launched'];
    return this.#awardAfter(
      { kind: 'workflow-template:materialize', keys, counter: 'workflow_materialized' },
      () => this.#options.templates.materializeWorkflowTemplate(input),
    );
  }

  /**
   * Wraps a command in its award. When the command throws, the error passes through unchanged and
   * nothing is awarded.
   */
  async #awardAfter<Value>(
    { kind, keys, counter }: Earning,
    command: () => Promise<ProductResult<Value>>,
  ): Promise<ProductResult<Value>> {
    const { achievements, context, firstRunOf } = this.#options;
    const scope = achievements.access?.scope;
    // With no open scope or no keys the command runs alone, and a counter given without keys is
    // not counted either.
    if (!scope || keys.length === 0) return command();
    // Captured before the command starts, so the award belongs to the scope that was open then,
    // even if the member or the organization changes while the command is awaited.
    const award = achievements.captureAward(scope, keys, {
      kind,
      counter,
      eventId: context.achievementActionId(),
    });
    const result = await command();
    // A failed result can still hold a commit: the write went through and something after it
    // failed. That earns the award just as a success does.
    const saved: unknown = result.ok ? result.value : result.commit;
    // A failure without a commit ends here, and so does a success whose value is not a record.
    if (!isPlainRecord(saved)) return result;
    const sourceId = SOURCE_FIELDS.map((field) => saved[field]).find((value) => typeof value === 'string');
    // The revision may be missing; the id may not, as the next check shows.
    const revision = typeof saved['revision'] === 'number' ? saved['revision'] : undefined;
    if (sourceId === undefined) return result;
    // Only a task's completion is traced back. A null workflowId says that the task stands outside
    // a workflow; a missing one does not say so, and is looked up as well.
    const mayBeRepeated = counter === 'task_completed' && saved['workflowId'] !== null;
    // The first run's id stands in for later ones. If task-5 repeats task-1, completing either
    // gives the award the source task-1, as long as the first run can be found.
    award(mayBeRepeated ? firstRunOf(sourceId) : sourceId, revision);
    return result;
  }
}
