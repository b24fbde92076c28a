import path from 'node:path';
import process from 'node:process';

/**
 * Where the application's browsers keep the profiles of its own windows. Whoever writes there acts in those windows, so
 * agents' commands find nothing of it.
 */
export function browserFolders(temporary: string): string {
  return path.join(temporary, `ostrel-${process.getuid?.()}`);
}
