/** What the desktop keeps of an organization, in code-unit order. */
export const CACHE_REFRESH_V5_COLLECTIONS = [
  'integration_connections',
  'library_branches',
  'library_shares',
  'managed_configurations',
  'project_members',
  'projects',
  'skills',
  'task_comments',
  'task_templates',
  'tasks',
  'workflow_board_instances',
  'workflow_cards',
  'workflow_members',
  'workflow_templates',
  'workflows',
] as const;

export type CacheCollection = (typeof CACHE_REFRESH_V5_COLLECTIONS)[number];

/** What only this device knows. These have a revision and no records. */
export const LOCAL_COLLECTIONS = ['local_automations', 'local_people', 'local_library_usage'] as const;
export type LocalCollection = (typeof LOCAL_COLLECTIONS)[number];
