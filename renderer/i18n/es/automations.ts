/*
 * Supplies the Spanish texts that tell in one row who still has to approve an automation, who
 * declined it and who approved it.
 */
import type { automations as source } from '../en/automations.ts';
import type { Translation } from '../message.ts';

/**
 * One person is named, several are counted. The verb changes with the number: 1 gives "1 persona
 * la ha aprobado", 2 gives "2 personas la han aprobado".
 */
export const automations: Translation<typeof source> = {
  runnerApproval: {
    row: {
      waitingYou: 'Espera tu aprobación',
      declinedYou: 'La has rechazado',
      waitingOne: 'Espera la aprobación de {name}',
      waitingMany: {
        one: 'Espera la aprobación de {count} persona',
        other: 'Espera la aprobación de {count} personas',
      },
      declinedOne: '{name} la ha rechazado',
      declinedMany: { one: '{count} persona la ha rechazado', other: '{count} personas la han rechazado' },
      approvedOne: '{name} la ha aprobado',
      approvedMany: { one: '{count} persona la ha aprobado', other: '{count} personas la han aprobado' },
    },
  },
};
