/** A path with one of these in it needs approval wherever it lies. */
export const SENSITIVE_PARTS: ReadonlySet<string> = new Set([
  '.ssh',
  '.gnupg',
  '.aws',
  '.azure',
  '.kube',
  '.docker',
  '.opencode',
  '.npmrc',
  '.pypirc',
  '.netrc',
  '.codex',
  '.git-credentials',
  'opencode.json',
  'opencode.jsonc',
]);

export function pathComponents(path: string): string[] {
  return path.split(/[\\/]/);
}

export function isEnvironmentFile(name: string): boolean {
  return /^\.env(?:\..+)?$/is.test(name) && name !== '.env.example';
}

/** The beginnings of the path that end in a sensitive name. A write also counts ".git". */
export function sensitiveBoundaries(path: string, write: boolean): string[] {
  const components = pathComponents(path);
  return components.flatMap((component, index) => {
    const name = component.toLowerCase();
    const rest = components.slice(index + 1);
    const isPlanFile =
      name === '.opencode' && rest.length === 2 && rest[0] === 'plans' && rest[1]?.endsWith('.md');
    const isSensitive = (SENSITIVE_PARTS.has(name) && !isPlanFile) || (write && name === '.git');
    return isSensitive ? [path.slice(0, components.slice(0, index + 1).join('/').length)] : [];
  });
}
