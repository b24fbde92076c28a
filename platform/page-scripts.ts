import { existsSync, readFileSync } from 'node:fs';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { sha256 } from '../main/support/digest.ts';

export interface PageScripts {
  readonly bootstrap: string;
  readonly shim: string;
}

const FOLDER = path.join(import.meta.dirname, 'page');
const CACHE = path.join(import.meta.dirname, '../node_modules/.cache/ostrel-page');

/** A packed build brings the scripts ready made beside its code; a checkout makes them from their sources. */
async function loadScript(name: string): Promise<string> {
  const made = path.join(FOLDER, `${name}.js`);
  return existsSync(made) ? readFileSync(made, 'utf8') : bundlePageScript(path.join(FOLDER, `${name}.ts`));
}

export async function loadPageScripts(): Promise<PageScripts> {
  const [bootstrap, shim] = await Promise.all([loadScript('bootstrap'), loadScript('shim')]);
  return { bootstrap, shim };
}

/** The script for embedded pages. */
export function loadGuestScript(): Promise<string> {
  return loadScript('guest');
}

/** Writes the layer's own scripts where a packed build looks for them: in `page` beside the main program. */
export async function buildPageScripts(outputFolder: string): Promise<void> {
  const scripts = { ...(await loadPageScripts()), guest: await loadGuestScript() };
  const folder = path.join(outputFolder, 'page');
  await mkdir(folder, { recursive: true });
  for (const [name, text] of Object.entries(scripts)) await writeFile(path.join(folder, `${name}.js`), text);
}

interface CachedScript {
  /** Every source file with its digest at that time. */
  readonly sources: readonly (readonly [file: string, digest: string])[];
  readonly text: string;
}

/** One classic script from an entry file and all that it imports. Served from the cache while no source has changed. */
export async function bundlePageScript(entry: string): Promise<string> {
  const cacheFile = path.join(CACHE, `${sha256(entry)}.json`);
  const cached = await readCache(cacheFile);
  if (cached !== null) return cached;
  const { rolldown } = await import('rolldown');
  const bundle = await rolldown({ input: entry, platform: 'browser', logLevel: 'warn' });
  try {
    // It travels to the browser with each window, and runs in each document.
    const { output } = await bundle.generate({ format: 'iife', minify: true });
    const [{ code, moduleIds }] = output;
    const files = [...moduleIds.filter((id) => path.isAbsolute(id)), import.meta.filename];
    const sources = await Promise.all(files.map(async (file) => [file, await digestOf(file)] as const));
    await mkdir(CACHE, { recursive: true });
    await writeFile(cacheFile, JSON.stringify({ sources, text: code } satisfies CachedScript));
    return code;
  } finally {
    await bundle.close();
  }
}

async function readCache(file: string): Promise<string | null> {
  try {
    const { sources, text } = JSON.parse(await readFile(file, 'utf8')) as CachedScript;
    const current = await Promise.all(sources.map(([source]) => digestOf(source)));
    return current.every((digest, index) => digest === sources[index]?.[1]) ? text : null;
  } catch {
    return null;
  }
}

async function digestOf(file: string): Promise<string> {
  return sha256(await readFile(file));
}
