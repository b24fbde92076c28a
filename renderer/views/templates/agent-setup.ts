import { templateDueDate, templateLaunchAt } from '../../../main/contracts/automations/dates.ts';
import type { TaskAgentResources } from '../../../main/contracts/product-api/library/agent-resources.ts';
import { isPlainRecord } from '../../../main/contracts/values/records.ts';
import { taskTemplateDeadline } from '../../../main/contracts/work-items/deadline.ts';
import { readableExecutionPreferences } from '../../../main/contracts/work-items/execution-preferences.ts';
import { ownTimeZone } from '../../rules/days.ts';
import type { TaskContent } from './content.ts';

type Setup = TaskContent['agentConfiguration'];

/** Something that an agent may use: a skill of the Library or a connected service. */
export interface Resource {
  readonly kind: 'skill' | 'connector';
  readonly id: string;
  readonly label: string;
}

interface Delay {
  readonly days: number;
  /** Empty when only the days count. */
  readonly time: string;
}

const listOf = (setup: Setup, key: string): readonly unknown[] => {
  const value = setup?.[key];
  return Array.isArray(value) ? value : [];
};
const skillId = (reference: unknown) =>
  isPlainRecord(reference) ? String(reference['lineage_root_id'] ?? reference['library_branch_id']) : '';

export function availableResources({ skills, connectors }: TaskAgentResources): readonly Resource[] {
  return [
    ...skills.map(({ lineageRootId: id, displayName: label }) => ({ kind: 'skill' as const, id, label })),
    ...connectors.map(({ id, label }) => ({ kind: 'connector' as const, id, label })),
  ];
}

export function usesResource(setup: Setup, { kind, id }: Resource): boolean {
  return kind === 'connector'
    ? listOf(setup, 'connector_server_ids').includes(id)
    : listOf(setup, 'skill_references').some((reference) => skillId(reference) === id);
}

/** What the setup names and the member does not have, such as a skill that its sender could not pass on. */
export function missingResources(
  setup: Setup,
  available: readonly Resource[],
): readonly Omit<Resource, 'label'>[] {
  return [
    ...listOf(setup, 'skill_references').map((pin) => ({ kind: 'skill' as const, id: skillId(pin) })),
    ...listOf(setup, 'connector_server_ids').map((id) => ({ kind: 'connector' as const, id: String(id) })),
  ].filter(({ kind, id }) => !available.some((known) => known.kind === kind && known.id === id));
}

/** Adds or removes it. A skill is pinned to the version that the member can see now. */
export function withResource(
  setup: Setup,
  resource: Resource,
  on: boolean,
  { skills }: Pick<TaskAgentResources, 'skills'>,
): Setup {
  const { kind, id } = resource;
  if (kind === 'connector') {
    const others = listOf(setup, 'connector_server_ids').filter((known) => known !== id);
    return { ...setup, connector_server_ids: (on ? [...others, id] : others) as never };
  }
  const others = listOf(setup, 'skill_references').filter((reference) => skillId(reference) !== id);
  const skill = skills.find(({ lineageRootId }) => lineageRootId === id);
  const pin = on &&
    skill && {
      library_branch_id: skill.libraryBranchId,
      lineage_root_id: skill.lineageRootId,
      revision: skill.revision,
      content_hash: skill.contentHash,
      storage_object_path: skill.storageObjectPath,
    };
  return { ...setup, skill_references: (pin ? [...others, pin] : others) as never };
}

export function delayOf(setup: Setup): Delay | null {
  const { template_delay: delay } = readableExecutionPreferences(setup);
  return delay && { days: delay.days, time: delay.use_time === false ? '' : delay.time };
}

/** The clock time is that of the place where the member works now. */
export function withDelay(setup: Setup, delay: Delay | null): Setup {
  if (!delay) return { ...setup, template_delay: null };
  const time = delay.time === '' ? { time: '00:00', use_time: false } : { time: delay.time };
  return { ...setup, template_delay: { days: delay.days, ...time, time_zone: ownTimeZone() } };
}

type Deadline = ReturnType<typeof taskTemplateDeadline>;

/** One that cannot be read, such as that of a newer version, counts as not set. */
export function deadlineOf(setup: Setup): Deadline {
  try {
    return taskTemplateDeadline(setup, ownTimeZone());
  } catch {
    return taskTemplateDeadline(null, ownTimeZone());
  }
}

export function withDeadline(setup: Setup, { days, day_kind }: Omit<Deadline, 'time_zone'>): Setup {
  return { ...setup, template_deadline: { days, day_kind, time_zone: ownTimeZone() } };
}

/** When the agent starts on a task that is made now; null for at once. */
export const launchOf = (setup: Setup, madeAt: number): string | null =>
  templateLaunchAt(madeAt, { template_delay: readableExecutionPreferences(setup).template_delay });

export const dueDateOf = (setup: Setup, madeAt: number): string =>
  templateDueDate({ template_deadline: deadlineOf(setup) }, madeAt, ownTimeZone());
