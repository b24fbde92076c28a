/*
 * Supplies the European Portuguese wording of the guide articles. The loader in index.ts finds it
 * under the quoted locale key pt-PT, imports it on first need and takes its articles export
 * unchanged. Each text then depends on withLabels to replace the braced keys with labels from the
 * catalogue, which keeps button names in the articles equal to those on screen. Titles contain no
 * braced keys, so they read correctly without that step.
 */
import type { Articles } from './index.ts';

/**
 * The topics must match the English source, while paragraphs and sentence order are free to follow
 * Portuguese. Gender is fixed around some labels: "Com a {projects.settings.memory} ligada" and "A
 * {library.title}" expect feminine ones, so check these sentences when a label changes. The
 * backtick strings keep their line breaks, which Markdown needs for lists and paragraphs; a dollar
 * sign placed before an opening brace would turn a key into a TypeScript expression. Numbered
 * lists give steps in the order the user takes them, and bullets describe places or roles. The
 * same keys recur across topics, such as {shell.settings} in start, connectors and safety.
 */
export const articles: Articles = {
  start: {
    title: 'Como se orientar',
    text: `No Ostrel planeia o trabalho com os seus colegas e entrega partes dele a agentes. A navegação tem três grupos: o que é seu, o projeto atual e a sua organização.

- {shell.home} mostra as reuniões de hoje e o que está a chegar ao prazo.
- {shell.pending} reúne o que espera por si: perguntas, aprovações, revisões e falhas. O número a amarelo indica quantas coisas são.
- {shell.settings} e {shell.signOut} estão no menu do seu nome.

Ao fechar a janela, o Ostrel continua ativo e os agentes continuam a trabalhar. Se a ligação cair, vê o que foi guardado por último.`,
  },
  chats: {
    title: 'Conversar com um agente',
    text: `Uma conversa serve para o trabalho que quer acompanhar enquanto acontece.

1. Abra {chats.title} e escolha {chats.newChat}.
2. Diga do que precisa e como é um bom resultado.
3. Anexe ficheiros, escreva @ para indicar um ficheiro da pasta da conversa ou / para escolher uma competência.

Pode escrever enquanto o agente trabalha: a sua mensagem fica na fila. {chats.composer.stop} termina a resposta. As conversas ficam neste computador e os seus colegas não as veem. Só na conversa de uma tarefa é que as respostas do agente também são guardadas como comentários na tarefa.`,
  },
  tasks: {
    title: 'Tarefas para pessoas e agentes',
    text: `Uma tarefa é um trabalho com um responsável. Ao contrário de uma conversa, mostra a quem trabalha consigo em que ponto está.

1. Abra {tasks.title} e escolha {tasks.newTask}.
2. Em {tasks.doneBy}, indique se é feita por si ou por um agente.
3. Dê ao agente {tasks.instructions} como as daria a um colega novo.

Um agente trabalha no computador do responsável, enquanto o Ostrel lá estiver ativo. Se tiver uma pergunta ou o resultado precisar de revisão, a tarefa aparece em {shell.pending}.`,
  },
  projects: {
    title: 'Projetos, funções e memória',
    text: `Um projeto reúne as tarefas, os fluxos de trabalho e os ficheiros que andam juntos. O seu projeto privado é só seu. Num projeto partilhado, cada pessoa tem uma função, que encontra em {people.title}:

- {people.roles.manager}: altera tudo, incluindo as pessoas e as definições.
- {people.roles.editor}: altera todas as tarefas e atribui-as.
- {people.roles.collaborator}: adiciona tarefas e trabalha nas suas.
- {people.roles.viewer}: vê tudo e não altera nada.

Com a {projects.settings.memory} ligada em {projects.settings.title}, os agentes lembram-se do que aprendem no projeto. Desligá-la elimina o que aprenderam.`,
  },
  workflows: {
    title: 'Fluxos de trabalho, Mapa e Acompanhamento',
    text: `Um fluxo de trabalho é um processo que se repete, como admitir um fornecedor. Cada fornecedor é um item que percorre as suas fases, e cada fase tem as suas tarefas.

- {navigation.map} mostra todos os fluxos do projeto, com o número de itens em cada fase.
- {navigation.monitor} mostra um fluxo como quadro. Abra um cartão para ver as tarefas ou use {boards.moveTo} no menu do cartão.
- {workflows.title} lista o que está em curso e em que ponto está.

A linha em baixo abre uma conversa sobre o que está a ver. Um item também tem a sua conversa: abra-o e escolha {chats.area.item}.`,
  },
  automations: {
    title: 'Automatizações',
    text: `Uma automatização inicia um modelo sozinha, por exemplo um relatório todas as segundas às nove.

1. Abra {projects.part.automations} e escolha {automations.new}.
2. Preencha {automations.template} e {automations.schedule}.

É executada no computador de um membro, por isso o Ostrel tem de lá estar ativo. Se um colega criar uma para o seu computador, é-lhe pedida primeiro a aprovação e vê o que ela lê e o que pode alterar. Se alguma não conseguiu começar, aparece por cima da lista, com o motivo.`,
  },
  library: {
    title: 'Modelos e competências',
    text: `A {library.title} guarda o que quer voltar a usar.

- {library.kinds.task_template}: descrevem um trabalho.
- {library.kinds.workflow_template}: descrevem um processo de várias tarefas.
- {library.kinds.skill}: ensinam aos agentes como se faz algo aqui, como escrever uma proposta.

Um modelo diz o que fazer; uma competência diz como. Escolha {library.share} para oferecer algo seu a um colega. Para alterar o de outra pessoa, escolha primeiro {library.fork}.`,
  },
  connectors: {
    title: 'Conectores, e-mail e calendário',
    text: `Um conector permite aos agentes trabalhar com outro sistema da sua organização. Um administrador decide quais pode usar.

1. Abra {shell.settings} e depois {connectors.title}.
2. Escolha {connectors.connect} e inicie sessão.

Com a caixa de correio e o calendário ligados, encontra-os em {navigation.email} e {navigation.calendar}. Nunca escreva uma palavra-passe numa conversa: se um conector precisar dela, o Ostrel pede-a numa janela própria.`,
  },
  safety: {
    title: 'O que os agentes podem fazer',
    text: `Um agente nunca tem mais direitos do que quem o usa. A sua organização decide o que ele pode fazer sozinho, o que tem de perguntar e o que nunca pode fazer.

Quando pergunta, um cartão por cima da caixa de mensagem mostra exatamente o que aconteceria. Leia-o antes de responder: permitir uma vez vale só para essa ação.

Pode retirar permissões duradouras em {shell.settings}, em {chats.settings.permissions}. Os agentes podem enganar-se: verifique o que importa antes de o passar adiante.`,
  },
};
