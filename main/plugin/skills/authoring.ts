/*
 * Builds the tools through which the model reads, creates and edits Library skills. A call is
 * validated, its local paths are put through `authorize`, and only then does one request go over
 * the bridge with the paths that were returned. Errors up to that point are thrown; from `send`
 * on, the outcome is a result object whose `commit_state` tells whether something may have been
 * saved. The tool returns it as JSON text.
 */
import { ToolCallIdSchema } from '../../contracts/agents/approval-requests.ts';
import type { ToolContext } from '../../contracts/engine/tool.ts';
import { jsonSize } from '../../contracts/values/text.ts';
import {
  MAX_CAPABILITY_REQUEST_BYTES,
  SKILL_AUTHORING_SCHEMAS as SCHEMAS,
  SKILL_AUTHORING_TOOL_NAMES,
  SkillAuthoringResultSchema,
  type SkillAuthoringRequest,
  type SkillAuthoringResult,
  type SkillAuthoringToolName,
} from '../../governance/bridge.ts';
import type { RequestCapability } from '../bridge/client.ts';
import type { PluginTool } from '../tools/adapt.ts';

const DESCRIPTIONS: Record<SkillAuthoringToolName, string> = {
  ostrel_skills_get:
    'Read the latest version of a Library skill that you may edit, whichever version this run has pinned. Pass its exact skill:<UUID> id from search_capabilities.',
  ostrel_skills_create:
    'Check a complete local skill folder and save it as a new personal Library skill, with its supporting files and non-text assets. When a check fails, nothing is saved and the errors are listed.',
  ostrel_skills_update:
    'Edit a personal skill that the user owns, with explicit before/after text or local file paths for each file. null means absent. Untouched files stay as they were, and any conflicting file rejects the whole save.',
};

const UNCONFIRMED =
  'The skill response could not be confirmed. Inspect the Library before issuing a new mutation; do not repeat creation with a fresh call.';
const TOO_LARGE =
  'These changes are too large to send as text. Nothing was saved. Write the contents to local files and pass them as file_path.';

/** Passes a file, or a folder with all it holds, through the chat's read rules and returns the paths that may be sent. */
type AuthorizePath = (place: string, context: ToolContext) => Promise<readonly string[]>;

export function createSkillAuthoringTools(request: RequestCapability, authorize: AuthorizePath) {
  const define = (tool: SkillAuthoringToolName): PluginTool => ({
    description: DESCRIPTIONS[tool],
    args: SCHEMAS[tool].shape,
    async execute(given, context) {
      const { sessionID: sessionId, callID: callId, abort } = context;
      // Checked first, so that a call without a valid id neither asks for approval nor sends
      // anything.
      if (!ToolCallIdSchema.safeParse(callId).success) {
        throw new Error('The runtime did not provide trusted skill-call identity.');
      }
      const args = SCHEMAS[tool].parse(given);
      // A set, because a file may be named on its own and also lie in a folder, or serve as both
      // before and after.
      const paths = new Set<string>();
      for (const place of localPaths(args))
        for (const found of await authorize(place, context)) paths.add(found);
      abort.throwIfAborted();
      // With no local path this is `false`, which spreads to nothing, so the request has no
      // `sourcePaths` key at all.
      const sources = paths.size > 0 && { sourcePaths: [...paths] };
      const call = { action: 'skills.author', sessionId, callId, tool, arguments: args, ...sources } as const;
      return JSON.stringify(await send(request, call, abort));
    },
  });
  return Object.fromEntries(SKILL_AUTHORING_TOOL_NAMES.map((name) => [name, define(name)]));
}

/**
 * The shape of the arguments decides: a folder counts as one path, an edit gives the `file_path`
 * of each side, and anything else gives none. For `{before: null, after: {file_path: 'a.md'}}` the
 * result is `['a.md']`; null has to be ruled out before `in`, which throws on it.
 */
function localPaths(args: ReturnType<(typeof SCHEMAS)[SkillAuthoringToolName]['parse']>): string[] {
  if ('directory' in args) return [args.directory];
  const values = 'files' in args ? args.files.flatMap(({ before, after }) => [before, after]) : [];
  return values.flatMap((value) => (value && 'file_path' in value ? [value.file_path] : []));
}

/** Failures are returned, never thrown, so that the model always learns whether a change may have been saved. */
async function send(
  request: RequestCapability,
  call: SkillAuthoringRequest,
  signal: AbortSignal,
): Promise<SkillAuthoringResult> {
  // Measured before anything is sent, so 'not_committed' is certain here.
  if (jsonSize(call) > MAX_CAPABILITY_REQUEST_BYTES) {
    return { ok: false, error: { code: 'input_invalid', commit_state: 'not_committed', message: TOO_LARGE } };
  }
  try {
    // Parsed inside the `try` because a malformed reply proves nothing either: the change may have
    // been made.
    return SkillAuthoringResultSchema.parse(await request(call, signal));
  } catch {
    // Reading changes nothing, so a lost answer to it is harmless. After a create or an update the
    // state stays unknown.
    const state = call.tool === 'ostrel_skills_get' ? 'not_committed' : 'unknown';
    return { ok: false, error: { code: 'unavailable', commit_state: state, message: UNCONFIRMED } };
  }
}
