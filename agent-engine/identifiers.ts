import { randomUUID } from 'node:crypto';

/** Random: order always comes from times, since callers choose ids of their own. */
export function createId(kind: 'ses' | 'msg' | 'prt' | 'que' | 'per' | 'call' | 'tool'): string {
  return `${kind}_${randomUUID().replaceAll('-', '')}`;
}
