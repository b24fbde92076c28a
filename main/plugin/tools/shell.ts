/*
 * Swaps in its own argument schema for the bash tool and rewrites bash results afterwards. The two
 * hooks meet in the description argument: the schema asks the model for it, and the later hook
 * turns it into the title and a metadata field. Other tools pass through untouched.
 */
import { nativeShellOutcome, shellActivityDescription } from '../../contracts/agents/shell-results.ts';
import type { Hooks } from '../../contracts/engine/plugin.ts';

const SHELL_ARGUMENTS = {
  type: 'object',
  properties: {
    command: { type: 'string', description: 'The command to execute' },
    timeout: {
      type: 'integer',
      minimum: 1,
      maximum: Number.MAX_SAFE_INTEGER,
      description: 'Optional timeout in milliseconds',
    },
    workdir: {
      type: 'string',
      description: 'The working directory. Defaults to the current directory. Use this instead of cd.',
    },
    description: {
      type: 'string',
      description:
        "In the user's language, describe what you are doing in 3–6 everyday words, such as 'Check the latest changes'. Avoid technical terms, code, file names, paths, and sensitive details.",
    },
  },
  required: ['command'],
  additionalProperties: false,
};

/** Makes a command say plainly, to the model and on its card, what it was for and whether it succeeded. */
export function createShellHooks(): Hooks {
  return {
    'tool.definition'({ toolID }, output) {
      // A fresh clone keeps later edits of this output away from the shared constant.
      if (toolID === 'bash') output.jsonSchema = structuredClone(SHELL_ARGUMENTS);
    },
    'tool.execute.after'({ tool, args }, result) {
      if (tool !== 'bash') return;
      const { outcome, exitCode } = nativeShellOutcome(result.metadata);
      const line = `[Command outcome: ${outcome}${exitCode === null ? '' : `; exit code: ${exitCode}`}]\n`;
      // The prefix test keeps a second pass with the same outcome from adding the line twice.
      // Missing output becomes the line alone.
      if (!result.output?.startsWith(line)) result.output = line + (result.output ?? '');
      const description = shellActivityDescription(args['description']);
      if (!description) return;
      result.title = description;
      // The spread keeps the metadata that is already there.
      result.metadata = { ...result.metadata, description };
    },
  };
}
