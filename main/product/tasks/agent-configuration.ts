/*
 * Turns a task's stored agent configuration, whose fields are not yet checked, into bounded JSON
 * for display. The parts are checked separately, so a bad model name, connector or skill is left
 * out without losing the rest.
 */
import { isUuid } from '../../contracts/values/identifiers.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import { isPlainRecord, itemsOf, type PlainRecord } from '../../contracts/values/records.ts';
import { readableExecutionPreferences } from '../../contracts/work-items/execution-preferences.ts';
import { MAX_SKILL_PINS, trustedSkillPin } from '../../contracts/work-items/skill-pins.ts';

type JsonObject = Readonly<Record<string, JsonValue>>;

const MAX_CONNECTORS = 64;

/** The name that was saved with a model, as long as that is still the chosen one. */
export function taskModelDisplay(saved: unknown, modelId: string | null): JsonObject | null {
  if (modelId === null || !isPlainRecord(saved) || saved['id'] !== modelId) return null;
  const { label, providerKey } = saved;
  if (typeof label !== 'string' || label.trim() === '' || label.length > 240) return null;
  // An unusable provider key costs only that field. With a key of 121 characters the label is
  // still shown.
  const isKnownProvider = typeof providerKey === 'string' && providerKey !== '' && providerKey.length <= 120;
  return { id: modelId, label, ...(isKnownProvider ? { providerKey } : {}) };
}

/** How a task's agent is set up, as members see it. What the window does not know stays behind. */
export function projectTaskAgentConfiguration(configuration: PlainRecord | null): JsonObject | null {
  if (configuration === null) return null;
  const { workspace, template_delay: delay, ...preferences } = readableExecutionPreferences(configuration);
  const display = taskModelDisplay(configuration['model_display'], preferences.model_id);
  const connectors = itemsOf(configuration['connector_server_ids']).filter(isUuid);
  // Skills are cut to the limit before they are checked, so an entry that fails the check uses up
  // a place. Connector ids are checked and freed of repeats first: 70 valid ids with 10 repeats
  // give 60.
  const skills = itemsOf(configuration['skill_references']).slice(0, MAX_SKILL_PINS);
  return {
    ...preferences,
    workspace: workspace && { ...workspace },
    template_delay: delay && { ...delay },
    ...(display ? { model_display: display } : {}),
    connector_server_ids: [...new Set(connectors)].slice(0, MAX_CONNECTORS),
    skill_references: skills.map(trustedSkillPin).filter((pin) => pin !== null),
  };
}
