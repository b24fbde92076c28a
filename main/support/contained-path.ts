import path from 'node:path';

type PathRules = Pick<typeof path, 'isAbsolute' | 'relative' | 'sep'>;

/** True when `target` lies below `folder`. On Windows the way to another drive is absolute, and lies outside too. */
export function isInside(folder: string, target: string, rules: PathRules = path): boolean {
  return isWithin(folder, target, rules) && rules.relative(folder, target) !== '';
}

/** True when `target` is `folder` itself or lies below it. */
export function isWithin(folder: string, target: string, rules: PathRules = path): boolean {
  const way = rules.relative(folder, target);
  return way !== '..' && !way.startsWith(`..${rules.sep}`) && !rules.isAbsolute(way);
}
