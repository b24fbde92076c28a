import type { shell as source } from '../en/shell.ts';
import type { Translation } from '../message.ts';

export const shell: Translation<typeof source> = {
  navigation: 'Navegação',
  openNavigation: 'Abrir a navegação',
  fold: 'Recolher a navegação',
  unfold: 'Expandir a navegação',
  skip: 'Saltar para o conteúdo',
  home: 'Início',
  pending: 'Pendente',
  tasks: 'Tarefas',
  waiting: { one: '{count} coisa espera por si', other: '{count} coisas esperam por si' },
  notices: 'Avisos',
  memberMenu: 'A sua conta',
  settings: 'Definições',
  organizations: 'Organizações',
  signOut: 'Terminar sessão',
  signOutFailed: 'Terminou a sessão aqui, mas não foi possível avisar a nuvem.',
  organizationFailed: 'Não foi possível abrir a organização. Tente de novo daqui a pouco.',
  agentsNotSetUp: 'Os agentes ainda não estão configurados. Tudo o resto está pronto.',
  brokenView: 'Esta vista deixou de funcionar',
  brokenViewText: 'Tudo o resto continua. O texto guardado não se perdeu.',
  offline: 'Sem ligação. Está a ver o que foi guardado às {time}.',
  behind: 'A ligação está lenta ou foi interrompida. Está a ver o que foi guardado às {time}.',
  offlineUnknown: 'Sem ligação. Está a ver o que foi guardado por último.',
};
