/*
 * Gathers the procedures of all areas under their names and runs one by name for a call.
 * callProcedure looks the name up, reads the body as JSON, turns away text that the database
 * cannot keep, and only then opens the transaction. Whatever the procedure returns becomes the
 * reply. A new group of procedures can be called only once it is spread into the table here.
 */
import { CONNECTION_PROCEDURES } from '../../connectors/sign-in.ts';
import { USAGE_PROCEDURES } from '../../gateway/usage.ts';
import { AUTOMATION_PROCEDURES } from '../automations/procedures.ts';
import { BOARD_PROCEDURES } from '../boards/request.ts';
import { SEARCH_PROCEDURES } from '../boards/search.ts';
import { FEED_PROCEDURES } from '../feed/procedures.ts';
import { SNAPSHOT_PROCEDURES } from '../feed/snapshots.ts';
import { type Call, type Reply, emptyReply, jsonBody, jsonReply } from '../http/calls.ts';
import { refuse } from '../http/errors.ts';
import { LOCAL_CONNECTOR_PROCEDURES } from '../local-connectors/procedures.ts';
import { SKILL_PROCEDURES } from '../skills/procedures.ts';
import { ATTACHMENT_PROCEDURES } from '../storage/comment-attachments.ts';
import { CONNECTOR_FILE_PROCEDURES } from '../storage/connector-files.ts';
import { LIBRARY_PROCEDURES } from '../library/procedures.ts';
import { POLICY_GROUP_PROCEDURES } from '../policy/groups.ts';
import { POLICY_PROCEDURES } from '../policy/reads.ts';
import { AGENT_TASK_PROCEDURES } from '../runs/agent-procedures.ts';
import { TASK_RUN_PROCEDURES } from '../runs/run-procedures.ts';
import { AGENT_TEMPLATE_PROCEDURES } from '../templates/procedures.ts';
import { SHARED_WORKSPACE_PROCEDURES } from '../workspaces/procedures.ts';
import { COMMENT_PROCEDURES } from './comments.ts';
import { DEPENDENCY_PROCEDURES } from './dependencies.ts';
import { INVITATION_PROCEDURES } from './invitations.ts';
import { PEOPLE_PROCEDURES } from './people.ts';
import { PLAN_USAGE_PROCEDURES } from './plan-usage.ts';
import { PROJECT_PROCEDURES } from '../projects/commands.ts';
import { ORGANIZATION_PROCEDURES } from './organizations.ts';
import type { Context, Procedure } from './procedure.ts';
import { TASK_DEFINITION_PROCEDURES } from './task-definition.ts';
import { TASK_SHARING_PROCEDURES } from './task-sharing.ts';
import { TASK_PROCEDURES } from './tasks.ts';
import { WORKFLOW_PROCEDURES } from './workflows.ts';

/**
 * Names share one space: if two groups used the same name, the later spread would win without an
 * error. A Map finds only what was put in, so a name such as toString, which a plain object
 * inherits, is not taken for a procedure.
 */
const PROCEDURES: ReadonlyMap<string, Procedure> = new Map(
  Object.entries({
    ...ORGANIZATION_PROCEDURES,
    ...FEED_PROCEDURES,
    ...SNAPSHOT_PROCEDURES,
    ...PLAN_USAGE_PROCEDURES,
    ...TASK_DEFINITION_PROCEDURES,
    ...TASK_PROCEDURES,
    ...TASK_SHARING_PROCEDURES,
    ...COMMENT_PROCEDURES,
    ...DEPENDENCY_PROCEDURES,
    ...ATTACHMENT_PROCEDURES,
    ...CONNECTION_PROCEDURES,
    ...CONNECTOR_FILE_PROCEDURES,
    ...LOCAL_CONNECTOR_PROCEDURES,
    ...INVITATION_PROCEDURES,
    ...PEOPLE_PROCEDURES,
    ...PROJECT_PROCEDURES,
    ...SHARED_WORKSPACE_PROCEDURES,
    ...WORKFLOW_PROCEDURES,
    ...BOARD_PROCEDURES,
    ...SEARCH_PROCEDURES,
    ...LIBRARY_PROCEDURES,
    ...SKILL_PROCEDURES,
    ...AUTOMATION_PROCEDURES,
    ...POLICY_PROCEDURES,
    ...USAGE_PROCEDURES,
    ...POLICY_GROUP_PROCEDURES,
    ...TASK_RUN_PROCEDURES,
    ...AGENT_TASK_PROCEDURES,
    ...AGENT_TEMPLATE_PROCEDURES,
  }),
);

/**
 * Lets a caller ask whether a name is known without running anything.
 */
export const hasProcedure = (name: string): boolean => PROCEDURES.has(name);

/** The one character that the hosted database cannot keep, as JSON writes it. */
const NUL = /(?<!\\)(?:\\\\)*\\u0000/;

/** Runs a procedure as one transaction: what it changes, its log entries and its stored reply stand or fall together. */
export function callProcedure(context: Context, name: string, call: Call): Reply {
  const found = PROCEDURES.get(name);
  if (!found) throw refuse.missingProcedure(name);
  // Parsing and the check below come before the transaction, so a bad body never opens one.
  const input = jsonBody(call);
  // The plain search is cheap and spares most bodies the pattern. The pattern then counts
  // backslashes: one before u0000 is the character itself and is refused, while two are an escaped
  // backslash followed by ordinary text and pass.
  if (call.body.includes('\\u0000') && NUL.test(call.body.toString())) throw refuse.nulCharacter();
  // An error thrown inside leaves through the transaction, so no reply is built from a
  // half-finished change.
  const value = context.store.database.transaction(() => found.run(context, name, input));
  // Only undefined gives an empty reply. A null, as the policy reads return for a member without a
  // record, is sent as JSON.
  return value === undefined ? emptyReply : jsonReply(value);
}
