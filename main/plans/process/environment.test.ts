/*
 * Checks which variables a plan tool gets and where Git Bash is looked for; environment, platform
 * and file check can be passed in, so the Windows cases need no Windows.
 */
import { expect, test } from 'vitest';
import { planCliEnvironment } from './environment.ts';
import { findGitBash } from './git-bash.ts';

test('a tool gets the member’s proxy and its own folder, but none of their credentials', () => {
  const ambient = {
    Path: '/bin',
    https_proxy: 'proxy',
    OPENAI_API_KEY: 'key',
    CODEX_HOME: '/own',
    HOME: undefined,
  };
  expect(planCliEnvironment({ id: 'codex', configDirectory: '/config', ambient })).toStrictEqual({
    Path: '/bin',
    https_proxy: 'proxy',
    CODEX_HOME: '/config',
  });
});

test('on Windows only the system folders that PATH lacks are added', () => {
  // The empty entry between the semicolons is dropped, and System32 counts as present despite its
  // letter case and last backslash. An empty SystemRoot falls back to C:\Windows.
  const ambient = { Path: 'D:\\Tools;;C:\\WINDOWS\\System32\\', SystemRoot: '' };
  expect(
    planCliEnvironment({ id: 'claude-code', configDirectory: '', ambient, platform: 'win32' })['Path'],
  ).toBe('D:\\Tools;C:\\WINDOWS\\System32\\;C:\\Windows\\System32\\WindowsPowerShell\\v1.0');
});

// The first row passes over the System32 path although that file exists. The last finds nothing,
// as a usr entry is not followed and a relative path is refused.
test.each([
  [{ CLAUDE_CODE_GIT_BASH_PATH: 'C:\\Windows\\System32\\bash.exe', ProgramFiles: 'D:\\Tools' }, true],
  [{ Path: 'C:\\Other;D:\\Tools\\Git\\cmd\\' }, true],
  [{ Path: 'D:\\Tools\\Git\\mingw64\\bin' }, true],
  [{ Path: 'D:\\Tools\\Git\\usr', CLAUDE_CODE_GIT_BASH_PATH: 'bash.exe' }, false],
])('Git Bash is looked for with %j', async (ambient, isFound) => {
  const bash = 'D:\\Tools\\Git\\bin\\bash.exe';
  const files = [bash, 'C:\\Windows\\System32\\bash.exe', 'bash.exe'];
  expect(await findGitBash(ambient, async (file) => files.includes(file))).toBe(isFound ? bash : undefined);
});
