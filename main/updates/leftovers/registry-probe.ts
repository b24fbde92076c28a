import { runWindowsPowerShell } from '../../support/windows-powershell.ts';

const REGISTRY_TIMEOUT_MS = 30_000;
const REGISTRY_HIVES = { HKCU: 'CurrentUser', HKLM: 'LocalMachine' } as const;
const REGISTRY_VIEWS = { 64: 'Registry64', 32: 'Registry32' } as const;
const REGISTRY_PATH = /^[\w .-]+(?:\\[\w .-]+)*$/;

// Walks by the names of the subkeys, because opening a key answers alike for "absent" and "not allowed".
const TEST_KEY = String.raw`function Test-OstrelKey($hive, $view, $path) {
  $key = [Microsoft.Win32.RegistryKey]::OpenBaseKey($hive, $view)
  try {
    foreach ($name in $path.Split('\')) {
      if ($key.GetSubKeyNames() -notcontains $name) { return 'absent' }
      $next = $key.OpenSubKey($name, $false)
      if ($null -eq $next) { throw 'unreadable' }
      $key.Dispose()
      $key = $next
    }
    return 'present'
  } finally { $key.Dispose() }
}`;

export interface RegistryQuery {
  readonly hive: keyof typeof REGISTRY_HIVES;
  readonly view: keyof typeof REGISTRY_VIEWS;
  readonly path: string;
}

/** For each query, whether its key exists. Rejects unless every answer is certain. */
export async function readWindowsRegistryKeys(
  queries: readonly RegistryQuery[],
  run = runWindowsPowerShell,
): Promise<readonly boolean[]> {
  return parseWindowsRegistryKeyAnswers(
    await run(windowsRegistryKeyScript(queries), REGISTRY_TIMEOUT_MS),
    queries.length,
  );
}

function windowsRegistryKeyScript(queries: readonly RegistryQuery[]): string {
  const lines = queries.map(({ hive, view, path }, index) => {
    if (!REGISTRY_PATH.test(path)) throw new Error('Invalid registry key path');
    return `'${index}=' + (Test-OstrelKey '${REGISTRY_HIVES[hive]}' '${REGISTRY_VIEWS[view]}' '${path}')`;
  });
  return ["$ErrorActionPreference = 'Stop'", TEST_KEY, ...lines, "'done'"].join('\n');
}

function parseWindowsRegistryKeyAnswers(output: string, count: number): readonly boolean[] {
  const lines = output.trim().split(/\r?\n/);
  const isAnswer = (line: string, index: number) => line === `${index}=present` || line === `${index}=absent`;
  if (lines.pop() !== 'done' || lines.length !== count || !lines.every(isAnswer)) {
    throw new Error('Unexpected registry answer');
  }
  return lines.map((line) => line.endsWith('present'));
}
