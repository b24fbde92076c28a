/*
 * Answers the requests that the app server sends while a turn runs, and refuses them outright for
 * calls in which nothing may run. `answer` picks a path by method name and wraps the verdict in
 * the reply that method expects. Commands, patches and sandbox paths go through `#authorize`,
 * which asks the sink and keeps the first refusal message of an item for `refusalOf`. `notePatch`
 * has to run before the approval request for the same item, because that request is judged by the
 * files noted earlier.
 */
import { fieldsOf, itemsOf, recordsOf, type PlainRecord } from '../../../contracts/values/records.ts';
import { cutWhole } from '../../../contracts/values/text.ts';
import { failureText, MAX_ERROR_LENGTH, QUESTION_DECLINED, readQuestion, scalar } from '../fields.ts';
import type { PlanAuthorizeDecision, PlanTurnSink } from '../runner.ts';

const MAX_DIFF_LENGTH = 100_000;
/**
 * These expect other reply words: a refusal is `abort` here and `decline` for the newer methods.
 */
const OLDER_METHODS = new Set(['execCommandApproval', 'applyPatchApproval']);
const ELICITATION = 'mcpServer/elicitation/request';
const WIDENING = 'item/permissions/requestApproval';

type Access = 'read' | 'write';

function decision(method: string, approved: boolean) {
  if (OLDER_METHODS.has(method)) return { decision: approved ? 'approved' : 'abort' };
  return { decision: approved ? 'accept' : 'decline' };
}

/** For calls in which nothing may run. */
export async function declineAll(method: string): Promise<unknown> {
  if (method === ELICITATION) return { action: 'decline' };
  // Has to come before the suffix test below, since this method name also ends in `Approval` but
  // its reply lists permissions instead of a decision.
  if (method === WIDENING) return { permissions: {}, scope: 'turn' };
  if (method.endsWith('Approval')) return decision(method, false);
  throw new Error('Not available here.');
}

/** Answers the app server's requests during a turn by asking the policy and the member. */
export class CodexApprovals {
  readonly #sink: PlanTurnSink;
  readonly #signal: AbortSignal;
  /** An approval request names only its item; the changes come in earlier notifications. */
  readonly #patches = new Map<string, { readonly filePath: string; readonly content: string }[]>();
  readonly #refusals = new Map<string, string>();

  constructor(sink: PlanTurnSink, signal: AbortSignal) {
    this.#sink = sink;
    this.#signal = signal;
  }

  /**
   * A moved file yields two entries with the same diff, one for each path, so that the target is
   * judged too. A later call for the same item replaces the earlier list.
   */
  notePatch(itemId: string, changes: unknown): void {
    const files = recordsOf(changes).flatMap(({ path, kind, diff }) =>
      [scalar(path), scalar(fieldsOf(kind)['move_path'])]
        .filter(Boolean)
        .map((filePath) => ({ filePath, content: cutWhole(scalar(diff), MAX_DIFF_LENGTH) })),
    );
    this.#patches.set(itemId, files);
  }

  refusalOf(itemId: string): string | undefined {
    return this.#refusals.get(itemId);
  }

