/*
 * Takes one template call of an agent from raw input to a reply. `execute` passes it through
 * `#admit`, which checks it and works out its key and project, `#prepare`, which completes the
 * arguments, and `#dispatch`, which sends them and shapes the answer. A change's final arguments
 * are remembered under its key before they are sent, so that a repeat sends the same ones again.
 * Expected failures travel as a thrown `TemplateRefusal`, whose result becomes the reply.
 */
import type { TemplateAuthoringRepository, TemplateCommandContext } from '../../cloud/edge.ts';
import { TEMPLATE_CAPABILITY_ID } from '../../contracts/agents/toolsets.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import {
  templateInputFailure,
  templateValidationFailure,
  type TemplateResult,
} from '../../contracts/templates/results.ts';
import {
  TEMPLATE_COMMAND_TOOL_SCHEMAS,
  TEMPLATE_MERGE_TOOL_SCHEMAS,
  TemplateInvocationSchema,
  withTemplateArgumentAliases,
  type TemplateToolName,
} from '../../contracts/templates/tools.ts';
import { BoundedMap } from '../../contracts/values/recent-map.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import type { ResolvedHarnessCatalog } from '../../governance/catalogue.ts';
import { sha256 } from '../../support/digest.ts';
import type { DesktopChatCapabilities } from '../capabilities/service.ts';
import { expandTemplateCommand } from './expansion.ts';
import { FAILURES, refuseWith, roleFailure, TemplateRefusal } from './failures.ts';
import { TemplateMentions } from './mentions.ts';
import {
  agentTemplateResult,
  mentionsRetryLimit,
  redactRetryLimits,
  summarizeTemplateGraph,
  withWarnings,
} from './results.ts';

/** An attempt that was dropped is still safe to repeat: the backend knows its key. */
const MAX_ATTEMPTS = 1000;
const REFRESH_PENDING =
  'The template was saved. Library refresh is pending; do not repeat creation with a new idempotency key.';

interface TemplateCommandOptions {
  readonly capabilities: Pick<DesktopChatCapabilities, 'assertToolsetLoaded' | 'retrySettingsPrivate'>;
  readonly cloud: Pick<TemplateAuthoringRepository, 'execute'>;
  /** Why the member's role may not change templates in a project, as a sentence. */
  readonly roleRefusal: (projectId: string, signal: AbortSignal) => Promise<string | null>;
  /** Brings the local Library up to date. Returns whether it is. */
  readonly refresh: (scope: LocalDataScope) => Promise<boolean>;
}

/** Where a command comes from. */
interface TemplateChat {
  readonly scope: LocalDataScope;
  readonly catalog: ResolvedHarnessCatalog;
  /** The project to act in. `readOnly` is there for a Viewer, and returns the refusal's sentence. */
  readonly chatProject: (call: {
    readonly sessionId: string;
    readonly projectId: string | undefined;
  }) => Promise<{
    readonly target?: string | undefined;
    readonly readOnly?: ((signal: AbortSignal) => Promise<string>) | undefined;
  }>;
}

interface Command {
  readonly chat: TemplateChat;
  readonly sessionId: string;
  readonly tool: TemplateToolName;
  readonly signal: AbortSignal;
  readonly args: PlainRecord;
  /** Only a change has one. */
  readonly attemptKey: string | undefined;
  readonly fingerprint: string;
  /** What an earlier delivery of this call sent. */
  readonly dispatched: PlainRecord | undefined;
  readonly context: TemplateCommandContext;
}

export class TemplateCommands {
  readonly #options: TemplateCommandOptions;
  readonly #attempts = new BoundedMap<string, { fingerprint: string; dispatched: PlainRecord }>(MAX_ATTEMPTS);

  constructor(options: TemplateCommandOptions) {
    this.#options = options;
  }

