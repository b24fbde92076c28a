/*
 * Turns the engine's state of one tool call into the state that the transport carries. `toolState`
 * picks the path by status: pending and running calls are described directly, completed ones go
 * through `completed`, and errors through `failed`. `observations` adds what can be watched of
 * searches, shell commands and scripts, both while they run and after they end. Shell results get
 * extra care, because a command that the engine calls completed may still have failed. Text from a
 * tool is redacted and cut before it is shown.
 */
import { capabilityFailureUserSummary } from '../../contracts/agents/failures.ts';
import { LocalSearchProgressSchema } from '../../contracts/agents/search-progress.ts';
import {
  nativeShellOutcome,
  SEARCH_PROGRESS_METADATA,
  TOOL_STAGES_METADATA,
  type ShellOutcome,
} from '../../contracts/agents/shell-results.ts';
import { ToolStageTimingsSchema } from '../../contracts/agents/stage-timings.ts';
import type { EngineFilePart, EngineToolState } from '../../contracts/engine/parts.ts';
import { MAX_TOOL_ATTACHMENTS } from '../../contracts/harness/messages.ts';
import { PATH_REDACTION, publicSummary } from '../../contracts/safety/public-text.ts';
import { parseJson } from '../../contracts/values/json.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { revealBidi, shownFileName } from '../../contracts/values/text.ts';
import { CardText, scriptRedaction } from '../approvals/value-safety.ts';
import { projectCards } from './cards.ts';
import { defined, listOf, recordOf, textOf } from './fields.ts';
import { toolInputSummary } from './input-summary.ts';
import { projectToolIssues } from './issues.ts';
import type { TransportFilePart, TransportToolState } from './records.ts';
import { scriptCodeToolCalls, scriptResultToolCalls } from './script-calls.ts';
import { memoryFactCard, projectToolFiles } from './tool-files.ts';
import { explicitToolWebSources } from './web-sources.ts';

