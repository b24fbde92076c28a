import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { replacePrivateFile } from '../../support/private-file.ts';

/** A copy of the public catalogue with the enabled providers only. Failing that, the engine reads the whole one. */
export async function runtimeModelCatalogPath(
  catalogPath: string,
  enabledProviders: readonly string[],
  runtimeDirectory: string,
  signal: AbortSignal,
): Promise<string> {
  try {
    const providers = Object.entries(JSON.parse(await readFile(catalogPath, { encoding: 'utf8', signal })));
    const enabled = Object.fromEntries(providers.filter(([id]) => enabledProviders.includes(id)));
    const file = path.join(runtimeDirectory, 'model-catalog', 'models.json');
    await replacePrivateFile(file, JSON.stringify(enabled), { signal });
    return file;
  } catch {
    signal.throwIfAborted();
    return catalogPath;
  }
}
