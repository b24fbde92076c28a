/*
 * Holds the European Portuguese texts for a browser that the user and the agent share. `driving`
 * says who is in control and `control` labels the ways to take it, hand it back or stop the agent.
 * Downloads that need permission are answered in the conversation, so `downloads` points there
 * instead of asking on the spot. `signIn` covers sites that ask for credentials, and `faults`
 * covers addresses, pages and tabs that cannot be used.
 */
import type { browser as source } from '../en/browser.ts';
import type { Translation } from '../message.ts';

/**
 * The double backslash in `signIn.domain` is needed: it shows as one, whereas a single one before
 * 'nome' would be read as a line break. `signIn.text` promises that the credentials go only to the
 * site and are never seen by the agent, so a change to that handling must be reflected here.
 * `stopped` limits the stop to the current answer. `tabsCount` gives '1 separador' for 1 and '4
 * separadores' for 4.
 */
export const browser: Translation<typeof source> = {
  title: 'Navegador',
  open: 'Abrir o navegador',
  tabsCount: {
    one: '{count} separador',
    other: '{count} separadores',
  },
  tabs: 'Separadores',
  page: 'Página web',
  newTab: 'Novo separador',
  closeTab: 'Fechar separador',
  asleep: 'Em repouso; volta a carregar ao ser mostrado',
  back: 'Página anterior',
  forward: 'Página seguinte',
  reload: 'Recarregar',
  address: 'Endereço',
  addressHint: 'Escreva um endereço web',
  clear: 'Limpar dados de sites…',
  empty: {
    title: 'Nenhuma página aberta',
    text: 'Escreva um endereço ou peça ao Ostrel para abrir um site.',
  },
  driving: {
    here: 'O Ostrel está a usar este separador',
    elsewhere: 'O Ostrel está a usar o navegador',
    human: 'Tem o controlo; o Ostrel aguarda',
    stopped: 'Parado: o Ostrel não pode usar o navegador nesta resposta',
  },
  control: {
    take: 'Assumir o controlo',
    continue: 'Devolver o controlo',
    block: 'Deixar perguntar de novo',
    stop: 'Parar',
    stopLabel: 'Parar o acesso ao navegador',
  },
  downloads: {
    title: 'Transferências',
    none: 'Nada foi transferido nesta conversa.',
    waiting: {
      one: '{count} transferência precisa da sua autorização',
      other: '{count} transferências precisam da sua autorização',
    },
    answer: 'Responder na conversa',
    status: {
      awaiting_approval: 'Aguarda a sua autorização na conversa',
      downloading: 'A transferir',
      completed: 'Guardado nesta conversa',
      failed: 'Não foi possível guardar',
      cancelled: 'Cancelada',
    },
  },
  signIn: {
    title: 'Iniciar sessão em {host}',
    text: 'Este site pede credenciais. Só são enviadas ao site; o agente nunca as vê.',
    insecure: 'A ligação não é cifrada: outras pessoas na rede podem ler a sua palavra-passe.',
    rejected: 'O site não aceitou essas credenciais. Tente novamente.',
    username: 'Nome de utilizador',
    domain: 'Pode precisar do domínio, como em DOMÍNIO\\nome.',
    password: 'Palavra-passe',
    submit: 'Iniciar sessão',
  },
  faults: {
    noAddress: 'Isso não é um endereço web. Escreva um como example.com.',
    load: 'Não foi possível abrir {address}. Verifique o endereço e a ligação.',
    refused: '{address} não pode ser aberto aqui: este navegador só mostra sites, nada deste computador.',
    crashed: 'Esta página deixou de funcionar',
    unreachable: 'Não foi possível carregar esta página',
    tabLimit: 'Há demasiados separadores abertos. Feche um primeiro.',
    unavailable:
      'O navegador fica pronto quando os agentes estiverem. Envie uma mensagem nesta conversa e tente novamente.',
    runEnded: 'O Ostrel já não está à espera. Envie-lhe uma mensagem para continuar.',
    show: 'Não foi possível mostrar este separador. Feche um e tente novamente.',
    general: 'O navegador não conseguiu fazer isso. Tente novamente.',
  },
};
