/*
 * Turns harness events into diagnostic records and keeps an exception thrown on the way from
 * reaching the caller. Finished runs are recorded directly, while message events are taken apart
 * and only their tool and subagent parts are looked at. Everything passes one shared map from key
 * to last signature, so a state sent again unchanged leaves no second record. How a part was
 * observed decides the rest: replayed parts drop to debug level, and stage timings are recorded
 * for live ones only.
 */
import { ConnectorDiagnosticsSchema } from '../../contracts/agents/connector-failures.ts';
import { memberDecision } from '../../contracts/agents/member-decisions.ts';
import { toolIssueReason } from '../../contracts/agents/tool-issue-reason.ts';
import type { DiagnosticAttributes, DiagnosticLevel } from '../../contracts/diagnostics/events.ts';
import { recordPerformance } from '../../contracts/diagnostics/performance.ts';
import { RecentMap } from '../../contracts/values/recent-map.ts';
import type { HarnessEvent } from '../../contracts/harness/events.ts';
import type { HarnessMessagePart, HarnessToolPart } from '../../contracts/harness/messages.ts';
import { operationFailure } from '../../support/operation-failure.ts';
import { safeDiagnosticId } from '../../support/request-diagnostics.ts';
import { chatScopeRef, type ScopedRecorder } from './chat-scope.ts';

/**
 * Limit given to the map of signatures. A key no longer found there counts as news, so its state
 * can be recorded again.
 */
const MAX_KEYS = 1000;

type Observation = 'live' | 'replay' | 'unknown';
type SubagentPart = Extract<HarnessMessagePart, { kind: 'subagent' }>;
type FinishedEvent = Extract<HarnessEvent, { kind: 'execution.finished' }>;
interface Place {
  readonly sessionId: string;
  readonly messageId: string;
  readonly observation: Observation;
}

/** Records what agents do in chats: their tools, subagents and ends of runs, each state once and without content. */
export function createHarnessEventRecorder(recorder: ScopedRecorder): (event: HarnessEvent) => void {
  const events = new HarnessEventRecorder(recorder);
  return (event) => {
    try {
      events.observe(event);
    } catch {
      // The event goes on to the window without its record.
    }
  };
}

class HarnessEventRecorder {
  readonly #recorder: ScopedRecorder;
  readonly #recorded = new RecentMap<string>(MAX_KEYS);

  constructor(recorder: ScopedRecorder) {
    this.#recorder = recorder;
  }

  observe(event: HarnessEvent): void {
    if (event.kind === 'execution.finished') this.#finished(event);
    // A part that arrives by itself counts as live, and the event supplies its session and message
    // ids.
    if (event.kind === 'message.part.upserted') this.#part(event.part, { ...event, observation: 'live' });
    if (event.kind !== 'message.upserted') return;
    // A message that does not say how it was observed is neither lowered to debug like a replay
    // nor given stage timings like a live one.
    const { message, observation = 'unknown' } = event;
    const { sessionId, id: messageId } = message;
    for (const part of message.parts) this.#part(part, { sessionId, messageId, observation });
  }

  #part(part: HarnessMessagePart, place: Place): void {
    if (part.kind === 'tool') this.#tool(part, place);
    if (part.kind === 'subagent') this.#subagent(part, place);
  }

  #finished({ sessionId, promptMessageId, status, error }: FinishedEvent): void {
    // The run is known by chat and prompt, its state by status and error code. A failure with code
    // x has the signature 'failed:x', so the same end told twice is recorded once.
    if (!this.#isNews(`run:${sessionId}:${promptMessageId ?? 'unknown'}`, `${status}:${error?.code ?? ''}`))
      return;
    this.#recorder.record({
      level: status === 'failed' ? 'error' : 'info',
      component: 'native-execution',
      code: `execution.${status}`,
      attributes: {
        scopeRef: chatScopeRef(this.#recorder, sessionId),
        ...(error && { ...operationFailure(error.message) }),
        errorPresent: error !== null,
      },
    });
  }

  #tool(part: HarnessToolPart, place: Place): void {
    const { state, sources, issues = [], error } = part;
    const failure = state === 'failed' ? operationFailure(error) : null;
    // Holds what may change between two sends of one part. A completed call that gains its first
    // source goes from ["completed",null,0,[]] to ["completed",null,1,[]] and is recorded once
    // more.
    const signature = JSON.stringify([state, failure, sources.length, issues]);
    if (!this.#isNews(partKey(part, place), signature)) return;

    // A completed web search without sources counts as doubtful, which raises its record from info
    // to warning.
    const sourcesMissing = part.nativeTool === 'websearch' && state === 'completed' && sources.length === 0;
    const replayed = place.observation === 'replay';
    const scopeRef = chatScopeRef(this.#recorder, place.sessionId);
    const level = toolLevel(replayed, state, sourcesMissing || issues.length > 0);
    // Later spreads win, so failure and connector details replace general attributes of the same
    // name.
    this.#recorder.record({
      // Whoever refuses or stops a call gives an ordinary answer.
      level: level === 'error' && memberDecision(error) ? 'info' : level,
      component: 'native-tool',
      code: `tool.${replayed ? 'replayed' : state}`,
      attributes: {
        ...toolAttributes(part, scopeRef, place.observation),
        ...(sourcesMissing && { reason: 'no-source-metadata' }),
        ...failure,
        ...connectorAttributes(part),
      },
    });
    // Reached only when the part was news, so a repeated live part does not have its stages
    // recorded twice.
    if (place.observation === 'live') this.#stages(part, scopeRef);
  }

  #stages(
    { toolCallId, nativeTool, source, state, stageTimings, ...times }: HarnessToolPart,
    scopeRef: string,
  ) {
    if (!stageTimings) return;
    // Takes version out by name, so that it does not slip into the record with the remaining
    // timings.
    const { version: _, policyMs, approvalMs, prepareMs, shellEnvMs, ...rest } = stageTimings;
    // The wait for approval is taken off the policy time, and stages without a value count as
    // zero. Policy 500, approval 400, prepare 30 and no shell time give 500 - 400 + 30 + 0 = 130.
    recordPerformance(
      this.#recorder,
      'tool.stages',
      policyMs - approvalMs + (prepareMs ?? 0) + (shellEnvMs ?? 0),
      {
        scopeRef,
        callId: safeDiagnosticId(toolCallId),
        tool: nativeTool ?? source,
        operation: nativeTool ?? null,
        state,
        durationMs: duration(times),
        policyMs,
        approvalMs,
        prepareMs: prepareMs ?? null,
        shellEnvMs: shellEnvMs ?? null,
        ...rest,
      },
    );
  }

  #subagent(part: SubagentPart, place: Place): void {
    const { state, background, toolCallId } = part;
    const childAttached = part.childSessionId !== null;
    // A child session that becomes attached is news even if the state stays the same:
    // 'failed:false' turns into 'failed:true'.
    if (!this.#isNews(partKey(part, place), `${state}:${childAttached}`)) return;
    const replayed = place.observation === 'replay';
    // Nothing about a subagent counts as doubtful, so its level is debug, error or info, but not
    // warning.
    this.#recorder.record({
      level: toolLevel(replayed, state, false),
      component: 'native-subagent',
      code: `subagent.${replayed ? 'replayed' : state}`,
      attributes: {
        scopeRef: chatScopeRef(this.#recorder, place.sessionId),
        callId: safeDiagnosticId(toolCallId),
        operation: 'subagent',
        state,
        observation: place.observation,
        background,
        childAttached,
        ...(state === 'failed' && !childAttached && { reason: 'child-unattached' }),
      },
    });
  }

  /** A repeat changes nothing, not even how recent its key is. */
  #isNews(key: string, signature: string): boolean {
    if (this.#recorded.get(key) === signature) return false;
    // Only the last signature of a key is kept, so a part that changes state and then changes back
    // gives three records.
    this.#recorded.touch(key, signature);
    return true;
  }
}

