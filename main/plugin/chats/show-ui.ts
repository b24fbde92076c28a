/*
 * Lets the agent put an inline interface into the chat, by checking its program and answering with
 * success or a list of problems. Drawing is not done here, so the returned text serves only the
 * agent.
 */
import { z } from 'zod';
import { checkInlineUiProgram } from '../../contracts/chat/inline-ui.ts';
import type { PluginTool } from '../tools/adapt.ts';

/** Only checks the program; the window draws it from the finished call. */
export function createShowUiTool(isEnabled: (sessionId: string) => Promise<boolean>): PluginTool {
  return {
    description:
      "Show the user an inline interface in this chat: cards, key numbers, tables, a bar chart, buttons, follow-up questions or a short form. ui is one complete program as this chat's inline UI instructions describe, without Markdown fences. The chat draws it when the call finishes.",
    args: { ui: z.string() },
    validation: 'own',
    async execute({ ui }, { sessionID }) {
      // Asked anew on each call, so a change of the setting takes effect within a chat.
      if (!(await isEnabled(sessionID))) throw new Error('Inline UI is off in this chat. Answer in text.');
      // A ui that is not a string is checked as an empty program.
      const checked = checkInlineUiProgram(typeof ui === 'string' ? ui : '');
      if (checked.ok) return "Shown to the user in the chat. Don't repeat its content in your reply.";
      // The separator starts each problem on a new line with a dash, below the opening sentence.
      throw new Error(
        ['Nothing was shown. Fix these problems and call show_ui again:', ...checked.problems].join('\n- '),
      );
    },
  };
}
