/*
 * Keeps as data the traffic that crosses between the page and the main process, so that a test can
 * walk through it. CALLS maps the source text of a page call to the outcome expected for it, and
 * NEWS lists page methods that take a listener, each with its channel and a sample value. The
 * requests are built first as plain objects and turned into text where a call needs them, while
 * the values in NEWS stay real objects. Channel names come from the contract tables, so a renamed
 * channel is followed here without an edit. Nothing here runs a call or holds changing state.
 */
import * as tables from '../../contracts/ipc/channels.ts';

/**
 * Shortens the largest of the channel tables, which most rows of NEWS read. The rows for plans,
 * learning, the browser and the connectors take their channels from other exports, which is why
 * the whole module is imported as a namespace.
 */
const { DESKTOP_IPC_CHANNELS: DESKTOP } = tables;
/**
 * One id plays every role that needs one: organization, conversation, setup, server, task, project
 * and user. It has the form of a UUID, and as it holds only hex digits and hyphens it can stand
 * between single quotes in the call texts without escaping.
 */
const id = '8c0e2c6a-5a52-4f0c-9d1b-0d3d0b6f3f10';
/**
 * A fixed time in the form that Date.toISOString gives, so the values are the same on each run and
 * no clock is read. It also serves as the time of the mail change in NEWS.
 */
const enteredAt = '2026-01-01T00:00:00.000Z';
/**
 * Turns a value into text that can be put into a call, since JSON is also a valid JavaScript
 * expression. A property that is undefined would vanish from the text, so the requests below write
 * null where a field must be present but empty.
 */
const quoted = (value: unknown) => JSON.stringify(value);

/**
 * Already text, so it goes into a template without quotes around it: the call to run ends as
 * bounds: {"x":0,"y":0,"width":1,"height":1}. Three preview calls share it. One by one is a small
 * size that is still not empty.
 */
const bounds = quoted({ x: 0, y: 0, width: 1, height: 1 });
/**
 * Text like the bounds, used only by setView, which takes both.
 */
const view = quoted({ sequence: 1, visible: true, zoom: 'fit', pan: false, resetScroll: false });
/**
 * Stays an object, unlike its neighbours, because paging and uiState spread it into larger
 * requests. loadUiState needs nothing more, so its call quotes this object directly. A change here
 * reaches all four localChats calls.
 */
const organization = { schemaVersion: 1, organizationId: id };
/**
 * The part that both list requests share. It stays an object too, so that each request can add its
 * own fields before the whole is turned into text.
 */
const paging = { ...organization, query: '', limit: 10, lifecycle: 'active' };
/**
 * The null keeps beforeWorkspaceId in the text while naming no workspace to list before.
 */
const workspaces = quoted({ ...paging, beforeWorkspaceId: null });
/**
 * A request of scope 'general' belongs to no task and no workspace, so both ids are null. They are
 * written out because the text would otherwise lack the keys, and a missing key is not the same
 * request as a null one.
 */
const chats = quoted({
  ...paging,
  scope: 'general',
  taskId: null,
  workspaceHandleId: null,
  beforeSessionId: null,
});
/**
 * The smallest state that agrees with itself: the history is empty, so the index is -1, as 0 would
 * point at an entry that is not there. The null expectedRevision means that the request names no
 * earlier revision to replace.
 */
const uiState = quoted({
  ...organization,
  expectedRevision: null,
  value: {
    generalExpanded: true,
    selectedSessionId: null,
    navigationHistory: [],
    navigationIndex: -1,
    workspaces: [],
    sessions: [],
  },
});