  async answer(method: string, params: PlainRecord): Promise<unknown> {
    switch (method) {
      case 'item/commandExecution/requestApproval':
      case 'execCommandApproval':
        return decision(method, await this.#approveCommand(params));
      case 'item/fileChange/requestApproval':
      case 'applyPatchApproval':
        return decision(method, await this.#approvePatch(params));
      case 'item/tool/requestUserInput':
        return this.#ask(params);
      case ELICITATION:
        return { action: params['serverName'] === 'ostrel' ? 'accept' : 'decline' };
      case WIDENING:
        return this.#widenSandbox(params);
      default:
        throw new Error('Unsupported request');
    }
  }

  async #approveCommand(params: PlainRecord): Promise<boolean> {
    // A command given as a list of words yields no text, so it is declined below without a
    // question.
    const command = scalar(params['command']);
    // The card would show nothing, and a yes would run the real command.
    if (command.trim() === '') return false;
    const input = { command, workdir: scalar(params['cwd']), description: scalar(params['reason']) };
    // An update that names no command counts as unchanged. If `ls /` is rewritten to `ls`, the
    // result is false although `allowed` is true.
    const { allowed, updatedInput } = await this.#authorize(params, 0, 'bash', input);
    // The agent can only run the command as it asked for it.
    return allowed && (updatedInput?.['command'] ?? command) === command;
  }

  async #approvePatch(params: PlainRecord): Promise<boolean> {
    const files = this.#patches.get(scalar(params['itemId'])) ?? [];
    // With no file noted for the item, the patch is put as one question that carries just the
    // reason and the root.
    if (files.length === 0) {
      const input = { reason: scalar(params['reason']), grantRoot: scalar(params['grantRoot']) };
      return (await this.#authorize(params, 0, 'apply_patch', input)).allowed;
    }
    // One question at a time, ending at the first refusal; the position keeps the call ids of the
    // files apart.
    for (const [position, file] of files.entries()) {
      if (!(await this.#authorize(params, position, 'write', file)).allowed) return false;
    }
    return true;
  }

  async #widenSandbox(params: PlainRecord): Promise<unknown> {
    const { fileSystem, network } = fieldsOf(params['permissions']);
    const description = scalar(params['reason']);
    const granted: Record<Access, string[]> = { read: [], write: [] };
    // Each path is judged by itself, so a refused path drops out while the others are still
    // granted. The access doubles as the tool name.
    for (const [position, [filePath, access]] of [...requestedPaths(fieldsOf(fileSystem))].entries()) {
      const input = { filePath, ...(access === 'write' && { content: '' }), description };
      if ((await this.#authorize(params, position, access, input)).allowed) granted[access].push(filePath);
    }
    return {
      permissions: {
        ...(granted.read.length + granted.write.length > 0 && { fileSystem: granted }),
        ...(fieldsOf(network)['enabled'] === true && { network: { enabled: true } }),
      },
      scope: 'turn',
    };
  }

  async #ask(params: PlainRecord): Promise<unknown> {
    const entries = recordsOf(params['questions']);
    // A question that comes without a list of options must take a free answer, or there would be
    // nothing to choose.
    const questions = entries.map((entry) => ({
      ...readQuestion(entry),
      multiple: false,
      custom: entry['isOther'] === true || !Array.isArray(entry['options']),
    }));
    const given = await this.#sink.question({ callId: callIdOf(params, 0), questions }, this.#signal);
    if (!given) throw new Error(QUESTION_DECLINED);
    // Answers are matched to questions by position; a question without one gets an empty list.
    const answers = entries.map(({ id }, index) => [scalar(id), { answers: given[index] ?? [] }]);
    return { answers: Object.fromEntries(answers) };
  }

  async #authorize(params: PlainRecord, position: number, tool: string, input: PlainRecord) {
    // A failure while asking counts as a refusal, so an error can never let a call through.
    const result = await this.#sink
      .authorize({ callId: callIdOf(params, position), tool, input }, this.#signal)
      .catch((error: unknown): PlanAuthorizeDecision => {
        return { allowed: false, message: failureText(error) || 'The approval failed.' };
      });
    const itemId = scalar(params['itemId']);
    // Later refusals of the same item do not replace the first reason.
    if (!result.allowed && result.message && !this.#refusals.has(itemId)) {
      this.#refusals.set(itemId, cutWhole(result.message, MAX_ERROR_LENGTH));
    }
    return result;
  }
}

/**
 * Zero and empty parts are dropped: item `a` gives `a` at position 0 and `a-1` at position 1.
 */
function callIdOf({ itemId, approvalId }: PlainRecord, position: number): string {
  return [scalar(itemId, `codex-${Date.now()}`), scalar(approvalId), position].filter(Boolean).join('-');
}

/**
 * Write wins over read whatever the order: `/out` listed under both is asked for once, as a write.
 * Entries whose type is not `path` are passed over.
 */
function requestedPaths({ read, write, entries }: PlainRecord): Map<string, Access> {
  const paths = new Map<string, Access>();
  const add = (path: unknown, access: unknown) => {
    if (typeof path !== 'string' || !path || paths.get(path) === 'write') return;
    if (access === 'read' || access === 'write') paths.set(path, access);
  };
  for (const path of itemsOf(read)) add(path, 'read');
  for (const path of itemsOf(write)) add(path, 'write');
  for (const entry of recordsOf(entries)) {
    const { type, path } = fieldsOf(entry['path']);
    if (type === 'path') add(path, entry['access']);
  }
  return paths;
}
