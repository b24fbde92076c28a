/*
 * Runs sample answers through the parsers that the window uses and checks what comes out. The
 * fixtures are values that their parsers accept; the first table expects them back with equal
 * content. The second table mostly spreads a fixture and changes one detail, so that a refusal
 * points at that detail. The last test covers two parsers that drop an unknown key instead of
 * refusing it. A change to a fixture therefore reaches accepted and refused cases alike.
 */
import { expect, test } from 'vitest';
import { parseArtifactPreviewHandle } from './artifact-preview.ts';
import { BrowserStateSchema } from './browser.ts';
import { parseLocalConnectorCredentialSnapshot } from './connector-credentials.ts';
import { parseDevicePermissions } from './device-permissions.ts';
import { parseLearningGuideSnapshot } from './learning-guide.ts';
import { parseMailAttachmentPaths } from './mail-attachments.ts';
import {
  parseMeetingCaptureChunk,
  parseMeetingCaptureCommand,
  parseMeetingCaptureReport,
} from './meeting-capture.ts';
import { parseMeetingNotice } from './meeting-notice.ts';
import { parsePlanProvidersView } from './plan-view.ts';
import { parsePreviewCapture, parsePreviewSnapshot } from './preview-snapshot.ts';
import { parseLocalVoiceRuntimeStatus } from './voice.ts';
import { parseVoiceModelSnapshot } from './voice-model.ts';

/**
 * The loose parameter type lets parsers of unrelated records share one table.
 */
type Read = (value: any) => unknown;
/**
 * The browser state comes as a schema rather than a function, so it is wrapped to fit the table.
 */
const parseBrowserState: Read = (value) => BrowserStateSchema.parse(value);
const uuid = '8c0e2c6a-5a52-4f0c-9d1b-0d3d0b6f3f10';

/**
 * The zoom sits on its upper limit: 4 passes, 4.0001 is refused.
 */
const preview = { schemaVersion: 1, phase: 'running', sequence: 3, zoomFactor: 4 };
const permissions = {
  schemaVersion: 1,
  platform: 'win32',
  microphone: 'granted',
  systemAudio: 'unknown',
  accessibility: 'not-needed',
  screenRecording: 'not-needed',
};
const voice = {
  schemaVersion: 1,
  modelId: 'whisper-large-v3-turbo-q5_0',
  runtimeVersion: 'whisper.cpp v1.8.6',
  ready: false,
  reasonCode: 'artifacts-unavailable',
};
/**
 * Downloaded may equal the total, even while paused: 5 of 5 passes, 6 of 5 is refused.
 */
const model = {
  revision: 1,
  state: 'paused',
  downloadedBytes: 5,
  totalBytes: 5,
  failure: 'none',
  inUse: false,
};

/**
 * One cell with one format, given as an index into the formats of the sheet. The sheet below has a
 * single format, so 0 is valid and row(1, 1) points past the end.
 */
const row = (number: number, format = 0) => ({ number, values: ['a'], formats: [format] });
/**
 * The merge touches the outer edge: column 50 with a span of 1 ends at column 50, while a span of
 * 2 would end at 51 and is refused.
 */
const merge = { column: 50, columnSpan: 1, row: 1_048_576, rowSpan: 1 };
/**
 * Rows 1 and 3 show that row numbers may skip; the same number twice is refused. The merge lies on
 * a row that is not listed, which is accepted too.
 */
const sheet = {
  name: 'CSV',
  columnWidths: [null, 12.5],
  formats: [{ bold: true, kind: 'text', numberFormat: null }],
  frozen: { columns: 0, rows: 1_048_576 },
  merges: [merge],
  rows: [row(1), row(3)],
  truncated: false,
};
const image = { kind: 'image', id: 'embedded_1', mimeType: 'image/png', byteSize: 1 };
const markdown = { kind: 'text', language: 'markdown', text: '# Plan', truncated: false };
const workbook = { kind: 'spreadsheet', sheets: [sheet], truncated: false };
/**
 * Name, type and size stay the same whatever the content is, so a workbook passes under a Markdown
 * name: the parser does not compare them.
 */
