import { z } from 'zod';
import { isUuid, UuidSchema } from '../../contracts/values/identifiers.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import { isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import { SHA256_HEX_PATTERN } from '../../contracts/values/text-forms.ts';
import { taskExecutionPreferences } from '../../contracts/work-items/execution-preferences.ts';

type JsonObject = Readonly<Record<string, JsonValue>>;

const MOST_CONNECTORS = 64;
const MOST_SKILLS = 32;

const SkillPinSchema = z.object({
  library_branch_id: UuidSchema,
  lineage_root_id: UuidSchema,
  revision: z.int().positive(),
  content_hash: z.string().regex(SHA256_HEX_PATTERN),
  storage_object_path: z
    .string()
    .min(1)
    .max(1024)
    .refine((path) => !path.includes('\0')),
});
export type SkillPin = z.infer<typeof SkillPinSchema>;

/** A stored skill, pinned to one version, or null when any part of it is not what it should be. */
export function trustedSkillPin(value: unknown): SkillPin | null {
  return SkillPinSchema.safeParse(value).data ?? null;
}

/** The name that was saved with a model, as long as that is still the chosen one. */
export function taskModelDisplay(saved: unknown, modelId: string | null): JsonObject | null {
  if (modelId === null || !isPlainRecord(saved) || saved['id'] !== modelId) return null;
  const { label, providerKey } = saved;
  if (typeof label !== 'string' || label.trim() === '' || label.length > 240) return null;
  const isKnownProvider = typeof providerKey === 'string' && providerKey !== '' && providerKey.length <= 120;
  return { id: modelId, label, ...(isKnownProvider ? { providerKey } : {}) };
}

/** How a task's agent is set up, as members see it. What the window does not know stays behind. */
export function projectTaskAgentConfiguration(configuration: PlainRecord | null): JsonObject | null {
  if (configuration === null) return null;
  const { workspace, template_delay: delay, ...preferences } = taskExecutionPreferences(configuration);
  const display = taskModelDisplay(configuration['model_display'], preferences.model_id);
  const connectors = listOf(configuration['connector_server_ids']).filter(isUuid);
  const skills = listOf(configuration['skill_references']).slice(0, MOST_SKILLS);
  return {
    ...preferences,
    workspace: workspace && { ...workspace },
    template_delay: delay && { ...delay },
    ...(display ? { model_display: display } : {}),
    connector_server_ids: [...new Set(connectors)].slice(0, MOST_CONNECTORS),
    skill_references: skills.map(trustedSkillPin).filter((pin) => pin !== null),
  };
}

function listOf(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : [];
}
