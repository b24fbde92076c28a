/*
 * Builds the callable tools of one script run and forwards each call to the port that carries it
 * out. Calls of every kind take their ids from one shared counter. Connector and product calls
 * pass any approval set on the tool before they reach a port, while computer calls ask for their
 * own consent first. Results of connectors, products and templates are converted before the script
 * gets them. A refused call throws an error, and several of these errors tell the caller what to
 * do instead.
 */
import { namesConnectorLocalFiles, namesConnectorSaveFolder } from '../../cloud-client/transfers.ts';
import { BrowserOperationSchema } from '../../contracts/agents/browser.ts';
import { COMPUTER_NOT_APPROVED } from '../../contracts/agents/computer-access.ts';
import {
  COMPUTER_CAPABILITY_ID,
  COMPUTER_SERVER_NAME,
  COMPUTER_TOOLS,
  toolsetCapabilityId,
  toolsetOfTool,
  type ProductCapabilityId,
} from '../../contracts/agents/toolsets.ts';
import {
  TEMPLATE_COMMAND_TOOL_SCHEMAS,
  TEMPLATE_TOOL_NAMES,
  type TemplateInvocation,
} from '../../contracts/templates/tools.ts';
import { fieldsOf, type PlainRecord } from '../../contracts/values/records.ts';
import type { CapabilityRequest, ScriptRunRequest } from '../../governance/bridge.ts';
import type { AskApproval } from '../../governance/policy.ts';
import type { ScriptGrant } from '../../scripts/script-runner.ts';
import { invocationKey } from '../../support/invocation-key.ts';
import type { ScriptComputer } from './computer.ts';
import { connectorScriptValue, productScriptValue, templateScriptValue, toolArguments } from './values.ts';

type ConnectorTool = ScriptRunRequest['tools'][number];
type ProductTool = NonNullable<ScriptRunRequest['productTools']>[number];

/** How a script's calls take the same ways as the agent's direct ones. */
export interface ChatToolPorts {
  readonly request: (request: CapabilityRequest, signal: AbortSignal) => Promise<unknown>;
  readonly approve: AskApproval;
  readonly productCall: (
    call: { readonly callId: string; readonly toolName: string; readonly arguments: PlainRecord },
    signal: AbortSignal,
  ) => Promise<unknown>;
  readonly templateCall: (invocation: TemplateInvocation, signal: AbortSignal) => Promise<unknown>;
  /** Those that the chat has loaded. */
  readonly toolsets: readonly ProductCapabilityId[];
  readonly computer: Pick<ScriptComputer, 'call' | 'close'>;
}

/** The tools of one script run. Each call is identified and approved like a direct call of the same tool. */
export class ChatScriptTools {
  readonly #run: ScriptRunRequest;
  readonly #ports: ChatToolPorts;
  /**
   * Shared by all kinds of tool, so no two calls of this run get the same call id.
   */
  #calls = 0;

  constructor(run: ScriptRunRequest, ports: ChatToolPorts) {
    this.#run = run;
    this.#ports = ports;
  }

