/*
 * Holds the European Portuguese texts for a project's participants: finding and adding them, their
 * roles, and removing them or leaving. Someone who goes may still be responsible for work, so a
 * group of texts covers handing it to a successor. Several of these come in two versions, one
 * about a named person and one addressed to the user who leaves.
 */
import type { people as source } from '../en/people.ts';
import type { Translation } from '../message.ts';

/**
 * `question` only adds a question mark, so 'Remover Ana' becomes 'Remover Ana?' and an action's
 * wording must read well both ways. `everythingTo` has no full stop because the successor is meant
 * to follow 'Passa para' for 1 or 'Passam para' for 2. The keys of `may` match those of `roles`,
 * so a new role needs a text in both.
 */
export const people: Translation<typeof source> = {
  title: 'Participantes',
  add: 'Adicionar pessoas',
  as: 'Entram como',
  search: 'Pesquisar por nome',
  moreFound: {
    one: 'Mais {count} pessoa; escreva um nome.',
    other: 'Mais {count} pessoas; escreva um nome.',
  },
  more: 'Há mais pessoas; escreva um nome.',
  nobodyFound: 'Não se encontrou mais ninguém.',
  onlyMembers:
    'Só aparecem membros de {organization}. Um administrador convida as outras pessoas na aplicação web do Ostrel.',
  searchFailed: 'Não foi possível procurar pessoas. Verifique a sua ligação.',
  added: '{name} já faz parte do projeto.',
  name: 'Nome',
  role: 'Função',
  roleOf: 'Função de {name}',
  roles: { manager: 'Gestor', editor: 'Editor', collaborator: 'Colaborador', viewer: 'Leitor' },
  may: {
    manager: 'Pode fazer tudo, também alterar as pessoas e as definições.',
    editor: 'Pode alterar todas as tarefas e entregá-las a outros.',
    collaborator: 'Pode adicionar tarefas e trabalhar nas suas.',
    viewer: 'Pode ver tudo e não alterar nada.',
  },
  you: 'eu',
  folder: 'Pasta',
  linked: 'Associada em {day}',
  notLinked: 'Não associada',
  remove: 'Remover',
  removeOne: 'Remover {name}',
  makeViewer: 'Passar {name} a leitor',
  leave: 'Sair do projeto',
  leaveNow: 'Sair',
  question: '{action}?',
  private: 'Não há aqui mais ninguém',
  privateText: 'Este projeto é privado. Escolha outro para ver quem trabalha nele.',
  nothingToHandOver: 'Nenhuma tarefa, revisão ou automatização deste projeto depende de {name}.',
  nothingOfYours:
    'Nenhuma tarefa, revisão ou automatização depende de si. Alguém do projeto pode voltar a dar-lhe acesso.',
  noSuccessor:
    'Ainda ninguém pode assumir o trabalho. Adicione primeiro alguém que possa trabalhar em tarefas.',
  everythingTo: {
    one: '{count} assunto precisa de outro responsável. Passa para',
    other: '{count} assuntos precisam de outro responsável. Passam para',
  },
  counts: 'Por fazer: {open}. Concluído: {finished}.',
  creditPasses: 'O trabalho concluído passa a nomear o novo responsável, não {name}.',
  yourCreditPasses: 'O trabalho concluído passa a nomear o novo responsável, não a si.',
  successor: 'Quem assume',
  successorFor: 'Quem assume «{title}»',
  automation: 'Automatização',
};
