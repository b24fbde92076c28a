/**
 * Describes the progress of a cache refresh as a state that changes only through events.
 * `reduceRefreshState` first looks up whether the event may follow the present status, then builds
 * a new state and leaves the old one untouched. A check leads straight to `current` or through
 * `refreshing` with its pages, and a failure of either ends in `stale`. From `current` and `stale`
 * a new check can start.
 */
export type RefreshMode = 'bootstrap' | 'delta' | 'diff';

export type RefreshState =
  | { readonly status: 'idle' }
  | { readonly status: 'checking' }
  | {
      readonly status: 'refreshing';
      readonly mode: RefreshMode;
      readonly generationId: string;
      /**
       * Null until the first page has been applied.
       */
      readonly collection: string | null;
      readonly page: number;
      readonly recordsApplied: number;
    }
  | {
      readonly status: 'current';
      readonly generationId: string;
      readonly collectionRevisions: Readonly<Record<string, number>>;
      /** True when a new generation has just been published. */
      readonly refreshed: boolean;
    }
  | {
      readonly status: 'stale';
      readonly generationId: string | null;
      readonly reason: 'cancelled' | 'refresh_failed';
      readonly cause: unknown;
    };

export type RefreshEvent =
  | { readonly type: 'check_started' }
  | { readonly type: 'refresh_started'; readonly mode: RefreshMode; readonly generationId: string }
  | {
      readonly type: 'page_applied';
      readonly collection: string;
      readonly page: number;
      readonly recordsApplied: number;
    }
  | {
      readonly type: 'current';
      readonly generationId: string;
      readonly collectionRevisions: Readonly<Record<string, number>>;
      readonly refreshed: boolean;
    }
  | {
      readonly type: 'failed';
      readonly generationId: string | null;
      readonly cancelled: boolean;
      readonly cause: unknown;
    };

class InvalidRefreshTransitionError extends Error {
  override readonly name = 'InvalidRefreshTransitionError';

  constructor(state: RefreshState, event: RefreshEvent) {
    super(`Invalid cache refresh transition: ${state.status} -> ${event.type}.`);
  }
}

/**
 * `current` may follow `checking` directly, for a check that needs no pages. `failed` is refused
 * when nothing is running, and a second `check_started` while one is.
 */
const ALLOWED_FROM: Readonly<Record<RefreshEvent['type'], readonly RefreshState['status'][]>> = {
  check_started: ['idle', 'current', 'stale'],
  refresh_started: ['checking'],
  page_applied: ['refreshing'],
  current: ['checking', 'refreshing'],
  failed: ['checking', 'refreshing'],
};

export function reduceRefreshState(state: RefreshState, event: RefreshEvent): RefreshState {
  if (!ALLOWED_FROM[event.type].includes(state.status)) throw new InvalidRefreshTransitionError(state, event);
  switch (event.type) {
    case 'check_started':
      return { status: 'checking' };
    case 'refresh_started': {
      const { mode, generationId } = event;
      return { status: 'refreshing', mode, generationId, collection: null, page: 0, recordsApplied: 0 };
    }
    case 'page_applied': {
      const { collection, page, recordsApplied } = event;
      // Pages count from 1 and may start again with another collection, so they need not rise. The
      // record total may stay equal, as after an empty page, but going from 40 to 30 throws.
      if (state.status !== 'refreshing' || page < 1 || recordsApplied < state.recordsApplied) {
        throw new InvalidRefreshTransitionError(state, event);
      }
      // Mode and generation id carry over from `refresh_started`, since a page event does not
      // bring them.
      return { ...state, collection, page, recordsApplied };
    }
    case 'current': {
      const { generationId, collectionRevisions, refreshed } = event;
      return { status: 'current', generationId, collectionRevisions, refreshed };
    }
    case 'failed': {
      const { generationId, cancelled, cause } = event;
      return { status: 'stale', generationId, reason: cancelled ? 'cancelled' : 'refresh_failed', cause };
    }
  }
}
