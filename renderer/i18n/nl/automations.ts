/*
 * Provides the Dutch wording for who has approved, declined or still has to approve an automation.
 * The endings of the keys tell the cases apart: `You` needs no value, `One` a `{name}` and `Many`
 * a `{count}`.
 */
import type { automations as source } from '../en/automations.ts';
import type { Translation } from '../message.ts';

/**
 * findMessage accepts `runnerApproval.row.approvedMany` as a whole because it has an `other` text;
 * a count of 3 then gives "3 personen hebben goedgekeurd". There is no `approvedYou`.
 */
export const automations: Translation<typeof source> = {
  runnerApproval: {
    row: {
      waitingYou: 'Wacht op jouw goedkeuring',
      declinedYou: 'Door jou afgewezen',
      waitingOne: 'Wacht op goedkeuring van {name}',
      waitingMany: {
        one: 'Wacht op goedkeuring van {count} persoon',
        other: 'Wacht op goedkeuring van {count} personen',
      },
      declinedOne: '{name} heeft afgewezen',
      declinedMany: { one: '{count} persoon heeft afgewezen', other: '{count} personen hebben afgewezen' },
      approvedOne: '{name} heeft goedgekeurd',
      approvedMany: {
        one: '{count} persoon heeft goedgekeurd',
        other: '{count} personen hebben goedgekeurd',
      },
    },
  },
};
