/*
 * Runs meeting recording for the application and connects it to the session, the calendar, the
 * voice model and the follow-up. `start` builds the runtime in the background; `invoke` waits for
 * that attempt and then passes the call to the runtime's service, or fails when there is none.
 * Recording states, list changes and notices go out through listener sets that exist before the
 * runtime does, so others can subscribe early. `stop` waits for a running start before it takes
 * everything down.
 */
import { signedInScope } from '../cloud/session.ts';
import { scopesEqual } from '../contracts/cloud/local-data.ts';
import { classifyDiagnosticError } from '../contracts/diagnostics/identifiers.ts';
import type { MeetingNotice } from '../contracts/ipc/meeting-notice.ts';
import type { MeetingInvocation } from '../contracts/meetings/methods.ts';
import type { RecordingState } from '../contracts/meetings/records.ts';
import { ProductBoundaryError } from '../contracts/product/boundary-error.ts';
import { ListenerSet } from '../contracts/values/listeners.ts';
import type { MeetingDiagnostics } from '../meetings/diagnostics.ts';
import {
  runMeetingInvocation,
  startMeetingsRuntime,
  type MeetingsRuntime,
  type MeetingsRuntimeOptions,
} from '../meetings/runtime.ts';
import { sameMeetingScope, type MeetingsService } from '../meetings/service.ts';
import { createPackagedMicrophoneUsers } from '../meetings/watchers.ts';
import { systemClock } from '../support/clock.ts';
import { systemScheduler } from '../support/deadline.ts';
import { once } from '../support/once.ts';
import type { Platform } from '../../platform/ports.ts';
import type { ApplicationContext } from './context.ts';
import type { createMailCalendar } from './mail-calendar.ts';
import { createFollowUp } from './meeting-follow-up.ts';

/**
 * Derived from the function's signature, because its module does not export the type.
 */
type FollowUpNeeds = Parameters<typeof createFollowUp>[1];
type Needs = FollowUpNeeds['agents'] & { readonly mailCalendar: ReturnType<typeof createMailCalendar> };

export interface Meetings {
  readonly states: ListenerSet<RecordingState>;
  readonly listChanges: ListenerSet<void>;
  readonly notices: ListenerSet<MeetingNotice>;
  /** Null until it has started, and for good when its database cannot be opened. */
  readonly service: () => MeetingsService | null;
  invoke(invocation: MeetingInvocation): Promise<unknown>;
  start(): void;
  stop(): Promise<void>;
}

