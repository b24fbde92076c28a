/*
 * Drives a page that shows the state of the application and offers buttons to act on it. Snapshots
 * arrive both as the reply to a load and as a push on the changed channel, and either way they
 * pass the same schema check before they are drawn as cards and an event list. A click on an
 * action sends it over the bridge, reports the outcome in the notice line and loads again. The
 * `busy` flag and the last good snapshot, both held inside the installer, decide which action
 * buttons can be pressed.
 */
import './without-evaluation.ts';
import {
  RUNTIME_DIAGNOSTICS_ACTIONS,
  RUNTIME_DIAGNOSTICS_CHANNELS,
  RuntimeDiagnosticsSnapshotSchema,
  type RuntimeDiagnosticsAction,
  type RuntimeDiagnosticsActionResult,
  type RuntimeDiagnosticsEvent,
  type RuntimeDiagnosticsSnapshot,
} from '../main/contracts/diagnostics/runtime-diagnostics.ts';
import { isPlainRecord } from '../main/contracts/values/records.ts';

/** What the status line says while an action runs, and when it went well. */
const ACTION_TEXTS: Readonly<Record<RuntimeDiagnosticsAction, readonly [progress: string, done: string]>> = {
  'reload-interface': ['Reloading the interface…', 'Interface reloaded.'],
  'retry-runtime': ['Retrying the governed Runtime…', 'Runtime retry completed.'],
  'restart-opencode': ['Restarting the governed OpenCode generation…', 'OpenCode restarted.'],
  'open-log-folder': ['Opening the private log folder…', 'Log folder opened.'],
  'copy-support-report': ['Copying the sanitized support report…', 'Sanitized support report copied.'],
};

const MAX_BROKEN_TIME_LENGTH = 19;

function element(id: string): HTMLElement {
  const found = document.getElementById(id);
  if (!found) throw new Error(`Missing Runtime diagnostics element: ${id}`);
  return found;
}

function requiredButton(id: string): HTMLButtonElement {
  const found = element(id);
  if (!(found instanceof HTMLButtonElement)) throw new Error(`Missing Runtime diagnostics element: ${id}`);
  return found;
}

function show(id: string, text: string): void {
  element(id).textContent = text;
}

/**
 * `safeParse` reports a mismatch by leaving `data` undefined, so a bad value ends in the one plain
 * error below and nothing of it gets drawn.
 */
function parseRuntimeDiagnosticsSnapshot(value: unknown): RuntimeDiagnosticsSnapshot {
  const { data } = RuntimeDiagnosticsSnapshotSchema.safeParse(value);
  if (!data) throw new Error('Malformed Runtime diagnostics snapshot.');
  return data;
}

/**
 * Copies just the two checked fields, so anything else in the reply is dropped. A refused action,
 * with `ok` false, is still well formed and is returned; an error here means the reply itself
 * could not be read.
 */
function parseActionResult(value: unknown): RuntimeDiagnosticsActionResult {
  if (isPlainRecord(value)) {
    const { ok, code } = value;
    if (typeof ok === 'boolean' && typeof code === 'string') return Object.freeze({ ok, code });
  }
  throw new Error('Malformed Runtime diagnostics action result.');
}

/**
 * The `id` names two page elements: `value` goes into `id` and `detail` into `id-detail`. A new
 * card needs both in the page, or `show` throws.
 */
type Card = readonly [id: string, value: string, detail: string];

/**
 * `withReason('sequence 3', 'x')` gives `sequence 3 · reason x`; a null code leaves the text as it
 * is.
 */
const withReason = (text: string, code: string | null) => (code === null ? text : `${text} · reason ${code}`);

function describeRuntime({
  application,
  interfaceRecovery,
  startup,
  harness,
}: RuntimeDiagnosticsSnapshot): Card[] {
  const { architecture, packaged, platform, version } = application;
  return [
    [
      'application',
      `Ostrel ${version}`,
      `${platform} · ${architecture} · ${packaged ? 'packaged' : 'development'}`,
    ],
    ['startup', startup.phase, withReason(`sequence ${startup.sequence}`, startup.reasonCode)],
    [
      'interface-recovery',
      interfaceRecovery?.phase ?? 'not created',
      `Recovery attempts: ${interfaceRecovery?.attempts ?? 0}`,
    ],
    harness
      ? [
          'harness',
          harness.phase,
          withReason(
            `generation ${harness.generation} · CLI ${harness.cliVersion ?? 'unknown'} · SDK ${harness.sdkVersion ?? 'unknown'}`,
            harness.reasonCode,
          ),
        ]
      : ['harness', 'not created', 'The OpenCode owner has not been created yet.'],
  ];
}

