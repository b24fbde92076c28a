// Names are resolved to slots while compiling.
import type { Env } from '../values/kinds.ts';

/** What a `let`, `const` or parameter holds before its declaration has run. */
export const UNSET = Symbol('unset');

/** The slots of one kind of `Env`: of a function, or of a loop turn whose variables a closure may keep. */
export class Layout {
  readonly #initial: Env = [UNSET];

  allocate(initial: unknown): number {
    return this.#initial.push(initial) - 1;
  }

  create(parent: Env | null): Env {
    const initial = this.#initial;
    // Most callbacks need no more, and a literal is several times as quick as a copy.
    if (initial.length <= 4) return [parent, initial[1], initial[2], initial[3]];
    const env = initial.slice();
    env[0] = parent;
    return env;
  }
}

export interface Binding {
  readonly slot: number;
  readonly mutable: boolean;
  /** Code at or beyond this offset of the source cannot run before the declaration has. */
  readonly readyAt: number;
  usedEarly: boolean;
}

export class Scope {
  readonly parent: Scope | null;
  readonly layout: Layout;
  readonly bindings = new Map<string, Binding>();
  /** Names such as `this`, which get a slot only when the code mentions them; with whether each is mutable. */
  readonly #offered = new Map<string, boolean>();

  constructor(parent: Scope | null, layout: Layout) {
    this.parent = parent;
    this.layout = layout;
  }

  /** A name that is declared again keeps its slot. */
  declare(name: string, mutable: boolean, { readyAt = 0, isVar = false } = {}): Binding {
    let binding = this.bindings.get(name);
    if (!binding) {
      binding = { slot: this.layout.allocate(isVar ? undefined : UNSET), mutable, readyAt, usedEarly: false };
      this.bindings.set(name, binding);
    }
    return binding;
  }

  offer(name: string, mutable: boolean): void {
    this.#offered.set(name, mutable);
  }

  own(name: string): Binding | undefined {
    const mutable = this.#offered.get(name);
    return mutable === undefined ? this.bindings.get(name) : this.declare(name, mutable);
  }

  /** `hops` counts the `Env`s between the use and the binding. */
  resolve(name: string): { readonly binding: Binding; readonly hops: number } | undefined {
    const binding = this.own(name);
    if (binding) return { binding, hops: 0 };
    const outer = this.parent?.resolve(name);
    return outer && this.parent?.layout !== this.layout ? { ...outer, hops: outer.hops + 1 } : outer;
  }
}