export function createMeetings(context: ApplicationContext, { mailCalendar, ...agents }: Needs): Meetings {
  const { cloud, options, record, voice } = context;
  const shell = options.meetings;
  const states = new ListenerSet<RecordingState>();
  const listChanges = new ListenerSet<void>();
  const notices = new ListenerSet<MeetingNotice>();
  const diagnostics: MeetingDiagnostics = {
    // What comes through here is a warning; a failed start is recorded directly, as an error.
    record: (code, attributes) =>
      record({ level: 'warning', component: 'meetings', code, ...(attributes && { attributes }) }),
  };
  let runtime: MeetingsRuntime | null = null;
  let starting: Promise<void> | undefined;
  let removers: (() => void)[] = [];
  // Looked up on each call, since `runtime` is set by the start and cleared by the stop. A value
  // captured here would stay null.
  const service = () => runtime?.service ?? null;
  const scope = () => cloud.localData.access?.scope ?? null;
  const followUp = createFollowUp(context, { agents, service, locale: shell.locale, diagnostics });
  const modelReady = async () => (await voice.model.status()).state === 'ready';

  async function start(): Promise<void> {
    runtime = await startMeetingsRuntime({
      ...shell,
      ...memberSettings(context),
      userDataPath: options.userDataPath,
      now: systemClock,
      scheduler: systemScheduler,
      diagnostics,
      scope,
      subscribeScope: (listener) => cloud.localData.subscribe(listener),
      upcomingEvents: (from, to) => mailCalendar.host.upcomingEvents(from, to),
      subscribeCalendarChanges: (listener) => mailCalendar.changes.add(listener),
      availability: {
        ...shell.permissions,
        modelReady,
        // The status is asked again after the download, so a download that ends without a usable
        // model gives false.
        ensureModel: () => voice.model.download().then(modelReady),
      },
      voiceController: voice.controller,
      microphoneUsers: microphoneUsers(shell.desktop),
      openExternal: options.openExternalUrl,
      // A finished transcript and a request for a summary take the same path.
      onTranscribed: (meeting) => followUp.followUp(meeting),
      startSummary: (meeting) => followUp.followUp(meeting),
      onNotice: (notice) => notices.notify(notice),
      onListChange: () => listChanges.notify(),
      onRecordingState(state) {
        shell.setTrayRecording(state);
        states.notify(state);
      },
    });
    // Remembers whose list was last announced, so that changes within one scope do not announce it
    // again. Starting from A, the changes A, A, B announce the list once, at B.
    let listed = scope();
    // Set up after the awaited start, so `service` already has an answer when one of these fires.
    // If the start fails, the array stays empty and `stop` has nothing to remove.
    removers = [
      followUp.watchSummaries(),
      followUp.retryWhenEngineReady(),
      cloud.localData.subscribe(() => {
        if (!scopesEqual(listed, scope())) listChanges.notify();
        listed = scope();
        // Done on each change of the local data, also when the scope is the same, because
        // follow-ups may have been left pending for other reasons.
        void followUp.retryPending();
      }),
    ];
    // Whoever asked while `service` still gave null learns here that the list can be read.
    listChanges.notify();
    void followUp.retryPending();
  }

  return {
    states,
    listChanges,
    notices,
    service,
    async invoke(invocation) {
      // Undefined before `start` is called, which passes at once. The catch in `start` keeps this
      // promise from rejecting, so a failed start shows up as a missing runtime on the next line.
      await starting;
      if (!runtime) throw new ProductBoundaryError('unavailable', 'Meeting recording is unavailable.');
      return runMeetingInvocation(runtime.service, invocation);
    },
    start() {
      // The rest of the product works without meetings.
      starting = start().catch((error: unknown) => {
        const attributes = { ...classifyDiagnosticError(error) };
        record({ level: 'error', component: 'meetings', code: 'meetings-start-failed', attributes });
      });
    },
    stop: once(async () => {
      // Without this wait, a stop during the start would find no runtime and leave running the one
      // that is about to appear.
      await starting;
      const stopping = runtime;
      // Cleared before the disposal, so that calls made meanwhile are refused and do not reach a
      // service that is closing.
      runtime = null;
      // The subscriptions go first, so that no late change sets off a retry during the disposal.
      for (const remove of removers) remove();
      await stopping?.dispose();
    }),
  };
}

/** The product reads and saves for the session's member, whom the local data follows a moment later. */
function memberSettings({
  cloud: { session },
  product,
}: ApplicationContext): Pick<MeetingsRuntimeOptions, 'loadSettings' | 'subscribeSettings'> {
  return {
    async loadSettings(scope) {
      const result = await product.loadSettings();
      // Read after the load and not before: if another member signed in meanwhile, the loaded
      // settings may not belong to `scope` and are refused.
      const member = signedInScope(session.snapshot);
      if (result.ok && sameMeetingScope(scope, member)) return result.value.meetings;
      throw new Error('The meeting settings could not be read.');
    },
    subscribeSettings: (listener) =>
      product.subscribeSettings(({ meetings: settings }) => {
        const scope = signedInScope(session.snapshot);
        // With nobody signed in there is no scope to attach the settings to, so the change is
        // dropped.
        if (scope) listener({ scope, settings });
      }),
  };
}

/** Only a packaged build has the helper that tells which apps hold the microphone. */
function microphoneUsers({ host, metrics, places }: Platform) {
  if (!host.packaged) return undefined;
  return createPackagedMicrophoneUsers({
    platform: host.system,
    resourcesPath: places.resources,
    executablePath: places.executable,
    // Processes come and go while the application runs, so the ids are collected on each call.
    ownPids: () => metrics.processes().map(({ pid }) => pid),
  });
}
