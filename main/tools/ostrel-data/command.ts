/*
 * Carries one command from its words to finished text, and returns the exit code and both outputs
 * instead of writing them. The words are parsed before the environment is read, so a mistake in
 * them is reported even when the broker's variables are absent. The answer is then laid out by its
 * operation, and a failure on the way becomes exit code 2 with a message from `BROKER_ERRORS`.
 */
import {
  AgentDataBrokerError,
  BROKER_ERRORS,
  DATA_BROKER_ORIGIN_VARIABLE,
  DATA_CAPABILITY_VARIABLE,
} from '../../contracts/agents/data-broker.ts';
import {
  matchLine,
  type BrokerAnswer,
  type BrokerRequest,
  type BrokerSnapshot,
} from '../../contracts/agents/data-queries.ts';
import { OSTREL_DATA_USAGE, parseOstrelDataArguments } from './arguments.ts';
import { askBroker } from './client.ts';

/** As grep has them. */
const EXIT = { success: 0, noMatch: 1, failure: 2 } as const;

interface Outcome {
  readonly exitCode: number;
  /** Results only. */
  readonly stdout: string;
  /**
   * Headings, warnings, failures and usage go here, so that a pipe from stdout gets nothing but
   * results.
   */
  readonly stderr: string;
}

export async function runOstrelDataCli(
  words: readonly string[],
  environment: NodeJS.ProcessEnv,
  signal: AbortSignal,
): Promise<Outcome> {
  try {
    const request = parseOstrelDataArguments(words);
    const { [DATA_BROKER_ORIGIN_VARIABLE]: origin, [DATA_CAPABILITY_VARIABLE]: capability } = environment;
    if (origin === undefined || capability === undefined) throw new AgentDataBrokerError('unauthenticated');
    return present(request, await askBroker({ origin, capability }, request, signal));
  } catch (error) {
    // Other errors, such as the `TypeError` for a refused origin, have no code: they get the
    // message of `invalid_request` but not the usage.
    const code = error instanceof AgentDataBrokerError ? error.code : null;
    const usage = code === 'invalid_request' ? `${OSTREL_DATA_USAGE}\n` : '';
    return {
      exitCode: EXIT.failure,
      stdout: '',
      stderr: note(BROKER_ERRORS[code ?? 'invalid_request'].message) + usage,
    };
  }
}

function present(request: BrokerRequest, answer: BrokerAnswer): Outcome {
  const { snapshot } = answer;
  if (answer.operation === 'status')
    return { exitCode: EXIT.success, stdout: statusText(snapshot), stderr: '' };
  // Tells which snapshot the results come from. `status` has returned by now, since there the
  // snapshot is itself the result.
  const heading = note(`snapshot ${snapshot.snapshotRevision} (${snapshot.status.state})`);
  if (answer.operation === 'read') {
    const { content } = answer.document;
    return {
      exitCode: EXIT.success,
      stdout: content.endsWith('\n') ? content : `${content}\n`,
      stderr: heading,
    };
  }
  const isList = answer.operation === 'list';
  const lines = isList
    ? answer.records.map(({ logicalUri }) => `${logicalUri}\n`)
    : answer.matches.map(matchLine);
  // An empty list is a success, but a grep without matches exits with 1. Notes that don't apply
  // are `false` and are filtered out; `partlySearched` counts by its presence, whatever its value.
  return {
    exitCode: isList || lines.length > 0 ? EXIT.success : EXIT.noMatch,
    stdout: lines.join(''),
    stderr: [
      heading,
      answer.truncated && note(`results truncated; refine the ${isList ? 'type' : 'query'}.`),
      'partlySearched' in answer && note(unsearchedText(request)),
    ]
      .filter(Boolean)
      .join(''),
  };
}

function unsearchedText(request: BrokerRequest): string {
  // Advises `--type` only if the request had none, as the advice would be no help otherwise.
  const hasType = 'objectType' in request && request.objectType !== null;
  return hasType
    ? 'there is too much of this type: only a part of it was searched.'
    : 'there is too much to search: only a part was. Search the rest with --type.';
}

function statusText({ status, snapshotRevision, generationId, createdAt }: BrokerSnapshot): string {
  const fields = {
    ...status,
    snapshot_revision: snapshotRevision,
    generation: generationId,
    created_at: createdAt,
  };
  return Object.entries(fields)
    .map(([name, value]) => `${name}: ${value}\n`)
    .join('');
}

function note(text: string): string {
  return `ostrel-data: ${text}\n`;
}