const MAX_SHELL_OUTPUT = 16_000;
const MAX_SHELL_COMMAND = 12_000;
const OMISSION = '[Earlier output omitted]\n';
const SPARE = 5;
// oxlint-disable-next-line no-control-regex
const TERMINAL_CONTROL = /\u001b\[[0-?]*[ -/]*[@-~]/g;

type Completed = Extract<EngineToolState, { status: 'completed' }>;

/**
 * All three conditions must hold for the original file address to be used; otherwise the part's
 * own URL is passed on unchanged.
 */
export function filePart({ id, url, source, mime, filename }: EngineFilePart): TransportFilePart {
  // The engine inlines a local image but keeps where it came from; the adapter resolves that file again.
  const isLocal = url.startsWith('data:') && source?.type === 'file' && source.path.startsWith('file:');
  return {
    type: 'file',
    id,
    uri: isLocal ? source.path : url,
    mimeType: mime,
    displayName: fileName(filename),
  };
}

export function fileName(name: string | undefined): string {
  // A missing or empty name, or one of which the summary leaves nothing, falls back to the generic
  // word.
  return publicSummary(name && shownFileName(name), 255) ?? 'Attachment';
}

export function toolState(tool: string, state: EngineToolState): TransportToolState {
  const { input } = state;
  if (state.status === 'pending') return { status: 'pending', inputSummary: toolInputSummary(tool, input) };
  if (state.status === 'running') {
    const metadata = state.metadata ?? {};
    // Observations are spread first, so the fixed fields below win over any of the same name.
    return {
      ...observations(tool, input, metadata),
      status: 'running',
      inputSummary: toolInputSummary(tool, input, metadata),
      title: title(tool, state.title),
      startedAtMs: state.time.start,
    };
  }
  // Tested before the completed status, because the engine can complete an `invalid` call although
  // no requested tool ran. Such a call is shown as failed.
  if (tool === 'invalid') return failed(tool, state, rejectedCallText(input));
  if (state.status === 'completed') return completed(tool, state);
  const error = publicSummary(capabilityFailureUserSummary(state.error)) ?? 'The tool failed.';
  // A failed command keeps its exit fields and whatever it printed, since it may have done part of
  // its work. Other tools report only the error.
  if (tool !== 'bash') return failed(tool, state, error);
  return {
    ...failed(tool, state, error),
    ...shellFields(nativeShellOutcome(state.metadata)),
    ...observations(tool, input, state.metadata ?? {}),
  };
}

/**
 * A shell failure is decided before files, sources and cards are projected, so a failed command
 * carries none of them. It keeps its observed output and timings, and `failed` sets the status.
 */
function completed(tool: string, state: Completed): TransportToolState {
  const { input, metadata, output } = state;
  const shell = tool === 'bash' ? nativeShellOutcome(metadata) : undefined;
  const observed = {
    ...observations(tool, input, metadata, output),
    ...defined({ stageTimings: ToolStageTimingsSchema.safeParse(metadata[TOOL_STAGES_METADATA]).data }),
    ...(shell && shellFields(shell)),
  };
  const error = shell && shellFailureText(shell);
  if (error) return { ...observed, ...failed(tool, state, error) };
  const files = projectToolFiles(tool, input, metadata);
  // The issues are also handed to `outputSummary`, where they suppress the sentence about success.
  const issues = projectToolIssues(tool, output, metadata);
  return {
    ...observed,
    status: 'completed',
    inputSummary: toolInputSummary(tool, input, metadata, output),
    title: title(tool, state.title),
    startedAtMs: state.time.start,
    completedAtMs: state.time.end,
    outputSummary: outputSummary({ ...observed, ...issues }, output),
    attachments: (state.attachments ?? []).slice(0, MAX_TOOL_ATTACHMENTS).map(filePart),
    sources: explicitToolWebSources(tool, input, metadata),
    ...projectCards(tool, input, output),
    ...defined({
      memoryFact: memoryFactCard(tool, input, metadata),
      capabilitySearchResultCount: tool === 'search_capabilities' ? capabilityCount(output) : undefined,
      files: files.length > 0 ? files : undefined,
    }),
    ...issues,
  };
}

/**
 * Takes only the input and the times, which both completed and errored states have, so either can
 * be turned into a failure.
 */
function failed(tool: string, { input, time }: Pick<Completed, 'input' | 'time'>, error: string) {
  const inputSummary = toolInputSummary(tool, input);
  return { status: 'failed', inputSummary, error, startedAtMs: time.start, completedAtMs: time.end } as const;
}

/** What can be watched of a call; `output` is there once it has completed. */
function observations(
  tool: string,
  input: PlainRecord,
  metadata: PlainRecord,
  output?: string,
): Partial<TransportToolState> {
  if (tool === 'grep' || tool === 'glob') {
    const progress = LocalSearchProgressSchema.safeParse(metadata[SEARCH_PROGRESS_METADATA]);
    return defined({ searchProgress: progress.data });
  }
  if (tool === 'bash') {
    // The final output wins. Until it exists, the text printed so far is read from the metadata.
    const printed = output ?? textOf(metadata.output) ?? '';
    const command = textOf(input.command);
    return { shellOutput: command ? terminalText(command, printed) : shellOutput(printed) };
  }
  const { code } = input;
  if ((tool !== 'execute_code' && tool !== 'run_script') || typeof code !== 'string') return {};
  // The script's own result is preferred because it has counts; names found in the code are the
  // fallback. With `??`, an empty list in the result stands and means that no tool was called.
  return {
    shellOutput: shellOutput(output === undefined ? code : `${code}\n\n${output}`),
    scriptToolCalls: scriptResultToolCalls(output ?? '') ?? scriptCodeToolCalls(code),
  };
}

/** As a terminal shows it. Only the output is cut, unless the command alone is too long. */
function terminalText(command: string, output: string): string {
  const typed = `$ ${new CardText(scriptRedaction(command)).content(command, MAX_SHELL_COMMAND)}\n`;
  // The command line uses up part of the limit: 1,000 typed characters leave 15,000 for output.
  // Trimming removes the line break that would remain when nothing was printed.
  return (typed + shellOutput(output, MAX_SHELL_OUTPUT - typed.length)).trimEnd();
}

/**
 * `maximum` must be above 30, the length of the omission line plus the spare. Otherwise the slice
 * would start at zero or later and no longer count from the end.
 */
function shellOutput(text: string, maximum = MAX_SHELL_OUTPUT): string {
  const clean = publicSummary(revealBidi(text.replace(TERMINAL_CONTROL, '')), Infinity) ?? '';
  // At 16,000 the last 15,970 characters are kept behind the 25 of the omission line, 15,995 in
  // all.
  return clean.length <= maximum ? clean : OMISSION + clean.slice(OMISSION.length + SPARE - maximum);
}

function shellFields({ outcome, exitCode }: ShellOutcome) {
  return { shellExitOutcome: outcome, shellExitCode: exitCode };
}

/**
 * An unknown outcome gives no failure text. The call then stays completed, and `outputSummary`
 * says that the exit was not confirmed.
 */
function shellFailureText({ outcome, exitCode }: ShellOutcome): string | undefined {
  if (outcome === 'timed_out') return 'Command timed out. It may have made partial changes.';
  if (outcome === 'cancelled') return 'Command was cancelled. It may have made partial changes.';
  return outcome === 'failed' ? `Command exited with code ${exitCode}.` : undefined;
}

/**
 * The order sets the priority: an unconfirmed exit comes before an incomplete search, and both
 * before plain success. Blank output, or output with issues, gets no sentence.
 */
function outputSummary(state: Partial<TransportToolState>, output: string): string | null {
  if (state.shellExitOutcome === 'unknown') {
    return 'Command ended without a confirmed normal exit. Inspect its output before deciding whether to retry.';
  }
  if (state.searchProgress && state.searchProgress.outcome !== 'complete') {
    return 'Search incomplete; completed matches were retained.';
  }
  return !state.issues && /\S/.test(output) ? 'Tool completed successfully.' : null;
}

/** A command's title would be the command itself, and the summary names a file whose place says nothing. */
function title(tool: string, text: string | undefined): string | null {
  const shown = tool === 'bash' || tool === 'invalid' ? null : publicSummary(text, 240);
  // A title that consists of nothing but the redaction mark tells the reader nothing, so it is
  // dropped.
  return shown === PATH_REDACTION ? null : shown;
}

function rejectedCallText({ tool, error }: PlainRecord): string {
  const name = textOf(tool) ?? '';
  // The unavailable-tool text is used only when the engine's error opens with that exact sentence
  // about this same name. Any other rejection gets the general text.
  return /^[\w.-]{1,160}$/.test(name) &&
    textOf(error)?.startsWith(`Model tried to call unavailable tool '${name}'.`)
    ? 'The requested tool was not available in this chat. No tool was executed.'
    : 'The tool call was rejected before execution.';
}

function capabilityCount(output: string): number | undefined {
  const count = listOf(recordOf(parseJson(output))?.capabilities)?.length;
  // A count above 50 is left out, not lowered to 50, so no false number is shown.
  return count !== undefined && count <= 50 ? count : undefined;
}