function describeBridge({ bridge: state }: RuntimeDiagnosticsSnapshot): Card {
  if (!state) return ['bridge', 'not created', 'The browser bridge has not been created yet.'];
  // Pairings and resumes are added up for the page: 2 and 1 read as `3 pending handshake(s)`.
  const detail = [
    `${state.trustedBrowsers} trusted browser(s)`,
    `${state.authorizedSessions} authorized session(s)`,
    `${state.eventStreams} event stream(s)`,
    `${state.activeRequests} active request(s)`,
    `${state.pendingPairings + state.pendingResumes} pending handshake(s)`,
  ];
  // `started` is looked at first, so a started bridge reads `listening` whatever `enabled` says.
  // One that has not started reads `stopped` when enabled and `disabled` otherwise.
  return ['bridge', state.started ? 'listening' : state.enabled ? 'stopped' : 'disabled', detail.join(' · ')];
}

/**
 * A part that is absent from the snapshot still yields its card, with a placeholder. Leaving the
 * card out would keep the text of an earlier snapshot on the page.
 */
function describeMemberServices({ cloud, localData, updater }: RuntimeDiagnosticsSnapshot): Card[] {
  return [
    cloud
      ? [
          'cloud',
          cloud.phase,
          withReason(
            [
              cloud.authenticated ? 'authenticated' : 'not authenticated',
              cloud.organizationSelected ? 'organization selected' : 'no organization selected',
              `${cloud.organizationCount} available`,
            ].join(' · '),
            cloud.errorCode,
          ),
        ]
      : ['cloud', 'not created', 'The desktop session has not been created yet.'],
    localData
      ? [
          'local-data',
          localData.phase,
          withReason(
            localData.projectionReady ? 'agent-readable projection ready' : 'projection unavailable',
            localData.errorCode,
          ),
        ]
      : ['local-data', 'not created', 'The local data runtime has not been created yet.'],
    updater
      ? [
          'updater',
          updater.phase,
          withReason(
            `current ${updater.currentVersion}${updater.availableVersion === null ? '' : ` · available ${updater.availableVersion}`}`,
            updater.errorCode,
          ),
        ]
      : ['updater', 'not created', 'The update service has not been created yet.'],
  ];
}

function describeDiagnostics({ diagnosticUpload, interfaceHealth }: RuntimeDiagnosticsSnapshot): Card[] {
  const crash = interfaceHealth?.lastCrash;
  const lastCrash = crash ? ` · last crash ${crash.recordedAt} (${crash.reason}, ${crash.exitCode})` : '';
  return [
    interfaceHealth
      ? [
          'interface-health',
          interfaceHealth.phase,
          `${interfaceHealth.samples.length} resource samples · local crash capture ${interfaceHealth.crashDumpsEnabled ? 'enabled' : 'unavailable'}${lastCrash}`,
        ]
      : ['interface-health', 'unknown', 'Interface telemetry unavailable.'],
    diagnosticUpload
      ? [
          'diagnostic-upload',
          diagnosticUpload.lastOutcome,
          `${diagnosticUpload.queued} queued · ${diagnosticUpload.dropped} suppressed or evicted · sanitized errors only`,
        ]
      : ['diagnostic-upload', 'unavailable', 'Automatic diagnostic upload is unavailable in this session.'],
  ];
}

function renderSnapshot(snapshot: RuntimeDiagnosticsSnapshot): void {
  const cards = [
    ...describeRuntime(snapshot),
    describeBridge(snapshot),
    ...describeMemberServices(snapshot),
    ...describeDiagnostics(snapshot),
  ];
  for (const [id, value, detail] of cards) {
    show(id, value);
    show(`${id}-detail`, detail);
  }
  show('captured-at', `Captured ${snapshot.capturedAt}`);
  renderEvents(snapshot.recentEvents);
}

function renderEvents(events: readonly RuntimeDiagnosticsEvent[]): void {
  // `toReversed` makes a copy, so the last event of the snapshot becomes the top row while the
  // snapshot's own list keeps its order.
  const rows = events.toReversed().map(({ attributes, code, component, level, recordedAt }) => {
    const row = document.createElement('div');
    row.className = 'row';
    const description = attributes ? `${code} ${JSON.stringify(attributes)}` : code;
    row.append(...[timeOfDay(recordedAt), level, component, description].map(cell));
    // Index 1 is the level cell because of the order in the list above; if the cells are
    // reordered, this index must follow.
    row.children[1]?.classList.add('level', level);
    return row;
  });
  // `replaceChildren` removes the rows of the former snapshot, so repeated drawing does not pile
  // them up.
  if (rows.length > 0) return element('events').replaceChildren(...rows);
  const empty = document.createElement('p');
  empty.className = 'empty';
  empty.textContent = 'No operational events have been recorded.';
  element('events').replaceChildren(empty);
}