const handle = (content: object) => ({
  schemaVersion: 1,
  previewHandleId: 'artifact_1',
  displayName: 'Plan.md',
  mimeType: 'text/markdown',
  byteSize: 2 ** 30,
  content,
});

const tool = {
  revision: 0,
  id: 'codex',
  version: '2.1.0',
  state: 'ready',
  downloadedBytes: 0,
  totalBytes: 0,
  failure: 'none',
  inUse: false,
};
/**
 * Port 443 is written out on purpose: it is the default for https and passes, whereas 8443 is
 * refused.
 */
const auth = {
  revision: 0,
  id: 'codex',
  state: 'signing-in',
  method: 'none',
  plan: null,
  authorizationUrl: 'https://auth.openai.com:443/oauth',
  deviceCode: 'ABCD-1234',
  acceptsCode: false,
  failure: 'none',
};
const limit = { id: 'codex', window: 'weekly', usedPercent: 90, resetsAt: null, sequence: 1 };
/**
 * Each change is merged over its own fixture, so a case names just the field it breaks. Changing
 * only the tool id leaves the provider and the sign-in at "codex", and that mismatch is refused.
 */
const plans = (change: { tool?: object; auth?: object; limit?: object } = {}) => ({
  reconnect: null,
  limit: { ...limit, ...change.limit },
  providers: [
    { id: 'codex', permitted: true, tool: { ...tool, ...change.tool }, auth: { ...auth, ...change.auth } },
  ],
});
/**
 * Has no sleeping key, because an awake tab leaves it out: true is accepted, false is refused.
 */
const tab = { id: 't', url: 'https://example.org/', title: '', loading: false };
const browser = { sessionId: 's', mode: 'idle', tabs: [{ ...tab, sleeping: true }] };
const guide = { organizationId: uuid, conversationId: uuid, running: true, messages: [], failure: null };
const prompts = {
  revision: 0,
  prompt: null,
  notice: { id: uuid, kind: 'shared_login_rejected', name: 'ERP' },
};
const chunk = { meetingId: 'm', source: 'you', sequence: 0, pcm: new Uint8Array(64_000), level: 0.5 };
/**
 * The denied source is also listed as missing. Emptying missing alone, or waiting for a source
 * that is not missing, makes the report invalid.
 */
const started = { kind: 'started', meetingId: 'm', missing: ['you'], denied: ['you'], waiting: [] };

test.each<[Read, unknown]>([
  [parsePreviewSnapshot, preview],
  [parsePreviewCapture, null],
  [parsePreviewCapture, { jpegBase64: 'ab+/==' }],
  [parseDevicePermissions, permissions],
  [parseLocalVoiceRuntimeStatus, voice],
  [parseVoiceModelSnapshot, model],
  [parseArtifactPreviewHandle, handle(workbook)],
  [parseArtifactPreviewHandle, handle({ ...markdown, revision: 'r1' })],
  [parseArtifactPreviewHandle, handle({ ...markdown, embeddedMedia: [image] })],
  [parseArtifactPreviewHandle, handle({ kind: 'binary', media: 'pdf' })],
  [parseArtifactPreviewHandle, handle({ kind: 'document', paragraphs: [''], truncated: true })],
  [
    parseArtifactPreviewHandle,
    handle({ kind: 'presentation', slides: [{ number: 1, title: null, lines: [] }], truncated: false }),
  ],
  [parsePlanProvidersView, plans()],
  [parseBrowserState, browser],
  [parseLearningGuideSnapshot, guide],
  [parseLocalConnectorCredentialSnapshot, prompts],
  [parseMailAttachmentPaths, ['/home/ann/Plan.pdf', 'C:\\Plan.pdf']],
  [parseMeetingCaptureChunk, chunk],
  [parseMeetingCaptureReport, started],
  [parseMeetingNotice, { kind: 'unavailable', reason: 'already_recording' }],
])('the window takes a whole answer as it came: %#', (parse, value) => {
  // toEqual compares content, not identity, and ignores keys that are undefined, so a parser may
  // return a copy.
  expect(parse(value)).toEqual(value);
});

