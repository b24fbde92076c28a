/*
 * European Portuguese wording for an approval that is awaited, declined or given.
 */
import type { automations as source } from '../en/automations.ts';
import type { Translation } from '../message.ts';

/**
 * The `One` texts name a person, the `Many` texts count them: `approvedMany` gives '1 pessoa
 * aprovou' for 1 and '3 pessoas aprovaram' for 3.
 */
export const automations: Translation<typeof source> = {
  runnerApproval: {
    row: {
      waitingYou: 'Espera pela sua aprovação',
      declinedYou: 'Recusada por si',
      waitingOne: 'Espera pela aprovação de {name}',
      waitingMany: {
        one: 'Espera pela aprovação de {count} pessoa',
        other: 'Espera pela aprovação de {count} pessoas',
      },
      declinedOne: '{name} recusou',
      declinedMany: { one: '{count} pessoa recusou', other: '{count} pessoas recusaram' },
      approvedOne: '{name} aprovou',
      approvedMany: { one: '{count} pessoa aprovou', other: '{count} pessoas aprovaram' },
    },
  },
};
