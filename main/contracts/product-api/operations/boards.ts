/*
 * Routes workflow board requests to one optional method, with a schema checking each direction,
 * and treats every request as a command.
 */
import { WorkflowBoardRequestSchema } from '../../boards/requests.ts';
import { WorkflowBoardResponseSchema } from '../../boards/responses.ts';
import { asRecord } from '../primitives/index.ts';
import { optionalOperation } from './operation.ts';

export const boardOperations = {
  'workflowBoards.request': optionalOperation((value) => WorkflowBoardRequestSchema.parse(value), {
    method: 'workflowBoardRequest',
    args: (request) => [request],
    value: (value) => WorkflowBoardResponseSchema.parse(asRecord(value)),
    command: true,
    // Throws when called, so a caller gets an exception here and not a failed product result.
    unserved: () => {
      throw new Error('WorkflowBoards unavailable');
    },
  }),
};
