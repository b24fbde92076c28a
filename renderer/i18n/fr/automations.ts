/*
 * French text for the approval state of an automation, worded by who has acted: the reader, one
 * named person or several people.
 */
import type { automations as source } from '../en/automations.ts';
import type { Translation } from '../message.ts';

/**
 * The One texts take {name}, the Many texts {count}. Many still needs a singular because its verb
 * agrees: 1 gives "1 personne a refusé", 3 gives "3 personnes ont refusé".
 */
export const automations: Translation<typeof source> = {
  runnerApproval: {
    row: {
      waitingYou: 'Attend votre approbation',
      declinedYou: 'Vous avez refusé',
      waitingOne: 'Attend l’approbation de {name}',
      waitingMany: {
        one: 'Attend l’approbation de {count} personne',
        other: 'Attend l’approbation de {count} personnes',
      },
      declinedOne: '{name} a refusé',
      declinedMany: { one: '{count} personne a refusé', other: '{count} personnes ont refusé' },
      approvedOne: '{name} a approuvé',
      approvedMany: { one: '{count} personne a approuvé', other: '{count} personnes ont approuvé' },
    },
  },
};
