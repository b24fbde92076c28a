/*
 * Supplies the Spanish texts of the help guide.
 */
import type { learning as source } from '../en/learning.ts';
import type { Translation } from '../message.ts';

/**
 * The guide is masculine here, "el guía", as for a person; "la guía" would suggest a handbook. New
 * texts should keep that gender.
 */
export const learning: Translation<typeof source> = {
  title: 'Aprender',
  topics: 'Temas',
  guide: 'Guía',
  ask: 'Preguntar al guía',
  empty: 'El guía explica Ostrel. No puede ver ni cambiar tu trabajo.',
  restart: 'Empezar de nuevo',
  unreachable: 'No se puede contactar con el guía. Comprueba la conexión y vuelve a preguntar.',
  failed: 'El guía no ha podido responder. Vuelve a preguntar en un momento.',
};