  /** Never rejects: the agent must always learn whether a change may have been saved. */
  async execute(chat: TemplateChat, input: unknown, signal: AbortSignal): Promise<TemplateResult> {
    try {
      const command = await this.#admit(chat, input, signal);
      const { dispatched, attemptKey } = command;
      // A repeat skips preparation, because that can read the template, which the first delivery
      // may already have changed.
      const { args, warnings } = dispatched
        ? { args: dispatched, warnings: [] }
        : await this.#prepare(command);
      // Caught apart from the errors below: once sending has begun, a failed change may have been
      // saved, while a failed read has merely gone unanswered.
      return await this.#dispatch(command, args, warnings).catch(() =>
        attemptKey === undefined ? FAILURES.readUnconfirmed : FAILURES.changeUnconfirmed,
      );
    } catch (error) {
      return error instanceof TemplateRefusal ? error.result : FAILURES.templateUnread;
    }
  }

  async #admit(chat: TemplateChat, input: unknown, signal: AbortSignal): Promise<Command> {
    const { scope } = chat;
    const { capabilities } = this.#options;
    const invocation = TemplateInvocationSchema.safeParse(input);
    if (!invocation.success) throw new TemplateRefusal(templateValidationFailure(invocation.error));
    const { sessionId, tool, arguments: given } = invocation.data;
    // Both answers are needed before the arguments are judged. If either question fails the call
    // is refused, so unknown privacy is never taken for permission to show the limits.
    await capabilities
      .assertToolsetLoaded(scope, sessionId, TEMPLATE_CAPABILITY_ID)
      .catch(refuseWith(FAILURES.notLoaded));
    const isPrivate = await capabilities
      .retrySettingsPrivate(scope, sessionId)
      .catch(refuseWith(FAILURES.privacyUnknown));

    const parsed = TEMPLATE_COMMAND_TOOL_SCHEMAS[tool].safeParse(withTemplateArgumentAliases(tool, given));
    if (!parsed.success) throw new TemplateRefusal(templateInputFailure(parsed.error, given, 'native'));
    // The project id is taken out because it travels in the context, not in the backend's
    // arguments.
    const {
      project_id: projectId,
      ...args
    }: { project_id?: string; idempotency_key?: string } & PlainRecord = parsed.data;
    const key = args.idempotency_key;
    // The same key in another chat, account or tool is a different attempt. A call without a key
    // gets none and is not remembered.
    const attemptKey = key && [scope.organizationId, scope.accountId, sessionId, tool, key].join(':');
    // Covers the project id as well. A key first used with the title "Sweep" and then with "Mop"
    // gives two hashes, and the second call is refused below.
    const fingerprint = sha256(JSON.stringify(parsed.data));
    const attempt = attemptKey === undefined ? undefined : this.#attempts.get(attemptKey);
    if (attempt && attempt.fingerprint !== fingerprint) throw new TemplateRefusal(FAILURES.otherArguments);
    // A known attempt gets a different refusal, since its first delivery may have been saved
    // before the settings became private.
    if (isPrivate && mentionsRetryLimit(args)) {
      throw new TemplateRefusal(attempt ? FAILURES.wakeUpsPrivateAfterDispatch : FAILURES.wakeUpsPrivate);
    }

    // The refusal depends on whether the agent named a project itself or the chat's own could not
    // be found.
    const { target, readOnly } = await chat
      .chatProject({ sessionId, projectId })
      .catch(refuseWith(projectId === undefined ? FAILURES.projectUnknown : FAILURES.foreignProject));
    // A viewer may read, and may repeat a change that was already sent, so that the agent can
    // still learn what became of it. Only a new change stops here.
    if (readOnly && attemptKey !== undefined && !attempt) {
      throw new TemplateRefusal(await readOnly(signal).then(roleFailure, () => FAILURES.roleUnknown));
    }
    const context = { retrySettingsVisible: !isPrivate, projectId: target };
    return {
      chat,
      sessionId,
      tool,
      signal,
      args,
      attemptKey,
      fingerprint,
      dispatched: attempt?.dispatched,
      context,
    };
  }

  /** Turns the agent's compact arguments into those that the backend takes. */
  async #prepare(command: Command) {
    const { tool, chat, context } = command;
    try {
      const read = (target: unknown) => this.#send(command, 'ostrel_templates_get', { target });
      const mentions = new TemplateMentions(chat.catalog);
      // The order matters: mentions are attached to the expanded arguments, and the schema then
      // checks the result of both steps.
      const args = mentions.attach(tool, await expandTemplateCommand(tool, command.args, read));
      const parsed = TEMPLATE_MERGE_TOOL_SCHEMAS[tool].safeParse(args);
      if (!parsed.success) throw new TemplateRefusal(templateInputFailure(parsed.error, args, 'native'));
      // `warnings` is asked after `attach`, which has gone through the arguments by then.
      return { args: parsed.data, warnings: mentions.warnings() };
    } catch (error) {
      if (!(error instanceof TemplateRefusal)) throw error;
      // A refusal gets the same redaction as a reply, so that a private limit does not leave by
      // way of an error.
      const result = context.retrySettingsVisible ? error.result : redactRetryLimits(error.result);
      throw new TemplateRefusal(agentTemplateResult(tool, result, { batchOrderHint: false }));
    }
  }

  async #dispatch(command: Command, args: PlainRecord, warnings: readonly string[]): Promise<TemplateResult> {
    const { chat, sessionId, tool, signal, attemptKey, fingerprint, context } = command;
    const { capabilities, roleRefusal, refresh } = this.#options;
    // Comes before the attempt is recorded, so a call that was cancelled in time leaves no trace
    // in the memory.
    signal.throwIfAborted();
    // Must come before sending: if the reply is lost, this entry is what lets the repeat send
    // identical arguments.
    if (attemptKey !== undefined) this.#attempts.set(attemptKey, { fingerprint, dispatched: args });
    let result = withWarnings(summarizeTemplateGraph(await this.#send(command, tool, args)), warnings);
    // The role's own sentence explains a denial better than the backend's code. If it cannot be
    // had, the denial is passed on as it came.
    if (!result.ok && result.error.code === 'permission_denied' && context.projectId !== undefined) {
      const sentence = await roleRefusal(context.projectId, signal).catch(() => null);
      if (sentence !== null) return roleFailure(sentence);
    }
    // A receipt means that the change is saved, so a failed refresh adds a warning and does not
    // turn success into failure.
    if (result.ok && result.receipt && !(await refresh(chat.scope).catch(() => false))) {
      result = withWarnings(result, [REFRESH_PENDING]);
    }
    // The backend has answered, so a doubt about privacy hides the limits instead of the receipt.
    const isPrivate =
      !context.retrySettingsVisible ||
      (await capabilities.retrySettingsPrivate(chat.scope, sessionId).catch(() => true));
    return agentTemplateResult(tool, isPrivate ? redactRetryLimits(result) : result, {
      batchOrderHint: true,
    });
  }

  /**
   * The operation is passed separately from the command's tool, because preparing an update sends
   * a read under the same scope, context and signal.
   */
  #send({ chat: { scope }, context, signal }: Command, operation: TemplateToolName, input: unknown) {
    const { organizationId, accountId: actorUserId } = scope;
    return this.#options.cloud.execute({ organizationId, actorUserId, operation, input, context }, signal);
  }
}
