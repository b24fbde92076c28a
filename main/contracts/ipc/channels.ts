/** Every channel between the product window and the main process. Both sides name channels only through these tables. */
export const DESKTOP_IPC_CHANNELS = Object.freeze({
  getBootstrap: 'ostrel:desktop:get-bootstrap',
  localePreferenceSave: 'ostrel:desktop:locale-preference-save',
  palettePreferenceSave: 'ostrel:desktop:palette-preference-save',
  authEmailPreferenceLoad: 'ostrel:desktop:auth-email-preference-load',
  authEmailPreferenceSave: 'ostrel:desktop:auth-email-preference-save',
  reportNavigation: 'ostrel:desktop:report-navigation',
  rendererMounted: 'ostrel:desktop:renderer-mounted',
  reportRendererError: 'ostrel:desktop:report-renderer-error',
  windowChromeAppearanceSet: 'ostrel:desktop:window-chrome-appearance-set',
  startupChanged: 'ostrel:desktop:startup-changed',
  previewRun: 'ostrel:preview:run',
  previewSetBounds: 'ostrel:preview:set-bounds',
  previewClose: 'ostrel:preview:close',
  previewSetView: 'ostrel:preview:view',
  previewCapture: 'ostrel:preview:capture',
  previewChanged: 'ostrel:preview:changed',
  artifactPreviewPrepare: 'ostrel:artifact-preview:prepare',
  artifactPreviewRead: 'ostrel:artifact-preview:read',
  artifactPreviewClose: 'ostrel:artifact-preview:close',
  artifactPreviewOpenExternal: 'ostrel:artifact-preview:open-external',
  artifactPreviewRevealInFolder: 'ostrel:artifact-preview:reveal-in-folder',
  artifactPreviewSaveText: 'ostrel:artifact-preview:save-text',
  providerOAuthOpenAuthorization: 'ostrel:provider-oauth:open-authorization',
  nativeWorkspaceSelect: 'ostrel:native:workspace-select',
  nativeAttachmentsSelect: 'ostrel:native:attachments-select',
  harnessGetStatus: 'ostrel:harness:get-status',
  harnessRecover: 'ostrel:harness:recover',
  harnessRestartEngine: 'ostrel:harness:restart-engine',
  harnessStatusChanged: 'ostrel:harness:status-changed',
  harnessRelayInvoke: 'ostrel:harness:relay-invoke',
  harnessEvent: 'ostrel:harness:event',
  harnessLocalWorkspaces: 'ostrel:harness:local-workspaces',
  harnessLocalSessions: 'ostrel:harness:local-sessions',
  harnessSessionUiStateLoad: 'ostrel:harness:session-ui-state-load',
  harnessSessionUiStateSave: 'ostrel:harness:session-ui-state-save',
  permissionsGet: 'ostrel:permissions:get',
  permissionsOpenAccessibilitySettings: 'ostrel:permissions:open-accessibility-settings',
  permissionsOpenScreenRecordingSettings: 'ostrel:permissions:open-screen-recording-settings',
  permissionsRequestMicrophone: 'ostrel:permissions:request-microphone',
  permissionsOpenSystemAudioSettings: 'ostrel:permissions:open-system-audio-settings',
  permissionsOpenMicrophoneSettings: 'ostrel:permissions:open-microphone-settings',
  permissionsResetAgent: 'ostrel:permissions:reset-agent',
  voiceModelStatus: 'ostrel:voice:model-status',
  voiceModelDownload: 'ostrel:voice:model-download',
  voiceModelCancel: 'ostrel:voice:model-cancel',
  voiceModelRemove: 'ostrel:voice:model-remove',
  voiceModelChanged: 'ostrel:voice:model-changed',
  voiceGetStatus: 'ostrel:voice:get-status',
  voiceTranscribe: 'ostrel:voice:transcribe',
  voiceCancel: 'ostrel:voice:cancel',
  productRequest: 'ostrel:product:request',
  authRecoveryChanged: 'ostrel:auth:recovery-changed',
  authRecoveryCancel: 'ostrel:auth:recovery-cancel',
  workspaceRecoveryChanged: 'ostrel:product:workspace-recovery',
  productRuntimeChanged: 'ostrel:product:runtime-changed',
  productAchievementsChanged: 'ostrel:product:achievements-changed',
  productTaskLaunchNotice: 'ostrel:product:task-launch-notice',
  productProjectMoveProgress: 'ostrel:product:project-move-progress',
  productProjectCopyNotice: 'ostrel:product:project-copy-notice',
  productMissedCopyNotices: 'ostrel:product:missed-copy-notices',
  productAchievementUnlocked: 'ostrel:product:achievement-unlocked',
  productUpdaterChanged: 'ostrel:product:updater-changed',
  mailCalendarChanged: 'ostrel:mail-calendar:changed',
  mailOutboxFailed: 'ostrel:mail-calendar:outbox-failed',
  mailPickAttachments: 'ostrel:mail-calendar:pick-attachments',
  meetingsRecordingChanged: 'ostrel:meetings:recording-changed',
  meetingsListChanged: 'ostrel:meetings:list-changed',
  meetingsNotice: 'ostrel:meetings:notice',
} as const);

