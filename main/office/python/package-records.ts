import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { namesIn } from './files.ts';
import type { EnvironmentPaths } from './paths.ts';

const BYTECODE = /\/__pycache__\/([^/.]+)\.[^/]+\.pyc$/;

/** The path in a line of a package's RECORD, which is CSV. */
export function recordPath(line: string): string | undefined {
  if (!line.startsWith('"')) return line.split(',')[0] || undefined;
  return /^"((?:[^"]|"")*)"(?!")/.exec(line)?.[1]?.replaceAll('""', '"');
}

/** The packages that installed these files of the base, or undefined when one of the files has no owner. */
export async function owningPackages(
  { environment, sitePackages }: EnvironmentPaths,
  names: readonly string[],
): Promise<string[] | undefined> {
  const prefix = path.relative(environment, sitePackages).split(path.sep).join('/');
  const owners = new Map<string, string>();
  for (const { name, files } of await installedPackages(sitePackages))
    for (const file of files) owners.set(path.posix.join(prefix, file), name);
  const found = names.map((name) => owners.get(name.replace(BYTECODE, '/$1.py')));
  return found.every((owner) => owner !== undefined) ? [...new Set(found)].toSorted() : undefined;
}

/** The top-level folders and modules of these packages. */
export async function packageSources(sitePackages: string, packages: readonly string[]): Promise<string[]> {
  const tops = (await installedPackages(sitePackages))
    .filter(({ name }) => packages.includes(name))
    .flatMap(({ files }) => files.filter((file) => file.endsWith('.py')))
    .map((file) => file.split('/')[0] ?? '')
    .filter((top) => top !== '..');
  return [...new Set(tops)].toSorted().map((top) => path.join(sitePackages, top));
}

/** Whether the Office folder holds all of these packages. It does not hold pip, which comes with the environment. */
export async function canReinstall(office: string, packages: readonly string[]): Promise<boolean> {
  const normal = (name: string) => name.toLowerCase().replace(/[-_.]+/g, '-');
  const requirements = await readFile(path.join(office, 'requirements.txt'), 'utf8');
  const pinned = new Set(requirements.match(/^\w[\w.-]*/gm)?.map(normal));
  return packages.every((name) => pinned.has(normal(name)));
}

async function installedPackages(sitePackages: string) {
  const read = (name: string) => readFile(path.join(sitePackages, name), 'utf8').catch(() => '');
  const packages: { name: string; files: string[] }[] = [];
  for (const folder of (await namesIn(sitePackages)).filter((name) => name.endsWith('.dist-info'))) {
    const [metadata, record] = [`${folder}/METADATA`, `${folder}/RECORD`];
    const name = /^Name:[ \t]*(\S+)[ \t]*$/m.exec(await read(metadata))?.[1];
    if (name === undefined) continue;
    const listed = (await read(record)).split(/\r?\n/).flatMap((line) => recordPath(line) ?? []);
    packages.push({ name, files: [metadata, record, ...listed] });
  }
  return packages;
}
