import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { approval } from '../testing/runtime.ts';
import { ApprovalFacts } from './approval-facts.tsx';
import { offeredPermissions } from './approval-texts.ts';

test.each([
  ['a policy card without a grant', {}, ['allow_once']],
  ['a command', { alwaysAllow: 'command', commandPermission: 'rm' }, ['allow_once', 'allow_always']],
  [
    'a read outside the folder',
    { alwaysAllow: 'read_scope' },
    ['allow_once', 'allow_session', 'allow_always'],
  ],
  ['a permission of the engine', { approvalId: 'per_1' }, ['allow_once', 'allow_session']],
  ['a single use', { approvalId: 'per_1', onceOnly: true }, ['allow_once']],
  ['a browser run', { browserRun: true, onceOnly: true }, ['allow_run', 'allow_session']],
])('%s offers only what the runtime accepts for it', (_case, fields, offered) => {
  expect(offeredPermissions(approval(fields))).toEqual(offered);
});

test('a card shows the end of a long command, and the characters that would hide part of it', () => {
  const start = `echo ${'a'.repeat(1019)}`;
  const card = approval({
    patterns: [start, '; rm -rf work #\u202Eslianbmuht'],
    presentation: { type: 'shell', items: [{ command: start, action: null, entries: [] }], truncated: true },
  });
  const shown = renderToStaticMarkup(<ApprovalFacts approval={card} />);
  expect(shown).toContain('; rm -rf work #\\u{202e}slianbmuht');
  expect(shown).toContain('Read it to its end');
});
