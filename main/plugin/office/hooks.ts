/*
 * Prepares tool calls for computer use, Excel and Python. Computer tools pass a consent and an
 * access check before they run, and their results are annotated afterwards. Excel tools first get
 * their server revived. For Python, one hook notes the shell command and a later one takes it up
 * to choose the variables, so the two must see the same chat and call id.
 */
import { COMPUTER_NOT_APPROVED } from '../../contracts/agents/computer-access.ts';
import { COMPUTER_SERVER_NAME, EXCEL_SERVER_NAME } from '../../contracts/agents/toolsets.ts';
import type { Hooks } from '../../contracts/engine/plugin.ts';
import { RecentMap } from '../../contracts/values/recent-map.ts';
import { fieldsOf } from '../../contracts/values/records.ts';
import { annotateComputerResult, readableComputerArguments } from '../../office/toolsets.ts';
import type { PluginContext } from '../entry/context.ts';

/**
 * Bounds what is left behind by commands that never reach `shell.env`.
 */
const OBSERVED_COMMAND_LIMIT = 256;

export const isComputerTool = (tool: string) => tool.startsWith(`${COMPUTER_SERVER_NAME}_`);

/** Computer use is not judged call by call: the member allows it for the run or the chat. */
export function createComputerHooks({ office: { computer }, request, timings }: PluginContext): Hooks {
  return {
    async 'tool.execute.before'({ tool, sessionID: sessionId, callID: callId }, { args }) {
      if (!isComputerTool(tool)) return;
      // Checked before the consent, so the member is not asked about something that cannot run.
      if (!computer) throw new Error('Computer use is unavailable.');
      await timings.approval(sessionId, callId, async () => {
        // Arguments are left empty because the consent does not depend on them. The question goes
        // out for each call, as no earlier answer is kept here.
        const consent = { computerRun: true, sessionId, callId, tool: 'computer', arguments: {} } as const;
        const reply = await request({ action: 'approval.wait', ...consent });
        // Any reply other than an explicit true refuses the call.
        if (fieldsOf(reply)['allowed'] !== true) throw new Error(COMPUTER_NOT_APPROVED);
      });
      await computer.checkAccess(tool);
      // Rewrites the arguments in place; nothing is returned for use here.
      readableComputerArguments(args);
    },
    'tool.execute.after'({ tool }, result) {
      if (isComputerTool(tool)) annotateComputerResult(result);
    },
  };
}

export function createExcelHooks({ office: { excel } }: PluginContext): Hooks {
  if (!excel) return {};
  return {
    async 'tool.execute.before'({ tool }) {
      // A server that stays dead is reported by the call itself.
      if (tool.startsWith(`${EXCEL_SERVER_NAME}_`)) await excel.revive().catch(() => undefined);
    },
    dispose: () => excel.dispose(),
  };
}

/** Gives shell commands the folder's Python. The hook that sets their variables is not told the command. */
export function createPythonHooks({ office: { python } }: PluginContext): Hooks {
  const commands = new RecentMap<string>(OBSERVED_COMMAND_LIMIT);
  // Encoding the pair as JSON keeps the ids apart whatever characters they contain, and a missing
  // id becomes null.
  const keyOf = (call: { readonly sessionID?: string; readonly callID?: string }) =>
    JSON.stringify([call.sessionID, call.callID]);
  return {
    'tool.execute.before'(call, { args: { command } }) {
      if (call.tool === 'bash' && typeof command === 'string') commands.touch(keyOf(call), command);
    },
    async 'shell.env'(call, { env }) {
      // The command may be undefined if it was not noted or has dropped out, and the variables are
      // still set. Deleting the entry keeps a later call with the same id from inheriting it.
      const command = commands.get(keyOf(call));
      commands.delete(keyOf(call));
      Object.assign(env, await python.shellVariables(command, env));
    },
  };
}
