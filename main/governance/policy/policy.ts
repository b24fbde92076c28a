import path from 'node:path';
import { MAX_JOINED_PERMISSIONS, type SandboxGap } from '../../contracts/agents/approval-card.ts';
import type { SessionReadScope, ToolApprovalWaitRequest } from '../../contracts/agents/approval-requests.ts';
import {
  connectorLocalFileSources,
  replaceConnectorLocalFiles,
  type ConnectorLocalFileRules,
  type ConnectorLocalFileSource,
} from '../../contracts/agents/connector-files.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import type { CommandReach, CommandSandbox } from '../../support/command-sandbox.ts';
import { sha256 } from '../../support/digest.ts';
import { stable } from './canonical-text.ts';
import { commandReach, needsOwnCard } from './command-reach.ts';
import { PolicyPathDeniedError } from './critical-paths.ts';
import { nativeFiles } from './files.ts';
import { judge, ruleOf } from './judge.ts';
import { normalizeWorkspaceNavigation } from './navigation.ts';
import {
  assertValidSessionFiles,
  inspectPath,
  type PathInspection,
  type PolicyScope,
} from './path-inspection.ts';
import { POLICY_REVISION } from './schema.ts';
import { commandPermission, joinedPermissions } from './shell/command-class.ts';
import { isAlwaysAskProductTool, SHELL_TOOLS, toolPermission } from './tool-sets.ts';

const MAX_ARGUMENTS_LENGTH = 2_000_000;
const MAX_PENDING_OPERATIONS = 128;

export type ToolPolicyOptions = Omit<PolicyScope, 'fs'> &
  Partial<Pick<PolicyScope, 'fs'>> & {
    /** Where it has a gap, every command asks. */
    readonly sandbox?: Pick<CommandSandbox, 'gap' | 'allow'> | undefined;
  };

interface ToolPolicyDecision {
  readonly effect: 'allow' | 'ask';
  /** Identifies exactly what would be approved. */
  readonly key: string;
  readonly targets: readonly string[];
  readonly sessionRead?: SessionReadScope;
  readonly inspections: readonly PathInspection[];
}

/** What a call may touch. */
interface AllowedCall {
  /** The real paths of its files. */
  readonly files: readonly string[];
  /** Where each file that it names leads, in their order. */
  readonly targets: readonly string[];
  readonly reach?: CommandReach | undefined;
}

/** Resolves when the member allowed the call; rejects when they refused it or the wait failed. */
export type AskApproval = (request: ToolApprovalWaitRequest, signal: AbortSignal) => Promise<void>;

/** Who makes a call, and how the member is asked about it. */
export interface ToolCaller {
  readonly sessionId: string;
  readonly callId: string;
  readonly ask: AskApproval;
}

/** The one judge of agent tool calls. It reads file metadata and never changes or runs anything. */
export class OstrelToolPolicy {
  readonly #scope: PolicyScope;
  readonly #sandbox: ToolPolicyOptions['sandbox'];
  readonly #pending = new Map<AbortController, string>();

  constructor({ sandbox, ...options }: ToolPolicyOptions) {
    if (options.sessionFiles) assertValidSessionFiles(options.sessionFiles);
    this.#scope = { fs: nativeFiles, ...options };
    this.#sandbox = sandbox;
  }

