/*
 * Checks what an approval card promises the member: which permissions it offers, that hidden or
 * blank text is made visible, that cut or redacted content is announced, and that the heading is
 * translated. The text helpers are called directly, while the facts are rendered to static markup
 * and searched for a phrase. Requests come from the shared approval helper, and each case passes
 * just the fields that matter to it.
 */
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { fr } from '../../../i18n/fr/index.ts';
import { createTexts } from '../../../i18n/texts.ts';
import { approval } from '../testing/runtime.ts';
import { ApprovalFacts } from './approval-facts.tsx';
import { approvalHeading, offeredPermissions, revealHidden } from './approval-texts.ts';

// The browser row sets onceOnly and still expects allow_session, which fixes that a run is decided
// before onceOnly is looked at.
test.each([
  ['a card without a grant', { onceOnly: true }, ['allow_once']],
  ['a command', { onceOnly: true, alwaysAllow: 'command' }, ['allow_once', 'allow_always']],
  [
    'a guarded read',
    { onceOnly: false, alwaysAllow: 'file_read' },
    ['allow_once', 'allow_session', 'allow_always'],
  ],
  ['a permission of the engine', { approvalId: 'per_1', onceOnly: false }, ['allow_once', 'allow_session']],
  ['a browser run', { browserRun: true, onceOnly: true }, ['allow_run', 'allow_session']],
])('%s offers only what the runtime accepts for it', (_case, fields, offered) => {
  expect(offeredPermissions(approval(fields))).toEqual(offered);
});

// The title uses the row's index, as the texts themselves hold invisible characters and long
// blanks. In the first row each of the 60 repeats holds one line feed, so the marker counts 60 and
// leaves out the spaces and tabs.
test.each([
  [`echo ok${'\n \t'.repeat(60)}rm v`, 'echo ok\n[↵ × 60]\nrm v'],
  [`echo ok;${'\u00a0'.repeat(900)}rm v`, 'echo ok; [␣ × 900] rm v'],
  ['a\n\n    b', 'a\n\n    b'],
  ['rm v #\u202Ex\u3164\u2800', 'rm v #\\u{202e}x\\u{3164}\\u{2800}'],
])('nothing blank or invisible hides a part of an action (%#)', (text, shown) => {
  expect(revealHidden(text)).toBe(shown);
});

const shell = { type: 'shell', items: [{ command: 'echo', action: null, entries: [] }], truncated: true };

// The first row splits "rm" across two patterns, so it passes only if the pieces are joined with
// nothing between them.
test.each([
  [
    'a long command in one piece',
    { patterns: ['echo a; r', 'm work'], presentation: shell },
    'echo a; rm work',
  ],
  ['that a command is cut', { patterns: Array(64).fill('a'), presentation: shell }, 'Not all of this action'],
  [
    'that something is hidden',
    { patterns: ['rm [credential redacted]'] },
    'looks like a password or key is hidden',
  ],
  [
    'that a file is cut',
    { fileChange: { type: 'write', text: 'a', truncated: true } },
    'Not all of this action',
  ],
])('a card shows %s', (_case, fields, text) => {
  expect(renderToStaticMarkup(<ApprovalFacts approval={approval(fields)} />)).toContain(text);
});

test('a card about a call that the agent repeats asks in the member’s language', () => {
  // The label is English, so a heading that fell through to the tool's name would carry English
  // words into the French card.
  const repeated = approval({
    kind: 'tool',
    capabilityLabel: 'Continue a repeated action',
    display: { category: 'tool', toolName: 'doom_loop', connectorId: null },
  });
  expect(approvalHeading(repeated, createTexts('fr', fr).t)).toMatch(/répéter/);
});
