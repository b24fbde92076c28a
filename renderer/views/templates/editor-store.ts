import { isSameVersion } from '../../../main/contracts/templates/version.ts';
import { ListenerSet } from '../../../main/contracts/values/listeners.ts';
import type { Fault, Outcome } from '../../data/outcome.ts';

/** A version of a template as the cloud has it, or as a member goes on with it. */
export interface TemplateVersion {
  readonly branchId: string;
  readonly revision: number;
  readonly contentHash: string;
  readonly editable: boolean;
}

/** An edit that outlives the window: what it began from, and how far it has come. */
export interface KeptEdit<View> {
  readonly base: View;
  readonly draft: View;
  /** Counts the writes; the next one must repeat it. */
  readonly recoveryRevision?: number;
  /** A save went out and was never answered. */
  readonly requiresSaveRetry?: true;
}

/** All that is known of an edit in which nothing is unsaved. */
interface KeptCount {
  readonly recoveryRevision: number;
}

interface EditorPorts<View> {
  readonly load: () => Promise<Outcome<View>>;
  /** `base` is the version that the draft began from. */
  readonly save: (draft: View, base: View) => Promise<Outcome<View>>;
  /** Who asks for the "unsaved" has the saved version already. */
  readonly loadKept: (selection?: 'unsaved') => Promise<Outcome<KeptEdit<View> | KeptCount | null>>;
  readonly keep: (edit: KeptEdit<View>) => Promise<Outcome<null>>;
  /** Hands over what changed. An edit waits for the one before to be kept, and the window may close meanwhile. */
  readonly journal: (edit: KeptEdit<View>) => void;
  /** Whether two versions differ in nothing that a member wrote. */
  readonly isSame: (left: View, right: View) => boolean;
  /** A template without a title stays on this computer until it has one. */
  readonly isComplete: (draft: View) => boolean;
  /** The member's text on top of what the cloud made of the version that was sent. */
  readonly rebase: (draft: View, submitted: View, committed: View) => View;
}

type EditorFault = Fault | 'saved' | 'incomplete';

export interface EditorState<View> {
  /**
   * "conflict" when somebody else has changed what the member is changing; both versions are kept until they choose. With
   * the fault "not_found" the other version is none: the template has been deleted.
   */
  readonly phase: 'loading' | 'failed' | 'ready' | 'saving' | 'conflict';
  readonly base: View | null;
  readonly draft: View | null;
  /** The version of somebody else, once it has been read. */
  readonly theirs: View | null;
  /** There is something that the cloud does not have yet. */
  readonly changed: boolean;
  readonly fault: EditorFault | null;
}

const PAUSE_MS = 800;
const RETRY_MS = 10_000;
const MAX_ATTEMPTS = 3;
/** After each write the computer has this many times as long for everything else. */
const REST = 8;
const MAX_REST_MS = 500;

