/*
 * Compares the script sandbox with two other interpreters on the same programs, and its start with
 * that of a bare Node process. Each program is the body of a function that returns one number,
 * which lets the results be checked against each other before anything is timed.
 */
import { execFile } from 'node:child_process';
import process from 'node:process';
import { promisify } from 'node:util';
import { getQuickJS } from 'quickjs-emscripten';
import Sval from 'sval';
import { ScriptRunner } from '../main/scripts/script-runner.ts';
import { builtRunnerPath } from '../main/scripts/testing/built-runner.ts';
import { execute } from '../main/tools/script-runner/run/executor.ts';
import type { Prepared, Row } from '../tooling/bench/row.ts';

/** Bodies of functions. */
const PROGRAMS = {
  'a numeric loop': `
    let sum = 0;
    for (let i = 0; i < 1000000; i++) sum = (sum + i * 3) % 1000003;
    return sum;`,
  'recursive calls': `
    function fib(n) { return n < 2 ? n : fib(n - 1) + fib(n - 2); }
    return fib(27);`,
  '50,000 records': `
    const records = [];
    for (let i = 0; i < 50000; i++) {
      records.push({ id: 'r' + i, team: 'team' + (i % 37), amount: (i * 7919) % 10007, open: i % 5 !== 0 });
    }
    const open = records.filter((record) => record.open).sort((a, b) => b.amount - a.amount);
    const teams = {};
    for (const record of open) {
      if (!teams[record.team]) teams[record.team] = [];
      teams[record.team].push(record);
    }
    const byId = {};
    for (const record of records) byId[record.id] = record;
    return Object.keys(teams).length + teams.team3[0].amount + byId.r777.amount + Object.keys(byId).length;`,
};

async function inSandbox(code: string): Promise<unknown> {
  // Ten minutes are far more than these programs should need, so the time limit does not decide
  // the result.
  const result = await execute({ code, limits: { timeoutMs: 600_000 } });
  if (!result.ok) throw new Error(result.error.message);
  return result.value;
}

function inSval(code: string): unknown {
  const interpreter = new Sval({ ecmaVer: 'latest', sandBox: true });
  // The body is wrapped in a function so that its `return` is valid, and the value leaves through
  // the interpreter's exports.
  interpreter.run(`exports.value = (function () { ${code} })();`);
  return interpreter.exports['value'];
}

/**
 * The module's own `evalCode` uses a new context for each call and gives back a plain value, so
 * nothing carries over between runs.
 */
const inQuickJs = async (code: string): Promise<unknown> =>
  (await getQuickJS()).evalCode(`(function () { ${code} })()`);

async function prepareProgram(code: string, other: (code: string) => unknown): Promise<Prepared> {
  // Strict comparison works because the programs return numbers; two equal objects would count as
  // different. It also runs both sides once, so loading the engines falls outside the measurement.
  if ((await inSandbox(code)) !== (await other(code))) throw new Error('The two interpreters disagree.');
  return { plain: () => other(code), ours: () => inSandbox(code) };
}

async function prepareStart(): Promise<Prepared> {
  // Waiting for the built runner here keeps the build out of the measured start.
  const runner = new ScriptRunner({ executablePath: process.execPath, workerPath: await builtRunnerPath() });
  return {
    // An empty program in an empty environment is the least a new Node process can cost.
    plain: () => promisify(execFile)(process.execPath, ['-e', '0'], { env: {} }),
    async ours() {
      const result = await runner.run(
        { code: '1+1', tools: [], limits: { timeoutMs: 60_000 } },
        new AbortController().signal,
      );
      // A failed script comes back as a result and not as an exception, so it has to be thrown
      // here or a failure would be timed as a fast run.
      if (!result.ok) throw new Error(result.error.message);
    },
  };
}

/**
 * Each of the three programs gives two rows, one for each rival, and the start adds a seventh.
 */
export const rows: readonly Row[] = [
  ...Object.entries(PROGRAMS).flatMap(([name, code]) => [
    { name: `script: ${name}, against sval`, limit: 1, prepare: () => prepareProgram(code, inSval) },
    { name: `script: ${name}, against QuickJS`, limit: 2, prepare: () => prepareProgram(code, inQuickJs) },
  ]),
  { name: 'script: running 1+1, against node -e 0', limit: 3, prepare: prepareStart },
];
