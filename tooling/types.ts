/*
 * Type-checks the tree with tsc and returns its complaints as text. The whole tree goes through
 * one build run; named folders go through a narrowed configuration per project, all run in
 * parallel. Their outputs are then merged and cut down to complaints located in those folders,
 * since imported files get checked too.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { sha256 } from '../main/support/digest.ts';
import { ROOT, runTool } from './tool.ts';

const PROJECTS = ['pure', 'main', 'bridge', 'renderer'];
const CACHE = path.join(ROOT, 'node_modules/.cache/tsc/folders');

interface Project {
  readonly include: readonly string[];
  readonly exclude?: readonly string[];
}

const within = (file: string, folder: string) => file === folder || file.startsWith(`${folder}/`);

/** The compiler's complaints about the whole tree, or about some folders. Empty when there are none. */
export async function checkTypes(folders: readonly string[]): Promise<string> {
  if (folders.length === 0 || folders.includes('.')) {
    const { code, output } = await runTool('typescript/bin/tsc', ['-b']);
    return code === 0 ? '' : output;
  }
  const outputs = await Promise.all(PROJECTS.map((name) => checkProjectPart(name, folders)));
  // Splits only before a line that starts unindented, so indented detail lines stay with their
  // complaint.
  const complaints = outputs
    .flatMap((output) => output.split(/\n(?=\S)/))
    .filter((complaint) => folders.some((folder) => complaint.startsWith(folder)));
  return [...new Set(complaints)].join('\n');
}

/** Compiles only these folders and what they import, with build information of their own. */
async function checkProjectPart(name: string, folders: readonly string[]): Promise<string> {
  const base = path.join(ROOT, `tsconfig.${name}.json`);
  const { include, exclude = [] } = JSON.parse(readFileSync(base, 'utf8')) as Project;
  // With root `main`, folder `main/support` yields itself; a folder that contains a root yields
  // that root.
  const parts = folders
    .filter((folder) => !exclude.some((left) => within(folder, left)))
    .flatMap((folder) =>
      include.flatMap((root) => (within(folder, root) ? [folder] : within(root, folder) ? [root] : [])),
    );
  if (parts.length === 0) return '';

  // Sorting gives the same folders in another order the same key, so their build information is
  // reused.
  const key = path.join(CACHE, `${name}-${sha256(parts.toSorted().join('\n')).slice(0, 16)}`);
  // Ambient declarations are imported by nobody, so a narrowed include must name them.
  const declarations = include.map((root) => `${root}/*.d.ts`);
  const configuration = {
    extends: base,
    include: [...parts, ...declarations].map((part) => path.join(ROOT, part)),
    compilerOptions: { tsBuildInfoFile: `${key}.tsbuildinfo`, rootDir: ROOT },
  };
  mkdirSync(CACHE, { recursive: true });
  writeFileSync(`${key}.json`, JSON.stringify(configuration));
  return (await runTool('typescript/bin/tsc', ['-p', `${key}.json`])).output;
}
