/*
 * Tests readers from several IPC contracts at the edges of what they accept. The constants hold
 * one valid record for each kind, and the tests spread such a record and change a field, so that a
 * refusal can be traced to that field. One table expects records back unchanged, the next expects
 * a certain error. The tests after them cover copied bytes, trimmed addresses and the limits of
 * previews.
 */
import { expect, test } from 'vitest';
import { parseNativeAttachmentSelections } from './attachments.ts';
import { parseAuthEmailPreference, parseSaveLocalePreferenceRequest } from './desktop-requests.ts';
import { parseBoundedNativeLabel, parseInteger, parseNativeMimeType, parseOpaqueId } from './fields.ts';
import { parseHarnessProviderAccounts } from './model-providers.ts';
import {
  MIN_HTML_PREVIEW_ZOOM,
  parseHtmlPreviewMetrics,
  parseHtmlPreviewView,
  parseReadArtifactPreviewChunkRequest,
  parseRunPreviewRequest,
  parseSaveArtifactTextRequest,
} from './previews.ts';
import { parseTranscribeLocalVoiceRequest } from './voice.ts';

/**
 * The smallest bounds that pass: one by one at the origin.
 */
const bounds = { x: 0, y: 0, width: 1, height: 1 };
const run = { schemaVersion: 1, previewId: 'preview', bounds };
/**
 * The length is the greatest allowed, as 262,145 fails below. The offset goes far beyond 32 bits
 * but is still a safe integer.
 */
const chunk = { schemaVersion: 1, previewHandleId: 'handle', offset: 2 ** 50, length: 262_144 };
const text = { schemaVersion: 1, previewHandleId: 'handle', expectedRevision: 'r', text: '' };
/**
 * 44 bytes is the least that passes; the table of bad records shows 43 being refused.
 */
const voice = { schemaVersion: 1, requestId: 'voice', pcmWav: new Uint8Array(44), language: 'auto' };
const file = {
  attachmentHandleId: 'a'.repeat(16),
  displayName: 'Plan.pdf',
  mimeType: 'application/pdf',
  byteSize: 0,
};
/**
 * Pads each index with `a` to 16 characters: 3 becomes fifteen times `a` and then `3`. The ids
 * must differ, because duplicates are refused and would hide the test of the count.
 */
const files = (count: number) =>
  Array.from({ length: count }, (_, index) => ({
    ...file,
    attachmentHandleId: `${index}`.padStart(16, 'a'),
  }));
const view = { sequence: 0, visible: true, zoom: MIN_HTML_PREVIEW_ZOOM, pan: false, resetScroll: false };
/**
 * The width sits exactly on the upper limit for measures.
 */
const metrics = { width: 32_768, height: 1, left: 0, top: 0, mode: 'fixed' };

test.each<[(value: unknown) => unknown, unknown]>([
  [parseRunPreviewRequest, run],
  [parseRunPreviewRequest, { ...run, previewSessionId: 'a._:-' }],
  [parseReadArtifactPreviewChunkRequest, chunk],
  [parseSaveArtifactTextRequest, text],
  [parseTranscribeLocalVoiceRequest, voice],
  [parseNativeAttachmentSelections, files(20)],
  [parseHtmlPreviewView, view],
  [parseHtmlPreviewMetrics, metrics],
  [parseAuthEmailPreference, null],
])('a valid record is rebuilt as it came: %#', (parse, value) => {
  // Compares by content, so a rebuilt object passes and identity is not asked for.
  expect(parse(value)).toEqual(value);
});

