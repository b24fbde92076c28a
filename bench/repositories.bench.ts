/*
 * Compares mapping a page of backend task rows to the app's records with only parsing its JSON.
 */
import type { PlainRecord } from '../main/contracts/values/records.ts';
import { mapTask } from '../main/repositories/records.ts';
import { OWNER, taskRow } from '../main/repositories/testing/rows.ts';
import { uuid } from '../main/support/testing/uuid.ts';
import type { Row } from '../tooling/bench/row.ts';

/** A page as the backend sends it, with work of every kind. */
const PAGE = JSON.stringify(
  Array.from({ length: 200 }, (_, index) =>
    taskRow({
      id: uuid(index + 1),
      project_id: uuid(700),
      due_on: '2025-04-01',
      ...(index % 2 === 1 && {
        workflow_id: uuid(800),
        input_connections: [
          { id: 'from', from_task_id: uuid(index), outcome_key: 'completed', required: true },
        ],
      }),
      ...(index % 4 === 1 && { status: 'completed', outcome_key: 'completed', reviewer_id: OWNER }),
    }),
  ),
);

/**
 * Rows with an odd index belong to a workflow and take input from the task before them; of these,
 * indexes 1, 5, 9 and so on are completed and have a reviewer.
 */
export const rows: readonly Row[] = [
  {
    name: 'read a page of 200 tasks',
    limit: 3,
    prepare: () => ({
      plain: () => JSON.parse(PAGE),
      // Parsing is part of this side too, so the limit covers reading and mapping together.
      ours: () => (JSON.parse(PAGE) as PlainRecord[]).map(mapTask),
    }),
  },
];
