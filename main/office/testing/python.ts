import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { platform } from '../../../tooling/artifacts.ts';
import { buildOfficeArtifacts } from '../../../tooling/office-artifacts.ts';
import { SYSTEM_PYTHON } from '../../../tooling/system-packages.mjs';
import { ROOT } from '../../../tooling/tool.ts';
import { loadPythonRuntime } from '../../engine/artifacts/python.ts';
import { OFFICE_HELPER, OFFICE_SKILL_PACKAGES } from '../skill-packages.ts';

export const never = new AbortController().signal;

/** The development build's Python record and driver, in a folder of their own. */
export async function buildTestArtifacts() {
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'ostrel office-')));
  await buildOfficeArtifacts(folder);
  const [manifestsDirectory = '', artifactsDirectory = ''] = ['manifests', 'artifacts'].map((name) =>
    path.join(folder, name),
  );
  const runtime = await loadPythonRuntime(
    { platform: platform(), manifestsDirectory, artifactsDirectory },
    never,
  );
  if (!runtime) throw new Error("The system's Python lacks the Office packages.");
  const at = (name: string) => {
    mkdirSync(path.join(folder, name), { recursive: true });
    return path.join(folder, name);
  };
  return { folder, at, runtime, artifactsDirectory };
}

/** Runs code with the system's Python, which can import the launcher and the Excel stand-in. */
export function python(cwd: string, code: string, ...words: string[]): string {
  const sources = ['main/office/excel', 'standins/excel-server'];
  const env = { ...process.env, PYTHONPATH: sources.map((one) => path.join(ROOT, one)).join(':') };
  const run = spawnSync(SYSTEM_PYTHON, ['-B', '-c', code, ...words], {
    cwd,
    env,
    encoding: 'utf8',
    maxBuffer: 2 ** 28,
  });
  if (run.status !== 0) throw new Error(run.stderr);
  return run.stdout;
}

/** Runs a command of the helper, fed through standard input as the runtime's own zoom does. */
export function helper(cwd: string, ...words: string[]) {
  const loader = 'import sys; exec(sys.stdin.buffer.read())';
  const options = { cwd, input: OFFICE_HELPER, encoding: 'utf8' } as const;
  const run = spawnSync(SYSTEM_PYTHON, ['-I', '-B', '-c', loader, ...words], options);
  if (run.stdout === '') throw new Error(run.stderr);
  return { ...JSON.parse(run.stdout), status: run.status };
}

/** The code blocks of a skill's workflow, in their order: what agents are told to run is what the tests run. */
export function workflowBlocks(skill: string, language: string): string[] {
  const text = OFFICE_SKILL_PACKAGES.get(skill)?.files['references/workflow.md'] ?? '';
  return Array.from(
    text.matchAll(new RegExp(`^\`{3}${language}\n(.*?)^\`{3}`, 'gms')),
    ([, code = '']) => code,
  );
}
