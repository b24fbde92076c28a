import { expect, test } from 'vitest';
import { approvalRecord } from '../../contracts/harness/approvals.ts';
import { findProhibitedContent } from '../../contracts/safety/prohibited-content.ts';
import { projectApprovalRequestDetails } from './details.ts';
import { filesystemApprovalRisk } from './path-risk.ts';

const DetailsSchema = approvalRecord.pick({
  kind: true,
  capabilityLabel: true,
  rationale: true,
  patterns: true,
  presentation: true,
  display: true,
  fileChange: true,
  risk: true,
});

/** Also checks that the card can reach the page: one that cannot could never be allowed. */
function card(toolName: string, args: object) {
  const metadata = { mcp: { toolName, arguments: args } };
  const details = DetailsSchema.parse(
    projectApprovalRequestDetails({ action: 'ostrel_action_once', patterns: [], metadata }),
  );
  expect(findProhibitedContent(details, 'renderer_ipc')).toEqual([]);
  return details;
}

function shell(command: string) {
  const { patterns, presentation } = card('bash', { command });
  if (presentation?.type !== 'shell') throw new Error('No shell presentation.');
  return { ...presentation, whole: patterns.join('') };
}

test.each([
  [
    'cd src && rm -rf build; git push origin main',
    ['-', 'delete_folder build', 'git_push remote:origin branch:main'],
  ],
  ['rm notes/report.txt', ['delete notes/report.txt']],
  ['FOO=1 sudo env -i LANG=C /usr/bin/cat ~/a.txt', ['read_file ~/a.txt']],
  ['ls | ls --color || echo "a; b"', ['list_files target:.', '-', 'display_message message:a; b']],
  ['mv a b c/', ['move from:a from:b to:c/']],
  ['chmod +x run.sh\nchmod 755 f', ['make_executable run.sh', 'change_permissions mode:755 f']],
  [
    'curl -o out.txt https://me:pw@example.com/?api_key=1',
    ['download url:https://example.com/?api_key=%5Bcredential+redacted%5D to:out.txt'],
  ],
  ['npm install kit; npm run build', ['install target:kit', '-']],
  ['echo key > ~/.ssh/authorized_keys & rm -rf x', ['-']],
  ['echo "$(rm -rf x)"; echo `rm x`; echo "open', ['-', '-', '-']],
  ["echo '$(a) > b'", ['display_message message:$(a) > b']],
])('%j is described', (command, described) => {
  const { items, truncated } = shell(command);
  const lines = items.map(({ action, entries }) =>
    [action ?? '-', ...entries.map(({ label, value }) => (label ? `${label}:${value}` : value))].join(' '),
  );
  expect([lines, truncated]).toEqual([described, false]);
});

test.each([
  ['behind 1,024 characters', `echo ${'padding '.repeat(3900)}; rm -rf / tmp`],
  ['behind 16 commands', `${'true; '.repeat(16)}rm -rf /`],
  ['behind 16 files', `rm ${'a '.repeat(16)}/`],
])('what hides %s can be read, and the card says that its summary is cut', (_, command) => {
  expect(shell(command)).toMatchObject({ whole: command, truncated: true });
});

test.each([
  [
    'API_TOKEN=abc run --password "p w" --token=x',
    'API_TOKEN=[credential redacted] run --password [credential redacted] --token=[credential redacted]',
  ],
  ['echo sk-abcdefgh1jklmnopqrstuvwx; rm -rf x', 'echo [credential redacted]; rm -rf x'],
  ['TOKEN="$(rm -rf x)"', 'TOKEN="$(rm -rf x)"'],
  ['rm -rf Bearer important-folder', 'rm -rf Bearer␣important-folder'],
  ['rm -rf token= v w', 'rm -rf token= v w'],
  ['cp token= v w', 'cp token= v w'],
  ['r"m" -rf -- --password "v" w', 'r"m" -rf -- --password "v" w'],
  ['MY_TOKEN=v; mv $MY_TOKEN w', 'MY_TOKEN=v; mv $MY_TOKEN w'],
  [
    'curl -H "Authorization: Bearer abcdefgh1jklmnop" x; rm x',
    'curl -H "Authorization: [credential redacted]" x; rm x',
  ],
  ['echo basic\nreboot', 'echo basic\nreboot'],
  ['rm \u202Etxt.a #\u200F b', String.raw`rm \u{202e}txt.a #\u{200f} b`],
  [
    'echo -----BEGIN PRIVATE KEY-----\nreboot\necho -----END PRIVATE KEY-----',
    'echo [credential redacted]\nreboot\necho -----END PRIVATE KEY-----',
  ],
])('redaction hides the secret of %j and nothing that runs', (command, whole) => {
  expect(shell(command).whole).toBe(whole);
});

