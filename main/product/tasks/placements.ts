/*
 * Keeps a member's manual pins, which move a task to the top or the end of their lists, as records
 * in the device's state store. Reading lists the keys, decodes the records and sorts them newest
 * first; writing makes room if the store is full, then saves. A task without a record is
 * automatic. Reads give no pins while the state cannot be opened, whereas writes let that error
 * through.
 */
import { z } from 'zod';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import type { TaskPlacement } from '../../contracts/product-api/primitives/index.ts';
import type { SqliteDeviceStateRepository } from '../../local-data/device-state.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { CloudProductContext } from '../context/context.ts';
import { firstVersionCodec, organizationRecord, readableRecord } from '../../local-data/device-records.ts';

/**
 * Page cursors take the same number as the highest offset they accept, so the two limits move
 * together.
 */
export const MAX_TASK_PLACEMENTS = 200;
const NAMESPACE = 'task-placement';

export type ManualPlacement = Exclude<TaskPlacement, 'automatic'>;

const taskPlacementCodec = firstVersionCodec(
  z.strictObject({ placement: z.enum(['priority', 'deprioritized']) }),
  'Unsupported task placement state',
);

interface PlacementEntry {
  readonly taskId: string;
  readonly placement: ManualPlacement;
  readonly updatedAt: string;
}

/** Where the member wants a task in their own lists. It is kept on this device and nobody else sees it. */
export class TaskPlacements {
  readonly #context: CloudProductContext;

  constructor(context: CloudProductContext) {
    this.#context = context;
  }

  /** The last pinned first. */
  entries(scope: LocalDataScope): readonly PlacementEntry[] {
    return this.#context.read('task-placements', () => this.#read(scope));
  }

  placementOf(scope: LocalDataScope, taskId: string): TaskPlacement {
    return this.entries(scope).find((entry) => entry.taskId === taskId)?.placement ?? 'automatic';
  }

  #read(scope: LocalDataScope): readonly PlacementEntry[] {
    const state = this.#state(scope);
    if (!state) return [];
    // Records that cannot be read are passed over but still count as keys, so there can be fewer
    // entries than slots in use.
    return keys(state, scope)
      .flatMap((taskId) => {
        const record = readableRecord(state, savedPlacement(scope, taskId));
        return record ? { taskId, placement: record.value.placement, updatedAt: record.updatedAt } : [];
      })
      .toSorted(
        (left, right) =>
          compareCodeUnits(right.updatedAt, left.updatedAt) || compareCodeUnits(left.taskId, right.taskId),
      );
  }

  /** `isOver` tells of a pinned task whether nobody will look for it in these lists again. */
  set(
    scope: LocalDataScope,
    taskId: string,
    placement: TaskPlacement,
    isOver: (taskId: string) => boolean,
  ): void {
    const state = this.#context.deviceState(scope);
    if (placement === 'automatic') {
      state.delete({ kind: 'organization', scope }, NAMESPACE, taskId);
      return;
    }
    // Changing a pin that exists takes no new slot, so nothing is evicted for it; its new time
    // moves it to the front.
    if (!keys(state, scope).includes(taskId)) this.#makeRoom(state, scope, isOver);
    const updatedAt = this.#context.now();
    state.set({ ...savedPlacement(scope, taskId), value: { placement }, updatedAt });
  }

  /** Pins outlive their tasks, so a full list first evicts those that show nothing any more, the oldest first. */
  #makeRoom(
    state: SqliteDeviceStateRepository,
    scope: LocalDataScope,
    isOver: (taskId: string) => boolean,
  ): void {
    const known = keys(state, scope);
    if (known.length < MAX_TASK_PLACEMENTS) return;
    const entries = this.#read(scope);
    // Keys without a readable entry go first. Entries run from newest to oldest, so findLast meets
    // the oldest: with pins from Monday, Tuesday and Friday, of which the first two are over,
    // Monday's goes.
    const spare =
      known.find((id) => !entries.some(({ taskId }) => taskId === id)) ??
      entries.findLast(({ taskId }) => isOver(taskId))?.taskId;
    // One deletion is enough, since keys has already refused more than the maximum.
    if (spare !== undefined) {
      state.delete({ kind: 'organization', scope }, NAMESPACE, spare);
      return;
    }
    throw new ProductBoundaryError(
      'unavailable',
      `At most ${MAX_TASK_PLACEMENTS} tasks can have a manual placement.`,
    );
  }

  /** Null while no local data is open: every task then stands where its list puts it. */
  #state(scope: LocalDataScope): SqliteDeviceStateRepository | null {
    try {
      return this.#context.deviceState(scope);
    } catch (error) {
      if (error instanceof ProductBoundaryError) return null;
      throw error;
    }
  }
}

function keys(state: SqliteDeviceStateRepository, scope: LocalDataScope): readonly string[] {
  const page = { scope: { kind: 'organization', scope }, namespace: NAMESPACE } as const;
  const found = state.listKeys({ ...page, after: null, limit: MAX_TASK_PLACEMENTS });
  const last = found.at(-1);
  // A full page may hide more keys, so one further key is asked for: 200 keys pass, a 201st
  // throws. Below 200 the second read is spared.
  if (last !== undefined && found.length === MAX_TASK_PLACEMENTS) {
    if (state.listKeys({ ...page, after: last, limit: 1 }).length > 0) {
      throw new ProductBoundaryError('unavailable', 'Task placement state exceeds its bound.');
    }
  }
  return found;
}

function savedPlacement(scope: LocalDataScope, taskId: string) {
  return organizationRecord(scope, NAMESPACE, taskId, taskPlacementCodec);
}
