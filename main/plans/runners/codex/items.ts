// The items of a thread as text, reasoning and tool cards.
import path from 'node:path';
import { fieldsOf, itemsOf, recordsOf, type PlainRecord } from '../../../contracts/values/records.ts';
import { cutWhole } from '../../../contracts/values/text.ts';
import { MAX_ERROR_LENGTH, scalar, wholeNumber } from '../fields.ts';
import type { PlanOutputSink, PlanSubagentInfo, PlanToolUpdate } from '../runner.ts';

const COMMAND_REFUSED = "Ostrel's tool policy refused this command.";
const CHANGE_NOT_APPLIED = 'The file change was not applied.';

interface ItemState {
  readonly callId: string;
  readonly status: PlanToolUpdate['status'];
  readonly declined: boolean;
  /** The policy's reason; the agent itself only knows "rejected by user". */
  readonly refusal: string | undefined;
}

/**
 * What a card shows of one action; call id and status are added later, since the steps of a
 * command share one outcome.
 */
type Step = Pick<PlanToolUpdate, 'tool' | 'input'>;

/**
 * Call it when an item starts and again when it completes. Both calls use the item's id as the
 * call id, so the second updates the same card. Messages and reasoning are reported on completion
 * alone.
 */
export function reportItem(
  item: PlainRecord,
  completed: boolean,
  sink: PlanOutputSink,
  refusal: string | undefined,
): void {
  const callId = scalar(item['id']);
  // Without an id, later updates could not be tied to a card, so the item is left out.
  if (!callId) return;
  if (completed && item['type'] === 'agentMessage') sink.text(callId, scalar(item['text']));
  if (completed && item['type'] === 'reasoning') {
    const summary = itemsOf(item['summary'])
      .map((entry) => scalar(entry))
      .join('\n');
    if (summary) sink.reasoning(callId, summary, true);
  }
  // A declined item also counts as failed; the flag is kept apart because the error text differs.
  const declined = completed && item['status'] === 'declined';
  const status = !completed ? 'running' : declined || item['status'] === 'failed' ? 'failed' : 'completed';
  for (const update of toolUpdates(item, { callId, status, declined, refusal })) sink.tool(update);
}

function toolUpdates(item: PlainRecord, state: ItemState): PlanToolUpdate[] {
  // For tools whose cards have no failed state: anything no longer running is shown as completed
  // with empty output.
  const plain = (tool: string, input: PlainRecord): PlanToolUpdate => ({
    callId: state.callId,
    tool,
    input,
    ...(state.status === 'running' ? { status: 'running' } : { status: 'completed', output: '' }),
  });
  switch (item['type']) {
    case 'commandExecution': {
      const steps = codexExploreSteps(item);
      return steps ? explorationUpdates(item, steps, state) : [commandUpdate(item, state)];
    }
    case 'fileChange':
      return [fileChangeUpdate(item, state)];
    case 'mcpToolCall':
      return [mcpUpdate(item, state)];
    case 'collabAgentToolCall':
      // Other calls between agents get no card.
      return item['tool'] === 'spawnAgent' ? [spawnUpdate(item, state)] : [];
    case 'webSearch':
      return [plain('websearch', { query: scalar(item['query']) })];
    case 'imageView':
      return scalar(item['path']) ? [plain('read', { filePath: scalar(item['path']) })] : [];
    default:
      return [];
  }
}

export function commandInput(item: PlainRecord): PlainRecord {
  return { command: scalar(item['command']), workdir: scalar(item['cwd']) };
}

/** The steps of a command that only reads, lists and searches; null for any other command. */
export function codexExploreSteps(item: PlainRecord): Step[] | null {
  const steps: Step[] = [];
  for (const action of recordsOf(item['commandActions'])) {
    const { type, query } = action;
    const given = scalar(action['path']);
    // Relative paths are taken from the command's directory: `a` in `/work` becomes `/work/a`. An
    // action without a path stands for the directory itself.
    const target = path.resolve(scalar(item['cwd']), given);
    // A read that names no path fits none of the branches and makes the result null, like an
    // unknown action.
    if (type === 'read' && given) steps.push({ tool: 'read', input: { filePath: target } });
    else if (type === 'listFiles') steps.push({ tool: 'glob', input: { path: target } });
    else if (type !== 'search') return null;
    else
      steps.push({ tool: 'grep', input: { path: target, ...(scalar(query) && { pattern: scalar(query) }) } });
  }
  // With no actions at all there is nothing to show as steps, so the command gets the ordinary
  // card.
  return steps.length > 0 ? steps : null;
}

function exitCodeOf(item: PlainRecord, { status }: ItemState): number {
  // When no exit code is reported, it is derived from the status: 1 for failed, otherwise 0.
  return wholeNumber(item['exitCode']) ?? (status === 'failed' ? 1 : 0);
}

