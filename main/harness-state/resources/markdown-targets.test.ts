/*
 * Checks which Markdown targets name a local path and which are refused.
 */
import { expect, test } from 'vitest';
import { localMarkdownPath, relativeMarkdownPath } from './markdown-targets.ts';

test.each([
  ['./img/a.png#top', './img/a.png', true],
  ['img/a%20b.png', 'img/a b.png', true],
  ['notes.md:12:4', 'notes.md', false],
  ['sandbox:/mnt/data/chart.png', '/mnt/data/chart.png', false],
  ['sandbox:/C:/out/a.png', 'C:/out/a.png', false],
  ['file://localhost/tmp/a%20b.png', '/tmp/a b.png', false],
  ['C:\\out\\a.png', 'C:\\out\\a.png', false],
  ['%2Fetc/passwd', '/etc/passwd', false],
])('%s names %s', (target, place, isRelative) => {
  expect(localMarkdownPath(target)).toBe(place);
  // 'notes.md:12:4' counts as not relative: 'notes.md:' reads like a scheme before the line suffix
  // is cut.
  expect(relativeMarkdownPath(target)).toBe(isRelative ? place : null);
});

// 'a%00.png' and '%5C%5Cserver%5Ca.png' look harmless as written and fail only after
// percent-decoding, so the checks must run again on the decoded text.
test.each([
  '',
  ' a.png',
  '#intro',
  '?x',
  '%E0%A4',
  'a%00.png',
  '//server/a.png',
  '%5C%5Cserver%5Ca.png',
  'file://server/a.png',
  'sandbox://x/a.png',
  'sandbox:/a.png?x',
  'https://example.com/a.png',
  'mailto:a@example.com',
])('%j names nothing on this computer', (target) => {
  expect(localMarkdownPath(target)).toBeNull();
});
