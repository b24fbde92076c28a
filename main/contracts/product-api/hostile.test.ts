/*
 * Feeds malformed, oversized and deeply nested values to the parsers of the product operations,
 * the desktop channels and the harness relay, and expects each to refuse them in a controlled way.
 * One table of values drives the four parameterized tests. They share the helper at the end, which
 * turns a throw into its message and an acceptance into null, so most checks only ask that the
 * result is not null.
 */
import { expect, test } from 'vitest';
import * as mail from '../mail/methods.ts';
import * as meetings from '../meetings/methods.ts';
import * as copies from '../workspaces/project-copy-notice.ts';
import * as attachments from '../ipc/attachments.ts';
import * as browser from '../ipc/browser.ts';
import * as connectorCredentials from '../ipc/connector-credentials.ts';
import * as connectorSetup from '../ipc/connector-setup.ts';
import * as desktopRequests from '../ipc/desktop-requests.ts';
import * as harnessRelay from '../ipc/harness-relay.ts';
import { HARNESS_RELAY_OPERATIONS } from '../ipc/harness-relay-operations.ts';
import * as harnessRequests from '../ipc/harness-requests.ts';
import * as learningGuide from '../ipc/learning-guide.ts';
import * as modelProviders from '../ipc/model-providers.ts';
import * as nativeChat from '../ipc/native-chat.ts';
import * as planProviders from '../ipc/plan-providers.ts';
import * as previews from '../ipc/previews.ts';
import * as taskLaunchNotice from '../ipc/task-launch-notice.ts';
import * as voice from '../ipc/voice.ts';
import * as windowReports from '../ipc/window-reports.ts';
import { productOperations } from './operations/index.ts';
import { parseDesktopProductRequest } from './requests.ts';
import { parseTaskView } from './tasks/views.ts';
import { task } from './testing/samples.ts';

/**
 * Wraps 'x' 20,000 times, so a parser that recurses without a depth limit runs out of stack.
 */
const nested = (wrap: (inner: unknown) => unknown): unknown =>
  Array.from({ length: 20_000 }).reduce(wrap, 'x');
const holes: unknown[] = [];
// This is the greatest length an array can have, set without storing an element. A parser that
// walked the list before checking its length would visit over four billion positions.
holes.length = 2 ** 32 - 1;

/** Plain words may be any text, and a service that has methods of its own leaves its answers to them. */
const OPEN_ANSWERS: ReadonlySet<string> = new Set([
  'chat.approvalText',
  'tasks.suggestTitle',
  'mailCalendar.invoke',
  'meetings.invoke',
]);

/** What only a hostile or broken sender would write. None of it is a valid record. */
const hostile: readonly [string, unknown][] = [
  ['lists in lists', nested((inner) => [inner])],
  ['records in records', nested((inner) => ({ inner }))],
  [
    'inherited names',
    JSON.parse('{"__proto__":{"ok":true},"constructor":1,"toString":1,"kind":"__proto__"}'),
  ],
  ['a text of megabytes', 'a@b.'.repeat(2 ** 20)],
  ['blanks of megabytes', ' '.repeat(2 ** 22)],
  ['half a character', '\ud800'],
  ['no number', NaN],
  ['the infinite', -Infinity],
  ['beyond the safe numbers', 2 ** 53],
  ['a list of holes', holes],
  ['a list without end', Array.from({ length: 300_000 }, () => null)],
  ['a map', new Map([['ok', true]])],
  ['a date', new Date(NaN)],
];

test.each(hostile)('%s is refused as the payload and as the answer of every operation', (_, value) => {
  const request = { schemaVersion: 1, operation: 'tasks.execute', payload: { command: value } };
  expect(refusal(() => parseDesktopProductRequest(request))).not.toBeNull();
  for (const [name, { payload, value: answer }] of Object.entries(productOperations)) {
    // For the open answers only the payload parser is tried; the other operations must refuse the
    // value on both sides.
    const parsers = OPEN_ANSWERS.has(name) ? [payload] : [payload, answer];
    for (const parse of parsers)
      expect(
        refusal(() => parse(value)),
        name,
      ).not.toBeNull();
  }
});

/**
 * Whole modules are listed, so a newly exported parser in one of them is tested without a change
 * here, while a new module has to be added by hand.
 */
const channelRecords = [
  attachments,
  browser,
  connectorCredentials,
  connectorSetup,
  copies,
  desktopRequests,
  harnessRelay,
  harnessRequests,
  learningGuide,
  mail,
  meetings,
  modelProviders,
  nativeChat,
  planProviders,
  previews,
  taskLaunchNotice,
  voice,
  windowReports,
];

type Parse = (value: unknown) => unknown;

/** A module's functions that parse, and the `parse` of its schemas. */
function parsersOf(module: object): readonly [string, Parse][] {
  // Selection goes by export name, and the prefix is tested first. A schema is wrapped in a
  // function so that parse is called on its own object and keeps its `this`.
  return Object.entries(module).flatMap(([name, found]: [string, unknown]): [string, Parse][] => {
    if (name.startsWith('parse')) return [[name, found as Parse]];
    if (!name.endsWith('Schema')) return [];
    return [[name, (value) => (found as { parse: Parse }).parse(value)]];
  });
}

test.each(hostile)('%s is refused as the record of every desktop channel', (_, value) => {
  const parsers = channelRecords.flatMap(parsersOf);
  // Guards against an empty success: if exports were renamed and no longer matched, the loop below
  // would pass after checking little or nothing.
  expect(parsers.length).toBeGreaterThan(60);
  for (const [name, parse] of parsers) {
    // This parser reports bad input by returning null instead of throwing.
    if (name === 'parseHtmlPreviewMetrics') expect(parse(value)).toBeNull();
    else
      expect(
        refusal(() => parse(value)),
        name,
      ).not.toBeNull();
  }
});

test.each(hostile)(
  '%s is refused as the request and as the answer of every harness operation',
  (_, value) => {
    for (const [name, { request, answer }] of Object.entries(HARNESS_RELAY_OPERATIONS)) {
      // A list of accounts is asked for without a word.
      if (name !== 'providers.list')
        expect(
          refusal(() => request(value)),
          name,
        ).not.toBeNull();
      expect(
        refusal(() => answer(value)),
        name,
      ).not.toBeNull();
    }
  },
);

test.each(hostile)(
  '%s in any field of an answer is a refusal of the contract or a plain value',
  (_, value) => {
    for (const key of Object.keys(task())) {
      // One field of a valid sample is replaced at a time. Half a character may pass as a plain
      // text, for example, but NaN or a map must be refused whichever field it lands in.
      const message = refusal(() => parseTaskView(task({ [key]: value })));
      if (message === null) expect(typeof value, key).toBe('string');
    }
  },
);

/** The short sentence with which `read` refuses, or null when it accepts; a crash of the parser fails the test. */
function refusal(read: () => unknown): string | null {
  try {
    read();
    return null;
  } catch (error) {
    expect(error).toBeInstanceOf(Error);
    // A stack overflow surfaces as a RangeError, so this tells a deliberate refusal from a parser
    // that ran out of stack.
    expect(error).not.toBeInstanceOf(RangeError);
    const { message } = error as Error;
    // Keeps a parser from echoing a value of megabytes in its message.
    expect(message.length).toBeLessThan(5000);
    return message;
  }
}
