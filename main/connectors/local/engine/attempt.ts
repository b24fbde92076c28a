/*
 * Carries one tool call to its service and turns whatever happens into an Outcome. Construction
 * starts the deadline and checks the tool and, for API tools, the arguments, so a bad call throws
 * before anything is sent. The result is an exchange function that is independent of the login,
 * which lets the same prepared call be attempted under different logins. Attempts on one
 * PreparedCall share its signal and so the time left.
 */
import { CapabilityFailure } from '../../../contracts/agents/failures.ts';
import type { PlainRecord } from '../../../contracts/values/records.ts';
import type { DeadlineSignal } from '../../../support/deadline.ts';
import { executeHttpJsonOperation, type HttpJsonExecution } from '../../api/call/execute.ts';
import { ApiServiceRefusal } from '../../api/errors.ts';
import type { ConnectorSend } from '../../api/send.ts';
import { callLocalMcpTool } from '../mcp/call.ts';
import type { LocalConnectorSession } from '../network/sessions.ts';
import { textResult, type ToolCall } from './call.ts';
import { saveOutput } from './file-outputs.ts';
import type { CallLogin } from './login.ts';
import { answered, cancelled, classifyLocalConnectorFailure, refused, type Outcome } from './outcomes.ts';

/**
 * Passed on for MCP results only.
 */
const CONNECTOR_RESULT_MAX_BYTES = 40 * 1024 * 1024;
const LOCAL_CONNECTOR_READ_DEADLINE_MS = 300_000;

/**
 * onAnswer reports that the service has responded, which can be well before the result is complete
 * or the exchange fails.
 */
type Exchange = (login: CallLogin, send: ConnectorSend, onAnswer: () => void) => Promise<PlainRecord>;

/** A call whose tool and arguments have passed and whose deadline runs. */
export class PreparedCall {
  /** Aborts with the caller, or at the deadline. */
  readonly signal: AbortSignal;
  readonly #call: ToolCall;
  readonly #exchange: Exchange;

  constructor(call: ToolCall, deadline: DeadlineSignal) {
    const { toolset, tool } = call;
    const isApiRead = toolset.kind === 'api' && tool.risk === 'read';
    // API reads get at least 300,000 ms: a limit of 60,000 is raised to that, and one of 600,000
    // stays. Other calls keep the toolset's own limit.
    const milliseconds = Math.max(toolset.deadlineMs, isApiRead ? LOCAL_CONNECTOR_READ_DEADLINE_MS : 0);
    this.signal = deadline(milliseconds, [call.signal]);
    this.#call = call;
    this.#exchange = prepareExchange(call, this.signal, deadline);
  }

  get isPastDeadline(): boolean {
    // The combined signal aborts for either cause, so an abort without the caller's own is the
    // deadline. Once the caller has aborted too, this is false.
    return this.signal.aborted && !this.#call.signal.aborted;
  }

  /** One exchange with the service under one login. */
  async attempt(session: Pick<LocalConnectorSession, 'send'>, login: CallLogin): Promise<Outcome> {
    // Starts anew for each attempt, so an answer under an earlier login does not count for this
    // one.
    let hasAnswered = false;
    // The Windows login belongs to the transport and is added here, while the API login goes into
    // the exchange.
    const send: ConnectorSend = (request, signal) => session.send(request, login.windowsLogin, signal);
    try {
      return answered(await this.#exchange(login, send, () => (hasAnswered = true)));
    } catch (error) {
      const reads = this.#call.tool.risk === 'read';
      // The order of these checks matters. A refusal is a definite reply from the service and is
      // reported even if the caller has aborted meanwhile; the caller's abort then comes before
      // the guesswork of classifying an error.
      if (error instanceof ApiServiceRefusal) return refused(error, reads);
      if (this.#call.signal.aborted) return cancelled(error);
      // hasSecret looks at the API login alone; a Windows login does not set it.
      return classifyLocalConnectorFailure(error, {
        isPastDeadline: this.isPastDeadline,
        hasSecret: login.api.kind !== 'none',
        reads,
        hasAnswered,
      });
    }
  }
}

function prepareExchange(call: ToolCall, signal: AbortSignal, deadline: DeadlineSignal): Exchange {
  const { saveFile, toolset } = call;
  if (toolset.kind === 'mcp') {
    // Compared by identity, so a tool object of equal content from elsewhere is not found.
    if (!toolset.tools.includes(call.tool)) throw new CapabilityFailure('resource_not_found');
    return ({ api }, send, onHandshake) =>
      callLocalMcpTool({
        endpoint: toolset.endpoint,
        toolName: call.tool.name,
        arguments: call.arguments,
        materialize: call.materialize,
        maximumResultBytes: CONNECTOR_RESULT_MAX_BYTES,
        authentication: api,
        send,
        signal,
        onHandshake,
      });
  }

  const tool = toolset.tools.find((entry) => entry === call.tool)?.compiled;
  if (!tool) throw new CapabilityFailure('resource_not_found');
  // The parsed values are used from here on, not the raw arguments.
  const { data: values } = tool.input.safeParse(call.arguments);
  if (!values) throw new CapabilityFailure('invalid_arguments');
  return async ({ api, windowsLogin }, send, onAnswer) => {
    const execution: HttpJsonExecution = {
      operation: tool.operation,
      response: tool.response,
      arguments: values,
      allowedOrigins: toolset.definition.origins,
      headers: toolset.definition.headers,
      authentication: api,
      transportSecret: windowsLogin?.password,
      signal,
      // Wraps each request of the operation, so the first response already marks the service as
      // having answered, even if a later page fails.
      async send(request, pageSignal) {
        const response = await send(request, pageSignal);
        onAnswer();
        return response;
      },
    };
    // Without saveFile, a tool that declares a file output is executed as a plain JSON operation.
    return textResult(
      await (tool.output && saveFile
        ? saveOutput({ toolName: tool.name, execution, saveFile, deadline }, tool.output)
        : executeHttpJsonOperation(execution)),
    );
  };
}
