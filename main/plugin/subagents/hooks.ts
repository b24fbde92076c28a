/*
 * Wires the subagent feature into the engine and yields no hooks when no scope is configured. A
 * tool call goes to admission, while journal, sessions and jobs are shared with recovery, so both
 * paths work on the same records. Engine events wait for the first recovery sweep, then retry
 * failed jobs and settle those whose parent or child chat has closed. Disposal stops the running
 * children through the job runner.
 */
import type { EngineEvent } from '../../contracts/engine/events.ts';
import type { Hooks } from '../../contracts/engine/plugin.ts';
import { tool } from '../../contracts/engine/tool.ts';
import { BoundedMap } from '../../contracts/values/recent-map.ts';
import type { PluginContext } from '../entry/context.ts';
import { SubagentAdmission, SubagentInputSchema } from './admission.ts';
import { SubagentJobs } from './jobs.ts';
import { SubagentJournal } from './journal.ts';
import { SubagentRecovery } from './recovery.ts';
import { isActive, SubagentSessions } from './sessions.ts';

/**
 * Losing an entry costs one more session lookup, nothing else.
 */
const MAX_KNOWN_CHATS = 1024;

const DESCRIPTION =
  'Delegate work to a subagent in a child conversation. ' +
  'A new conversation has fresh context, so include all relevant instructions and the exact `skill:` id of any skill that the subagent should load. ' +
  'A foreground call waits for the final response. ' +
  'A background call returns at once and reports completion automatically. ' +
  'Every new call creates a child conversation. ' +
  'The application owns conversation identity and recovery, so do not supply conversation ids. ' +
  'The model is chosen by governed configuration, not by an argument.';

/**
 * Keyed by tool name; the text is thrown as the tool's error, so the child's model reads it. A
 * `general` child has no permission rule against `subagent`, which makes this refusal what stops
 * it from nesting.
 */
const SUBAGENT_REFUSED_TOOLS: ReadonlyMap<string, string> = new Map([
  ['subagent', 'Subagents cannot start other subagents. Do this work yourself with your other tools.'],
  [
    'todowrite',
    'Subagents do not keep a checklist; the conversation that started you keeps it. Continue the task.',
  ],
  [
    'question',
    'Subagents cannot ask the user questions: nobody sees this conversation while you work. Make a reasonable assumption and state it in your final response, or report what is missing.',
  ],
]);

export function createSubagentHooks({ client, directory, options, request }: PluginContext): Hooks {
  if (options.subagentScope === undefined) return {};
  const stateFolder = process.env['XDG_STATE_HOME'];
  if (!stateFolder) throw new Error('Private subagent state directory is unavailable.');
  const sessions = new SubagentSessions(client, request);
  // The directory is part of the key, so two projects under one scope keep separate journals.
  const journal = new SubagentJournal(stateFolder, `${options.subagentScope}:${directory}`);
  const jobs = new SubagentJobs(sessions, journal);
  const services = { sessions, journal, jobs, directory };
  // The constructor starts the first sweep at once, so the services must be complete before this
  // line.
  const recovery = new SubagentRecovery(services);
  const admission = new SubagentAdmission(services, recovery);
  const hasParent = new BoundedMap<string, boolean>(MAX_KNOWN_CHATS);

  return {
    tool: {
      subagent: tool({
        description: DESCRIPTION,
        args: SubagentInputSchema.shape,
        execute: (args, call) => admission.admit(args, call),
      }),
    },
    async 'tool.definition'({ toolID }, output) {
      if (toolID !== 'subagent') return;
      // Rebuilt from the constant instead of appended to the output, so repeated calls cannot pile
      // up agent lists. Hidden and primary agents are left out.
      const lines = (await sessions.agents())
        .filter(({ hidden, mode }) => !hidden && mode !== 'primary')
        .map(({ name, description }) => `${name}: ${description ?? 'Use when explicitly requested.'}`);
      output.description = [DESCRIPTION, 'Available subagents:', ...lines].join('\n');
    },
    async 'tool.execute.before'({ tool: name, sessionID }) {
      const refusal = SUBAGENT_REFUSED_TOOLS.get(name);
      if (refusal === undefined) return;
      // `??` lets a cached `false` count as a hit. If the lookup throws, nothing is cached and the
      // tool call fails instead of slipping through.
      const isChild = hasParent.get(sessionID) ?? (await sessions.get(sessionID)).parentID !== undefined;
      hasParent.set(sessionID, isChild);
      if (isChild) throw new Error(refusal);
    },
    async event({ event }) {
      // Acting earlier could settle a job that the sweep is still taking up.
      await recovery.swept;
      if (event.type === 'session.status' && event.properties.status.type === 'idle') await recovery.retry();
      const closed = closedChat(event);
      if (closed === undefined) return;
      for (const job of await journal.list()) {
        if (job.parentID === closed) await jobs.drop(job);
        else if (job.sessionID === closed) await jobs.cancelChild(job);
      }
    },
    dispose: () => jobs.dispose(),
  };
}

/**
 * Gives the chat's id on deletion or when an update shows it archived; other updates, such as a
 * new title on a live chat, give undefined.
 */
function closedChat({ type, properties }: EngineEvent): string | undefined {
  if (type !== 'session.deleted' && type !== 'session.updated') return undefined;
  const { id } = properties.info;
  return type === 'session.deleted' || !isActive(properties.info) ? id : undefined;
}
