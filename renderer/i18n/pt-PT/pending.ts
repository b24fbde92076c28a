/*
 * European Portuguese texts for what awaits the user, grouped by reason: questions, reviews,
 * failures, turns, refusals and shares, with wording for an empty list.
 */
import type { pending as source } from '../en/pending.ts';
import type { Translation } from '../message.ts';

export const pending: Translation<typeof source> = {
  title: 'Pendentes',
  groups: {
    questions: 'Perguntas e aprovações',
    reviews: 'Revisões',
    failures: 'Falhas',
    turns: 'É a sua vez',
    declined: 'Recusadas por outros',
    shares: 'Partilhado consigo',
  },
  empty: 'Não tem nada pendente',
  emptyText: 'As perguntas, revisões e aprovações chegam aqui.',
  allTasks: 'Ver todas as tarefas',
  showEach: 'Ver cada uma',
};