function cell(text: string): HTMLElement {
  const made = document.createElement('span');
  // `textContent` shows the event's text literally, so markup inside it is not interpreted.
  made.textContent = text;
  return made;
}

function timeOfDay(recordedAt: string): string {
  const time = new Date(recordedAt);
  // Text that cannot be read as a date is shown as it came, cut to 19 characters, instead of as
  // `Invalid Date`.
  if (Number.isNaN(time.getTime())) return recordedAt.slice(0, MAX_BROKEN_TIME_LENGTH);
  return time.toLocaleTimeString('en-GB');
}

function installRuntimeDiagnosticsConsole(): void {
  // Each action's name is also the id of its button. A missing button throws here, before a
  // listener is attached or a request is sent.
  const buttons = new Map(RUNTIME_DIAGNOSTICS_ACTIONS.map((action) => [action, requiredButton(action)]));
  const notice = (text: string) => show('notice', text);
  let busy = false;
  let latest: RuntimeDiagnosticsSnapshot | null = null;

  const syncActionAvailability = () => {
    const { reloadInterface, restartOpenCode, retryRuntime } = latest?.actions ?? {};
    // The snapshot can withhold just these three actions. The others have no entry, so `get` gives
    // undefined and `busy` alone disables their buttons.
    const unavailable: ReadonlyMap<RuntimeDiagnosticsAction, boolean> = new Map([
      ['reload-interface', reloadInterface !== true],
      ['retry-runtime', retryRuntime !== true],
      ['restart-opencode', restartOpenCode !== true],
    ]);
    for (const [action, button] of buttons) {
      // Until a first snapshot has arrived, nothing is withheld. If loading fails, the reload
      // button can therefore still be pressed.
      button.disabled = busy || (latest !== null && unavailable.get(action) === true);
    }
  };
  const showSnapshot = (value: unknown) => {
    const snapshot = parseRuntimeDiagnosticsSnapshot(value);
    renderSnapshot(snapshot);
    // Set after drawing, so a value that fails the check leaves the former snapshot in charge of
    // the buttons.
    latest = snapshot;
    // During an action the buttons are already disabled; the `finally` in `run` then applies the
    // newest snapshot.
    if (!busy) syncActionAvailability();
  };
  // Turns a failed request or a malformed reply into a notice and `false`, so callers can start it
  // without handling a rejection.
  const load = async () => {
    try {
      showSnapshot(await bridge.ask(RUNTIME_DIAGNOSTICS_CHANNELS.load));
      return true;
    } catch {
      notice('Runtime diagnostics are unavailable. Reopen this window to retry.');
      return false;
    }
  };
  const run = async (action: RuntimeDiagnosticsAction) => {
    if (busy) return;
    // Set before the first `await`, so a second click finds it true and is dropped; two actions
    // cannot overlap.
    busy = true;
    syncActionAvailability();
    const [progress, done] = ACTION_TEXTS[action];
    notice(progress);
    try {
      const { code, ok } = parseActionResult(await bridge.ask(RUNTIME_DIAGNOSTICS_CHANNELS.action, action));
      notice(ok ? done : `Action failed: ${code}`);
      // Runs while `busy` still holds, so the buttons come back with fresh availability. The
      // outcome notice stays unless this load fails and replaces it.
      await load();
    } catch {
      notice('The diagnostic action could not be completed.');
    } finally {
      busy = false;
      syncActionAvailability();
    }
  };

  for (const [action, button] of buttons) button.addEventListener('click', () => void run(action));
  const refresh = async () => {
    notice('Refreshing…');
    if (await load()) notice('Diagnostics refreshed.');
  };
  requiredButton('refresh').addEventListener('click', () => void refresh());
  // Listening starts before the first load, so a change during that load is heard. A push that
  // fails the check leaves the cards and `latest` untouched.
  const stopHearing = bridge.hear(RUNTIME_DIAGNOSTICS_CHANNELS.changed, (value) => {
    try {
      showSnapshot(value);
    } catch {
      notice('A malformed diagnostics update was ignored.');
    }
  });
  addEventListener('unload', stopHearing, { once: true });
  void load();
}

// While the document is loading, the elements that the installer looks up may not exist yet, and a
// missing one makes it throw.
if (document.readyState === 'loading') {
  addEventListener('DOMContentLoaded', installRuntimeDiagnosticsConsole, { once: true });
} else {
  installRuntimeDiagnosticsConsole();
}
