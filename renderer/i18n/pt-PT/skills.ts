/*
 * Words everything a member reads about skills in Portuguese: creating, importing, finding,
 * editing, picking and sharing them, and why one was turned down. The refusals form the largest
 * part, and most of them pair the reason with what to do next. Those that concern one file name it
 * through {path}; the others speak of the whole skill, its ZIP file or the header of SKILL.md.
 * Texts without a place stand beside some that have one, as importedUnseen does beside imported,
 * so that a message can still be given when the title or path is not known.
 */
import type { skills as source } from '../en/skills.ts';
import type { Translation } from '../message.ts';

/**
 * Limits are written into the sentences and not filled in: 500 files and folders, 25 MB, 64
 * characters, 64 KB, 1024 characters and 64 pairs. Whoever changes such a limit has to change it
 * here as well, and the 64 characters occur in both zipName and folderName. The term is
 * "competência", because terms.test.ts refuses "skill" in lower case unless a dot precedes it;
 * SKILL.md in capitals passes. Field names such as description and metadata stay in English, as
 * they are typed that way in the header. The example lista-precos goes without a cedilla to fit
 * the rule it illustrates. "Adicionada" agrees with "competência", "Publicado" with "ficheiro".
 */
export const skills: Translation<typeof source> = {
  new: 'Nova competência',
  import: 'Importar uma pasta ou um ficheiro ZIP…',
  imported: '«{title}» está na sua Biblioteca',
  importedUnseen: 'A competência está na sua Biblioteca',
  importFailed: 'A competência não foi importada',
  importing: 'A importar a competência…',
  chooseAgain: 'Escolher de novo',
  deleteText: 'Os agentes deixam de a poder usar, incluindo os das pessoas com quem a partilhou.',
  form: {
    name: 'Nome',
    nameNote: 'Minúsculas, algarismos e hífenes, como lista-precos',
    nameTaken: 'Já tem uma competência com este nome. Outro nome distingue-se melhor.',
    description: 'Quando deve um agente usá-la?',
    instructions: 'Instruções',
  },
  find: {
    open: 'Procurar competências neste computador…',
    title: 'Competências neste computador',
    none: 'Não foram encontradas competências',
    noneText: 'Uma competência é uma pasta com um ficheiro chamado SKILL.md.',
    failed: 'A pesquisa não funcionou',
    truncated: 'Nem tudo foi pesquisado. Escolha uma pasta mais pequena para ver o resto.',
    choose: 'Procurar numa pasta…',
    add: 'Adicionar',
    added: 'Adicionada',
  },
  editor: {
    files: 'Ficheiros',
    loadFailed: 'Não foi possível carregar os ficheiros da competência',
    notText: 'Este ficheiro é demasiado grande para ser mostrado ou não é texto.',
    readOnly: 'Pode ler esta competência. Para a alterar, faça a sua própria cópia.',
    publish: 'Publicar este ficheiro',
    published: 'Publicado. Os agentes usam-na a partir da próxima mensagem.',
    unpublished: 'Ainda não publicado',
    discard: 'Descartar as alterações',
    discardTitle: 'Descartar as suas alterações a {path}?',
    discardText: 'O ficheiro volta ao texto publicado.',
    overtaken:
      'Este ficheiro foi alterado noutro lado enquanto escrevia. A versão mais recente está abaixo; publicar substitui-a pelo seu texto.',
    newer: 'Versão mais recente',
    findings: 'A corrigir antes de publicar',
  },
  picker: {
    button: 'Usar uma competência',
    none: 'Ainda não tem competências. Adicione-as na Biblioteca.',
    unavailable: 'As suas competências não estão disponíveis de momento.',
  },
  refusals: {
    tooLarge: 'Esta competência é demasiado grande. Pode conter até 500 ficheiros e pastas e 25 MB no total.',
    zipLayout:
      'O ficheiro ZIP tem de conter uma única pasta, com o mesmo nome e com os ficheiros da competência.',
    zipUnreadable:
      'Este ficheiro ZIP está danificado ou num formato que não pode ser importado. Extraia-o e escolha a pasta.',
    zipName:
      'Dê ao ficheiro ZIP o nome da competência: minúsculas, algarismos e hífenes simples, até 64 caracteres, terminado em .zip.',
    linkedFolder:
      'Esta pasta ou ficheiro ZIP foi escolhido através de um atalho. Escolha-o no local onde realmente está.',
    readFailed: 'Os ficheiros da competência estão incompletos ou mudaram durante a leitura. Tente de novo.',
    invalid: 'Não é um pacote de competência válido.',
    selection: 'Escolha um ficheiro .zip ou uma pasta de competência.',
    searchAgain: 'Volte a procurar competências antes de adicionar esta.',
    noSkillFile: 'A competência precisa de um ficheiro chamado SKILL.md no nível superior.',
    textEncoding:
      'Guarde SKILL.md como texto UTF-8 sem marca de ordem de bytes e com quebras de linha normais.',
    headerInvalid:
      'SKILL.md tem de começar com um cabeçalho YAML válido entre duas linhas «---», até 64 KB e sem aliases.',
    folderName:
      'Dê à pasta da competência um nome com minúsculas, algarismos e hífenes simples, até 64 caracteres.',
    instructionsMissing: 'SKILL.md não tem instruções. Escreva-as abaixo do cabeçalho.',
    nameInvalid:
      '«name» em SKILL.md tem de ser o nome da pasta da competência: minúsculas, algarismos e hífenes simples.',
    descriptionTooLong: 'Encurte «description» em SKILL.md para 1024 caracteres.',
    fieldEmpty: 'Um campo do cabeçalho de SKILL.md está vazio. Preencha-o.',
    unsupportedField:
      'O cabeçalho de SKILL.md só pode conter name, description, license, compatibility e metadata.',
    metadataInvalid: '«metadata» em SKILL.md admite até 64 pares de nome e texto.',
    uploadFailed: 'A competência enviada falhou a verificação do serviço do Ostrel. Tente de novo.',
    secretName:
      'Um ficheiro desta competência parece conter uma palavra-passe ou chave. Remova-a e tente de novo.',
    secret: '«{path}» parece conter uma palavra-passe ou chave. Remova-a e tente de novo.',
    fileName: 'Mude o nome de «{path}»: não funciona em todos os computadores.',
    nameClash: 'Mude o nome de «{path}»: outro ficheiro ou pasta tem o mesmo nome, à parte as maiúsculas.',
    linkedFile: '«{path}» é um atalho ou um ficheiro especial. Substitua-o por um ficheiro normal.',
    archive: '«{path}» é um ficheiro comprimido. Extraia-o ou remova-o.',
    program: '«{path}» é um programa. Uma competência pode conter scripts, mas não programas.',
    credentialFile: '«{path}» é um ficheiro de palavras-passe ou chaves. Remova-o.',
    officeInvalid: 'O documento do Office «{path}» está danificado. Substitua-o ou remova-o.',
    officeTooLarge: 'O documento do Office «{path}» é demasiado grande.',
    officeProgram: 'O documento do Office «{path}» tem um programa incorporado. Remova o programa.',
    officeArchive: 'O documento do Office «{path}» tem um ficheiro comprimido incorporado. Remova-o.',
  },
};
