import type { z } from 'zod';
import type { ProductMethods } from '../../bridge/desktop-api.ts';
import { MAX_ITEM_NOTE_LENGTH } from '../../main/contracts/product-api/member/item-notes.ts';
import type { MemberOnboardingScope } from '../../main/contracts/product-api/member/scope.ts';
import { Cell } from './cell.ts';
import { settle } from './outcome.ts';

/** Keeps one unsent draft across restarts, as a private note on this device under an id derived from its key. */
export class DraftStore<Value> {
  /** False while the latest value could not be stored, for instance because it is too long. */
  readonly stored = new Cell(true);
  readonly #methods: ProductMethods;
  readonly #scope: MemberOnboardingScope;
  readonly #id: Promise<string>;
  #queue: Promise<unknown> = Promise.resolve();
  #latest: string | null = null;

  constructor(methods: ProductMethods, scope: MemberOnboardingScope, key: string) {
    this.#methods = methods;
    this.#scope = scope;
    this.#id = noteId(key);
  }

  load(schema: z.ZodType<Value>): Promise<Value | null> {
    const loading = this.#id.then(async (id) => {
      const outcome = await settle(
        this.#methods['itemNotes.load']({ scope: this.#scope, workflowIds: [id] }),
      );
      try {
        return outcome.ok ? schema.parse(JSON.parse(outcome.value[id] ?? '')) : null;
      } catch {
        return null;
      }
    });
    this.#queue = loading;
    return loading;
  }

  /** Null removes the draft. Of the values that queue up behind a running write only the last is written. */
  save(value: Value | null): void {
    const json = value === null ? '' : JSON.stringify(value);
    if (json === this.#latest) return;
    this.#latest = json;
    this.#queue = this.#queue.then(async () => {
      if (json !== this.#latest) return;
      const fits = json.length <= MAX_ITEM_NOTE_LENGTH;
      // An outdated draft must not come back in place of one that is too long.
      const note = { scope: this.#scope, workflowId: await this.#id, text: fits ? json : '' };
      const { ok } = await settle(this.#methods['itemNotes.save'](note));
      this.stored.set(json === '' || (ok && fits));
    });
  }
}

async function noteId(key: string): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(`draft:${key}`));
  const hex = Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0')).join('');
  // Version 8, so that it never equals a workflow's id.
  return hex.replace(/^(.{8})(.{4})(.{3})(.{3})(.{12}).*/, '$1-$2-8$3-8$4-$5');
}