  /**
   * The name of each grant is what the script calls. The browser and computer tools are added only
   * when the run carries them, and a run without product tools counts as having none.
   */
  grants(): ScriptGrant[] {
    const { tools, productTools = [], browser, computer } = this.#run;
    const grant = (name: string, call: ScriptGrant['call']) => ({ name, call });
    return [
      ...tools.map((tool) => grant(tool.name, (...call) => this.#connector(tool, ...call))),
      ...productTools.map((tool) => grant(tool.name, (...call) => this.#product(tool, ...call))),
      ...(browser ? [grant('browser', (...call) => this.#browser(...call))] : []),
      ...(computer ? COMPUTER_TOOLS : []).map((tool) =>
        grant(`${COMPUTER_SERVER_NAME}_${tool}`, (...call) => this.#computer(tool, ...call)),
      ),
    ];
  }

  /**
   * Both refusals come before the call takes a number or asks for approval, so nobody is asked to
   * approve a call that would be refused anyway.
   */
  async #connector(tool: ConnectorTool, given: unknown, signal: AbortSignal): Promise<unknown> {
    const { name, connectorId, toolName } = tool;
    const input = toolArguments(given);
    if (namesConnectorLocalFiles(toolName, input)) {
      throw new Error(`Scripts can't send files. Call ${name} directly to send files from this computer.`);
    }
    if (namesConnectorSaveFolder(toolName, input)) {
      throw new Error(
        `Scripts can't save downloads into a folder. Call ${name} directly with save_to_folder, or leave it out here.`,
      );
    }
    // The ids returned here also go into the request below, so the approval and the execution
    // refer to the same call.
    const call = await this.#approvedCall(tool, input, signal);
    const request = {
      action: 'connector.execute',
      ...call,
      connectorId,
      toolName,
      arguments: input,
    } as const;
    return connectorScriptValue(await this.#ports.request(request, signal));
  }

  async #product(tool: ProductTool, given: unknown, signal: AbortSignal): Promise<unknown> {
    const { name, toolName } = tool;
    // The toolset is looked up by the name the script uses, and a tool that belongs to no toolset
    // passes. This comes first, so a script learns what to load before its arguments are looked
    // at.
    this.#assertLoaded(name, toolsetOfTool(name));
    const input = toolArguments(given);
    const { sessionId, callId } = await this.#approvedCall(tool, input, signal);
    // Template tools take another port and another conversion. Finding the name in the list also
    // narrows it to a known template, which the schema lookup below needs.
    const template = TEMPLATE_TOOL_NAMES.find((known) => known === toolName);
    if (!template) {
      return productScriptValue(
        await this.#ports.productCall({ callId, toolName, arguments: input }, signal),
      );
    }
    // Only templates whose schema has the field get a key. It is made from the session, call id
    // and template, and spread after the input below, so it replaces a key that the script passed
    // itself.
    const changes = 'idempotency_key' in TEMPLATE_COMMAND_TOOL_SCHEMAS[template].shape;
    const key = changes ? { idempotency_key: invocationKey(sessionId, callId, template) } : {};
    const invocation = { sessionId, callId, tool: template, arguments: { ...input, ...key } };
    return templateScriptValue(await this.#ports.templateCall(invocation, signal));
  }

  async #browser(given: unknown, signal: AbortSignal): Promise<unknown> {
    const input = toolArguments(given);
    // A script may wrap the operation as { operation: {...} } or pass its fields directly. A null
    // operation also falls back to the whole input.
    const { data: operation, error } = BrowserOperationSchema.safeParse(input['operation'] ?? input);
    if (!operation) {
      // At most three issues are reported. One that concerns the whole value has an empty path and
      // is shown under "operation".
      const issues = error.issues
        .slice(0, 3)
        .map(({ path, message }) => `${path.join('.') || 'operation'}: ${message}`);
      throw new Error(`The browser operation is invalid: ${issues.join('; ')}`);
    }
    if (operation.kind === 'screenshot') {
      throw new Error(
        'Scripts get no images. Take the screenshot with a direct browser call, or read the page with a snapshot.',
      );
    }
    return this.#ports.request({ action: 'browser.execute', ...this.#nextCall(), operation }, signal);
  }

  async #computer(tool: string, given: unknown, signal: AbortSignal): Promise<unknown> {
    this.#assertLoaded(`${COMPUTER_SERVER_NAME}_${tool}`, COMPUTER_CAPABILITY_ID);
    const input = toolArguments(given);
    // Every computer call sends this request, with the general tool name and empty arguments, so
    // the question carries neither the action nor its input.
    const consent = await this.#ports.request(
      { action: 'approval.wait', computerRun: true, ...this.#nextCall(), tool: 'computer', arguments: {} },
      signal,
    );
    // Anything but an explicit true counts as a refusal, including an answer without the field.
    if (fieldsOf(consent)['allowed'] !== true) throw new Error(COMPUTER_NOT_APPROVED);
    return this.#ports.computer.call(tool, input, signal);
  }

  #assertLoaded(name: string, toolset: ProductCapabilityId | undefined): void {
    if (toolset === undefined || this.#ports.toolsets.includes(toolset)) return;
    const id = toolsetCapabilityId(toolset);
    throw new Error(
      `${name} is in ${id}, which this chat hasn't loaded. Call load_capabilities({ids:["${id}"]}), then run the script again.`,
    );
  }

  /**
   * Takes the number first, then waits for approval, and returns the ids only once that has
   * resolved. The answer isn't read, so a refusal has to arrive as a rejection to stop the call.
   */
  async #approvedCall({ name, approval }: ProductTool, input: PlainRecord, signal: AbortSignal) {
    const call = this.#nextCall();
    if (approval !== undefined) {
      // Only "ask" adds a permission key for the tool. For "every_time" this is false, and
      // spreading false adds no field.
      const lasting = approval === 'ask' && { toolPermission: `tool:${name}` };
      await this.#ports.approve(
        { action: 'approval.wait', ...call, tool: name, arguments: input, ...lasting },
        signal,
      );
    }
    return call;
  }

  /**
   * Counts before use, so the numbers start at 1: in a run with call id "c7", the second call
   * becomes "c7-s2". Numbers follow the order in which calls get here, not the order in which they
   * finish.
   */
  #nextCall() {
    this.#calls += 1;
    return { sessionId: this.#run.sessionId, callId: `${this.#run.callId}-s${this.#calls}` };
  }
}
