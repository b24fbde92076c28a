/*
 * Gives the agent one tool with two actions over a project folder whose files may still be in the
 * cloud. Both send a request over the bridge with the chat's session id and abort signal, parse
 * the reply with a schema and return it as indented JSON. Fetch first cleans and checks its paths,
 * so a bad list fails without a request.
 */
import { z } from 'zod';
import type { Hooks } from '../../contracts/engine/plugin.ts';
import { tool } from '../../contracts/engine/tool.ts';
import { ToolCallIdSchema } from '../../contracts/agents/approval-requests.ts';
import { fieldsOf, itemsOf } from '../../contracts/values/records.ts';
import {
  PROJECT_FILES_FETCH_MAX,
  ProjectFilePathSchema,
  ProjectFilesFetchResultSchema,
  ProjectFilesListResultSchema,
} from '../../governance/bridge.ts';
import type { PluginContext } from '../entry/context.ts';

/**
 * Ends with its own full stop and stands last in both the argument description and the error
 * message, so the agent reads the same rule before and after a mistake.
 */
const PATH_FORM =
  'file paths relative to the project folder, exactly as list shows them, such as Reports/2026/Budget.xlsx.';

const FetchPathsSchema = z.array(ProjectFilePathSchema).min(1).max(PROJECT_FILES_FETCH_MAX);

/** For a chat in the runtime's copy of a cloud folder. The tool mask hides it from every other chat. */
export function createProjectFilesHooks({ options, request }: PluginContext): Hooks {
  // Without capability management the tool is not registered at all.
  if (!options.capabilityManagement) return {};
  const projectFiles = tool({
    description: `This project's folder is Ostrel's copy of a folder in OneDrive, SharePoint or Google Drive, and some files may not be on this computer yet: a project bigger than the size set in Settings keeps its files in the cloud until someone needs them. File tools see only what is on this computer. Action list shows which files are still only in the cloud, with their sizes in bytes. Action fetch, with paths exactly as list shows them, downloads those files into the project folder; then read them with the usual file tools. Fetch only what you need, up to ${PROJECT_FILES_FETCH_MAX} files per call.`,
    args: {
      action: z
        .enum(['list', 'fetch'])
        .describe('list: the files still only in the cloud. fetch: download the files named in paths.'),
      paths: z
        .array(z.string().min(1).max(4096))
        .max(PROJECT_FILES_FETCH_MAX)
        .optional()
        .describe(`For fetch: ${PATH_FORM}`),
    },
    async execute(args, { sessionID: sessionId, callID, abort }) {
      const { action, paths: given } = fieldsOf(args);
      if (action === 'list') {
        const reply = await request({ action: 'project_files.list', sessionId }, abort);
        // Parsing comes before the text is made, so a reply of another shape throws and does not
        // reach the agent.
        return JSON.stringify(ProjectFilesListResultSchema.parse(reply), null, 2);
      }
      if (action !== 'fetch') throw new Error('The action is list or fetch.');
      // The Set drops repeats before the count is checked: three times Reports/a.md becomes one
      // path. One path of the wrong form, such as ../a.md, fails the whole list and leaves data
      // undefined.
      const paths = FetchPathsSchema.safeParse([...new Set(itemsOf(given))]).data;
      if (!paths) throw new Error(`Give fetch 1 to ${PROJECT_FILES_FETCH_MAX} ${PATH_FORM}`);
      // A call id of another form is left out, not refused: the value is then false, and spreading
      // false adds no field to the request.
      const call = ToolCallIdSchema.safeParse(callID).success && { callId: callID };
      const reply = await request({ action: 'project_files.fetch', sessionId, ...call, paths }, abort);
      return JSON.stringify(ProjectFilesFetchResultSchema.parse(reply), null, 2);
    },
  });
  return { tool: { project_files: projectFiles } };
}
