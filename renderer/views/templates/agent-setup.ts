import type { TaskAgentResources } from '../../../main/contracts/product-api/library/agent-resources.ts';
import { isPlainRecord } from '../../../main/contracts/values/records.ts';
import { taskTemplateDeadline } from '../../../main/contracts/work-items/deadline.ts';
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
  const delay = setup?.['template_delay'];
  if (!isPlainRecord(delay)) return null;
  const { days, time } = delay;
  return { days: Number(days) || 0, time: typeof time === 'string' ? time : '' };
}

/** The clock time is that of the place where the member works now. */
export function withDelay(setup: Setup, delay: Delay | null): Setup {
  return { ...setup, template_delay: delay && { ...delay, time_zone: ownZone() } };
}

type Deadline = Pick<ReturnType<typeof taskTemplateDeadline>, 'days' | 'day_kind'>;

export const deadlineOf = (setup: Setup): Deadline => taskTemplateDeadline(setup, ownZone());

export function withDeadline(setup: Setup, { days, day_kind }: Deadline): Setup {
  return { ...setup, template_deadline: { days, day_kind, time_zone: ownZone() } };
}

export const ownZone = (): string => Intl.DateTimeFormat().resolvedOptions().timeZone;
