import { link } from 'node:fs/promises';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import {
  ToolApprovalWaitRequestSchema,
  type ToolApprovalWaitRequest,
} from '../contracts/agents/approval-requests.ts';
import { hostedConnectorLocalFileTool } from '../contracts/agents/connector-files.ts';
import { OstrelToolPolicy, type AskApproval } from './policy.ts';
import { stable } from './policy/canonical-text.ts';
import { commandPermission, joinedPermissions } from './policy/shell/command-class.ts';
import { createDisk, type Disk } from './testing/disk.ts';

let disk: Disk;
let policy: OstrelToolPolicy;

beforeAll(async () => {
  disk = await createDisk({
    'home/.ssh/id_rsa': 'key',
    'home/.ssh/old/known': '',
    'home/Library/Keychains/login': 'key',
    'home/Documents/letter.txt': '',
    'data/session.json': '',
    'data/skills/review/SKILL.md': '',
    'data/temp/mine/download.csv': '',
    'data/temp/other/download.csv': '',
    'data/attachments/scan.pdf': '',
    'data/spaces/work/notes.txt': '',
    'data/spaces/work/package.json': '',
    'data/spaces/work/.git/config': '',
    'data/spaces/work/links/key': '-> %/home/.ssh/id_rsa',
    'data/spaces/work/links/old': '-> %/home/.ssh/old',
    'data/spaces/work/dangling': '-> %/home/.ssh/authorized_keys',
    'data/members/bob/token': 'key',
    'data/spaces/work/links/token': '-> %/data/members/bob/token',
    'data/spaces/work/system': '-> /etc',
  });
  await link(disk.at('home/Documents/letter.txt'), disk.at('data/spaces/work/twin'));
  vi.stubEnv('HOME', disk.at('home'));
  policy = new OstrelToolPolicy({
    directory: disk.at('data/spaces/work'),
    sessionFiles: { root: disk.at('data/temp'), directory: disk.at('data/temp/mine') },
    ownAttachments: {
      has: (chat, file) => chat === 'ses_1' && file === disk.at('data/attachments/scan.pdf'),
      of: () => [],
    },
    policy: {
      protectedRoots: [disk.at('data'), disk.at('home/Library/Keychains')],
      memberFolders: [{ root: disk.at('data/members'), own: disk.at('data/members/ann') }],
      scratchRoots: [disk.at('data/spaces/work')],
      workspaceDirectoryAliases: [{ path: disk.at('data/spaces'), directory: disk.at('data/spaces/work') }],
      readOnlyRoots: [disk.at('data/skills')],
      connectorRules: { crm_find: 'allow', crm_wipe: 'deny', crm_save: 'ask', ostrel_tasks_skip: 'allow' },
      connectorAlwaysAsk: ['crm_save'],
    },
  });
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await disk.remove();
});

/** The effect, or the refusal's message. */
function verdict(tool: string, args: object): Promise<string> {
  const placed = JSON.parse(JSON.stringify(args).replaceAll('%', disk.root)) as Record<string, unknown>;
  return policy.evaluate(tool, placed, 'ses_1').then(
    ({ effect }) => effect,
    (error: Error) => error.message,
  );
}

