/*
 * Gives the European Portuguese wording for using a member's own AI subscription: getting the
 * provider's tool, signing in, removing the tool, reconnecting a plan and explaining why a run
 * broke off. It is plain data with nothing to run; createTexts in texts.ts looks a message up by
 * its key and writes it with the values handed to t. One event can have a text per situation, so a
 * lost sign-in is worded differently under states and under run. Both imports are types and are
 * erased, so the English texts give the shape to check against and are not loaded from here.
 */
import type { plans as source } from '../en/plans.ts';
import type { Translation } from '../message.ts';

/**
 * Names in braces are places to fill and stay as in English, because texts.ts types a caller's
 * values from the English catalogue: with "80 MB" as size, states.missing reads "Precisa de uma
 * transferência de 80 MB." The article in "do {name}" is masculine, which suits both entries of
 * names; a feminine name would need other wording. "Definições › Planos de IA" under run repeats
 * title here and settings in shell.ts, so a change to either belongs there too. Retries say "de
 * novo", since terms.test.ts refuses "novamente" in this language. Keys with a hyphen need their
 * quotes.
 */
export const plans: Translation<typeof source> = {
  title: 'Planos de IA',
  text: 'Use a sua própria subscrição em conversas e tarefas. O Ostrel transfere a ferramenta do fornecedor, na qual deve depois iniciar sessão. Essa sessão fica neste computador e não é usada para mais ninguém.',
  brief: 'Traga o seu próprio plano',
  briefText:
    'As conversas e as tarefas podem usar a sua própria subscrição. Também pode configurar isto mais tarde nas definições.',
  failed: 'Não foi possível ler os seus planos.',
  offline: 'Pode configurar os planos quando voltar a ter ligação.',
  ready: 'Pronto',
  progress: 'Progresso da transferência',
  names: {
    'claude-code': 'Claude',
    codex: 'ChatGPT',
  },
  states: {
    notOffered: 'A sua organização não disponibiliza este plano.',
    unsupported: 'Este plano não pode ser usado neste computador.',
    missing: 'Precisa de uma transferência de {size}.',
    paused: 'A transferência está em pausa.',
    downloading: 'A transferir a ferramenta.',
    installing: 'A verificar e a instalar a ferramenta.',
    signedOut: 'Instalado. Inicie sessão para usar o seu plano.',
    signingIn: 'Conclua o início de sessão no navegador.',
    signedIn: 'Sessão iniciada. Escolha os modelos de IA numa conversa ou tarefa.',
    apiKey:
      'Sessão iniciada com uma chave de API: a utilização é faturada a essa chave, não a uma subscrição.',
  },
  actions: {
    download: 'Transferir',
    resume: 'Retomar',
    'cancel-download': 'Pausar',
    'sign-in': 'Iniciar sessão',
    'sign-in-device': 'Iniciar sessão com um código',
    'use-code': 'Usar antes um código',
    'open-sign-in-page': 'Abrir a página de início de sessão',
    'cancel-sign-in': 'Cancelar o início de sessão',
    'sign-out': 'Terminar sessão',
  },
  code: {
    device: 'Introduza este código na página:',
    label: 'Código da página de início de sessão',
    send: 'Concluir o início de sessão',
    invalid: 'Cole o código completo tal como a página o mostra.',
  },
  removal: {
    action: 'Remover',
    title: 'Remover a ferramenta do {name}?',
    text: 'As conversas e as tarefas deste plano só voltam a funcionar neste computador após nova transferência. As suas conversas e a sua sessão são mantidas.',
    inUse:
      'Não foi possível remover a ferramenta. Se uma conversa ou tarefa a estiver a usar, tente de novo quando terminar.',
  },
  failures: {
    download:
      'A transferência foi interrompida. Verifique a ligação e transfira de novo; continua onde parou.',
    integrity: 'O ficheiro não é o esperado e não é usado. Transfira-o de novo.',
    signature:
      'Não foi possível confirmar a assinatura do fornecedor, pelo que a ferramenta foi eliminada. Transfira-a de novo.',
    'disk-space': 'Não há espaço livre suficiente. Liberte espaço e transfira de novo.',
    timeout: 'O início de sessão não foi concluído a tempo. Inicie sessão de novo.',
    failed: 'O início de sessão não funcionou. Tente de novo.',
    'shell-missing': 'Este plano precisa do Git para Windows. Instale-o e inicie sessão de novo.',
    network: 'Não foi possível contactar o fornecedor. Verifique a ligação e inicie sessão de novo.',
    'cpu-unsupported': 'A ferramenta não funciona no processador deste computador.',
    'port-busy': 'Outro programa impede o início de sessão. Feche-o ou inicie sessão com um código.',
    browser: 'Não foi possível abrir o navegador. Tente de novo.',
    refused: 'Não funcionou. Tente de novo.',
  },
  reconnect: {
    title: 'Ligar o seu plano {name}',
    needed: {
      chat: 'Uma conversa usa este plano, que não está pronto neste computador.',
      task: 'Uma tarefa usa este plano, que não está pronto neste computador.',
    },
    ready: {
      chat: 'O plano está pronto. Envie a sua mensagem de novo.',
      task: 'O plano está pronto. Execute a tarefa de novo.',
    },
    notNow: 'Agora não',
    withdrawn: 'A sua organização já não disponibiliza o plano {name}. Use outro modelo de IA.',
  },
  run: {
    limit: 'O limite de utilização do seu plano foi atingido. Tente de novo quando for reposto.',
    signedOut: 'Inicie de novo sessão no seu plano em Definições › Planos de IA.',
    toolMissing: 'Transfira de novo a ferramenta do seu plano em Definições › Planos de IA.',
    shellMissing: 'Este plano precisa do Git para Windows. Instale-o e tente de novo.',
    unavailable: 'O fornecedor do seu plano está temporariamente indisponível. Tente de novo.',
    stalled:
      'A ferramenta do seu plano deixou de responder, pelo que esta resposta foi terminada. Tente de novo.',
    stopped: 'A ferramenta do seu plano parou inesperadamente. Tente de novo.',
    conversationMissing: 'A ferramenta do seu plano não encontrou esta conversa. Tente de novo.',
    toolsNotReady:
      'As ferramentas do Ostrel não estavam prontas, pelo que esta execução sem supervisão não começou. Tente daqui a pouco.',
    notSaved:
      'Não foi possível guardar esta resposta neste computador. Verifique o espaço livre e tente de novo.',
  },
  limit: {
    'five-hour': 'O seu plano {name} está perto do limite de cinco horas.',
    weekly: 'O seu plano {name} está perto do limite semanal.',
    general: 'O seu plano {name} está perto do limite.',
    used: 'Já usou {percent}%.',
    resets: 'Reposição: {day}, às {time}.',
  },
};
