import type { brief as source } from '../en/brief.ts';
import type { Translation } from '../message.ts';

export const brief: Translation<typeof source> = {
  news: 'Novidades',
  step: 'Passo {step} de {steps}',
  skip: 'Saltar',
  next: 'Seguinte',
  start: 'Começar a trabalhar',
  hello: 'Bem-vindo ao Ostrel',
  helloText: 'Planeie o trabalho com os seus colegas e entregue partes dele a agentes.',
  look: 'À sua maneira',
  lookText: 'Cada paleta traz o seu próprio lugar. Pode alterar tudo mais tarde nas definições.',
  day: 'O seu dia num relance',
  dayText: 'O Início mostra as suas reuniões e o que está a vencer. O que espera por si leva o sol.',
  map: 'O mapa de um projeto',
  mapText: 'Veja cada fluxo de trabalho de um projeto fase a fase, e o que o alimenta.',
  monitor: 'Tudo num quadro',
  monitorText: 'O monitor mostra onde está cada elemento, quem o tem e qual precisa de si.',
};