// Each row wraps its call in a function, since `toThrow` has to make the call itself to catch the
// error. `extra: undefined` shows that a key counts as a field even without a value.
test.each<[() => unknown, string]>([
  [() => parseRunPreviewRequest({ ...run, extra: undefined }), 'Unexpected field: extra'],
  [() => parseRunPreviewRequest({ ...run, schemaVersion: '1' }), 'Unsupported desktop IPC schema version'],
  [() => parseRunPreviewRequest({ ...run, previewSessionId: null }), 'previewSessionId is invalid'],
  [
    () => parseRunPreviewRequest({ ...run, bounds: { ...bounds, x: 1.5 } }),
    'bounds.x must be a safe integer',
  ],
  [
    () => parseRunPreviewRequest({ ...run, bounds: { ...bounds, width: 0 } }),
    'Preview bounds must be positive',
  ],
  [
    () => parseReadArtifactPreviewChunkRequest({ ...chunk, length: 262_145 }),
    'chunk length exceeds its bound',
  ],
  [() => parseSaveArtifactTextRequest({ ...text, text: 'a\0' }), 'artifact text is invalid'],
  [() => parseTranscribeLocalVoiceRequest({ ...voice, pcmWav: [0] }), 'must be a byte array'],
  [
    () => parseTranscribeLocalVoiceRequest({ ...voice, pcmWav: new Uint8Array(43) }),
    'exceeds its byte bound',
  ],
  [() => parseTranscribeLocalVoiceRequest({ ...voice, language: 'EN' }), 'voice language is invalid'],
  [() => parseNativeAttachmentSelections(files(21)), 'Native attachment selection is invalid'],
  [() => parseNativeAttachmentSelections([file, file]), 'contains duplicates'],
  [() => parseNativeAttachmentSelections([{ ...file, byteSize: 2 ** 30 + 1 }]), 'exceeds its byte bound'],
  [() => parseSaveLocalePreferenceRequest({ schemaVersion: 1, locale: null }), 'desktop locale is invalid'],
  [
    () => parseHarnessProviderAccounts([{ connected: true, label: '', providerId: 'openai' }]),
    'account is invalid',
  ],
  [() => parseBoundedNativeLabel('a\tb', 'x', 9), 'x is invalid'],
  [() => parseNativeMimeType('text/plain; charset=utf-8'), 'attachment MIME type is invalid'],
  [() => parseOpaqueId('a'.repeat(129), 'x'), 'x is invalid'],
  [() => parseInteger(2 ** 53, 'x'), 'x must be a safe integer'],
])('a bad record is refused: %#', (read, message) => {
  // Checks the name as well as part of the message, so the same words from another class of error
  // would fail.
  expect(read).toThrow(
    expect.objectContaining({ name: 'DesktopContractError', message: expect.stringContaining(message) }),
  );
});

test('the recording is copied, so that its sender cannot change it later', () => {
  const { pcmWav } = parseTranscribeLocalVoiceRequest(voice);
  // Has to come after the parsing. Had the reader kept the sender's array, `pcmWav[0]` would now
  // be 1. The write also stays in the shared `voice` for whatever runs later.
  voice.pcmWav[0] = 1;
  expect(pcmWav[0]).toBe(0);
});

test('a remembered address is kept without outer white space', () => {
  expect(parseAuthEmailPreference(' ann@example.org ')).toBe('ann@example.org');
  // A domain without a dot is refused.
  expect(() => parseAuthEmailPreference('ann@example')).toThrow('Invalid desktop email preference');
});

test('a preview is never shown from a view or measures that are not whole', () => {
  // One fault at a time: below the least zoom, just above 4, not a number, a negative sequence, a
  // `focus` that is no boolean, an unknown key.
  for (const bad of [
    { zoom: 0 },
    { zoom: 4.0001 },
    { zoom: NaN },
    { sequence: -1 },
    { focus: 1 },
    { extra: 1 },
  ]) {
    expect(() => parseHtmlPreviewView({ ...view, ...bad })).toThrow('Invalid preview view');
  }
  // Unlike a view, metrics with an unknown key are not refused: the key and the unknown
  // `mediaIssue` are dropped and the measures stand.
  expect(parseHtmlPreviewMetrics({ ...metrics, mediaIssue: 'other', extra: 1 })).toEqual(metrics);
  // 32,768.5 fails because it is above the limit, not because it is a fraction; 0.5 would pass.
  for (const bad of [{ width: 32_768.5 }, { mode: undefined }, { gutter: -1 }]) {
    expect(parseHtmlPreviewMetrics({ ...metrics, ...bad })).toBeNull();
  }
});