/** What the page calls, and what it gets from the test's services, most of which fail. */
export const CALLS: Readonly<Record<string, string>> = {
  'desktop.getBootstrap()': 'ok',
  "desktop.saveLocalePreference('de')": 'internal-error',
  "desktop.savePalettePreference('dark')": 'internal-error',
  'desktop.loadAuthEmailPreference()': 'internal-error',
  "desktop.saveAuthEmailPreference('ann@example.org')": 'internal-error',
  "desktop.setWindowChromeAppearance('dark')": 'ok',
  "desktop.reportNavigation({ phase: 'requested', view: 'home' })": 'ok',
  "desktop.reportRendererError({ kind: 'uncaught', surface: 'app', errorName: 'Error', frames: [] })": 'ok',
  'desktop.cancelAuthRecovery()': 'ok',
  "desktop.product['product.capabilities']({})": 'ok',
  'desktop.missedCopyNotices()': 'ok',
  [`desktop.previews.run({ previewId: 'p', bounds: ${bounds} })`]: 'preview-unavailable',
  [`desktop.previews.setBounds({ previewSessionId: 'p', bounds: ${bounds} })`]: 'preview-unavailable',
  [`desktop.previews.setView({ previewSessionId: 'p', bounds: ${bounds}, view: ${view} })`]:
    'preview-unavailable',
  "desktop.previews.capture('p')": 'preview-unavailable',
  "desktop.previews.close('p')": 'preview-unavailable',
  "desktop.artifacts.prepare('attachment_000001')": 'preview-unavailable',
  "desktop.artifacts.read({ previewHandleId: 'a', offset: 0, length: 1 })": 'preview-unavailable',
  "desktop.artifacts.close('a')": 'preview-unavailable',
  "desktop.artifacts.openExternally('a')": 'preview-unavailable',
  "desktop.artifacts.revealInFolder('a')": 'preview-unavailable',
  "desktop.artifacts.saveText({ previewHandleId: 'a', expectedRevision: 'r', text: '' })":
    'preview-unavailable',
  'desktop.files.selectWorkspace()': 'internal-error',
  'desktop.files.selectAttachments()': 'internal-error',
  [`desktop.files.attach('${id}', [new File(['abc'], 'a.txt')])`]: 'ok',
  "desktop.files.openUrl({ url: 'https://example.org/' })": 'not-authorized',
  'desktop.engine.getStatus()': 'not-ready',
  'desktop.engine.recover()': 'ok',
  'desktop.engine.restart()': 'ok',
  "desktop.engine.openProviderAuthorization({ providerId: 'openai', authorizationUrl: 'https://x/' })":
    'internal-error',
  "desktop.harness['todos.get']({ schemaVersion: 1, sessionId: 's' })": 'harness-unavailable',
  [`desktop.localChats.listWorkspaces(${workspaces})`]: 'internal-error',
  [`desktop.localChats.listSessions(${chats})`]: 'internal-error',
  [`desktop.localChats.loadUiState(${quoted(organization)})`]: 'internal-error',
  [`desktop.localChats.saveUiState(${uiState})`]: 'internal-error',
  'desktop.permissions.get()': 'internal-error',
  'desktop.permissions.openAccessibilitySettings()': 'internal-error',
  'desktop.permissions.openScreenRecordingSettings()': 'internal-error',
  'desktop.permissions.openSystemAudioSettings()': 'internal-error',
  'desktop.permissions.openMicrophoneSettings()': 'internal-error',
  'desktop.permissions.requestMicrophone()': 'internal-error',
  'desktop.permissions.resetAgent()': 'internal-error',
  'desktop.voice.getStatus()': 'ok',
  "desktop.voice.transcribe({ requestId: 'v', pcmWav: new Uint8Array(1_000) })": 'ok',
  "desktop.voice.cancel('v')": 'ok',
  'desktop.voice.getModel()': 'ok',
  'desktop.voice.downloadModel()': 'ok',
  'desktop.voice.cancelModelDownload()': 'ok',
  'desktop.voice.removeModel()': 'ok',
  "desktop.plans.request({ action: 'load' })": 'ok',
  'desktop.mail.pickAttachments()': 'internal-error',
  [`desktop.learning.invoke({ kind: 'stop', organizationId: '${id}', conversationId: '${id}' })`]: 'ok',
  [`ostrelConnectorAuthentication.respond({ id: '${id}', choice: 'cancel' })`]: 'answered',
  [`ostrelLocalConnectorCredentials.respond({ id: '${id}', choice: 'cancel' })`]: 'answered',
  "ostrelLocalConnectorSetup.connect({ serviceAddress: 'https://x/', login: { kind: 'none' } })": 'answered',
  [`ostrelLocalConnectorSetup.test({ setupId: '${id}', dataSet: 'a' })`]: 'answered',
  [`ostrelLocalConnectorSetup.propose({ setupId: '${id}', name: 'a', description: '', dataSets: ['a'], tools: 'query' })`]:
    'answered',
  [`ostrelLocalConnectorSetup.updateTarget({ serverId: '${id}' })`]: 'answered',
  [`ostrelLocalConnectorSetup.update({ setupId: '${id}', serverId: '${id}', dataSets: ['a'] })`]: 'answered',
  [`ostrelLocalConnectorSetup.discard('${id}')`]: 'answered',
  [`ostrelLocalConnectorSetup.sharedLoginTarget({ serverId: '${id}' })`]: 'answered',
  [`ostrelLocalConnectorSetup.saveSharedLogin({ serverId: '${id}', login: { kind: 'bearer', token: 't' }, read: { tool: 'a', dataSet: null } })`]:
    'answered',
  "ostrelBrowser.request({ kind: 'state', sessionId: 's' })": 'answered',
  "ostrelBrowser.capturePreview('s', 't')": 'answered',
};

/**
 * Serves as the news of both the startup and the engine channel, and window.ts gives the same
 * object as the runtime snapshot of its harness. A change to a field therefore alters what a test
 * sees in all three places.
 */