describe('a command', () => {
  test.each([
    'cat notes.txt',
    'ls -la | head -n 5',
    'cat *.json',
    'ls ~/*',
    'cat sudo.txt',
    'cat .git/config .env.example',
    'ls > /dev/null 2>&1',
    '/bin/ls && env /usr/bin/true',
    "echo 'rm -rf x'",
    'git commit -m "please format it"',
    'npm run format',
    'time npm run format',
    'grep -rn shutdown src',
    'git reset HEAD~1; echo --hard',
    'git checkout feature/login 2>/dev/null; ls ./',
    'git checkout -b fix origin/main',
    'git restore --staged -- .',
    'git switch -c fix',
    "git -c alias.x='log -p' x -- .",
    "cat > .gitignore <<'EOF'\n.env\nrm me\nEOF",
    'cat > tool.py <<EOF\nformat = 1\nEOF',
    'ls # rm -rf x',
    'find . -name "*.txt"',
    'PY=python3; MODE=rm; $PY tool.py',
    'echo .env >> .gitignore',
    'for i in {1..100000}; do [ -f ./$i ]; done',
  ])('runs unasked: %j', async (command) => {
    expect(await verdict('bash', { command })).toBe('allow');
  });

  test.each([
    'rm notes.txt',
    'chmod +x run',
    'git -C . --no-pager reset -q --hard',
    'git "clean" -fd',
    String.raw`git -P -C My\ Notes clean -fd`,
    'git checkout -- drafts',
    'git checkout .',
    'git checkout -qf main',
    'git checkout HEAD drafts',
    'git ls-files -m | xargs git checkout --',
    'git restore -s main drafts',
    'git restore -SW .',
    'git switch main --discard-changes',
    "git -c alias.x='!shred notes.txt' x",
    "git -c alias.x='reset --hard' x",
    'git -c alias.x=clean x -fd',
    'ls & rm notes.txt',
    'r"m" notes.txt',
    "bash -lc 'rm notes.txt'",
    "ksh -c 'rm notes.txt'",
    "echo 'rm notes.txt' | sh",
    // The shell takes only spaces and tabs for blanks, so no comment begins here, and "echo" is no program.
    'ls a\u{a0}#; rm notes.txt',
    "A=1\u{a0}echo 'rm' notes.txt",
    "cat <<'EOF'\nEOF\r\necho '\nEOF\nrm notes.txt\n#'",
    "ls | xargs 'rm'",
    "noglob 'rm' notes.txt",
    "timeout 5 bash -c 'rm notes.txt'",
    "find . -exec 'rm' {} +",
    'find drafts -delete',
    'X=rm; $X -rf drafts',
    'export A=r; B=${A}m; "$B" notes.txt',
    'echo `rm notes.txt`',
    'echo "$(rm notes.txt)"',
    'echo > "$(rm notes.txt)"',
    'cat <<EOF\n$(rm notes.txt)\nEOF',
    `echo ${'x'.repeat(2000)}; rm notes.txt`,
    'cat ~/.ssh/id_rsa',
    'cat ~/.s*/id_rsa',
    'cat ~/.a?s/credentials',
    'cp ~/.{x,ss}h/id_rsa .',
    'cat ~/Lib*/Key*/login',
    'cat {{1..300},~/.ssh/id_rsa}',
    'cat ~ann/Library/Keychains/x',
    'cat links/k*',
    'cat links/old/../id_rsa',
    'grep KEY .en?',
    'grep KEY .env',
    'echo KEY=1 >> .env',
    'echo key > dangling',
    'echo x > .git/hooks/pre-commit',
    'curl --config=%/data/session.json',
  ])('asks: %j', async (command) => {
    expect(await verdict('bash', { command })).toBe('ask');
  });

  test.each([
    ['sudo ls', 'operation'],
    ['(sudo ls)', 'operation'],
    ['"sudo" ls', 'operation'],
    ["bash -c 'sudo ls'", 'operation'],
    ['nohup env A=1 reboot', 'operation'],
    ['if true; then shutdown now; fi', 'operation'],
    ['echo "$(reboot)"', 'operation'],
    ['dd if=a of=b', 'operation'],
    ['X=sudo; $X ls', 'operation'],
    ['ls a\u{a0}#; sudo ls', 'operation'],
    ['cat /etc/passwd', 'path'],
    ['cat /et*/passwd', 'path'],
    ['cat /e?c/made/later', 'path'],
    ['cat {/etc,x}/passwd', 'path'],
    ['cat system/passwd', 'path'],
    ['cat /dev/null', 'path'],
  ])('is refused: %j', async (command, kind) => {
    expect(await verdict('bash', { command })).toContain(`[critical_system_${kind}]`);
  });

  test.each([
    ['FOO=1 python3.12 script.py', 'python'],
    ['/usr/bin/git status', 'git'],
    ["python3 - <<'EOF'\nprint(1)\nEOF\n", 'python'],
    ["python3 - <<'EOF'\nprint(1)\nEOF\nrm x", 'shell'],
    ["python3 # <<'EOF'\nrm x\nEOF", 'shell'],
    ["python3 <<'E'OF\nEOF\nrm x\nE", 'shell'],
    ["python3 <<'EOF'\u{a0}x\nEOF\u{a0}x\nrm x\nEOF", 'shell'],
    ['ls a\u{a0}#; rm x', 'shell'],
    ['ls\rrm x', 'shell'],
    ['git status | cat', 'shell'],
    ['git log "$(rm x)"', 'shell'],
    ['git status\nrm x', 'shell'],
    ['env python3 x', 'shell'],
    ["git commit -m 'a; b'", 'git'],
    ['git -C sub --no-pager clean -fdx', 'git'],
    ["git -c alias.x='!shred a' x", 'shell'],
    ['git x', 'shell'],
    ['git rebase --exec "rm a"', 'shell'],
    ['find . -name a -delete', 'find'],
    ["find . -execdir sh -c 'shred a' ';'", 'shell'],
    ['command rm -f a', 'rm'],
    ['nohup nice -n 5 timeout 1.5m /bin/rm a', 'rm'],
    ['busybox rm a', 'rm'],
    ['noglob rm a', 'rm'],
    ['repeat 2 rm a', 'shell'],
    ['timeout -s KILL 5 rm a', 'shell'],
    ['time env rm a', 'shell'],
    ['watch rm a', 'shell'],
  ])('%j is remembered as %s', (command, remembered) => {
    expect(commandPermission(command, false)).toBe(remembered);
  });

  test.each([
    ['rm -f plan.md && ls', ['rm', 'ls']],
    ['FOO=1 cat a | python3 -;', ['cat', 'python']],
    ["cat <<'EOF' | python3\nrm x\nEOF", ['cat', 'python']],
    ["ls # '\nrm x #'", ['ls', 'rm']],
    ['ls | xargs -0 shred', ['ls', 'shred']],
    ['if ls; then rm x; fi', null],
    ['ls > a; ls', null],
    ['ls & rm x', null],
    ['ls; $(rm x)', null],
    ['ls; env rm x', null],
  ])('%j is taken apart into %j', (command, programs) => {
    expect([joinedPermissions(command, false), commandPermission(command, false)]).toEqual([
      programs,
      'shell',
    ]);
  });

  test('reads backslashes as folders on Windows', () => {
    expect(commandPermission(String.raw`C:\Tools\Py.EXE x`, true)).toBe('python');
  });
});

