/*
 * Holds the European Portuguese texts about a project's shared folder on this computer. `linking`
 * goes from an automatic search to a folder that was found, or to choosing one by hand. `recovery`
 * and `refusals` share keys such as `missing`, but the first speaks of a known folder that can no
 * longer be reached and the second of a picked folder that is not accepted. `send` warns before a
 * task goes to someone who lacks the folder. `copy` and `settings` concern the copies the app
 * keeps of folders that this computer does not sync itself.
 */
import type { folders as source } from '../en/folders.ts';
import type { Translation } from '../message.ts';

/**
 * The groups in `copy` give different advice about deleting, so mixing them up could cost someone
 * files. `setAside` is an old folder to delete after copying what is needed; `sideBySide` means
 * both versions were kept; `notSent` files are gone only here, and deleting them in the cloud
 * removes them for everyone. `spaceText` says only files without changes give way when space runs
 * out. `stepsRun` tells the user, in connection with linking, that colleagues' tasks will then run
 * here by themselves. `checked` gives '1 pasta verificada' for 1 and '40 pastas verificadas' for
 * 40.
 */
export const folders: Translation<typeof source> = {
  notHere: '«{name}» não está neste computador',
  notHereText: 'Associe a pasta partilhada para ver os ficheiros e deixar os agentes trabalhar nela.',
  link: 'Associar pasta',
  useSynced: 'Usar a minha pasta sincronizada',
  searchAgain: 'Procurar de novo',
  linking: {
    title: 'Associar «{name}»',
    searching: 'A procurar nas suas unidades sincronizadas e onde os seus colegas a guardam…',
    found: '«{folder}» foi encontrada neste computador.',
    stepsRun:
      'Depois de associar a pasta, as tarefas que os colegas derem ao seu agente executam-se sozinhas neste computador.',
    notFound: 'Não foi encontrada automaticamente. Escolha a pasta, ou uma que a contenha.',
    notInChosen:
      'A pasta escolhida não contém a pasta partilhada deste projeto. Pode ainda estar a sincronizar.',
    cloudCopy:
      'Se não sincroniza esta pasta, ligue o SharePoint ou o Google Drive nas Definições. O Ostrel passa a manter uma cópia para si.',
    use: 'Usar esta pasta',
    choose: 'Escolher pasta…',
    done: '«{name}» está associada.',
  },
  recovery: {
    missing: {
      title: '«{name}» foi movida ou mudou de nome',
      text: 'Ligue a unidade, ou indique onde a pasta está agora.',
    },
    permission_denied: {
      title: 'O Ostrel não pode abrir «{name}»',
      text: 'Permita o acesso à pasta e procure de novo.',
    },
    unavailable: {
      title: '«{name}» está inacessível',
      text: 'Verifique a unidade ou a ligação de rede e procure de novo.',
    },
    searching: 'A procurá-la neste computador…',
    checked: {
      one: '{count} pasta verificada',
      other: '{count} pastas verificadas',
    },
    lastPlace: 'Estava por último em {path}.',
    find: 'Procurar a pasta',
    permissions: 'Abrir definições do sistema',
    found: '«{name}» foi reencontrada.',
  },
  send: {
    title: 'O novo responsável ainda não tem «{name}»',
    text: 'O agente da tarefa trabalha nesta pasta. Partilhe-a na sua unidade para que a tarefa possa correr no computador dessa pessoa.',
    action: 'Enviar mesmo assim',
  },
  refusals: {
    missing: 'Não é a pasta partilhada deste projeto, ou ainda não acabou de sincronizar.',
    permission_denied: 'O Ostrel não pode ler nem escrever nessa pasta. Permita o acesso ou escolha outra.',
    invalid_marker: 'Essa pasta pertence a outro projeto ou a outra organização.',
    unavailable: 'Essa pasta não pode ser usada agora.',
    conflict: 'Essa pasta já é usada aqui, ou algo acabou de mudar. Tente de novo.',
  },
  copy: {
    notice: 'Alguns ficheiros de «{project}» precisam da sua atenção.',
    show: 'Ver ficheiros',
    title: 'A sua cópia de «{project}»',
    setAside: {
      title: 'De uma cópia anterior',
      text: 'Os ficheiros desta pasta já não são sincronizados. Copie para o projeto aquilo de que ainda precisa e depois elimine a pasta.',
    },
    sideBySide: {
      title: 'Alterados aqui e na nuvem',
      text: 'Nada foi substituído. As suas versões têm agora estes nomes.',
    },
    notSent: {
      title: 'Eliminados só neste computador',
      text: 'Continuam na nuvem. Se os eliminar lá, desaparecem para todos.',
    },
    noNewFolders:
      'O Ostrel não consegue criar pastas no Google Drive. Os ficheiros de uma pasta nova, incluindo a memória do projeto, ficam neste computador até essa pasta lá existir.',
    failed: {
      title: 'Não sincronizados',
      text: 'O Ostrel tenta de novo de poucos em poucos minutos.',
    },
  },
  settings: {
    title: 'Cópias da nuvem',
    text: 'O Ostrel mantém uma cópia própria das pastas de projeto que este computador não sincroniza.',
    whole: 'Transferir projetos inteiros',
    wholeText: 'Até este tamanho. Os ficheiros dos maiores são transferidos quando os abre.',
    never: 'Nunca',
    space: 'Espaço para todas as cópias',
    spaceText: 'Acima disso, os ficheiros mais antigos sem alterações ficam só na nuvem.',
  },
};
