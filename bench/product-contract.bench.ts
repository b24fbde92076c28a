/*
 * Sets the contract check of a task page against parsing the same page from JSON text.
 */
import { parseTaskPage } from '../main/contracts/product-api/tasks/views.ts';
import { taskPage } from '../main/contracts/product-api/testing/samples.ts';
import type { Row } from '../tooling/bench/row.ts';

export const rows: readonly Row[] = [
  {
    name: 'check a page of 100 tasks against reading its JSON',
    limit: 3,
    prepare() {
      const text = JSON.stringify(taskPage(100));
      // Parsed once outside the measurement, so the second side is the check alone.
      const page: unknown = JSON.parse(text);
      return { plain: () => JSON.parse(text), ours: () => parseTaskPage(page) };
    },
  },
];