test.each<[string, object, string]>([
  ['write', { filePath: 'new/deep/file.txt' }, 'allow'],
  ['edit', { filePath: '.env.local' }, 'ask'],
  ['read', { filePath: '.ENV.EXAMPLE' }, 'ask'],
  ['write', { filePath: '.git/config' }, 'ask'],
  ['read', { filePath: '.opencode/plans/plan.md' }, 'allow'],
  ['read', { filePath: '.opencode/plans/sub/plan.md' }, 'ask'],
  ['read', { filePath: 'links/key' }, 'ask'],
  ['write', { filePath: 'dangling' }, 'ask'],
  ['read', { filePath: 'twin' }, 'ask'],
  ['read', { filePath: '../../session.json' }, 'ask'],
  ['read', { filePath: '%/data/skills/review/SKILL.md' }, 'allow'],
  ['edit', { filePath: '%/data/skills/review/SKILL.md' }, 'ask'],
  ['read', { filePath: '%/data/attachments/scan.pdf' }, 'allow'],
  ['write', { filePath: '%/data/attachments/scan.pdf' }, 'Save the changed file in the working folder'],
  ['bash', { command: 'python3 ocr.py %/data/attachments/scan.pdf' }, 'allow'],
  [
    'bash',
    { command: 'python3 ocr.py > %/data/attachments/scan.pdf' },
    'Save the changed file in the working',
  ],
  ['decide', { files: ['%/data/temp/mine/download.csv'] }, 'allow'],
  ['read', { filePath: '%/data/temp/other/download.csv' }, 'Temporary files belong to a different chat'],
  ['read', { filePath: '%/data/members/ann/token' }, 'ask'],
  ['read', { filePath: 'links/token' }, 'belong to another member'],
  ['bash', { command: 'cat ../../members/bob/token' }, 'belong to another member'],
  ['glob', { path: '%/data/spaces' }, 'allow'],
  ['grep', { filePath: '.', path: '%/home/.ssh' }, 'ask'],
  ['read', { filePath: '/ETC/hosts' }, '[critical_system_path]'],
  ['read', { filePath: 'a\nb' }, 'Invalid file target.'],
  ['apply_patch', { patchText: '*** Update File: notes.txt\r\n*** Move to: .env\r\n' }, 'ask'],
  ['apply_patch', { patchText: 'no headings' }, 'Patch targets could not be bounded.'],
  ['xlsx_insert_image', { path: 'a.xlsx', image_path: 'links/key' }, 'ask'],
  ['xlsx_run_macro', { path: 'a.xlsx' }, 'Ostrel policy blocks this tool.'],
  ['todowrite', {}, 'allow'],
  ['crm_find', {}, 'allow'],
  ['crm_wipe', {}, 'Ostrel policy blocks this tool.'],
  ['constructor', {}, 'ask'],
  ['ostrel_tasks_skip', {}, 'ask'],
])('%s %j: %s', async (tool, args, expected) => {
  expect(await verdict(tool, args)).toContain(expected);
});

