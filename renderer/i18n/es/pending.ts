/*
 * Supplies the Spanish headings and empty state for things that wait for the user.
 */
import type { pending as source } from '../en/pending.ts';
import type { Translation } from '../message.ts';

/**
 * "Rechazadas" and "cada una" are feminine because they stand for tasks or similar nouns, so they
 * do not suit a masculine one.
 */
export const pending: Translation<typeof source> = {
  title: 'Pendiente',
  groups: {
    questions: 'Preguntas y aprobaciones',
    reviews: 'Revisiones',
    failures: 'Fallos',
    turns: 'Te toca a ti',
    declined: 'Rechazadas por otros',
    shares: 'Compartido contigo',
  },
  empty: 'No tienes nada pendiente',
  emptyText: 'Aquí llegan las preguntas, revisiones y aprobaciones.',
  allTasks: 'Ver todas las tareas',
  showEach: 'Ver cada una',
};
