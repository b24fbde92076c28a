/*
 * Collects connector ids from stored data whose shape is not guaranteed. Malformed parts yield
 * fewer ids or an empty list instead of an error. Both kinds of template end in the same list
 * filter, which bounds the result and removes repeats.
 */
import { isPlainRecord } from '../../values/records.ts';
import type { LibraryComponentType } from '../primitives/index.ts';
import { MAX_TEMPLATE_TASKS } from './editors.ts';

const MAX_CONNECTORS = 500;
const MAX_ID_LENGTH = 200;

/** The good ids of a stored list, each once. */
export function libraryConnectorIds(value: unknown): readonly string[] {
  if (!Array.isArray(value)) return [];
  // The cut comes before the filter, so bad entries use up places: after 500 of them, a good id in
  // place 501 is not reached.
  const ids = value.slice(0, MAX_CONNECTORS).filter(isConnectorId);
  return [...new Set(ids)];
}

/** The connectors that a template's agents are set to use. */
export function templateConnectorIds(
  componentType: LibraryComponentType,
  agentConfiguration: unknown,
  definition: unknown,
): readonly string[] {
  if (componentType === 'task_template') return configuredConnectors(agentConfiguration);
  if (componentType !== 'workflow_template') return [];
  const tasks = entryOf(definition, 'tasks');
  if (!Array.isArray(tasks)) return [];
  // Tasks may share ids, so the joined list is filtered again, which also holds the total to 500.
  return libraryConnectorIds(
    tasks
      .slice(0, MAX_TEMPLATE_TASKS)
      .flatMap((task) => configuredConnectors(entryOf(task, 'agent_configuration'))),
  );
}

function configuredConnectors(agentConfiguration: unknown): readonly string[] {
  return libraryConnectorIds(entryOf(agentConfiguration, 'connector_server_ids'));
}

function entryOf(value: unknown, key: string): unknown {
  return isPlainRecord(value) ? value[key] : undefined;
}

function isConnectorId(value: unknown): value is string {
  return typeof value === 'string' && value.length >= 1 && value.length <= MAX_ID_LENGTH;
}
