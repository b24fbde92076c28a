/*
 * Checks the quota rules, the framed stream and the completion gate through their public
 * functions. The stream tests build frames by hand, join them into one run of bytes and cut it
 * again at a chosen size, so that frame borders and chunk borders fall apart. The helper unframe
 * turns a failure into a value, which lets a test compare what came out before the error as well
 * as the error itself.
 */
import { describe, expect, test } from 'vitest';
import { finishesResponse, QuotaCompletionGate } from './completion-gate.ts';
import { GroupWeeklyQuotaRuleSchema, WeeklyQuotaRulesSchema } from './quota.ts';
import { unframeQuotaStream } from './quota-stream.ts';

/**
 * Takes a single digit; two would make the last group of the UUID too long.
 */
const id = (digit: number) => `0190aaaa-bbbb-7ccc-8ddd-eeeeffff000${digit}`;
const encode = (text: string) => new TextEncoder().encode(text);

describe('weekly quota rules', () => {
  const rule = { scope: 'group', modelId: null, providerId: null, allowanceUsd: '25' };
  const PAIR = 'Model limits require both model and provider.';
  const SMALL = 'Use zero to block access, or an allowance above $0.10.';
  // Messages come in the order of the refinements, and a failed one does not stop the next: the
  // member_model row lacks a provider and allows just 0.05, so it gets both. A row with undefined
  // is expected to pass.
  test.each([
    [[rule, { ...rule, scope: 'member' }], undefined],
    [[{ ...rule, allowanceUsd: '0.11' }], undefined],
    [[{ ...rule, allowanceUsd: '0.000' }], undefined],
    [[rule, rule], ['Duplicate quota.']],
    [[{ ...rule, scope: 'member_model', modelId: id(1), allowanceUsd: '0.05' }], [PAIR, SMALL]],
    [[{ ...rule, providerId: id(1) }], [PAIR]],
    [[{ ...rule, allowanceUsd: '0.1' }], [SMALL]],
  ])('%j', (rules, messages) => {
    const issues = WeeklyQuotaRulesSchema.safeParse(rules).error?.issues;
    expect(issues?.map((issue) => issue.message)).toEqual(messages);
  });

  test('keep their checks when a group is named', () => {
    const named = { ...rule, groupId: id(1), groupName: 'Sales' };
    // The second value shows that the refinements survive the extension, the third that the object
    // stays strict.
    const results = [named, { ...named, allowanceUsd: '0.1' }, { ...named, extra: 1 }];
    expect(results.map((value) => GroupWeeklyQuotaRuleSchema.safeParse(value).success)).toEqual([
      true,
      false,
      false,
    ]);
  });
});

