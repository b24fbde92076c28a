/*
 * Holds the European Portuguese texts of a step-by-step introduction to the app. Pairs such as
 * `map` and `mapText` give a heading and its explanation, while `scene` holds short sample tasks,
 * states and messages. `moved`, `movedText` and `unshared` address people whose earlier work has
 * been spread over projects.
 */
import type { brief as source } from '../en/brief.ts';
import type { Translation } from '../message.ts';

/**
 * On the second of eight steps, `step` reads 'Passo 2 de 8'. `{people}` in `unshared` is a single
 * slot, so several names have to be joined before they are filled in. `runnersText` and
 * `rolesText` state rules of the app, about approving a colleague's automation and about what a
 * role permits, and must follow those rules if they change.
 */
export const brief: Translation<typeof source> = {
  news: 'Novidades',
  step: 'Passo {step} de {steps}',
  skip: 'Saltar',
  next: 'Seguinte',
  start: 'Começar a trabalhar',
  preview: 'Pré-visualização',
  welcome: 'Boas-vindas',
  hello: 'Boas-vindas ao Ostrel',
  helloText: 'Planeie o trabalho com os seus colegas e entregue partes dele a agentes.',
  look: 'À sua maneira',
  lookText: 'Cada conjunto de cores traz uma paisagem própria. Pode alterar tudo mais tarde nas definições.',
  day: 'O seu dia num relance',
  dayText:
    'O Início mostra as suas reuniões e o que está a chegar ao prazo. O que espera por si está marcado a amarelo.',
  map: 'O mapa de um projeto',
  mapText: 'Veja cada fluxo de trabalho de um projeto fase a fase, e o que o alimenta.',
  monitor: 'Tudo num quadro',
  monitorText: 'O Acompanhamento mostra onde está cada item, quem o tem e qual precisa de si.',
  itemChat: 'Uma conversa para cada item',
  itemChatText:
    'Abra um item e fale sobre ele. O agente conhece as tarefas e avisa quando uma precisa de si.',
  roles: 'Cada pessoa tem uma função',
  rolesText: 'A função num projeto decide quem altera tudo, quem trabalha em tarefas e quem apenas vê.',
  runners: 'Escolha o que é executado aqui',
  runnersText: 'Uma automatização que um colega cria para o seu computador espera pela sua aprovação.',
  first: 'Escrever o meu resumo do dia',
  moved: 'Onde está agora o seu trabalho',
  movedText: 'O seu trabalho anterior foi distribuído por estes projetos.',
  unshared: '«{name}» é agora privado. Já não participam: {people}.',
  scene: {
    offer: 'Rever a proposta',
    invitation: 'Escrever o convite',
    room: 'Reservar a sala',
    draft: 'Rascunho',
    review: 'Revisão',
    ready: 'Pronto',
    question: 'Que data lhe convém?',
    request: 'Convida os nossos clientes',
  },
};