  /** Apply this to the arguments that will be executed before they are enforced. */
  normalizeWorkspaceNavigation(tool: string, args: PlainRecord): Promise<PlainRecord> {
    return normalizeWorkspaceNavigation(this.#scope, tool, args);
  }

  inspectPath(target: string, write: boolean, sessionId?: string): Promise<PathInspection> {
    return inspectPath(this.#scope, target, write, sessionId);
  }

  /** Decides without asking anybody; throws for a call that no approval can allow. */
  async evaluate(tool: string, given: PlainRecord, sessionId?: string): Promise<ToolPolicyDecision> {
    if (!/^[\w.-]{1,200}$/.test(tool) || stable(given).length > MAX_ARGUMENTS_LENGTH) {
      throw new Error('Invalid tool request.');
    }
    const args = await this.normalizeWorkspaceNavigation(tool, given);
    const findings = await judge(this.#scope, tool, args, sessionId);
    const guarded = findings.targets.filter(({ approvalBoundaries }) => approvalBoundaries.length > 0);
    const effect = findings.asks || guarded.length > 0 ? 'ask' : 'allow';
    const targets = findings.targets.map((target) => target.path);

    const { policy, directory } = this.#scope;
    const rules = { revision: POLICY_REVISION, policy };
    const isReusable = findings.onlyReads && guarded.length > 0 && guarded.every(({ reusable }) => reusable);
    const sessionRead = isReusable
      ? { policyKey: sha256(stable(rules)), targets: guarded.map(readRecord) }
      : undefined;
    const key = sha256(stable({ ...rules, directory, tool, args, targets, effect, sessionRead }));
    return { effect, key, targets, ...(sessionRead && { sessionRead }), inspections: findings.targets };
  }

  /**
   * Resolves when the call may run. `args` must be the object that will be executed.
   */
  async enforce(caller: ToolCaller, tool: string, args: PlainRecord): Promise<AllowedCall> {
    const { sessionId } = caller;
    const snapshot = structuredClone(args);
    if (this.#pending.size >= MAX_PENDING_OPERATIONS) throw new Error('Too many pending tool operations.');
    const operation = new AbortController();
    const { signal } = operation;
    this.#pending.set(operation, sessionId);
    try {
      const decision = await this.evaluate(tool, snapshot, sessionId);
      const isCommand = SHELL_TOOLS.has(tool);
      const gap = isCommand ? await this.#sandbox?.gap() : null;
      signal.throwIfAborted();
      const allowed = {
        files: decision.inspections.flatMap((target) => [target.path, target.actual]),
        targets: decision.targets,
        reach: isCommand ? commandReach(this.#scope, decision.inspections, sessionId) : undefined,
      };
      if (decision.effect === 'allow' && !gap) return allowed;
      await caller.ask(this.#approvalRequest(caller, tool, snapshot, decision, gap), signal);
      // The member may have taken hours, in which a path can be made to lead somewhere else.
      const { key } = await this.evaluate(tool, args, sessionId);
      signal.throwIfAborted();
      if (key !== decision.key)
        throw new Error('The tool action changed during approval and was not executed.');
      await this.#sandbox?.allow(decision.targets);
      return allowed;
    } finally {
      this.#pending.delete(operation);
    }
  }

  /**
   * Each local file that a connector would send must pass as a read. Returns the arguments with its folder's real path,
   * so that another process can tell when a link comes in. The call itself is enforced afterwards.
   */
  async enforceConnectorFiles(
    caller: ToolCaller,
    tool: string,
    args: PlainRecord,
    rules: ConnectorLocalFileRules,
  ): Promise<PlainRecord> {
    ruleOf(this.#scope.policy, tool);
    const judged: ConnectorLocalFileSource[] = [];
    for (const { source } of connectorLocalFileSources(args, rules)) {
      if ((await this.inspectPath(source.path, false, caller.sessionId)).directory) {
        throw new PolicyPathDeniedError(
          `[file_not_allowed] ${JSON.stringify(source.path)} is a folder. Name each file to send. Nothing was sent.`,
        );
      }
      const folder = await this.inspectPath(path.dirname(source.path), false, caller.sessionId);
      const filePath = path.join(folder.path, path.basename(source.path));
      await this.enforce(caller, 'read', { filePath });
      judged.push({ ...source, path: filePath });
    }
    return replaceConnectorLocalFiles(args, rules, async () => judged.shift());
  }

  /** The folder into which a connector would download must pass as a write. Returns its real path. */
  async enforceConnectorFolder(caller: ToolCaller, folder: string): Promise<string> {
    const quoted = JSON.stringify(folder);
    if (!path.isAbsolute(folder)) {
      throw new PolicyPathDeniedError(
        `[invalid_folder] save_to_folder must be the absolute path of a folder on this computer; ${quoted} is not. Nothing was downloaded.`,
      );
    }
    const { path: filePath, directory } = await this.inspectPath(folder, true, caller.sessionId);
    if (!directory) {
      throw new PolicyPathDeniedError(
        `[folder_not_found] ${quoted} is not an existing folder. Create it first or choose another one. Nothing was downloaded.`,
      );
    }
    await this.enforce(caller, 'write', { filePath });
    return filePath;
  }

  /** Cancels the calls of one chat that are being judged or wait for approval; without a chat, those of all. */
  clearSession(sessionId?: string): void {
    for (const [operation, owner] of this.#pending) {
      if (sessionId !== undefined && owner !== sessionId) continue;
      this.#pending.delete(operation);
      operation.abort(new Error('The tool call was cancelled before execution.'));
    }
  }

  #approvalRequest(
    { sessionId, callId }: ToolCaller,
    tool: string,
    args: PlainRecord,
    { key, targets, sessionRead, inspections }: ToolPolicyDecision,
    gap: SandboxGap | null | undefined,
  ): ToolApprovalWaitRequest {
    const request: ToolApprovalWaitRequest = {
      action: 'approval.wait',
      sessionId,
      callId,
      tool,
      arguments: args,
      targets: [...targets],
    };
    // No earlier "allow" was meant for a command that nothing keeps to its places.
    if (gap) return { ...request, sandboxGap: gap };
    const asksEveryTime =
      isAlwaysAskProductTool(tool) || this.#scope.policy.connectorAlwaysAsk?.includes(tool);
    const isOwnCard = inspections.some((target) => needsOwnCard(this.#scope, target, sessionId));
    const permission = SHELL_TOOLS.has(tool)
      ? !isOwnCard && commandPermissions(String(args['command']))
      : { toolPermission: toolPermission(tool) };
    return {
      ...request,
      ...(!asksEveryTime && { persistentKey: key }),
      ...permission,
      ...(sessionRead && { sessionRead }),
    };
  }
}

function commandPermissions(command: string) {
  const joined = joinedPermissions(command);
  return {
    commandPermission: commandPermission(command),
    ...(joined && joined.length <= MAX_JOINED_PERMISSIONS && { joinedPermissions: joined }),
  };
}

function readRecord({ path: target, directory, approvalBoundaries }: PathInspection) {
  return { path: target, directory, boundaries: [...approvalBoundaries] };
}
