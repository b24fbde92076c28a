import { Minimatch } from 'minimatch';

/** Matches paths relative to the search root, with "/" between their parts on every system. */
export function searchGlob(pattern: string): (relativePath: string) => boolean {
  if (pattern.length < 1 || pattern.length > 512) throw new Error('A glob of 1–512 characters is required.');
  const negated = pattern.startsWith('!');
  const glob = negated ? pattern.slice(1) : pattern;
  if (glob === '') throw new Error('A nonempty glob is required after !.');
  const matcher = new Minimatch(glob.replace(/^\//, ''), {
    dot: true,
    noext: true,
    nocomment: true,
    nonegate: true,
    platform: 'linux',
    // Decided before the leading "/" is gone, which ties the pattern to the root.
    matchBase: !glob.includes('/'),
  });
  return (relativePath) => matcher.match(relativePath) !== negated;
}
