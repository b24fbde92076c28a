// Runs a program in the sandbox and in Node.js itself, and brings both outcomes into one form.
import { runInThisContext } from 'node:vm';
import { execute } from '../run/executor.ts';

/** Tells apart what JSON would not: holes, `undefined`, NaN, -0, and the kinds of objects. */
const PRELUDE = `
function show(value) {
  if (typeof value === 'string') return JSON.stringify(value);
  if (typeof value === 'function') return 'function';
  if (typeof value !== 'object' || value === null) return Object.is(value, -0) ? '-0' : String(value);
  const tag = Object.prototype.toString.call(value);
  if (value instanceof Error) return value.name;
  if (value instanceof Date) return tag + value.getTime();
  if (value instanceof RegExp || value instanceof URL) return tag + String(value);
  if ([Map, Set, Headers, URLSearchParams].some((kind) => value instanceof kind)) return tag + show([...value]);
  const fields = Object.keys(value).filter((key) => key !== 'groups' || value.groups);
  return tag + (Array.isArray(value) ? value.length : '') + '{' + fields.map((key) => key + ':' + show(value[key])) + '}';
}
function log(value) { console.log(show(value)); return value; }
function attempt(work) { try { return work(); } catch (error) { return 'threw ' + show(error); } }
`;

const wrapped = (body: string) =>
  `${PRELUDE} try { return show(await (async () => { ${body}\n })()); } catch (error) { return 'threw ' + show(error); }`;

export interface Observed {
  readonly value: unknown;
  readonly logs: readonly string[];
}

/** The body is that of an async function, and has `log(value)` and `attempt(work)`. */
export async function inSandbox(body: string): Promise<Observed> {
  const result = await execute({ code: wrapped(body), limits: { timeoutMs: 20_000 } });
  return { value: result.ok ? result.value : result.error, logs: result.logs ?? [] };
}

export async function inNode(body: string): Promise<Observed> {
  const logs: string[] = [];
  const program = runInThisContext(
    `(async (console, end) => { 'use strict'; try { ${wrapped(body)} } finally { end(); } })`,
  );
  let running = true;
  const value: unknown = await program(
    { log: (line: string) => running && logs.push(line) },
    () => (running = false),
  );
  return { value, logs };
}
