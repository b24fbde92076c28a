/*
 * Checks that an answer splits into the same thought and text wherever the stream cuts it.
 */
import { expect, test } from 'vitest';
import { ThoughtSeparator } from './thoughts.ts';

test.each([
  ['<think>\nBeans, <b>then.</think>\n\nBuy beans.', 'Beans, <b>then.', 'Buy beans.'],
  [' <think>\n\n</think>\n\nHello', '', 'Hello'],
  ['<think>Cut off </thi', 'Cut off </thi', ''],
  ['  <thinner> is no tag', '', '  <thinner> is no tag'],
  ['Write <think>a</think>', '', 'Write <think>a</think>'],
  ['<th', '', '<th'],
])('%j is taken apart, however it arrives', (answer, thought, text) => {
  // Size 1 spreads a tag over many pieces, size 3 cuts "<think>" after "<th", and the full length
  // delivers the answer at once.
  for (const size of [1, 3, answer.length]) {
    const separator = new ThoughtSeparator();
    const pieces = answer.match(new RegExp(`[^]{1,${size}}`, 'g'))!.map((piece) => separator.take(piece));
    pieces.push(separator.end());
    expect(pieces.map((piece) => piece.thought).join('')).toBe(thought);
    expect(pieces.map((piece) => piece.text).join('')).toBe(text);
  }
});
