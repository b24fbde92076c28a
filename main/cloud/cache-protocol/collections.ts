import { CACHE_REFRESH_V5_COLLECTIONS, type CacheCollection } from '../../contracts/cloud/collections.ts';

/** What the oldest protocol names, in its order. */
export const CACHE_COLLECTIONS = [
  'integration_connections',
  'library_branches',
  'library_shares',
  'managed_configurations',
  'skills',
  'task_comments',
  'task_templates',
  'tasks',
  'user_achievements',
  'workflow_members',
  'workflow_templates',
  'workflows',
] as const;

/** The same from a backend that keeps achievements apart. */
export const SEPARATE_ACHIEVEMENT_COLLECTIONS = CACHE_COLLECTIONS.filter(
  (name) => name !== 'user_achievements',
);

/** The change feed serves the same ones. */
export const CACHE_FEED_V6_COLLECTIONS = CACHE_REFRESH_V5_COLLECTIONS;

/** Rebuilt alone when only what the member may see of the Library has changed. */
export const CACHE_FEED_V6_LIBRARY_COLLECTIONS: readonly CacheCollection[] = [
  'library_branches',
  'skills',
  'task_templates',
  'workflow_templates',
];

/** What one command can have changed. */
export const RECEIPT_COLLECTIONS = [
  'tasks',
  'workflow_board_instances',
  'workflow_cards',
  'workflow_members',
  'workflows',
] as const satisfies readonly CacheCollection[];

export type ReceiptCollection = (typeof RECEIPT_COLLECTIONS)[number];

export function isCacheCollection(name: unknown): name is CacheCollection {
  return (CACHE_REFRESH_V5_COLLECTIONS as readonly unknown[]).includes(name);
}
