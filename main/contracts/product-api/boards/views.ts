/*
 * Checks two kinds of board data with imported schemas, pairing each with its own refusal message.
 */
import { BuildOverviewSchema, WorkflowRunHistorySchema } from '../../boards/build-overview.ts';
import { refusedAs } from '../primitives/index.ts';

export const parseBuildOverview = refusedAs('Build overview is invalid', (value) =>
  BuildOverviewSchema.parse(value),
);
export const parseWorkflowRunHistory = refusedAs('Workflow history is invalid', (value) =>
  WorkflowRunHistorySchema.parse(value),
);
