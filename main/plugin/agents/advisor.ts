import { z } from 'zod';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import type { Hooks } from '../../contracts/engine/plugin.ts';
import { tool } from '../../contracts/engine/tool.ts';
import { trimmedText } from '../../contracts/values/trimmed-text.ts';
import { ADVISOR_MESSAGE_MAX_LENGTH, AdvisorTypeSchema } from '../../governance/bridge.ts';
import type { PluginContext } from '../entry/context.ts';
import { parseToolArguments } from '../tools/adapt.ts';
import {
  ADVISOR_USED_NOTE,
  ADVISOR_USER_MESSAGES_BETWEEN_CALLS,
  AdvisorAllowance,
  askAgainAfter,
} from './allowance.ts';

const ArgumentsSchema = z.strictObject({
  type: AdvisorTypeSchema.describe(
    "workflow: designing or changing workflows, task templates or automations; it knows how Ostrel's boards, tasks, decisions and automations work, so describe the user's process and your draft, not the product. general (default): anything else.",
  ).optional(),
  message: trimmedText(ADVISOR_MESSAGE_MAX_LENGTH),
});
const AdvisorResultSchema = z.strictObject({ advice: z.string().min(1).max(64_000) });

const DESCRIPTION =
  "Ask a stronger model for a second opinion on a hard problem. The advisor reads only your message, not the chat, the user's messages, files or tool results, and it has no tools. " +
  `You can ask once, and again only after ${ADVISOR_USER_MESSAGES_BETWEEN_CALLS} more messages from the user, so save it for the decision that matters most, such as a draft design before you show or save it. ` +
  "Write a complete brief: the user's goal and constraints in their own words, what you did and found, your draft, relevant file contents, data or error messages quoted exactly rather than summarised, and what the advisor should look at. " +
  'Weigh the advice, but compare it with what you know: where it conflicts with evidence that the advisor did not see, the evidence wins.';

export function createAdvisorHooks({ options, request }: PluginContext): Hooks {
  if (!options.capabilityManagement) return {};
  const allowance = new AdvisorAllowance();
  const advisor = tool({
    description: DESCRIPTION,
    args: ArgumentsSchema.shape,
    async execute(args, { sessionID: sessionId, abort }) {
      const { type = 'general', message } = parseToolArguments('advisor', ArgumentsSchema, args);
      const wait = allowance.wait(sessionId);
      if (wait > 0)
        throw new Error(`${new CapabilityFailure('advisor_limit_reached').message} ${askAgainAfter(wait)}`);
      const undo = allowance.use(sessionId);
      try {
        const reply = await request({ action: 'advisor.ask', sessionId, type, message }, abort);
        return `${AdvisorResultSchema.parse(reply).advice}\n\n${ADVISOR_USED_NOTE}`;
      } catch (cause) {
        if (abort.aborted) {
          undo();
          throw cause;
        }
        const failure =
          cause instanceof CapabilityFailure ? cause : new CapabilityFailure('advisor_unavailable');
        throw new Error(`${failure.message}\n\n${ADVISOR_USED_NOTE}`, { cause });
      }
    },
  });
  return {
    tool: { advisor },
    'experimental.chat.messages.transform': async (_input, { messages }) => allowance.observe(messages),
  };
}
