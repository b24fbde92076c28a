/*
 * Holds the European Portuguese texts with which an administrator offers an OData service to
 * members as a connector. The wording follows a path: enter the address and credentials, read the
 * service, choose data sets, test one, then name the connector and save it as a draft, which
 * members can use only after an administrator activates it in the web application. Two other paths
 * change an existing connector, by replacing its data sets or by storing shared credentials.
 * `failures` holds the reasons why a step in these paths is refused.
 */
import type { connectorSetup as source } from '../en/connector-setup.ts';
import type { Translation } from '../message.ts';

/**
 * `serviceText` says setup does not keep the credentials, while `sharedText` says shared ones are
 * stored once the test works and replace what members entered. `updateText` announces an immediate
 * change for all members, unlike the draft in `proposed`. `tooMany` receives its limit through
 * `{most}`, but `too_many_tools` spells out 128, so that number must be edited here. By
 * `headerFault`, 'x-token' is an accepted header name and 'token' is not. `basic_requires_https`
 * says nothing was sent, which is true only if the check precedes the request. With 3 of 12 sets
 * picked, `chosen` reads 'Escolhidos: 3 de 12'.
 */
export const connectorSetup: Translation<typeof source> = {
  title: 'Conectores nos computadores dos membros',
  text: 'Para serviços acessíveis apenas a partir da rede da sua organização. Só os administradores veem isto.',
  add: 'Configurar um serviço OData',
  serviceText:
    'Este computador lê o que o serviço oferece. As credenciais servem para isso e para um teste, e não são guardadas.',
  address: 'Endereço do serviço',
  loginKind: 'Tipo de credenciais',
  kinds: {
    windows: 'Conta Windows',
    basic: 'Utilizador e palavra-passe',
    bearer: 'Token de portador',
    api_key: 'Chave de API',
    none: 'Sem credenciais',
  },
  header: 'Cabeçalho que leva a chave',
  headerFault: 'Use «api-key» ou um nome que comece por «x-».',
  read: 'Ler o serviço',
  dataSets: 'Conjuntos de dados',
  dataText: 'Escolha os conjuntos de dados que os agentes podem ler. Não podem alterar nada neles.',
  noDataSets: 'Este serviço não tem nenhum conjunto de dados que os agentes possam ler.',
  chooseAll: 'Escolher todos',
  chooseNone: 'Não escolher nenhum',
  noneFound: 'Nenhum conjunto de dados tem esse nome.',
  more: 'Há mais. Pesquise para os encontrar.',
  chosen: 'Escolhidos: {chosen} de {offered}',
  tooMany: 'Escolha no máximo {most}.',
  skipped: 'Funções e conjuntos de dados que não podem ser oferecidos: {count}',
  testWith: 'Testar com',
  test: 'Testar e continuar',
  tested: 'O teste funcionou. Registos lidos de {name}: {rows}',
  name: 'Nome do conector',
  nameTaken: 'Outro conector tem este nome.',
  description: 'Descrição',
  descriptionNote: 'Opcional. Diz a membros e agentes para que serve o conector.',
  tools: {
    query: 'Consultar e exportar',
    per_data_set: 'Uma por conjunto de dados',
  },
  toolsText: {
    query:
      'Os agentes podem contar, consultar e exportar todos os conjuntos escolhidos. Pode alterar a escolha mais tarde.',
    per_data_set:
      'Cada conjunto pode ser permitido em separado. Não há exportações e a escolha não pode ser alterada aqui.',
  },
  propose: 'Guardar como rascunho',
  proposed:
    '{name} foi guardado como rascunho. Os membros podem usá-lo assim que um administrador o ativar na aplicação web do Ostrel.',
  leaveTitle: 'Sair da configuração?',
  leaveText: 'O que introduziu e escolheu não é guardado.',
  leave: 'Sair',
  updateTitle: 'Conjuntos de dados de {name}',
  updateText:
    'A sua escolha substitui a atual de imediato, para todos os membros. Conjuntos escolhidos: {count}',
  update: 'Atualizar',
  updated: '{name} foi atualizado para todos os membros.',
  sharedLogin: 'Credenciais partilhadas',
  sharedTitle: 'Credenciais partilhadas para {name}',
  sharedText:
    'O computador de cada membro passa a usar estas credenciais, e as que os membros introduziram são removidas. Só são guardadas se o teste funcionar.',
  testAndSave: 'Testar e guardar',
  sharedSaved: 'Todos os membros usam agora as credenciais partilhadas para {name}.',
  failures: {
    address_invalid: 'Introduza o endereço completo, com https:// ou http://, sem credenciais, «?» nem «#».',
    address_not_allowed:
      'Este endereço não é permitido. Os conectores não acedem a este próprio computador e só usam http:// numa rede privada.',
    address_not_found:
      'Nenhum servidor tem este nome. Verifique o endereço e a ligação à rede da organização.',
    certificate_untrusted: 'Este computador não confia no certificado do serviço. Fale com quem o gere.',
    definition_refused:
      'Não é possível criar um conector com isto. Verifique o nome e os conjuntos escolhidos.',
    basic_requires_https:
      'O utilizador e a palavra-passe só são enviados para um endereço com https://. Nada foi enviado.',
    too_many_tools:
      'Uma ferramenta por conjunto serve no máximo para 128. Escolha menos ou o outro tipo de ferramentas.',
    login_rejected: 'O serviço não aceitou estas credenciais.',
    not_odata: 'Não há nenhum serviço OData neste endereço.',
    not_permitted: 'Só um administrador desta organização pode fazer isto.',
    proposal_failed: 'O serviço do Ostrel não conseguiu fazer isto. Tente de novo.',
    setup_expired: 'Esta configuração terminou. Leia o serviço de novo.',
    test_failed: 'O serviço não respondeu ao teste com registos. Teste com outro conjunto de dados.',
    test_required: 'Teste primeiro um conjunto de dados.',
    too_large: 'O serviço descreve mais do que o Ostrel consegue ler. Use um com menos conjuntos de dados.',
    unexpected_status:
      'O serviço deu uma resposta inesperada, como um redirecionamento. Verifique o endereço.',
    unreachable: 'O serviço não responde. Verifique a ligação à rede da organização.',
    update_conflict: 'Alguém alterou o conector entretanto. Tente de novo.',
    update_unsupported: 'Os conjuntos de dados deste conector não podem ser alterados aqui.',
    shared_login_conflict: 'O conector mudou entretanto. Feche e volte a abrir.',
    shared_login_load_failed: 'Não foi possível carregar o conector. Tente de novo.',
    shared_login_save_failed:
      'O teste funcionou, mas não foi possível guardar as credenciais. Tente de novo.',
    shared_login_unsupported: 'Este conector não pode ter credenciais partilhadas.',
  },
};
