import { BOARD_PROCEDURES } from '../boards/request.ts';
import { SEARCH_PROCEDURES } from '../boards/search.ts';
import { FEED_PROCEDURES } from '../feed/procedures.ts';
import { type Call, type Reply, emptyReply, jsonBody, jsonReply } from '../http/calls.ts';
import { refuse } from '../http/errors.ts';
import { COMMENT_PROCEDURES } from './comments.ts';
import { ORGANIZATION_PROCEDURES } from './organizations.ts';
import type { Context, Procedure } from './procedure.ts';
import { TASK_DEFINITION_PROCEDURES } from './task-definition.ts';
import { TASK_SHARING_PROCEDURES } from './task-sharing.ts';
import { TASK_PROCEDURES } from './tasks.ts';
import { WORKFLOW_PROCEDURES } from './workflows.ts';

const PROCEDURES: ReadonlyMap<string, Procedure> = new Map(
  Object.entries({
    ...ORGANIZATION_PROCEDURES,
    ...FEED_PROCEDURES,
    ...TASK_DEFINITION_PROCEDURES,
    ...TASK_PROCEDURES,
    ...TASK_SHARING_PROCEDURES,
    ...COMMENT_PROCEDURES,
    ...WORKFLOW_PROCEDURES,
    ...BOARD_PROCEDURES,
    ...SEARCH_PROCEDURES,
  }),
);

export const hasProcedure = (name: string): boolean => PROCEDURES.has(name);

/** Runs a procedure as one transaction: what it changes, its log entries and its stored reply stand or fall together. */
export function callProcedure(context: Context, name: string, call: Call): Reply {
  const found = PROCEDURES.get(name);
  if (!found) throw refuse.missingProcedure(name);
  const input = jsonBody(call);
  const value = context.store.database.transaction(() => found.run(context, name, input));
  return value === undefined ? emptyReply : jsonReply(value);
}
