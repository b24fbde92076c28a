import { runInNewContext } from 'node:vm';

/** Cuts off synchronous work by throwing: for parsers whose time on hostile input has no useful bound. */
export function runWithTimeLimit<Value>(timeoutMilliseconds: number, work: () => Value): Value {
  return runInNewContext('work()', { work }, { timeout: timeoutMilliseconds }) as Value;
}