/** One open template: every edit is kept on this computer at once and saved after a pause. */
export class TemplateEditorStore<View extends TemplateVersion> {
  readonly #ports: EditorPorts<View>;
  readonly #listeners = new ListenerSet<null>();
  #state: EditorState<View> = {
    phase: 'loading',
    base: null,
    draft: null,
    theirs: null,
    changed: false,
    fault: null,
  };
  #opening = false;
  /** The newest version that was read, whoever wrote it. */
  #latest: View | null = null;
  #scheduled: ReturnType<typeof setTimeout> | undefined;
  #retry: ReturnType<typeof setTimeout> | undefined;
  #saving: Promise<void> | null = null;
  /** What was sent without an answer: nobody knows whether it arrived, so nothing else may go out before it. */
  #uncertain: View | null = null;
  #keeping: Promise<void> | null = null;
  #unkept = false;
  #nextKeep: ReturnType<typeof setTimeout> | undefined;
  #restUntil = 0;
  #recoveryRevision = 0;
  #isClosed = false;

  constructor(ports: EditorPorts<View>) {
    this.#ports = ports;
  }

  readonly get = (): EditorState<View> => this.#state;
  readonly subscribe = (listener: () => void): (() => void) => this.#listeners.add(listener);

  /** The cloud's version, when the template is opened and each time that it changes. */
  received(view: View): void {
    this.#latest = view;
    if (this.#state.base) this.#compare();
    else this.#open(null);
  }

  /** Without the cloud the member goes on with what this computer has. */
  unreadable(fault: Fault | 'saved'): void {
    if (!this.#state.base) this.#open(fault);
  }

  edited(change: (draft: View) => View, schedule = true): void {
    const { base, draft, phase } = this.#state;
    if (!base?.editable || !draft) return;
    const next = change(draft);
    if (next === draft) return;
    this.#cancelScheduled();
    if (phase === 'conflict' || this.#uncertain) {
      this.#show({ draft: next, changed: true });
      this.#persist();
      return;
    }
    this.#show({ draft: next, changed: true, fault: null, phase: this.#saving ? 'saving' : 'ready' });
    this.#persist();
    if (schedule) this.#schedule();
  }

  /** Saves what is not saved yet. Returns whether the cloud has everything then. */
  async flush(): Promise<boolean> {
    for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt += 1) {
      await (this.#saving ?? this.#saveNow());
      const { draft, changed, fault, phase } = this.#state;
      if (!changed) return draft !== null;
      if (fault || phase === 'conflict') return false;
    }
    return false;
  }

  /** Gives up the member's own version for that of somebody else. Returns whether that could be read. */
  async takeTheirs(): Promise<boolean> {
    const { theirs, base, fault } = this.#state;
    const known = theirs ?? (fault === 'not_found' ? base : null);
    const outcome = known ? { ok: true as const, value: known } : await this.#ports.load();
    if (!outcome.ok) return false;
    this.#adopt(outcome.value);
    this.#persist();
    return true;
  }

  /** Nothing more is sent; what is unsaved stays on this computer. */
  [Symbol.dispose](): void {
    this.#isClosed = true;
  }

  #open(fault: Fault | 'saved' | null): void {
    if (!this.#opening) void this.#openKept(fault);
  }

  async #openKept(fault: Fault | 'saved' | null): Promise<void> {
    this.#opening = true;
    const outcome = await this.#ports.loadKept(this.#latest ? 'unsaved' : undefined);
    this.#opening = false;
    const found = outcome.ok ? outcome.value : null;
    this.#recoveryRevision = found?.recoveryRevision ?? 0;
    const kept = found && isEdit(found) ? found : null;
    const view = this.#latest;
    const unsaved =
      kept !== null && (kept.requiresSaveRetry === true || !this.#ports.isSame(kept.base, kept.draft));
    if (!kept || (view && !unsaved)) {
      if (view) this.#show({ phase: 'ready', base: view, draft: view, fault: null });
      else this.#show({ phase: 'failed', fault });
      return;
    }
    const { base, draft, requiresSaveRetry } = kept;
    this.#show({ phase: 'ready', base, draft, changed: unsaved, fault: view ? null : fault });
    if (requiresSaveRetry && this.#ports.isComplete(draft)) this.#uncertain = draft;
    else if (view) this.#compare();
    if (unsaved) void this.#saveNow();
  }

  #compare(): void {
    const view = this.#latest;
    const { base, changed, phase, fault } = this.#state;
    // The answer to a save that is on its way says more than a version that was read meanwhile.
    if (!view || !base || this.#saving || this.#uncertain) return;
    if (view.revision < base.revision) return;
    if (isSameVersion(view, base)) {
      if (view.editable !== base.editable) this.#show({ base: view });
      else if (fault && !changed) this.#show({ fault: null });
    } else if (!changed) this.#adopt(view);
    else if (phase !== 'conflict' || this.#state.theirs !== view) this.#disagree(view);
  }

  #disagree(theirs: View | null, fault: 'not_found' | null = null): void {
    this.#cancelScheduled();
    this.#show({ phase: 'conflict', theirs, fault });
  }

  #adopt(view: View): void {
    this.#cancelScheduled();
    this.#show({ phase: 'ready', base: view, draft: view, theirs: null, changed: false, fault: null });
  }

  #schedule(): void {
    this.#cancelScheduled();
    this.#scheduled = setTimeout(() => {
      void this.#saveNow();
    }, PAUSE_MS);
  }

  #cancelScheduled(): void {
    clearTimeout(this.#scheduled);
    this.#scheduled = undefined;
  }

  #saveNow(): Promise<void> {
    this.#cancelScheduled();
    const { phase, draft, changed } = this.#state;
    if (this.#isClosed || this.#saving || !changed || phase === 'conflict' || !draft)
      return Promise.resolve();
    const next = this.#uncertain ?? draft;
    if (!this.#ports.isComplete(next)) {
      this.#show({ fault: 'incomplete' });
      return Promise.resolve();
    }
    this.#saving = this.#send(next);
    return this.#saving;
  }

  async #send(next: View): Promise<void> {
    clearTimeout(this.#retry);
    this.#show({ phase: 'saving', fault: null });
    // What this computer has when the cloud answers counts as written later than what was sent.
    await this.#keepAll();
    const { base, draft } = this.#state;
    // Keeping a long template takes a while, and what was typed meanwhile is kept too.
    const submitted = !this.#uncertain && draft && this.#ports.isComplete(draft) ? draft : next;
    let outcome = await this.#ports.save(submitted, base ?? submitted);
    if (!outcome.ok && outcome.fault === 'saved') outcome = await this.#ports.load();
    if (!outcome.ok && (outcome.fault === 'conflict' || isMissing(outcome.fault))) {
      const current = await this.#ports.load();
      const isGone = !current.ok && isMissing(current.fault);
      const isOwn = current.ok && this.#ports.isSame(current.value, submitted);
      if (isGone || (outcome.fault === 'conflict' && !isOwn)) {
        this.#settled();
        this.#disagree(current.ok ? current.value : null, isGone ? 'not_found' : null);
        return;
      }
      if (isOwn) outcome = current;
    }
    if (outcome.ok) {
      this.#saved(submitted, outcome.value);
      return;
    }
    const { fault } = outcome;
    this.#settled();
    this.#show({ phase: 'ready', fault });
    if (fault === 'saved' || outcome.retryable) {
      this.#cancelScheduled();
      this.#uncertain = submitted;
      this.#retry = setTimeout(() => void this.#saveNow(), RETRY_MS);
    } else if (this.#state.draft !== submitted) this.#schedule();
  }

  #settled(): void {
    this.#saving = null;
    this.#uncertain = null;
  }

  #saved(submitted: View, committed: View): void {
    this.#settled();
    const { draft } = this.#state;
    const changed = draft !== submitted;
    this.#show({
      phase: 'ready',
      base: committed,
      // What the member sees stays as they typed it, also where the cloud has trimmed it.
      draft: draft && this.#ports.rebase(draft, submitted, committed),
      changed,
    });
    if (changed) {
      // What was taken back during the save may have been refused as a copy without edits.
      this.#persist();
      if (this.#scheduled === undefined) this.#schedule();
    }
    this.#compare();
  }

  /** One write at a time, and always the newest text. A long template rests in between, so that typing stays smooth. */
  #persist(): void {
    this.#unkept = true;
    const { base, draft } = this.#state;
    // It counts for the write that comes after the one that is under way.
    const recoveryRevision = this.#recoveryRevision + (this.#keeping ? 1 : 0);
    if (base && draft) this.#ports.journal({ base, draft, recoveryRevision });
    this.#keepSoon();
  }

  #keepSoon(): void {
    if (!this.#unkept || this.#keeping || this.#nextKeep !== undefined) return;
    const rest = Math.max(0, this.#restUntil - performance.now());
    this.#nextKeep = setTimeout(() => {
      this.#nextKeep = undefined;
      this.#keeping ??= this.#keep();
    }, rest);
  }

  async #keepAll(): Promise<void> {
    while (this.#unkept || this.#keeping) {
      clearTimeout(this.#nextKeep);
      this.#nextKeep = undefined;
      this.#keeping ??= this.#keep();
      await this.#keeping;
    }
  }

  async #keep(): Promise<void> {
    const begun = performance.now();
    for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt += 1) {
      this.#unkept = false;
      const { base, draft } = this.#state;
      if (!base || !draft) break;
      const outcome = await this.#ports.keep({ base, draft, recoveryRevision: this.#recoveryRevision });
      if (outcome.ok) this.#recoveryRevision += 1;
      if (outcome.ok || outcome.fault !== 'conflict') break;
      const kept = await this.#ports.loadKept('unsaved');
      if (kept.ok) this.#recoveryRevision = kept.value?.recoveryRevision ?? 0;
    }
    const now = performance.now();
    this.#restUntil = now + Math.min((now - begun) * REST, MAX_REST_MS);
    this.#keeping = null;
    this.#keepSoon();
  }

  #show(change: Partial<EditorState<View>>): void {
    this.#state = { ...this.#state, ...change };
    this.#listeners.notify(null);
  }
}

function isEdit<View>(kept: KeptEdit<View> | KeptCount): kept is KeptEdit<View> {
  return 'draft' in kept;
}

/** What has been deleted is refused like what the member may not see. */
function isMissing(fault: Fault | 'saved'): boolean {
  return fault === 'forbidden' || fault === 'not_found';
}