function explorationUpdates(item: PlainRecord, steps: readonly Step[], state: ItemState): PlanToolUpdate[] {
  const output = scalar(item['aggregatedOutput']);
  const exit = exitCodeOf(item, state);
  // A search that finds nothing exits with 1.
  const succeeded = !state.declined && (exit === 0 || (exit === 1 && steps.at(-1)?.tool === 'grep'));
  // Used by the failed cards alone. A declined command never ran, so the refusal is given in place
  // of its output.
  const error = state.declined
    ? (state.refusal ?? COMMAND_REFUSED)
    : cutWhole(output, MAX_ERROR_LENGTH) || 'The command failed.';
  // The first step keeps the item's own id and carries the whole output; the next ones get ids
  // such as `a-step-1` and empty output, so the text is not shown twice.
  return steps.map((step, index) => {
    const call = { ...step, callId: index === 0 ? state.callId : `${state.callId}-step-${index}` };
    if (state.status === 'running') return { ...call, status: 'running' };
    return succeeded
      ? { ...call, status: 'completed', output: index === 0 ? output : '' }
      : { ...call, status: 'failed', error };
  });
}

function commandUpdate(item: PlainRecord, state: ItemState): PlanToolUpdate {
  const call = { callId: state.callId, tool: 'bash', input: commandInput(item) };
  if (state.status === 'running') return { ...call, status: 'running' };
  // Only a declined command fails as a card. One that ran and ended badly is reported as
  // completed, with its exit code in the metadata: exit code 2 gives a completed card with `exit:
  // 2`.
  if (state.declined) return { ...call, status: 'failed', error: state.refusal ?? COMMAND_REFUSED };
  const output = scalar(item['aggregatedOutput']);
  return { ...call, status: 'completed', output, metadata: { exit: exitCodeOf(item, state), output } };
}

function codexChangedFiles(changes: unknown) {
  return recordsOf(changes).map(
    ({ path: file, kind }): { filePath: string; type: string; movePath?: string } => {
      const filePath = scalar(file);
      const movePath = scalar(fieldsOf(kind)['move_path']);
      // The move target takes precedence over the reported kind, so an update that also renames
      // the file counts as a move.
      if (movePath) return { filePath, type: 'move', movePath };
      // The kind may be a plain string or an object with a `type`; both forms are read.
      return { filePath, type: scalar(typeof kind === 'string' ? kind : fieldsOf(kind)['type']) };
    },
  );
}

function fileChangeUpdate(
  item: PlainRecord,
  { callId, status, declined, refusal }: ItemState,
): PlanToolUpdate {
  const files = codexChangedFiles(item['changes']);
  // One added file is shown as `write` and one updated file as `edit`. Several files, a move or
  // any other kind need the list and become `apply_patch`.
  const only = files.length === 1 ? files[0] : undefined;
  const shown =
    only?.type === 'add' || only?.type === 'update'
      ? { tool: only.type === 'add' ? 'write' : 'edit', input: { filePath: only.filePath } }
      : { tool: 'apply_patch', input: { files }, metadata: { files } };
  const error = declined && refusal ? `${CHANGE_NOT_APPLIED} ${refusal}` : CHANGE_NOT_APPLIED;
  // Output lists one path a line, for a move the target. It is also given when the change failed,
  // next to the error.
  return {
    callId,
    status,
    ...shown,
    ...(status !== 'running' && { output: files.map((file) => file.movePath ?? file.filePath).join('\n') }),
    ...(status === 'failed' && { error }),
  };
}

function mcpUpdate(item: PlainRecord, { callId, status }: ItemState): PlanToolUpdate {
  // Tools of the `ostrel` server keep their bare name; those of other servers get the server name
  // in front, as in `files_search`.
  const name = scalar(item['tool'], 'tool');
  const content = recordsOf(fieldsOf(item['result'])['content']);
  // Parts that are not text leave an empty line in the output.
  const output = content.map(({ type, text }) => (type === 'text' ? scalar(text) : '')).join('\n');
  return {
    callId,
    tool: item['server'] === 'ostrel' ? name : `${scalar(item['server'])}_${name}`,
    status,
    input: fieldsOf(item['arguments']),
    ...(status !== 'running' && { output }),
    ...(status === 'failed' && { error: scalar(fieldsOf(item['error'])['message']) || 'The tool failed.' }),
  };
}

export function spawnedSubagent(item: PlainRecord): PlanSubagentInfo {
  const prompt = scalar(item['prompt']);
  // The first line of the prompt serves as the title, cut to 200; a blank first line gives the
  // fixed text.
  const firstLine = (prompt.split('\n', 1)[0] ?? '').trim();
  return { description: cutWhole(firstLine, 200) || 'Delegated work', prompt, agent: 'agent' };
}

function spawnUpdate(item: PlainRecord, { callId, status }: ItemState): PlanToolUpdate {
  const { description, prompt, agent } = spawnedSubagent(item);
  const call = {
    callId,
    tool: 'task',
    input: { description, prompt, subagent_type: agent, background: true },
  };
  // The item's own status is checked as well, because a completed report may still say
  // `inProgress`, and the card must then stay open.
  if (status === 'running' || item['status'] === 'inProgress') return { ...call, status: 'running' };
  return item['status'] === 'completed'
    ? { ...call, status: 'completed', output: '' }
    : { ...call, status: 'failed', output: '', error: 'The subagent stopped.' };
}
