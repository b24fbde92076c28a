/*
 * Checks that a workflow started by an automation on this device is listed as the member's own,
 * whichever of its rows the cache already holds. The automation store gets both rows in full, the
 * local data gets none, the workflow or the task, and the page is then read for two lifecycles.
 */
import { expect, test } from 'vitest';
import { automation, SCOPE } from '../../automations/testing/world.ts';
import { automationInstanceId } from '../../support/occurrence-ids.ts';
import { TestLocalData, UPDATED, type Row } from '../testing/local-data.ts';
import { workflowPageWithUnadmitted } from './unadmitted.ts';

const { accountId: actorId, organizationId } = SCOPE;
const definition = automation(1);
const workflow = automationInstanceId(definition.id, UPDATED);
const rows: Readonly<Record<'workflows' | 'tasks', Row>> = {
  workflows: { id: workflow },
  tasks: { id: 'task', workflow_id: workflow, owner_id: actorId, organization_id: organizationId },
};

/** The cloud's rows of a run need not all come with the same refresh. */
test.each<readonly (keyof typeof rows)[]>([[], ['workflows'], ['tasks']])(
  'a workflow that an automation started is the member’s own while the copy holds only its %s',
  (...cached) => {
    // Gives one row to each cached collection, so the case with only the task becomes an object
    // with the single key tasks, and the workflow row must come from the automation store.
    const published = Object.fromEntries(cached.map((collection) => [collection, [rows[collection]]]));
    const access = new TestLocalData().open(SCOPE, published);
    const records = Object.entries(rows).map(([collection, payload]) => ({
      organizationId,
      collection,
      id: payload.id,
      revision: 1,
      updatedAt: UPDATED,
      payload: payload as never,
      optimistic: null,
    }));
    const run = { nominalAt: UPDATED, createdAt: UPDATED, instanceId: workflow, synced: false, records };
    access.automationStore.create(SCOPE, { ...run, definition });
    const listed = (lifecycle: 'active' | 'viewer') =>
      workflowPageWithUnadmitted(access, { actorId, lifecycle, after: null, limit: 10 }).records.map(
        ({ id }) => id,
      );
    // The actor owns the task, so the workflow counts as assigned: it appears once among the
    // active ones and not among those that are merely viewed.
    expect([listed('active'), listed('viewer')]).toEqual([[workflow], []]);
  },
);
