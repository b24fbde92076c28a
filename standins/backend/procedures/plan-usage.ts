/*
 * Stores a batch of usage events for a member of the organization, one row per event, and answers
 * with the identifiers it was sent.
 */
import { z } from 'zod';
import { PlanUsageEventSchema } from '../../../main/contracts/agents/plan-usage.ts';
import { assertMember, procedure, uuid } from './procedure.ts';

/** Keeps each turn once, however often it is reported. */
const recordPlanUsage = procedure(
  { target_organization_id: uuid, usage_events: z.array(PlanUsageEventSchema).min(1).max(100) },
  (context, { target_organization_id: organizationId, usage_events: events }) => {
    assertMember(context, organizationId);
    for (const event of events) {
      // Lower case makes two spellings of one identifier collide, so the first stored event stays
      // and a repeat still counts as accepted below.
      context.store.database.run(
        'INSERT INTO plan_usage VALUES (:id, :organizationId, :member, :event) ON CONFLICT DO NOTHING',
        {
          id: event.runtimeEventId.toLowerCase(),
          organizationId,
          member: context.caller.id,
          event: JSON.stringify(event),
        },
      );
    }
    return { acceptedIds: events.map(({ runtimeEventId }) => runtimeEventId) };
  },
);

export const PLAN_USAGE_PROCEDURES = { record_device_plan_usage: recordPlanUsage };
