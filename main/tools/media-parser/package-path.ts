import path from 'node:path';
import { fileURLToPath } from 'node:url';

/** A folder of data inside a library, with the closing slash that the libraries expect. */
export function packageFolder(name: string, folder: string): string {
  const root = path.dirname(fileURLToPath(import.meta.resolve(`${name}/package.json`)));
  return `${path.join(root, folder)}/`;
}
