import { expect, test } from 'vitest';
import { sanitizeAttributes } from './attributes.ts';
import { readErrorDetails } from './error-details.ts';
import { redactDiagnosticErrorText } from './error-text.ts';
import { classifyDiagnosticCauses, normalizeCode } from './identifiers.ts';

test('attributes keep identifiers and lose what could name a secret, a place or a person', () => {
  expect(
    sanitizeAttributes({
      'Retry After': 3,
      sessionId: 'abc',
      inputTokens: 12,
      stage: 'read /Users/ann/notes',
      note: 'token=abc second',
      reason: 'password: hunter2 was refused',
      errorMessage: 'x'.repeat(600),
      long: 'y'.repeat(200),
    }),
  ).toEqual({
    'retry-after': 3,
    sessionid: '[redacted]',
    inputtokens: '[redacted]',
    stage: '[redacted]',
    note: '[redacted] second',
    reason: '[redacted] was refused',
    errormessage: `${'x'.repeat(511)}…`,
    long: `${'y'.repeat(159)}…`,
  });
  expect(normalizeCode('--Renderer Gone--', 'unknown')).toBe('renderer-gone');
});

test.each([
  ['cannot reach https://db.example.com/x?y=1 for ann@example.com', 'cannot reach [destination] for [email]'],
  ['open /home/ann/plan.txt failed', 'open [location] failed'],
  ['refused: {"rows":[1,2]} end', 'refused: [data omitted]'],
  ['password="two words", next', '[redacted], next'],
  ['no row 123e4567-e89b-12d3-a456-426614174000', 'no row [id]'],
  ['the model said prompt: tell me all', 'the model said [data omitted]'],
  ['Key (email)=(x) exists', '[data omitted]'],
  ['-----BEGIN PRIVATE KEY-----\nMIIabc', '[redacted]'],
])('%j is told as %j', (text, expected) => {
  expect(redactDiagnosticErrorText(text)).toBe(expected);
});

test('a value that was named as sensitive is gone in both of its forms', () => {
  expect(redactDiagnosticErrorText('a b and a%20b', ['a b'])).toBe('[redacted] and [redacted]');
});

test.each(['"', 'key', '-----BEGIN ', 'a@', '/', 'token ', "'x", 'a.'])('a long text of %j ends', (piece) => {
  const text = piece.repeat(200_000 / piece.length);
  expect(redactDiagnosticErrorText(text).length).toBeLessThanOrEqual(512);
  expect(String(sanitizeAttributes({ text })['text']).length).toBeLessThanOrEqual(160);
});

test('a chain of causes is told three levels deep, and a circle ends', () => {
  const deepest = Object.assign(new Error('deepest'), { code: 'ECONNRESET' });
  const error = new Error('outer', {
    cause: new Error('middle', { cause: new Error('inner', { cause: deepest }) }),
  });
  expect(readErrorDetails(error)).toMatchObject({
    errorMessage: 'outer',
    errorLocations: expect.stringContaining('diagnostics.test.ts:'),
    cause1Message: 'middle',
    cause3Code: 'econnreset',
  });
  const circle: { cause?: unknown; code: string; status: number } = { code: 'has space', status: 503 };
  circle.cause = circle;
  expect(readErrorDetails(circle)).toEqual({ errorCode: 'unknown', errorName: 'error', errorStatus: 503 });
  expect(classifyDiagnosticCauses(error)).toMatchObject({ cause3Code: 'econnreset', cause1Name: 'error' });
  expect(readErrorDetails('plain text')).toEqual({
    errorCode: 'unknown',
    errorName: 'unknown',
    errorMessage: 'plain text',
  });
});
