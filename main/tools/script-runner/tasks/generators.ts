// The requests to a generator object, answered by its body.
import type { Interpreter } from '../run/interpreter.ts';
import { GeneratorReturn, Throw, typeError } from '../values/failures.ts';
import type { GeneratorRequest, PromiseObj, Reaction, RequestKind } from '../values/kinds.ts';
import type { Value } from '../values/object.ts';
import { type Task, Yielded } from './scheduler.ts';

/**
 * A return travels through the body as a thrown signal, so that its `finally` blocks run on the
 * way out.
 */
const signalOf = (kind: 'return' | 'throw', value: Value) =>
  kind === 'throw' ? new Throw(value) : new GeneratorReturn(value);

export function plainGenerator(ctx: Interpreter, body: Task): GeneratorRequest {
  let running = false;
  return (kind, value) => {
    // This stands outside the `try`. A body that calls its own generator must fail here without
    // the `finally` clearing the flag of the outer request.
    if (running) throw typeError('Generator is already running.');
    // Can throw on depth or time, so it comes before the flag is set. Otherwise the generator
    // would count as running for ever.
    ctx.enter();
    running = true;
    try {
      // A body that has not started, or has ended, throws the signal right back.
      const step = kind === 'next' ? body.next(value) : body.throw(signalOf(kind, value));
      return ctx.iteratorResult(
        step.value instanceof Yielded ? step.value.value : step.value,
        step.done === true,
      );
    } catch (error) {
      // The return signal came out of the body uncaught, which is the normal end of a return
      // request and not a failure.
      if (error instanceof GeneratorReturn) return ctx.iteratorResult(error.value, true);
      throw error;
    } finally {
      running = false;
      ctx.leave();
    }
  };
}

interface Request {
  readonly kind: RequestKind;
  readonly value: Value;
  readonly answer: PromiseObj;
}

/** Queues its requests and answers them in order. */
export function asyncGenerator(ctx: Interpreter, body: Task): GeneratorRequest {
  const { scheduler } = ctx;
  const queue: Request[] = [];
  let active: Request | undefined;
  // A Reaction means that the body has started, and is the handle that resumes it from its last
  // `yield`. It goes stale while the body runs, but no request is started while another is active.
  let state: 'unstarted' | 'completed' | Reaction = 'unstarted';
  let serving = false;

  // `active` is cleared before `serve`, which would otherwise find the generator busy and leave
  // the queue waiting.
  const answer = (settle: (promise: PromiseObj) => void) => {
    if (active) settle(active.answer);
    active = undefined;
    serve();
  };
  const give = (value: Value, done: boolean) =>
    answer((promise) => scheduler.fulfil(promise, ctx.iteratorResult(value, done)));
  const end: Reaction = {
    onValue(value) {
      state = 'completed';
      give(value, true);
    },
    onFailure(failure) {
      state = 'completed';
      if (failure instanceof GeneratorReturn) give(failure.value, true);
      else answer((promise) => scheduler.reject(promise, failure));
    },
  };

  // Answers requests that the body does not see, because it has ended or was never started. A
  // return still awaits its value, a throw rejects, and `next` gives undefined.
  function* afterCompletion({ kind, value }: Request): Task {
    if (kind === 'throw') throw new Throw(value);
    return kind === 'return' ? yield value : undefined;
  }

  function start(request: Request): void {
    const { kind, value } = request;
    if (typeof state === 'object') {
      if (kind === 'next') state.onValue(value);
      else state.onFailure(signalOf(kind, value));
    } else if (state === 'unstarted' && kind === 'next') {
      // Only a first `next` starts the body. A return or throw before that skips it: `return(5)`
      // waits for 5, and `end` then marks the generator completed and answers with value 5 and
      // done true.
      scheduler.drive(body, end, (yielded, resume) => {
        state = resume;
        give(yielded, false);
      });
    } else scheduler.drive(afterCompletion(request), end);
  }

  function serve(): void {
    // A request that is answered at once calls back into here from inside the loop. Returning lets
    // the loop take the next one, so a long queue does not deepen the stack.
    if (serving) return;
    serving = true;
    try {
      while (!active && (active = queue.shift())) start(active);
    } finally {
      serving = false;
    }
  }

  // The caller gets its promise at once, even if earlier requests are still waiting. Unlike a
  // plain generator, a request made while the body runs is queued and not refused.
  return (kind, value) => {
    ctx.enter();
    try {
      const promise = scheduler.create();
      queue.push({ kind, value, answer: promise });
      serve();
      return promise;
    } finally {
      ctx.leave();
    }
  };
}
