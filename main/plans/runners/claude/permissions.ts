/*
 * Answers the agent library's permission requests by asking the turn's sink. The hook and the
 * callback share one map of decisions keyed by call id, so whichever comes first asks and the
 * other awaits the same promise. Tool names and inputs are translated to the engine's form before
 * asking, and an input that the sink changed is translated back. Questions to the member are
 * answered only through the callback, which merges the answers into the tool's input.
 */
import { fieldsOf, recordsOf, type PlainRecord } from '../../../contracts/values/records.ts';
import { failureText, QUESTION_DECLINED, readQuestion, scalar } from '../fields.ts';
import type { PlanAuthorizeDecision, PlanTurnSink } from '../runner.ts';
import type { CanUseTool, PermissionResult, ToolHook } from './library.ts';
import {
  claudeInput,
  engineInput,
  openCodeToolName,
  PRODUCT_TOOL_PREFIX,
  QUESTION_TOOL,
} from './tool-names.ts';

const REFUSED = "Ostrel's tool policy refused this action.";

/** The tool host judges its own tools, and a subagent's calls are judged one by one. */
const isJudgedElsewhere = (name: string) => name === 'Agent' || name.startsWith(PRODUCT_TOOL_PREFIX);

/** The library may ask about one call through both its hook and its callback; the member is asked once. */
export function claudePermissions(sink: PlanTurnSink): { hook: ToolHook; canUseTool: CanUseTool } {
  // Holds promises and not settled results, so that a second request still finds the decision
  // while the member is making it.
  const decisions = new Map<string, Promise<PlanAuthorizeDecision>>();

  async function authorizeOnce(
    callId: string,
    name: string,
    input: PlainRecord,
    signal: AbortSignal,
  ): Promise<PermissionResult> {
    const tool = openCodeToolName(name);
    const decision =
      decisions.get(callId) ??
      // The library might take a hook that throws for one without an opinion, and run the call.
      sink
        .authorize({ callId, tool, input: engineInput(tool, input) }, signal)
        .catch((error: unknown): PlanAuthorizeDecision => ({ allowed: false, message: failureText(error) }));
    // Calls without an id must not inherit each other's approval.
    if (callId) decisions.set(callId, decision);
    const { allowed, message, updatedInput } = await decision;
    if (!allowed) return { behavior: 'deny', message: message || REFUSED };
    // When the sink changed nothing, the caller's own input goes back, without the `filePath` that
    // was added for the engine.
    return { behavior: 'allow', updatedInput: updatedInput ? claudeInput(tool, updatedInput) : input };
  }

  async function ask(callId: string, input: PlainRecord, signal: AbortSignal): Promise<PermissionResult> {
    const questions = recordsOf(input['questions']).map((entry) => ({
      ...readQuestion(entry),
      multiple: entry['multiSelect'] === true,
      custom: true,
    }));
    const given = await sink.question({ callId, questions }, signal);
    if (!given) return { behavior: 'deny', message: QUESTION_DECLINED };
    // Answers are keyed by the question's text. The choices 'A' and 'B' become 'A, B', and a
    // question without an entry gets an empty string.
    const answers = questions.map(({ question }, index) => [question, given[index]?.join(', ') ?? '']);
    return { behavior: 'allow', updatedInput: { ...input, answers: Object.fromEntries(answers) } };
  }

  return {
    async hook(event, toolUseId, { signal }) {
      const name = scalar(event['tool_name']);
      // An empty object expresses no opinion. Questions must pass through here undecided, because
      // only `canUseTool` can collect their answers.
      if (event['hook_event_name'] !== 'PreToolUse' || name === QUESTION_TOOL || isJudgedElsewhere(name))
        return {};
      // The argument may be undefined; the event's own field is then the key that has to match the
      // callback's id.
      const callId = toolUseId ?? scalar(event['tool_use_id']);
      const result = await authorizeOnce(callId, name, fieldsOf(event['tool_input']), signal);
      return {
        hookSpecificOutput: {
          hookEventName: 'PreToolUse',
          permissionDecision: result.behavior,
          ...(result.behavior === 'allow'
            ? { updatedInput: result.updatedInput }
            : { permissionDecisionReason: result.message }),
        },
      };
    },
    async canUseTool(name, input, { signal, toolUseID }) {
      if (name === QUESTION_TOOL) return ask(toolUseID, input, signal);
      if (isJudgedElsewhere(name)) return { behavior: 'allow', updatedInput: input };
      return authorizeOnce(toolUseID, name, input, signal);
    },
  };
}
