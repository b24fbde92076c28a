/*
 * Holds the picture of missing folders for one owner: the rows last set, the search activity laid
 * over them, and the snapshot last sent out. `show` stores new rows and calls `present`, which
 * merges in the activity and sends the result only when it differs from the last snapshot.
 * `reconnected` skips that comparison and sends a single row.
 */
import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { WorkspaceRecoverySnapshot } from '../../contracts/workspaces/recovery.ts';

export type RecoveryState = WorkspaceRecoverySnapshot['workspaces'][number];

/** The whole-disk search, as far as members see it. */
export interface LookupActivity {
  readonly operationId: string;
  readonly handles: ReadonlySet<string>;
  readonly foldersChecked: number;
  readonly isRunning: boolean;
  readonly isFinished: boolean;
}

interface Owner {
  readonly scope: LocalDataScope;
  readonly isCurrent: boolean;
}

/** What the window is told of missing folders: the last pass's result, with the search's progress laid over it. */
export class RecoveryBoard {
  readonly #owner: Owner;
  readonly #notify: (snapshot: WorkspaceRecoverySnapshot) => void;
  #states: readonly RecoveryState[] = [];
  #lookup: LookupActivity | undefined;
  #snapshot: WorkspaceRecoverySnapshot | undefined;

  constructor(owner: Owner, notify: (snapshot: WorkspaceRecoverySnapshot) => void) {
    this.#owner = owner;
    this.#notify = notify;
  }

  /** For a command's result: empty until something was published. */
  get latest(): { readonly recovery?: WorkspaceRecoverySnapshot } {
    return this.#snapshot ? { recovery: this.#snapshot } : {};
  }

  /**
   * Leaving `lookup` out, or passing undefined, keeps the earlier one, so a lookup can be replaced
   * here but not cleared.
   */
  show(states: readonly RecoveryState[], lookup = this.#lookup): void {
    this.#states = states;
    this.#lookup = lookup;
    this.present();
  }

  /** Publishes only what changes the picture. */
  present(): void {
    const states = this.#states.map((state) => withActivity(state, this.#lookup));
    if (isDeepStrictEqual(states, this.#snapshot?.workspaces)) return;
    // Snapshots of one search share its id. Without a lookup the last snapshot's id is carried on,
    // and a random one is made only for the first.
    this.#publish(this.#lookup?.operationId ?? this.#snapshot?.operationId ?? randomUUID(), states);
  }

  /** The member has shown where the folder is. */
  reconnected(place: Pick<RecoveryState, 'workspaceId' | 'label' | 'directory'>): void {
    const found = { directory: place.directory, phase: 'ready', resumable: false } as const;
    // The stored row changes too, or the next `present` would show the folder as missing again.
    this.#states = this.#states.map((state) =>
      state.workspaceId === place.workspaceId ? { ...state, ...found } : state,
    );
    this.#publish(randomUUID(), [
      { ...place, ...found, foldersChecked: 0, matchingFolders: 1, reconnected: true },
    ]);
  }

  #publish(operationId: string, workspaces: RecoveryState[]): void {
    // Rows may arrive after an account change; nobody is told of them then.
    if (!this.#owner.isCurrent) return;
    const { accountId, organizationId } = this.#owner.scope;
    this.#snapshot = { accountId, organizationId, operationId, workspaces };
    this.#notify(this.#snapshot);
  }
}

/**
 * While a search that has checked 40 folders runs, a missing row becomes searching with 40. If it
 * stops early, the row stays missing with 40 and is resumable; once finished, it is not.
 */
function withActivity(state: RecoveryState, lookup: LookupActivity | undefined): RecoveryState {
  if (!lookup?.handles.has(state.workspaceId)) return state;
  const { foldersChecked, isRunning, isFinished } = lookup;
  if (isRunning && (state.phase === 'missing' || state.phase === 'searching')) {
    return { ...state, phase: 'searching', foldersChecked, resumable: false };
  }
  return state.phase === 'missing' ? { ...state, foldersChecked, resumable: !isFinished } : state;
}