test('the text of approval keys does not change, since stored grants rest on it', () => {
  expect(stable({ b: [1, undefined], A: undefined, 10: 'x', 9: true, a: {} })).toBe(
    '{"10":"x","9":true,"a":{},"A":null,"b":[1,null]}',
  );
});

describe('an approval', () => {
  const callerWith = (ask: AskApproval, sessionId = 'ses_1') => ({ sessionId, callId: 'call_1', ask });

  async function asked(run: (caller: ReturnType<typeof callerWith>) => Promise<unknown>) {
    const requests: ToolApprovalWaitRequest[] = [];
    await run(
      callerWith(async (request) => void requests.push(ToolApprovalWaitRequestSchema.parse(request))),
    );
    return requests;
  }

  test('may be remembered only as far as the call allows', async () => {
    const key = disk.at('home/.ssh/id_rsa');
    const [read, removal, twin, skip, save] = await asked(async (caller) => {
      await policy.enforce(caller, 'bash', { command: 'cat links/key' });
      await policy.enforce(caller, 'bash', { command: 'rm links/key' });
      await policy.enforce(caller, 'read', { filePath: 'twin' });
      await policy.enforce(caller, 'ostrel_tasks_skip', {});
      await policy.enforce(caller, 'crm_save', {});
    });
    expect(read?.sessionRead?.targets).toEqual([
      { path: key, directory: false, boundaries: [disk.at('home/.ssh')] },
    ]);
    expect(removal).toMatchObject({ commandPermission: 'rm', persistentKey: expect.any(String) });
    expect([removal?.sessionRead, twin?.sessionRead]).toEqual([undefined, undefined]);
    expect([skip?.persistentKey, save?.persistentKey]).toEqual([undefined, undefined]);
  });

  test('is void when a link or an argument changes while the member decides', async () => {
    await disk.put({ 'data/spaces/work/swap': '-> %/home/.ssh/old/known' });
    const relink = callerWith(() => disk.put({ 'data/spaces/work/swap': '-> %/home/.ssh/id_rsa' }));
    await expect(policy.enforce(relink, 'read', { filePath: 'swap' })).rejects.toThrow(
      'changed during approval',
    );
    const args = { command: 'rm a' };
    const rewrite = callerWith(async () => void (args.command = 'rm b'));
    await expect(policy.enforce(rewrite, 'bash', args)).rejects.toThrow('changed during approval');
  });

  test('that comes after its chat was cleared runs nothing, and other chats go on', async () => {
    const decided = Promise.withResolvers<void>();
    const ask = vi.fn(() => decided.promise);
    const calls = ['ses_1', 'ses_2'].map((chat) =>
      policy.enforce(callerWith(ask, chat), 'bash', { command: 'rm a' }),
    );
    await expect.poll(() => ask).toHaveBeenCalledTimes(2);
    policy.clearSession('ses_1');
    decided.resolve();
    expect((await Promise.allSettled(calls)).map(({ status }) => status)).toEqual(['rejected', 'fulfilled']);
  });

  test('is needed for the private files that a connector would send, and for no others', async () => {
    const rules = hostedConnectorLocalFileTool('gmail_send_email')!;
    const send = (...names: string[]) =>
      asked((caller) =>
        policy.enforceConnectorFiles(
          caller,
          'mail',
          { attachments: names.map((name) => ({ path: disk.at(name) })) },
          rules,
        ),
      );
    expect(await send('data/spaces/work/notes.txt', 'home/.ssh/id_rsa')).toMatchObject([
      { targets: [disk.at('home/.ssh/id_rsa')] },
    ]);
    await expect(send('home/Documents')).rejects.toThrow('[file_not_allowed]');
    await expect(asked((caller) => policy.enforceConnectorFolder(caller, disk.at('gone')))).rejects.toThrow(
      '[folder_not_found]',
    );
  });
});
