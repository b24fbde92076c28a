// Ends a runtime at every point where that matters, all in one process, so that a test sees what the next start makes of it.
import { AsyncLocalStorage } from 'node:async_hooks';
import { promises } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { DatabaseSync, StatementSync } from 'node:sqlite';
import { onTestFinished } from 'vitest';

/** A write is a database commit, or a file that is replaced or removed. A call goes to the world outside. */
const ENDS = [
  'write fails',
  'write is the last before a kill',
  'write is cut off by a kill',
  'call is cut off by a quit',
] as const;
type End = (typeof ENDS)[number];

const killed = () => new Error('The runtime was killed.');
const lives = new AsyncLocalStorage<Life>();

class Life {
  readonly #end: End;
  readonly #at: number;
  readonly #over = Promise.withResolvers<void>();
  readonly #released = Promise.withResolvers<never>();
  #count = 0;
  #isDead = false;
  #quit: () => Promise<unknown> = async () => undefined;

  constructor(end: End, at: number) {
    this.#end = end;
    this.#at = at;
    this.#released.promise.catch(() => undefined);
  }

  get wasReached(): boolean {
    return this.#count >= this.#at;
  }

  /** Resolves after the kill, or when `quit` has ended the work. */
  async run(work: () => Promise<unknown>, quit: () => Promise<unknown>): Promise<void> {
    this.#quit = quit;
    const whole = lives.run(this, work).then(quit, quit);
    await Promise.race([whole, this.#over.promise]);
  }

  /** Fails what has hung since the kill, so that the test can close it. */
  release(): void {
    this.#released.reject(killed());
  }

  /** What a killed runtime waits for never comes. */
  async survive(): Promise<void> {
    if (this.#isDead) await this.#released.promise;
  }

  assertAlive(): void {
    if (this.#isDead) throw killed();
  }

  /** Returns what is to follow the write: others may begin before it is done. */
  beforeWrite(): () => void {
    const end = () => this.#die();
    const goOn = () => undefined;
    if (this.#end === 'call is cut off by a quit') return goOn;
    this.#count += 1;
    if (this.#count !== this.#at) return goOn;
    if (this.#end === 'write fails') throw Object.assign(new Error('The disk is full.'), { code: 'ENOSPC' });
    if (this.#end === 'write is cut off by a kill') end();
    return end;
  }

  duringCall(): void {
    if (this.#end !== 'call is cut off by a quit') return;
    this.#count += 1;
    if (this.#count === this.#at) void this.#quit().then(() => this.#over.resolve());
  }

  #die(): void {
    this.#isDead = true;
    this.#over.resolve();
  }
}

/** Runs the trial once for each end at each point of what it does in `live`. */
export async function atEveryEnd(trial: (live: Life['run'], moment: string) => Promise<void>): Promise<void> {
  watchWrites();
  for (const end of ENDS) {
    for (let at = 1, wasReached = true; wasReached; at += 1) {
      const life = new Life(end, at);
      await trial((...work) => life.run(...work), `${end}, number ${at}`).finally(() => life.release());
      ({ wasReached } = life);
    }
  }
}

/** The world outside: nothing that a killed runtime calls arrives there, or is answered. */
export function outside<World extends object>(world: World): World {
  return new Proxy(world, {
    get(target, name) {
      const value: unknown = Reflect.get(target, name);
      if (typeof value === 'object' && value !== null) return outside(value);
      if (typeof value !== 'function') return value;
      return async (...input: unknown[]) => {
        const life = lives.getStore();
        await life?.survive();
        const answer: unknown = Reflect.apply(value, target, input);
        life?.duringCall();
        await Promise.allSettled([answer]);
        await life?.survive();
        return answer;
      };
    },
  });
}

function watchWrites(): void {
  const undo: (() => void)[] = [];
  const replace = <Key extends string>(
    target: Record<Key, (...input: never[]) => unknown>,
    name: Key,
    wrap: (call: () => unknown, input: readonly unknown[]) => unknown,
  ) => {
    const real = target[name];
    undo.push(() => (target[name] = real));
    target[name] = function (this: unknown, ...input: never[]) {
      return wrap(() => real.apply(this, input), input);
    };
  };

  for (const name of ['rename', 'rm'] as const) {
    replace(promises, name, async (call) => {
      const life = lives.getStore();
      await life?.survive();
      const afterWrite = life?.beforeWrite();
      await life?.survive();
      const answer = await call();
      afterWrite?.();
      await life?.survive();
      return answer;
    });
  }
  const commit = (call: () => unknown) => {
    const life = lives.getStore();
    life?.assertAlive();
    const afterWrite = life?.beforeWrite();
    life?.assertAlive();
    const answer = call();
    afterWrite?.();
    return answer;
  };
  // A transaction never waits, so the statements of two cannot mix.
  let isOpen = false;
  replace(DatabaseSync.prototype, 'exec', (call, [sql]) => {
    const [word] = /^(?:BEGIN|COMMIT|ROLLBACK)\b(?! TO)/.exec(String(sql)) ?? [];
    if (word) isOpen = word === 'BEGIN';
    return word === 'COMMIT' ? commit(call) : call();
  });
  replace(StatementSync.prototype, 'run', (call) => (isOpen ? call() : commit(call)));
  syncBuiltinESMExports();
  onTestFinished(() => {
    for (const restore of undo) restore();
    syncBuiltinESMExports();
  });
}
