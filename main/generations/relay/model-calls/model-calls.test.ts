/*
 * Checks the stream readers, the request body and the prompt cache tracker on small hand-made
 * inputs. The stream test cuts the same bytes into chunks of every size up to the full length,
 * while the table test sends a fixed opening prompt, then a changed one, and compares the
 * judgement. The clock is a plain variable, so idle time needs no waiting.
 */
import { expect, test } from 'vitest';
import { FrameReader } from './event-frames.ts';
import { PromptCacheTracker } from './prompt-cache.ts';
import { PromptCacheUsageReader } from './reply-usage.ts';
import { ModelRequestBody } from './request-body.ts';

const LINEAGE = 'f'.repeat(32);

test('frames and usage are read alike wherever the stream is split', () => {
  // The second frame opens with a newline right after the blank line that ended the first. It must
  // stay with its own frame and not count as another frame end.
  const frames = [
    'data: é\n\n',
    '\ndata: 二\r\n\r\n',
    'data: {"usage":{"prompt_tokens":7,"prompt_cache_hit_tokens":9}}\n\n',
  ];
  // In UTF-8 the two non-ASCII characters take two and three bytes, so small chunks cut through
  // them as well as through the line ends. The closing text has no blank line and must come from
  // `finish`.
  const bytes = Buffer.from(`${frames.join('')}rest`);
  for (let size = 1; size <= bytes.length; size++) {
    const [reader, usage] = [new FrameReader(), new PromptCacheUsageReader(true)];
    const read: string[] = [];
    for (let start = 0; start < bytes.length; start += size) {
      read.push(...reader.push(bytes.subarray(start, start + size)));
      usage.push(bytes.subarray(start, start + size));
    }
    expect([...read, reader.finish()]).toEqual([...frames, 'rest']);
    // The reply claims 9 cached tokens for a prompt of 7, so the count is capped at 7.
    expect(usage.finish()).toEqual({ promptTokens: 7, cachedTokens: 7 });
  }
});

test('a byte-order mark does not hide the model from its authorization', () => {
  expect(new ModelRequestBody(Buffer.from('\uFEFF{"model":"a"}')).model).toBe('a');
});

const system = { role: 'system', content: 'Rules' };
const user = { role: 'user', content: 'Question' };
const opening = { model: 'a', messages: [system, user], tools: ['read', 'edit'] };

// A row holds the change laid over the opening prompt, the circumstances, then the expected break,
// reasons and verdict. With 1000 tokens expected the bar is 800, so 700 cached tokens are a miss.
// The unknown event `junk` must vanish from the reasons.
test.each<[object, { events?: string; idle?: number; cached?: number }, string, string, string]>([
  [{ messages: [system, user, user] }, {}, 'none', '', 'hit'],
  [{}, { cached: 700 }, 'none', '', 'provider_miss'],
  [{}, { cached: 0, idle: 300 }, 'none', 'idle', 'expired'],
  [{ tools: ['read', 'write'] }, {}, 'tool:1', 'tools_changed', 'harness_break'],
  [
    { messages: [system, system, user] },
    { events: 'junk,date_changed' },
    'system:1',
    'system_changed,date_changed',
    'expected_break',
  ],
  [{ messages: [system] }, {}, 'message:1', 'history_changed', 'harness_break'],
  [{ model: 'b', thinking: true }, {}, 'model', 'model_changed,options_changed', 'expected_break'],
])(
  'a prompt changed by %j with %j',
  (change, { events, idle = 0, cached = 1000 }, breakAt, reasons, verdict) => {
    let now = 0;
    const tracker = new PromptCacheTracker(() => now);
    tracker
      .begin(ModelRequestBody.of(opening), LINEAGE)
      ?.finish({ promptTokens: 1000, cachedTokens: 0 }, null);
    // A reply that failed is no baseline.
    tracker.begin(ModelRequestBody.of({ ...opening, tools: [] }), LINEAGE)?.abandon();
    // The baseline finished at time 0, so the tracker sees exactly `idle` seconds.
    now = idle * 1000;
    const seen = tracker
      .begin(ModelRequestBody.of({ ...opening, ...change }), LINEAGE, events)
      ?.finish({ promptTokens: 1000, cachedTokens: cached }, null);
    expect([seen?.breakAt, seen?.reasons.join(), seen?.verdict]).toEqual([breakAt, reasons, verdict]);
  },
);
