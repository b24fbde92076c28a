import type { WorkflowBoardRequest } from '../../main/contracts/boards/requests.ts';
import type { CacheCollection, LocalCollection } from '../../main/contracts/cloud/collections.ts';
import type { ProductOperationName } from '../../main/contracts/product-api/operations/index.ts';
import type { CacheChangeSummary } from '../../main/contracts/product-api/system/cache-changes.ts';

type Sources = readonly (CacheCollection | LocalCollection)[];

const NAMES = 'local_people';
/** Automations' tasks and workflows show before the cloud has admitted them. */
const WORK = ['tasks', 'workflows', 'local_automations', NAMES] as const;
const PROJECT = ['projects', 'project_members', NAMES] as const;
const LIBRARY = [
  'library_branches',
  'task_templates',
  'workflow_templates',
  'skills',
  'local_library_usage',
  NAMES,
] as const;

/** One operation serves all of a board; what its requests rest on differs. */
const BOARD_SOURCES: Readonly<Record<WorkflowBoardRequest['action'], Sources>> = {
  catalogue: ['workflow_templates'],
  pipeline: ['workflow_cards', 'workflow_templates', NAMES],
  'pipeline.page': ['workflow_cards', 'workflow_board_instances', 'tasks', NAMES],
  cards: ['workflow_cards', NAMES],
  summaries: ['workflow_cards'],
  list: ['workflow_board_instances'],
  board: ['workflow_cards', 'workflow_board_instances'],
  context: ['workflow_board_instances', 'workflow_members', 'tasks', NAMES],
  'template.status': ['workflow_templates'],
  'template.migration.preview': ['workflow_templates'],
  access: ['workflow_members', NAMES],
  // Commands, which are never read again.
  'template.migrate': [],
  launch: [],
  'member.update': [],
  create: [],
  'entity.patch': [],
  'entity.update': [],
  move: [],
  'task.complete': [],
};

/**
 * Every reading of the page, with the collections whose changes make it stale. An operation without a row cannot be
 * read; an empty row says that only the page's own commands change it.
 */
const READINGS = {
  'automations.failures': ['local_automations'],
  'automations.review': ['local_automations'],
  'chat.approvalText': [],
  'chat.catalog': ['skills', 'library_branches', 'library_shares', 'managed_configurations'],
  'home.calendar': ['integration_connections'],
  'integrations.list': ['integration_connections', 'managed_configurations'],
  'integrations.tools.load': ['managed_configurations'],
  'itemNotes.load': [],
  'library.list': [...LIBRARY, 'library_shares'],
  'library.load': LIBRARY,
  'library.sharesPage': ['library_shares', NAMES],
  'library.taskTemplate.load': ['library_branches', 'task_templates'],
  'library.workflowTemplate.load': ['library_branches', 'workflow_templates'],
  'notifications.list': [...PROJECT, 'library_branches', 'library_shares'],
  'onboarding.load': [],
  'people.resolve': [NAMES],
  'people.search': [NAMES],
  'preferences.load': [],
  'projects.archivePreview': [...PROJECT, ...WORK],
  'projects.automations': [...PROJECT, 'local_automations', 'library_branches'],
  'projects.build': [...WORK, 'projects', 'workflow_cards', 'workflow_board_instances', 'workflow_templates'],
  // Files change on the disk without a word, so the view asks again by itself.
  'projects.files': ['projects'],
  'projects.folderLink': ['projects'],
  'projects.handoverPreview': [...PROJECT, ...WORK],
  'projects.list': [...PROJECT, ...WORK],
  'projects.load': [...PROJECT, ...WORK],
  'projects.movePreview': [...PROJECT, 'library_branches', 'local_automations'],
  'projects.searchFiles': [],
  'projects.upgradeReport': [],
  'projects.workspaceLinks': PROJECT,
  'settings.load': [],
  'tasks.agentResources': ['skills', 'library_branches', 'integration_connections', 'managed_configurations'],
  'tasks.comments': ['task_comments', NAMES],
  'tasks.list': [...WORK, 'projects'],
  'tasks.load': WORK,
  'tasks.recurrences': ['local_automations', 'library_branches'],
  'tasks.retryRemaining': ['tasks'],
  'tasks.templates': ['library_branches', 'task_templates'],
  'whatsNew.release.load': [],
  'workflowBoards.request': BOARD_SOURCES,
  'workflows.history': ['workflow_board_instances', NAMES],
  'workflows.list': [...WORK, 'workflow_members'],
  'workflows.load': [...WORK, 'workflow_members', 'workflow_board_instances'],
} as const satisfies Partial<Record<ProductOperationName, Sources | typeof BOARD_SOURCES>>;

export type ReadingName = keyof typeof READINGS;

/** What changed in each collection. An incomplete entry stands for any of its records. */
export type Changes = Readonly<
  Record<string, Pick<CacheChangeSummary['collections'][string], 'complete' | 'records'>>
>;

/** Whether a change of the local copy may show in a reading. When in doubt it may. */
export function mayShow(changes: Changes, name: ReadingName, payload: unknown): boolean {
  const { taskId, workflowId, action } = payload as Readonly<Record<string, unknown>>;
  const sources: Sources =
    name === 'workflowBoards.request'
      ? BOARD_SOURCES[action as WorkflowBoardRequest['action']]
      : READINGS[name];
  return sources.some((source) => {
    const change = changes[source];
    if (!change) return false;
    if (!change.complete) return true;
    if (typeof workflowId === 'string') {
      return change.records.some((record) => record.id === workflowId || record.workflowId === workflowId);
    }
    if (typeof taskId !== 'string' || source === 'workflows') return true;
    return change.records.some(
      (record) =>
        record.id === taskId ||
        record.taskId === taskId ||
        // A task is shown with the steps of its workflow that it waits for.
        (name === 'tasks.load' && record.workflowId !== null),
    );
  });
}
