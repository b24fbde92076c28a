/*
 * Feeds a list of extreme values to the parsers of the product contract and of the desktop
 * records, and expects an orderly refusal. Three tests share the list: one walks the operations
 * table, one the exported parsers of six modules, and one replaces the fields of a valid task one
 * by one. They all go through `refusal`, which tells a deliberate error from a crash.
 */
import { expect, test } from 'vitest';
import * as attachments from '../records/attachments.ts';
import * as desktopRequests from '../records/desktop-requests.ts';
import * as harnessRequests from '../records/harness-requests.ts';
import * as modelProviders from '../records/model-providers.ts';
import * as previews from '../records/previews.ts';
import * as voice from '../records/voice.ts';
import { productOperations } from './operations/index.ts';
import { parseDesktopProductRequest } from './requests.ts';
import { parseTaskView } from './tasks/views.ts';
import { task } from './testing/samples.ts';

/**
 * Wraps the text 'x' 20,000 times, deep enough to threaten the call stack of a parser that
 * descends without a bound.
 */
const nested = (wrap: (inner: unknown) => unknown): unknown =>
  Array.from({ length: 20_000 }).reduce(wrap, 'x');
const holes: unknown[] = [];
// This is the greatest length an array can have. It holds no elements and costs little memory, but
// a parser that walks it before checking the length would be busy for a very long time.
holes.length = 2 ** 32 - 1;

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
  // The envelope is well formed and only the command inside is bad, so the bad value is tried one
  // level down as well.
  const request = { schemaVersion: 1, operation: 'tasks.execute', payload: { command: value } };
  expect(refusal(() => parseDesktopProductRequest(request))).not.toBeNull();
  for (const [name, { payload, value: answer }] of Object.entries(productOperations)) {
    // An explanation in plain words may be any text.
    const parsers = name === 'chat.approvalText' ? [payload] : [payload, answer];
    for (const parse of parsers)
      expect(
        refusal(() => parse(value)),
        name,
      ).not.toBeNull();
  }
});

test.each(hostile)('%s is refused as the record of every desktop channel', (_, value) => {
  const modules = [attachments, desktopRequests, harnessRequests, modelProviders, previews, voice];
  // Parsers are found by the prefix of their exported name, so a new `parse…` export in these
  // modules is tested without a change here.
  const parsers = modules
    .flatMap((module) => Object.entries<unknown>(module))
    .filter(([name]) => name.startsWith('parse'));
  // Without this, a filter that matched nothing would leave the loop empty and the test would
  // pass.
  expect(parsers.length).toBeGreaterThan(25);
  for (const [name, parse] of parsers) {
    const read = () => (parse as (value: unknown) => unknown)(value);
    // This parser answers bad input with null instead of throwing.
    if (name === 'parseHtmlPreviewMetrics') expect(read()).toBeNull();
    else expect(refusal(read), name).not.toBeNull();
  }
});

test.each(hostile)(
  '%s in any field of an answer is a refusal of the contract or a plain value',
  (_, value) => {
    // One field at a time is replaced while the others keep their sample values, so a refusal can
    // be traced to the field named by `key`.
    for (const key of Object.keys(task())) {
      const message = refusal(() => parseTaskView(task({ [key]: value })));
      // A text field may rightly accept the texts in the list; a value of any other type must have
      // been refused.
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
    // Stack overflows and invalid array lengths are `RangeError`s. They are also `Error`s, so the
    // check above would let them pass.
    expect(error).not.toBeInstanceOf(RangeError);
    const { message } = error as Error;
    // A message that repeated the megabytes it refused would fail here.
    expect(message.length).toBeLessThan(5000);
    return message;
  }
}