describe('a quota-framed response', () => {
  const quota = {
    schemaVersion: 1,
    organizationId: id(1),
    userId: id(2),
    policyRevision: 3,
    windowStart: '2026-03-02T00:00:00+01:00',
    resetsAt: '2026-03-09T00:00:00+01:00',
    meters: [],
  };
  // A number as payload announces that length but sends no bytes, which makes a frame that is cut
  // short or too large without building it.
  const frame = (kind: number, payload: string | number) => {
    const bytes = typeof payload === 'string' ? encode(payload) : new Uint8Array();
    const whole = new Uint8Array(5 + bytes.length);
    whole[0] = kind;
    new DataView(whole.buffer).setUint32(1, typeof payload === 'number' ? payload : bytes.length);
    whole.set(bytes, 5);
    return whole;
  };
  const snapshot = (change: object = {}) => frame(1, JSON.stringify({ ...quota, ...change }));
  const data = (text: string) => frame(0, text);

  // Runs the frames through unframeQuotaStream and reports the text chunks, the policy revisions
  // seen, the error message if one was thrown, and the state of the source.
  async function unframe(frames: Uint8Array[], { chunk = Infinity, type = 'text/event-stream' } = {}) {
    const wire = Uint8Array.from(frames.flatMap((bytes) => [...bytes]));
    let offset = 0;
    let isCancelled = false;
    const source = new ReadableStream<Uint8Array>({
      pull(controller) {
        // With an infinite chunk the first pull sends everything and the offset becomes Infinity,
        // so the next pull closes. An empty wire closes at once.
        if (offset >= wire.length) return controller.close();
        controller.enqueue(wire.slice(offset, offset + chunk));
        offset += chunk;
      },
      cancel() {
        isCancelled = true;
      },
    });
    const chunks: string[] = [];
    const revisions: number[] = [];
    let failure: string | undefined;
    try {
      const body = unframeQuotaStream(source, ({ policyRevision }) => revisions.push(policyRevision), type);
      for await (const bytes of body) chunks.push(new TextDecoder().decode(bytes));
    } catch (error) {
      failure = (error as Error).message;
    }
    return { chunks, revisions, failure, isCancelled, isLocked: source.locked };
  }

  // The text after [DONE] has no blank line of its own; the gate must hold it together with the
  // event that ended the response.
  const events = ['data: {"a":1}\n\n', ': ping\n\n', 'data: [DONE]\n\n', 'after'];
  // Reading 1 or 7 bytes at a time splits headers and payloads, yet the chunks stay the same
  // because the gate sees whole payloads. The empty data frame must add no chunk.
  test.each([Infinity, 1, 7])('gives the provider its own bytes back, read %d at a time', async (chunk) => {
    const frames = [snapshot(), data(''), data(events.join('')), snapshot({ policyRevision: 4 })];
    expect(await unframe(frames, { chunk })).toMatchObject({
      chunks: [events[0], events[1], `${events[2]}${events[3]}`],
      revisions: [3, 4],
      failure: undefined,
      isLocked: false,
    });
  });

  test('holds a body that is no event stream until it is accounted for', async () => {
    const frames = [snapshot(), data('{"a":'), data('1}')];
    const type = 'application/json';
    expect((await unframe([...frames, snapshot()], { type })).chunks).toEqual(['{"a":1}']);
    // Without the closing snapshot not one byte of the body may come out.
    expect(await unframe(frames, { type })).toMatchObject({ chunks: [], failure: 'incomplete_quota_stream' });
  });

  const SEQUENCE = 'invalid_quota_snapshot_sequence';
  const INCOMPLETE = 'incomplete_quota_stream';
  // The cut frame keeps its five header bytes and loses its payload. The earlier window starts at
  // 22:30Z against 23:00Z, while the one in another zone is the same instant. A frame at the limit
  // passes the length check and fails later, because its payload never comes.
  test.each([
    ['nothing between the snapshots', [snapshot(), snapshot()], undefined],
    ['an empty body', [], INCOMPLETE],
    ['an end inside a frame', [snapshot(), snapshot(), data('x').slice(0, 5)], INCOMPLETE],
    ['data before the first snapshot', [data('x')], SEQUENCE],
    ['data after the second one', [snapshot(), snapshot(), data('x')], SEQUENCE],
    ['a third snapshot', [snapshot(), snapshot(), snapshot()], SEQUENCE],
    ['an older policy', [snapshot(), snapshot({ policyRevision: 2 })], SEQUENCE],
    ['another member', [snapshot(), snapshot({ userId: id(3) })], SEQUENCE],
    ['an earlier window', [snapshot(), snapshot({ windowStart: '2026-03-01T23:30:00+01:00' })], SEQUENCE],
    [
      'the same window in another zone',
      [snapshot(), snapshot({ windowStart: '2026-03-01T23:00:00Z' })],
      undefined,
    ],
    ['an unknown frame', [frame(2, '')], 'invalid_quota_frame'],
    ['a frame announced too large', [frame(0, 1_048_577)], 'invalid_quota_frame'],
    ['a frame announced at the limit', [frame(0, 1_048_576)], INCOMPLETE],
  ])('with %s', async (_, frames, failure) => {
    expect((await unframe(frames)).failure).toBe(failure);
  });

  test('is cancelled when it breaks', async () => {
    // The first chunk of 8 bytes holds the whole 6-byte data frame, so the error comes while the
    // source still has bytes to give. Had the source closed already, cancelling would not reach
    // it.
    const frames = [data('x'), snapshot(), snapshot()];
    expect(await unframe(frames, { chunk: 8 })).toMatchObject({ isCancelled: true, isLocked: false });
  });
});

test('the gate tells events apart by any line ending and bounds what it holds', () => {
  const gate = new QuotaCompletionGate('Text/Event-Stream; charset=utf-8');
  // The second text ends the first event with its carriage return. The line feed that follows
  // belongs to that same line ending, so it ends nothing and opens the next chunk.
  const out = ['data: {}\r', '\n\r', '\ndata: {}\r\r'].flatMap((text) => gate.push(encode(text)));
  expect(out.map((bytes) => new TextDecoder().decode(bytes))).toEqual(['data: {}\r\n\r', '\ndata: {}\r\r']);

  // Without a content type everything is held. Exactly the limit fits, and one byte more throws.
  const holding = new QuotaCompletionGate(null);
  holding.push(new Uint8Array(33_554_432));
  expect(() => holding.push(new Uint8Array(1))).toThrow('quota_completion_buffer_exceeded');
});

// Data that is not a JSON object counts as an ending, so unknown forms are held back and not let
// through. Null fields and null entries do not count, and several data lines are joined before
// parsing.
test.each([
  ['event: message_stop', true],
  ['event: ping\ndata: {"type":"ping"}', false],
  [': comment', false],
  ['data', true],
  ['data: not json', true],
  ['data: []', true],
  ['data: {"type":"response.completed"}', true],
  ['data: {"error":null}', false],
  ['data: {"error":{}}', true],
  ['data: {"type":"message_delta","delta":{"stop_reason":"end_turn"}}', true],
  ['data: {"choices":[{"finish_reason":null}]}', false],
  ['data: {"choices":[null,{"finish_reason":"stop"}]}', true],
  ['data: {"candidates":\ndata: [{"finishReason":"STOP"}]}', true],
])('the event %j ends the response: %s', (event, expected) => {
  expect(finishesResponse(encode(`${event}\n\n`))).toBe(expected);
});