/**
 * The observation belongs to the key, so a part seen live and later replayed is recorded once for
 * each.
 */
function partKey(
  { id, toolCallId }: { readonly id: string; readonly toolCallId: string | null },
  { observation, sessionId, messageId }: Place,
): string {
  return [observation, sessionId, messageId, id, toolCallId ?? 'none'].join(':');
}

/**
 * The order of the checks matters: a replayed failure is still debug, and a failure outranks
 * doubt.
 */
function toolLevel(replayed: boolean, state: string, doubtful: boolean): DiagnosticLevel {
  if (replayed) return 'debug';
  if (state === 'failed') return 'error';
  return doubtful ? 'warning' : 'info';
}

function toolAttributes(
  part: HarnessToolPart,
  scopeRef: string,
  observation: Observation,
): DiagnosticAttributes {
  const { nativeTool, source, state, error, issues = [], sources, attachments, toolCallId } = part;
  // An issue without a failure code yields an empty list, which flatMap drops.
  const codes = distinct(issues.flatMap(({ failureCode }) => failureCode ?? []));
  const reasons = distinct(issues.map(({ reason }) => reason));
  // Codes a, a and b are told as 'a,b' without a single failureCode, while a and a also set
  // failureCode to a. An empty join becomes null.
  return {
    scopeRef,
    callId: safeDiagnosticId(toolCallId),
    tool: nativeTool ?? source,
    source,
    operation: nativeTool ?? null,
    sourceKind: source,
    exitCode: part.shellExitCode ?? null,
    ...(codes.length === 1 && { failureCode: codes[0] ?? null }),
    state,
    observation,
    failureCategory: error ? toolIssueReason(error) : null,
    issueReasons: reasons.join(',') || null,
    issueFailureCodes: codes.join(',') || null,
    durationMs: duration(part),
    sourceCount: sources.length,
    attachmentCount: attachments.length,
    issueCount: issues.length,
    errorPresent: Boolean(error),
  };
}

/**
 * Looks at the first issue only. Diagnostics that are missing or do not fit the schema add
 * nothing, and safeParse keeps them from throwing, so the tool record is still written.
 */
function connectorAttributes({ issues }: HarnessToolPart): DiagnosticAttributes {
  const diagnostics = ConnectorDiagnosticsSchema.safeParse(issues?.[0]?.connectorDiagnostics);
  return diagnostics.success ? diagnostics.data : {};
}

/**
 * From 10:00:00.000 to 10:00:01.500 gives 1500. The result is null if a time is missing, if the
 * end lies before the start, or if a date cannot be read, since NaN >= 0 is false.
 */
function duration({ startedAt, completedAt }: Pick<HarnessToolPart, 'startedAt' | 'completedAt'>) {
  if (startedAt === null || completedAt === null) return null;
  const milliseconds = Date.parse(completedAt) - Date.parse(startedAt);
  return milliseconds >= 0 ? milliseconds : null;
}

/**
 * A set keeps the order of first appearance, so the joined lists follow the order of the issues.
 */
function distinct(words: readonly string[]): readonly string[] {
  return [...new Set(words)];
}