/**
 * The payloads are read in connector-auth.ts. A snapshot holds a revision and at most one prompt,
 * and a response names that prompt by its id together with "authenticate", "check" or "cancel", so
 * an answer can be matched to the question it was given for.
 */
export const CONNECTOR_AUTH_CHANNELS = Object.freeze({
  snapshot: 'ostrel:connector-auth:snapshot',
  changed: 'ostrel:connector-auth:changed',
  respond: 'ostrel:connector-auth:respond',
} as const);

/**
 * The keys are the same three as in CONNECTOR_AUTH_CHANNELS, but the prefix and the payloads
 * differ: a response here is a cancel, a token, or a username with a password. Taking the wrong
 * table would still compile wherever a plain string is accepted, so check the import as well as
 * the key.
 */
export const LOCAL_CONNECTOR_CREDENTIAL_CHANNELS = Object.freeze({
  snapshot: 'ostrel:local-connector-credentials:snapshot',
  changed: 'ostrel:local-connector-credentials:changed',
  respond: 'ostrel:local-connector-credentials:respond',
} as const);

/**
 * LOCAL_CONNECTOR_SETUP_STEPS pairs each of these channels except discard with the schemas of its
 * request and its result. Discard has a request schema but no result schema, which is why it is
 * absent there. A new step that answers something needs a name here and an entry in that table.
 */
export const LOCAL_CONNECTOR_SETUP_CHANNELS = Object.freeze({
  connect: 'ostrel:local-connector-setup:connect',
  test: 'ostrel:local-connector-setup:test',
  propose: 'ostrel:local-connector-setup:propose',
  updateTarget: 'ostrel:local-connector-setup:update-target',
  update: 'ostrel:local-connector-setup:update',
  discard: 'ostrel:local-connector-setup:discard',
  sharedLoginTarget: 'ostrel:local-connector-setup:shared-login-target',
  saveSharedLogin: 'ostrel:local-connector-setup:save-shared-login',
} as const);

/**
 * Object.freeze keeps the table from being changed at run time, and "as const" keeps each literal
 * string in its type. The freeze is shallow, which is enough here because the values are strings.
 */
export const PLAN_PROVIDERS_IPC = Object.freeze({
  request: 'ostrel:plan-providers:request',
  changed: 'ostrel:plan-providers:changed',
} as const);

/**
 * One request channel carries all actions of BrowserUiRequestSchema, which tells them apart by
 * "kind"; a new action therefore becomes a new member of that union and needs no channel. Preview
 * stands apart with a schema of its own that takes just a session and a tab.
 */
export const BROWSER_CHANNELS = Object.freeze({
  request: 'ostrel:browser:request',
  preview: 'ostrel:browser:preview',
  changed: 'ostrel:browser:changed',
} as const);

/** The page's sound of a meeting: commands come, chunks and reports go. */
export const MEETING_CAPTURE_CHANNELS = Object.freeze({
  command: 'meetings:capture-command',
  chunk: 'meetings:capture-chunk',
  report: 'meetings:capture-report',
} as const);

/**
 * This name and the three below stand outside the tables, so code that walks the values of a table
 * does not meet them and has to name them one by one.
 */
export const HARNESS_FAILURE_DIAGNOSTIC_CHANNEL = 'ostrel:internal:harness-failure-diagnostic';
/**
 * The prefix "ostrel:native:" is also used by nativeWorkspaceSelect and nativeAttachmentsSelect in
 * DESKTOP_IPC_CHANNELS. Look in both places before adding a name under it, because nothing here
 * checks that names are unique.
 */
export const NATIVE_CHAT_CHANNEL = 'ostrel:native:chat-action';
/**
 * Kept apart from the changed channel below: the two strings share a prefix but are separate
 * names, so handling one does not cover the other.
 */
export const LEARNING_GUIDE_CHANNEL = 'ostrel:learning-guide:invoke';
/**
 * Follows the naming of the tables above, where the key for news of a change ends in "changed".
 */
export const LEARNING_GUIDE_CHANGED_CHANNEL = 'ostrel:learning-guide:changed';
