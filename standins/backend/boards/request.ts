/*
 * Sends each board request to the handler for its action. The action is first read loosely, just
 * to choose between the path for changes and the one for reads. Both paths then check the caller
 * and the membership before a handler runs. A change answers with the item as it stands afterwards
 * and a receipt, and a repeated key gives the earlier reply marked as replayed.
 */
import { z } from 'zod';
import {
  type WorkflowBoardRequest,
  WorkflowBoardRequestSchema,
} from '../../../main/contracts/boards/requests.ts';
import { refuse } from '../http/errors.ts';
import {
  type Context,
  type Procedure,
  assertMember,
  command,
  procedure,
  uuid,
} from '../procedures/procedure.ts';
import { sightOf } from '../tables/sight.ts';
import { access, updateMember } from './access.ts';
import { columnCards, pipeline, pipelinePage } from './cards.ts';
import { boardItems, boards, catalogue, summaries, templateStatus } from './catalogue.ts';
import { completeTask, move, patchFields, updateFields } from './changes.ts';
import { itemContext } from './context.ts';
import { launch } from './launch.ts';
import { migrate, previewMigration } from './migration.ts';

type Action = WorkflowBoardRequest['action'];
/**
 * Narrows the request to the one action, so that a handler sees just the fields which belong to
 * it.
 */
type Handler<Name extends Action, Answer> = (
  context: Context,
  organizationId: string,
  request: Extract<WorkflowBoardRequest, { action: Name }>,
) => Answer;

/** What a change leaves behind: the item that it concerned, or the new revision of something else. */
interface Changed {
  readonly workflowId?: string;
  readonly revision?: number;
}

/**
 * Being listed here is what makes an action need a command key. The keys are optional, so the
 * compiler does not report an action that is in neither table.
 */
const CHANGES: { readonly [Name in Action]?: Handler<Name, Changed> } = {
  launch,
  create: launch,
  move,
  'entity.patch': patchFields,
  'entity.update': updateFields,
  'task.complete': completeTask,
  'member.update': updateMember,
  'template.migrate': migrate,
};

const READS: { readonly [Name in Action]?: Handler<Name, object> } = {
  catalogue,
  pipeline,
  'pipeline.page': pipelinePage,
  cards: columnCards,
  'template.status': templateStatus,
  'template.migration.preview': previewMigration,
  access,
  summaries,
  list: boards,
  board: boardItems,
  context: itemContext,
};

const shape = {
  target_organization_id: uuid,
  request: WorkflowBoardRequestSchema,
  expected_actor_user_id: uuid.optional(),
};

type Input = z.output<z.ZodObject<typeof shape>>;

function checked(context: Context, input: Input): Input {
  // The actor is compared before the membership, so a switched account is reported as such.
  const { target_organization_id: organizationId, expected_actor_user_id: actor } = input;
  // Between the click and the call somebody else may have signed in.
  if (actor !== undefined && actor !== context.caller.id) throw refuse.notAllowed('another_member');
  assertMember(context, organizationId);
  return input;
}

const reads = procedure(shape, (context, input) => {
  const { target_organization_id: organizationId, request } = checked(context, input);
  // The compiler can't tie the action to its handler, hence the cast. It holds because the key is
  // the request's own action.
  return (READS[request.action] as Handler<Action, object>)(context, organizationId, request);
});

const changes = command(
  'command_key',
  { ...shape, command_key: uuid },
  (context, input) => {
    const { target_organization_id: organizationId, request } = checked(context, input);
    const change = CHANGES[request.action] as Handler<Action, Changed>;
    // Whatever else the handler returns goes into the reply as it is. The two names taken out
    // reach it through the item and the receipt.
    const { workflowId, revision, ...answer } = change(context, organizationId, request);
    // A member may see a workflow only since this change.
    const now = { ...context, sight: sightOf(context.store.database, context.caller.id) };
    // Read after the change, so the reply shows the new state. A change without a workflow, such
    // as a migration, adds no item.
    const item =
      workflowId === undefined ? {} : itemContext(now, organizationId, { workflowId, taskId: null });
    // The handler's own revision goes first, then that of the board, then 1. A migration that
    // answers revision 7 gets 7 in its receipt.
    const itemRevision = workflowId && context.store.find('workflow_board_instances', workflowId)?.revision;
    return {
      ...answer,
      ...item,
      receipt: { key: input.command_key, revision: revision ?? itemRevision ?? 1, replayed: false },
    };
  },
  (reply) => ({ ...reply, receipt: { ...reply.receipt, replayed: true } }),
);

/** All of a board's reads and changes come through one procedure. Only a change has a key, and every change needs one. */
export const BOARD_PROCEDURES: Readonly<Record<string, Procedure>> = {
  workflow_board_request: {
    run(context, name, input) {
      // A request without a readable action ends up with the reads, where the full schema applies
      // to it.
      const action = z.object({ action: z.string() }).safeParse(input['request']).data?.action ?? '';
      // hasOwn leaves out names that every object inherits, such as 'toString', which a plain
      // lookup would take for a change.
      return (Object.hasOwn(CHANGES, action) ? changes : reads).run(context, name, input);
    },
  },
};
