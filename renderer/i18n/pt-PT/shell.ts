/*
 * Supplies the Portuguese texts of the frame around the views: navigation, account menu,
 * organizations, and the messages about connection and freshness. Messages with one and other hold
 * a form per plural category; createTexts hands the plural rules of the locale to writeMessage for
 * them. Connection messages come in pairs, one with the {time} of the saved version and an
 * "Unknown" one for when there is no time to give.
 */
import type { shell as source } from '../en/shell.ts';
import type { Translation } from '../message.ts';

/**
 * In waiting, a count of 1 reads "1 coisa espera por si" and 3 reads "3 coisas esperam por si"; in
 * European Portuguese 0 also takes the other form. Verbs and participles change with the count, as
 * in "pode ser lida" and "podem ser lidas", so both forms need editing together. The 30 seconds in
 * recovering are written out and not filled in, so they have to follow the real waiting time by
 * hand.
 */
export const shell: Translation<typeof source> = {
  navigation: 'Navegação',
  openNavigation: 'Abrir a navegação',
  fold: 'Recolher a navegação',
  unfold: 'Expandir a navegação',
  navigationWidth: 'Largura da navegação',
  skip: 'Saltar para o conteúdo',
  home: 'Início',
  pending: 'Pendentes',
  tasks: 'Tarefas',
  waiting: { one: '{count} coisa espera por si', other: '{count} coisas esperam por si' },
  notices: 'Avisos',
  memberMenu: 'A sua conta',
  settings: 'Definições',
  organizations: 'Organizações',
  signOut: 'Terminar sessão',
  signingOut: 'A terminar a sessão',
  openingOrganization: 'A abrir {name}',
  organizationFailed: 'Não foi possível abrir a organização. Tente de novo daqui a pouco.',
  brokenView: 'Esta vista deixou de funcionar',
  brokenViewText: 'Tudo o resto continua a funcionar. O que foi guardado não se perdeu.',
  offline: 'Sem ligação. Está a ver a última versão guardada ({time}).',
  behind: 'A ligação está lenta ou foi interrompida. Está a ver a última versão guardada ({time}).',
  behindUnknown: 'A ligação está lenta ou foi interrompida. Está a ver o que foi guardado por último.',
  arriving: 'O Ostrel está a obter a versão mais recente. Até lá, está a ver o que foi guardado por último.',
  offlineUnknown: 'Sem ligação. Está a ver o que foi guardado por último.',
  proxyRefuses:
    'O proxy da sua rede recusa a ligação ao Ostrel. O suporte informático pode permiti-la ou configurar as credenciais do proxy neste computador.',
  cut: {
    one: 'Há mais {count} elemento que esta lista não consegue mostrar.',
    other: 'Há mais {count} elementos que esta lista não consegue mostrar.',
  },
  unreadable: {
    one: '{count} elemento não pode ser lido e falta aqui. Os outros estão completos.',
    other: '{count} elementos não podem ser lidos e faltam aqui. Os outros estão completos.',
  },
  unreadableAutomations: {
    one: '{count} das suas automatizações não pode ser lida. Se precisar da sua aprovação, nada aqui a pede.',
    other:
      '{count} das suas automatizações não podem ser lidas. Se precisarem da sua aprovação, nada aqui a pede.',
  },
  refresh: 'Recarregar',
  refreshed: 'Está tudo atualizado.',
  refreshFailed: 'Não foi possível contactar o serviço do Ostrel. Verifique a sua ligação.',
  recovering: 'A renovar a sua sessão. A sua ação espera até 30 segundos.',
  cancelRecovery: 'Cancelar a espera',
};
