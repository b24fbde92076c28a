/*
 * Supplies the French wording of the nine guide articles, each a plain title and a Markdown text.
 * Control reaches it through loadArticles in index.ts, which imports this module on demand for the
 * locale fr and passes the whole module through withFrenchSpaces before reading its articles
 * export. The texts carry keys in braces instead of button names; withLabels later swaps each key
 * for the window's own label in bold. The type import is erased when compiled, so index.ts and
 * this module form no cycle at run time.
 */
import type { Articles } from './index.ts';

/**
 * The Articles type demands every topic of the English source, so a topic missing here fails to
 * compile; the keys inside the texts are ordinary characters the compiler does not check, and each
 * must be a real catalogue key. For example, {shell.home} becomes the label of shell.home between
 * double asterisks. Words around a key must agree with its label, as in "La {library.title}" or
 * "des {tasks.instructions}", so a renamed label can require a new article here. Continuation
 * lines start at the left margin because Markdown may read four leading spaces as a code block.
 */
export const articles: Articles = {
  start: {
    title: 'S’y retrouver',
    text: `Dans Ostrel, vous planifiez le travail avec vos collègues et en confiez une partie à des agents. La navigation a trois groupes : ce qui est à vous, le projet en cours et votre organisation.

- {shell.home} montre les réunions du jour et ce qui arrive à échéance.
- {shell.pending} rassemble ce qui vous attend : questions, approbations, évaluations et échecs. Le nombre en jaune dit combien.
- {shell.settings} et {shell.signOut} sont dans le menu sous votre nom.

Quand vous fermez la fenêtre, Ostrel reste actif et les agents continuent. Si la connexion tombe, vous voyez ce qui a été enregistré en dernier.`,
  },
  chats: {
    title: 'Discuter avec un agent',
    text: `Une discussion convient au travail que vous voulez suivre en direct.

1. Ouvrez {chats.title} et choisissez {chats.newChat}.
2. Dites ce qu’il vous faut et à quoi ressemble un bon résultat.
3. Joignez des fichiers, tapez @ pour citer un fichier du dossier de la discussion, ou / pour choisir une compétence.

Vous pouvez écrire pendant que l’agent travaille : votre message attend dans la file. {chats.composer.stop} met fin à la réponse. Les discussions restent sur cet ordinateur et vos collègues ne les voient pas. Dans la discussion d’une tâche seulement, les réponses de l’agent sont aussi enregistrées comme commentaires de la tâche.`,
  },
  tasks: {
    title: 'Des tâches pour les personnes et les agents',
    text: `Une tâche est un travail dont quelqu’un est responsable. Contrairement à une discussion, elle montre aux personnes concernées où elle en est.

1. Ouvrez {tasks.title} et choisissez {tasks.newTask}.
2. Sous {tasks.doneBy}, indiquez qui la fait : vous ou un agent.
3. Donnez à l’agent des {tasks.instructions} comme à un nouveau collègue.

Un agent travaille sur l’ordinateur du responsable, tant qu’Ostrel y est actif. S’il a une question ou si son résultat doit être évalué, la tâche apparaît sous {shell.pending}.`,
  },
  projects: {
    title: 'Projets, rôles et mémoire',
    text: `Un projet réunit les tâches, les workflows et les fichiers qui vont ensemble. Votre projet privé n’est qu’à vous. Dans un projet partagé, chacun a un rôle, visible sous {people.title} :

- {people.roles.manager} : modifie tout, y compris les personnes et les réglages.
- {people.roles.editor} : modifie toutes les tâches et les attribue.
- {people.roles.collaborator} : ajoute des tâches et travaille sur les siennes.
- {people.roles.viewer} : consulte sans rien modifier.

Si la {projects.settings.memory} est activée sous {projects.settings.title}, les agents retiennent ce qu’ils apprennent dans le projet. La désactiver efface ce qu’ils ont appris.`,
  },
  workflows: {
    title: 'Workflows, Carte et Suivi',
    text: `Un workflow est un processus qui se répète, comme l’accueil d’un fournisseur. Chaque fournisseur est un élément qui en parcourt les étapes, et chaque étape a ses tâches.

- {navigation.map} montre tous les workflows du projet, avec le nombre d’éléments par étape.
- {navigation.monitor} montre un workflow sous forme de tableau. Ouvrez un élément pour voir ses tâches, ou choisissez {boards.moveTo} dans son menu.
- {workflows.title} liste ce qui est en cours et son avancement.

La ligne en bas ouvre une discussion sur ce que vous voyez. Un élément a aussi la sienne : ouvrez-le et choisissez {chats.area.item}.`,
  },
  automations: {
    title: 'Automatisations',
    text: `Une automatisation lance un modèle toute seule, par exemple un rapport chaque lundi à neuf heures.

1. Ouvrez {projects.part.automations} et choisissez {automations.new}.
2. Renseignez {automations.template} et {automations.schedule}.

Elle s’exécute sur l’ordinateur d’un membre : Ostrel doit donc y être actif. Si un collègue en crée une pour votre ordinateur, votre approbation est d’abord demandée et vous voyez ce qu’elle lit et ce qu’elle peut modifier. Celle qui n’a pas pu démarrer s’affiche au-dessus de la liste, avec la raison.`,
  },
  library: {
    title: 'Modèles et compétences',
    text: `La {library.title} garde ce que vous voulez réutiliser.

- {library.kinds.task_template} : ils décrivent un travail.
- {library.kinds.workflow_template} : ils décrivent un processus de plusieurs tâches.
- {library.kinds.skill} : elles apprennent aux agents comment on fait chez vous, par exemple pour rédiger une offre.

Un modèle dit quoi faire ; une compétence dit comment. Choisissez {library.share} pour proposer l’un des vôtres à un collègue. Pour modifier celui d’un autre, choisissez d’abord {library.fork}.`,
  },
  connectors: {
    title: 'Connecteurs, e-mail et calendrier',
    text: `Un connecteur permet aux agents de travailler avec un autre système de votre organisation. Un administrateur décide lesquels vous pouvez utiliser.

1. Ouvrez {shell.settings}, puis {connectors.title}.
2. Choisissez {connectors.connect} et identifiez-vous.

Une fois votre messagerie et votre calendrier connectés, vous les trouvez sous {navigation.email} et {navigation.calendar}. Ne tapez jamais de mot de passe dans une discussion : si un connecteur en a besoin, Ostrel le demande dans une fenêtre à part.`,
  },
  safety: {
    title: 'Ce que les agents peuvent faire',
    text: `Un agent n’a jamais plus de droits que vous. Votre organisation décide de ce qu’il peut faire seul, de ce qu’il doit demander et de ce qui lui est interdit.

Quand il demande, une carte au-dessus de la zone de message montre exactement ce qui se passerait. Lisez-la avant de répondre : autoriser une fois ne vaut que pour cette action.

Vous retirez les autorisations durables dans {shell.settings}, sous {chats.settings.permissions}. Les agents peuvent se tromper : vérifiez l’essentiel avant de le transmettre.`,
  },
};
