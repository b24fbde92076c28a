/*
 * Builds the process map's data for one workflow out of the local cache: its stages with card
 * figures, its routes, and the older templates that still have unfinished cards. The figures are
 * summed over every version passed in but keyed by the stages of the shown one, once for the
 * project and once with the member's id in the query. Caps apply both per query and after summing,
 * so a figure at its cap means "at least this many".
 */
import { stageLook } from '../../../contracts/boards/board-rules.ts';
import {
  BUILD_COUNT_CAP,
  BUILD_FINAL_COUNT_CAP,
  buildRoutes,
  type BuildWorkflow,
} from '../../../contracts/boards/build-overview.ts';
import { cutWhole } from '../../../contracts/values/text.ts';
import type { WorkflowCardCountQuery } from '../../../local-data/cache.ts';
import type { LocalDataAccess } from '../../context/local-data.ts';
import type { WorkflowVersion } from './library.ts';

const OLDER_TEMPLATES_MAX = 50;
const MAX_TITLE_LENGTH = 240;

export interface BuildPlace {
  readonly access: Pick<LocalDataAccess, 'scope' | 'cache'>;
  readonly projectId: string;
  readonly userId: string;
}

interface Tally {
  count: number;
  needsSomeone: number;
  failed: number;
}

/** One workflow of the process map. Its stages are those of the shown version; items of every version count in them. */
export function buildWorkflow(
  place: BuildPlace,
  versions: readonly WorkflowVersion[],
  shown: WorkflowVersion,
  saved: boolean,
): BuildWorkflow {
  const { definition, branch } = shown;
  const everyones = stageTallies(place, versions, shown);
  const mine = stageTallies(place, versions, shown, place.userId);
  // The comparison is by object identity, so `shown` has to be an element of `versions`; an equal
  // copy would be listed as older itself. The filter reads the cache for each other version, and
  // the limit is applied only afterwards.
  const older = versions
    .filter((version) => version !== shown && hasOpenItem(place, version))
    .slice(0, OLDER_TEMPLATES_MAX);
  return {
    familyId: branch.familyId,
    templateId: shown.templateId,
    branchId: branch.id,
    revision: shown.revision,
    title: cutWhole(shown.title, MAX_TITLE_LENGTH),
    entity: { name: definition.entity.name, icon: definition.entity.icon },
    stages: definition.states.map((state) => {
      const { id, name, final } = state;
      // Each version's count is capped by its own query, but the sum can pass the cap again. If
      // the cap were 100, two versions with 80 cards each would give 160, which is cut to 100
      // here.
      const capped = ({ count, needsSomeone, failed }: Tally) => ({
        count: Math.min(count, final ? BUILD_FINAL_COUNT_CAP : BUILD_COUNT_CAP),
        needsSomeone: Math.min(needsSomeone, BUILD_COUNT_CAP),
        failed: Math.min(failed, BUILD_COUNT_CAP),
      });
      return {
        id,
        name,
        final,
        ...stageLook(state, definition),
        ...capped(tallyOf(everyones, id)),
        mine: capped(tallyOf(mine, id)),
      };
    }),
    routes: buildRoutes(definition),
    olderTemplateIds: older.map(({ templateId }) => templateId),
    olderBranchIds: [...new Set(older.map((version) => version.branch.id))],
    saved,
  };
}

function stageTallies(
  { access, projectId }: BuildPlace,
  versions: readonly WorkflowVersion[],
  { definition }: WorkflowVersion,
  mineOf?: string,
): ReadonlyMap<string, Tally> {
  const { cache, scope } = access;
  const all = definition.states.map(({ id }) => id);
  const final = definition.states.filter((state) => state.final).map(({ id }) => id);
  const open = all.filter((id) => !final.includes(id));
  // Each stage starts at zero, so a stage without cards still has an entry.
  const tallies = new Map(all.map((id): [string, Tally] => [id, { count: 0, needsSomeone: 0, failed: 0 }]));
  for (const { branch } of versions) {
    const add = (
      figure: keyof Tally,
      query: Pick<WorkflowCardCountQuery, 'lifecycle' | 'attention' | 'stateIds' | 'cap'>,
    ) => {
      const cards = { scope, branchId: branch.id, query: '', projectId, mineOf };
      for (const [stateId, count] of Object.entries(cache.countWorkflowCards({ ...cards, ...query }))) {
        // Adds to the tally in place. For a state id that the shown version lacks, `tallyOf` hands
        // out a throwaway tally, so that number is dropped.
        tallyOf(tallies, stateId)[figure] += count;
      }
    };
    const active = { lifecycle: 'active', cap: BUILD_COUNT_CAP } as const;
    // Open stages count active cards, final stages cards of every lifecycle under a cap of their
    // own. The two id lists don't overlap, so these queries never add to the same stage.
    add('count', { ...active, stateIds: open });
    add('count', { lifecycle: 'all', stateIds: final, cap: BUILD_FINAL_COUNT_CAP });
    add('needsSomeone', { ...active, attention: 'needs_someone', stateIds: all });
    add('failed', { ...active, attention: 'failed', stateIds: all });
  }
  return tallies;
}

function tallyOf(tallies: ReadonlyMap<string, Tally>, stateId: string): Tally {
  return tallies.get(stateId) ?? { count: 0, needsSomeone: 0, failed: 0 };
}

/** Unfinished cards come first, so one card tells. */
function hasOpenItem({ access, projectId }: BuildPlace, { branch }: WorkflowVersion): boolean {
  const { cache, scope } = access;
  const cards = { scope, branchId: branch.id, query: '', projectId };
  const page = cache.listWorkflowCards({ ...cards, lifecycle: 'active', limit: 1, after: null });
  const [card] = page.records;
  return card !== undefined && !isCompleted(card.payload);
}

/**
 * A missing `completed_at` and a null one both mean unfinished, which is why undefined is folded
 * into null first.
 */
function isCompleted(payload: unknown): boolean {
  return ((payload as { readonly completed_at?: unknown }).completed_at ?? null) !== null;
}