export const ENGINE_STATUS = { schemaVersion: 1, phase: 'ready', sequence: 1, enteredAt };
/**
 * Spread into the news that is addressed to one user of one organization: task launches, project
 * copies and unlocked achievements. Both fields hold the same id, so a test that must tell user
 * from organization needs values of its own.
 */
const member = { organizationId: id, userId: id };
/** What the page can listen to: the method, its channel, and a value that it takes. */
export const NEWS: readonly (readonly [method: string, channel: string, value: unknown])[] = [
  ['desktop.onStartupChanged', DESKTOP.startupChanged, ENGINE_STATUS],
  ['desktop.onAuthRecoveryChanged', DESKTOP.authRecoveryChanged, true],
  ['desktop.previews.onChanged', DESKTOP.previewChanged, { schemaVersion: 1, phase: 'idle', sequence: 0 }],
  ['desktop.engine.onStatusChanged', DESKTOP.harnessStatusChanged, ENGINE_STATUS],
  [
    'desktop.engine.onEvent',
    DESKTOP.harnessEvent,
    { schemaVersion: 1, kind: 'session.deleted', sessionId: 's' },
  ],
  [
    'desktop.voice.onModelChanged',
    DESKTOP.voiceModelChanged,
    { revision: 1, state: 'ready', downloadedBytes: 1, totalBytes: 1, failure: 'none', inUse: false },
  ],
  [
    'desktop.onWorkspaceRecoveryChanged',
    DESKTOP.workspaceRecoveryChanged,
    { accountId: 'a', organizationId: 'o', operationId: id, workspaces: [] },
  ],
  [
    'desktop.onRuntimeChanged',
    DESKTOP.productRuntimeChanged,
    {
      appVersion: '1.0.0',
      platform: 'darwin',
      startupPhase: 'ready',
      cloud: 'online',
      cache: 'fresh',
      cacheGenerationId: null,
      cacheUpdatedAt: null,
      policy: 'active',
      harness: 'ready',
      schemaCompatible: true,
    },
  ],
  ['desktop.onAchievementsChanged', DESKTOP.productAchievementsChanged, []],
  ['desktop.onTaskLaunchNotice', DESKTOP.productTaskLaunchNotice, { ...member, taskId: id, stage: null }],
  ['desktop.onProjectMoveProgress', DESKTOP.productProjectMoveProgress, { moveId: id, copied: 1, total: 2 }],
  [
    'desktop.onProjectCopyNotice',
    DESKTOP.productProjectCopyNotice,
    { ...member, projectId: id, projectName: 'P', sideBySide: ['a'], notSent: [], failed: [] },
  ],
  [
    'desktop.onAchievementUnlocked',
    DESKTOP.productAchievementUnlocked,
    { ...member, achievementKeys: ['first'] },
  ],
  [
    'desktop.onUpdaterChanged',
    DESKTOP.productUpdaterChanged,
    {
      progressPercent: null,
      state: 'idle',
      currentVersion: '1.0.0',
      availableVersion: null,
      message: null,
      canInstall: false,
    },
  ],
  ['desktop.mail.onChanged', DESKTOP.mailCalendarChanged, { scope: 'mail', accountId: 'a', at: enteredAt }],
  ['desktop.mail.onOutboxFailed', DESKTOP.mailOutboxFailed, { subject: '', reason: 'blocked' }],
  ['desktop.meetings.onRecordingChanged', DESKTOP.meetingsRecordingChanged, { kind: 'idle' }],
  ['desktop.meetings.onListChanged', DESKTOP.meetingsListChanged, null],
  ['desktop.meetings.onNotice', DESKTOP.meetingsNotice, { kind: 'unavailable', reason: 'already_recording' }],
  [
    'desktop.plans.onChanged',
    tables.PLAN_PROVIDERS_IPC.changed,
    { providers: [], reconnect: null, limit: null },
  ],
  [
    'desktop.learning.onChanged',
    tables.LEARNING_GUIDE_CHANGED_CHANNEL,
    { organizationId: id, conversationId: id, running: false, messages: [], failure: null },
  ],
  ['ostrelBrowser.subscribe', tables.BROWSER_CHANNELS.changed, { sessionId: 's', mode: 'idle', tabs: [] }],
  [
    'ostrelConnectorAuthentication.subscribe',
    tables.CONNECTOR_AUTH_CHANNELS.changed,
    { revision: 9, prompt: null },
  ],
  [
    'ostrelLocalConnectorCredentials.subscribe',
    tables.LOCAL_CONNECTOR_CREDENTIAL_CHANNELS.changed,
    { revision: 9, prompt: null, notice: null },
  ],
];