// The inner lists hold only the faulty part; map wraps it in an otherwise valid answer, and the
// annotated return type keeps each result a pair. Several cases sit just past a limit, such as a
// text of 524,289 characters, one more than 512 × 1024. The sign-in addresses differ from the
// accepted one in scheme, host, user part or port.
test.each<[Read, unknown]>([
  [parsePreviewSnapshot, { ...preview, zoomFactor: 4.0001 }],
  [parsePreviewCapture, { jpegBase64: 'ab===' }],
  [parsePreviewCapture, { jpegBase64: 'a'.repeat(700_001) }],
  [parseDevicePermissions, { ...permissions, platform: 'linux' }],
  [parseLocalVoiceRuntimeStatus, { ...voice, runtimeVersion: 'whisper.cpp v2.0.0' }],
  [parseVoiceModelSnapshot, { ...model, downloadedBytes: 6 }],
  ...[
    { ...sheet, rows: [row(3), row(3)] },
    { ...sheet, rows: [row(1, 1)] },
    { ...sheet, rows: [{ ...row(1), formats: [] }] },
    { ...sheet, merges: [{ ...merge, columnSpan: 2 }] },
    { ...sheet, formats: [] },
  ].map((bad): [Read, unknown] => [parseArtifactPreviewHandle, handle({ ...workbook, sheets: [bad] })]),
  ...[
    { ...workbook, sheets: [] },
    { ...markdown, language: 'json', revision: 'r1' },
    { ...markdown, truncated: true, revision: 'r1' },
    { ...markdown, language: 'plain', embeddedMedia: [image] },
    { ...markdown, embeddedMedia: [image, image] },
    { ...markdown, embeddedMedia: [{ ...image, mimeType: 'image/svg+xml' }] },
    { ...markdown, text: 'a'.repeat(524_289) },
    { kind: 'video' },
  ].map((content): [Read, unknown] => [parseArtifactPreviewHandle, handle(content)]),
  ...[
    { tool: { id: 'claude-code' } },
    { tool: { downloadedBytes: 1 } },
    { auth: { authorizationUrl: 'http://auth.openai.com/' } },
    { auth: { authorizationUrl: 'https://auth.openai.com.example.org/' } },
    { auth: { authorizationUrl: 'https://ann@auth.openai.com/' } },
    { auth: { authorizationUrl: 'https://auth.openai.com:8443/' } },
    { auth: { authorizationUrl: 'https://claude.ai/' } },
    { limit: { usedPercent: 99.5 } },
  ].map((change): [Read, unknown] => [parsePlanProvidersView, plans(change)]),
  [parsePlanProvidersView, { providers: [], limit: null }],
  [parseBrowserState, { ...browser, tabs: [{ ...tab, sleeping: false }] }],
  [parseLearningGuideSnapshot, { ...guide, conversationId: 'x' }],
  [parseLocalConnectorCredentialSnapshot, { ...prompts, notice: undefined }],
  [parseMailAttachmentPaths, ['Plan.pdf']],
  [parseMailAttachmentPaths, Array.from({ length: 26 }, () => '/a')],
  [parseMeetingCaptureChunk, { ...chunk, pcm: new Uint8Array(3) }],
  [parseMeetingCaptureReport, { ...started, waiting: ['meeting'] }],
  [parseMeetingCaptureReport, { ...started, missing: [] }],
  [parseMeetingCaptureCommand, { kind: 'start', meetingId: 'm' }],
  [parseMeetingNotice, { kind: 'failed', code: 'capture_failed', extra: 1 }],
])('the window refuses an answer that is not whole: %#', (parse, value) => {
  // The call is wrapped so that expect can catch the throw. Any error counts, so a new case should
  // start from an accepted fixture, or it may fail for another reason.
  expect(() => parse(value)).toThrow();
});

// Dropping unknown keys is particular to these parsers; a meeting notice with an extra key is
// refused above.
test('what a command or an agent’s plan says beyond its record is left behind', () => {
  expect(parseMeetingCaptureCommand({ kind: 'stop', meetingId: 'm', extra: 1 })).toEqual({
    kind: 'stop',
    meetingId: 'm',
  });
  expect(parsePlanProvidersView({ ...plans(), extra: 1 })).toEqual(plans());
});