test.each([
  [
    'high',
    [
      '~',
      '/Users/me',
      'C:\\Users',
      '//server/share',
      '~/.ssh/config',
      '/tmp/../etc',
      '/etc/**',
      'file:///Users/me/.env',
    ],
  ],
  ['medium', ['../notes', 'src/main.c', '/data/*.csv', '.env.example']],
  ['low', ['/Users/me/Documents', '//server/share/folder', '/etcetera']],
])('paths of %s risk', (risk, paths) => {
  expect(paths.map((path) => filesystemApprovalRisk([path]))).toEqual(paths.map(() => risk));
});

test.each([
  [
    'edit',
    { oldString: 'API_KEY=abc\n', newString: '', replaceAll: true },
    { before: 'API_KEY=[credential redacted]\n', after: '', everywhere: true, truncated: false },
  ],
  ['write', { content: '\nrm -rf -- --token v\n' }, { text: '\nrm -rf -- --token v\n', truncated: false }],
  ['write', { content: 'x'.repeat(30_001) }, { truncated: true }],
  ['apply_patch', { patchText: '*** Add File: a\n+rm token=v' }, { text: '*** Add File: a\n+rm token=v' }],
])('the card of %s shows what would be written (%#)', (tool, args, fileChange) => {
  expect(card(tool, { ...args, targets: ['/w/.env'] })).toMatchObject({ fileChange });
});

test('a patch that deletes says so, beside the right file', () => {
  const patchText = '*** Update File: a\n*** Update File: a\n*** Delete File: b\n*** Add File: c';
  const { capabilityLabel, presentation } = card('apply_patch', {
    patchText,
    targets: ['/w/a', '/w/b', '/w/c'],
  });
  expect(capabilityLabel).toBe('Change and delete files');
  expect(presentation).toMatchObject({
    details: [{}, {}, { label: 'Delete', value: 'b' }, { label: 'Create' }],
  });
});

test("a connector's arguments read like a message, without their secrets", () => {
  const details = card(`ostrel_${'ab'.repeat(16)}_send_email`, {
    link: 'https://example.com/back#access_token=1',
    apiKey: { nested: 'secret' },
    totalPrice: 12.5,
    subject: 'Hello',
    options: '{"host":"http://192.168.1.10/"}',
    to: ['a@example.com'],
  });
  expect(details).toMatchObject({
    capabilityLabel: 'Approve Send email',
    display: { category: 'connector', connectorId: 'abababab-abab-abab-abab-abababababab' },
    presentation: {
      truncated: false,
      details: [
        { type: 'list', label: 'To' },
        { label: 'Subject' },
        { label: 'API key', value: '[credential redacted]' },
        { value: 'https://example.com/back#access_token=%5Bcredential+redacted%5D' },
        { group: 'Options', label: 'Host', value: '[address redacted]' },
        { label: 'Total price', format: 'money' },
      ],
    },
  });
});

test.each([
  ['a long text', { body: 'x'.repeat(3000) }],
  ['a long list', { items: Array.from({ length: 17 }, () => 'x') }],
  ['a ninth column', { rows: Array.from({ length: 9 }, (_, index) => ({ [`c${index}`]: 1 })) }],
  ['a deep value', { a: { b: { c: { d: { e: 1 } } } } }],
  ['a 49th detail', Object.fromEntries(Array.from({ length: 49 }, (_, index) => [`k${index}`, 1]))],
])('%s marks the arguments as cut', (_, args) => {
  expect(card('mcp_tracker_create', args).presentation?.truncated).toBe(true);
});
