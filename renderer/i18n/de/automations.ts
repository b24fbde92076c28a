/*
 * Gives the German row texts that tell who has yet to approve, has declined or has approved an
 * automation.
 */
import type { automations as source } from '../en/automations.ts';
import type { Translation } from '../message.ts';

/**
 * You addresses the reader, One names a person, Many counts: 3 waiting gives "Wartet auf die
 * Freigabe von 3 Personen".
 */
export const automations: Translation<typeof source> = {
  runnerApproval: {
    row: {
      waitingYou: 'Wartet auf Ihre Freigabe',
      declinedYou: 'Von Ihnen abgelehnt',
      waitingOne: 'Wartet auf die Freigabe von {name}',
      waitingMany: {
        one: 'Wartet auf die Freigabe von {count} Person',
        other: 'Wartet auf die Freigabe von {count} Personen',
      },
      declinedOne: '{name} hat abgelehnt',
      declinedMany: { one: '{count} Person hat abgelehnt', other: '{count} Personen haben abgelehnt' },
      approvedOne: '{name} hat zugestimmt',
      approvedMany: { one: '{count} Person hat zugestimmt', other: '{count} Personen haben zugestimmt' },
    },
  },
};
