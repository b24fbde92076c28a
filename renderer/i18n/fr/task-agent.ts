/*
 * Contains the French wording for an agent that works on a task: its state, why it stopped or did
 * not start, how to reset it, and what it still lacks on this computer. Groups such as `stages`,
 * `chatStates` and `repair.states` hold one sentence per case, so a caller can turn a state into a
 * key like `repair.states.install`. A new case therefore needs its key in the English texts first,
 * from which the Translation type then demands it here.
 */
import type { taskAgent as source } from '../en/task-agent.ts';
import type { Translation } from '../message.ts';

/**
 * Keys such as `task_read` are identifiers and must stay as they are; only the values are
 * translated. `repair.kinds` needs a `{name}`, and `repair.unnamed` covers connectors and skills
 * without one; a workspace has no unnamed wording. In `approvalText` the question is inserted in a
 * single pass, so braces inside it are left as typed: "Supprimer {x} ?" gives "Supprimer {x} ? Les
 * détails sont dans la discussion." "Renommée" is feminine to agree with "tâche". `{titles}` takes
 * one string, so several titles must be joined before they are passed in.
 */
export const taskAgent: Translation<typeof source> = {
  openChat: 'Ouvrir la discussion',
  openTask: 'Ouvrir la tâche',
  needsInstructions: 'L’agent a besoin d’instructions',
  needsInstructionsText: 'Écrivez ci-dessous ce qu’il doit faire, puis lancez-le.',
  turnEnded: 'Ostrel attend votre prochain message',
  turnNotEnded: 'L’agent n’a pas terminé. Répondez-lui d’abord dans sa discussion.',
  starting: 'Ostrel se prépare',
  approval: 'Ostrel demande votre approbation',
  approvalText: '{question} Les détails sont dans la discussion.',
  briefing: 'Consignes données à l’agent',
  earlierResult: 'Résultat de « {title} »',
  prompts: {
    launch: 'Lancé depuis une tâche',
    wakeUp: 'L’attente est terminée',
    continuation: 'Repris après une interruption',
  },
  stopped: 'L’agent a été arrêté',
  elsewhere:
    'Sa discussion n’est pas sur cet ordinateur. Répondez là où l’agent a travaillé, ou relancez-le ici.',
  usageLimit:
    'Une limite d’utilisation hebdomadaire a arrêté l’agent. Relancez-le quand elle aura été réinitialisée.',
  outcomeUnknown: 'On ne sait pas jusqu’où il est allé. Vérifiez son travail avant de le relancer.',
  notStarted: 'L’agent n’a pas pu démarrer',
  secret: 'Ses instructions semblent contenir un mot de passe ou une clé. Retirez cette partie.',
  someNotStarted: 'Une tâche n’a pas pu démarrer.',
  taskNotStarted: '« {title} » n’a pas pu démarrer.',
  stages: {
    task_read: 'La tâche n’a pas pu être lue. Réessayez.',
    dependencies: 'Il lui manque un dossier, un connecteur ou une compétence.',
    workspace: 'Son dossier n’est pas sur cet ordinateur. Liez-le depuis la page Fichiers du projet.',
    runtime: 'Les agents ne sont pas encore prêts sur cet ordinateur. Réessayez dans un instant.',
    catalog:
      'Son modèle d’IA ou l’une de ses compétences n’est pas disponible. Faites un autre choix, puis relancez l’agent.',
    claim: 'Le service d’Ostrel n’a pas confirmé le démarrage. Réessayez.',
    dispatch: 'L’agent n’a pas reçu ses instructions. Relancez-le.',
  },
  reset: 'Réinitialiser l’agent',
  resetTitle: 'Réinitialiser l’agent ?',
  resetText:
    'L’agent s’arrête et la tâche est de nouveau considérée comme non commencée. Sa discussion et ses fichiers restent.',
  model: 'Modèle d’IA',
  otherModel: 'Un modèle d’IA que vous n’avez pas',
  missing: {
    skill: 'Une compétence que vous n’avez pas',
    connector: 'Un connecteur que vous n’avez pas',
  },
  roles: {
    default: 'Par défaut',
    small: 'Modèle rapide',
    reasoning: 'Modèle de raisonnement',
    writing: 'Modèle de rédaction',
  },
  chatStates: {
    working: 'Au travail',
    waiting: 'Vous attend',
    failed: 'Échec',
  },
  suggestTitle: 'Proposer un titre',
  titleHint: 'Laissez vide : Ostrel la nomme d’après la description',
  noTitle: 'Aucun meilleur titre n’a été trouvé.',
  renamed: 'Renommée en « {title} »',
  makeOfChat: 'En faire une tâche',
  madeOfChat: 'Cette discussion est maintenant une tâche.',
  notMadeOfChat: 'La discussion n’a pas pu devenir une tâche.',
  repair: {
    title: 'Vérifier et réparer',
    text: 'L’agent a besoin de ceci pour travailler ici.',
    ready: 'L’agent a tout ce qu’il lui faut.',
    kinds: {
      workspace: 'Dossier « {name} »',
      connector: 'Connecteur « {name} »',
      skill: 'Compétence « {name} »',
    },
    unnamed: {
      connector: 'Un connecteur',
      skill: 'Une compétence',
    },
    states: {
      ready: 'Prêt',
      install: 'Sera installé pour vous',
      missing: 'Introuvable sur cet ordinateur',
      connect: 'Connectez votre compte, puis vérifiez à nouveau',
      policy: 'Votre organisation ne vous le propose pas. Demandez à un administrateur.',
      unavailable: 'Installation impossible pour le moment',
    },
    neededBy: 'Pour : {titles}',
    locate: 'Trouver le dossier',
    fallback:
      'Si vous n’avez pas ce dossier, l’agent peut travailler dans un autre ou dans votre dossier privé.',
    linkLater:
      'Vous pouvez accepter la tâche maintenant. Elle démarrera ici une fois le dossier du projet lié dans Fichiers.',
    otherFolder: 'Accepter avec un autre dossier…',
    noFolder: 'Accepter sans le dossier',
    notLocated: 'Le dossier n’a pas pu être lié sur cet ordinateur.',
    checkAgain: 'Vérifier à nouveau',
    setUp: 'Installer',
  },
};
