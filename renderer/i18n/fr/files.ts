/*
 * Holds the French text for browsing a project folder, previewing what can be done with its
 * entries, creating a project and moving content into a new one. The strings are grouped by
 * dialog, with error sentences gathered under refusals so that a failure can be looked up by its
 * key. Counted messages come as a pair of one and other forms, and the caller picks the form
 * before filling the placeholders. Nothing is computed here, and the type-only import of the
 * English module leaves no trace at run time; it gives the compiler the shape to check against.
 */
import type { files as source } from '../en/files.ts';
import type { Translation } from '../message.ts';

/**
 * The move texts promise an order: files are copied first, and the fate of the originals is
 * decided afterwards. That is why cancelled and unanswered both say the originals are intact, and
 * why keep and trash belong after done; a change to the order of the operation would make these
 * sentences false. With copied 12 and total 40, copying reads "Copie des fichiers : 12 sur 40". In
 * clashes the forms differ beyond the noun, retirez-le against retirez-les, so both must be edited
 * together. The refusal notHere sends the user to the page Fichiers, which is the wording of
 * title.
 */
export const files: Translation<typeof source> = {
  title: 'Fichiers',
  trail: 'Où vous êtes',
  search: 'Chercher dans ce dossier',
  name: 'Nom',
  changed: 'Modifié',
  size: 'Taille',
  here: '« {name} » sur cet ordinateur',
  notHere: '« {name} » n’est pas sur cet ordinateur',
  copiedFrom: 'Copié depuis {service}',
  checked: 'Dernière vérification : {time}',
  cloudOnly: 'Uniquement dans le cloud. Téléchargé à l’ouverture.',
  empty: 'Ce dossier est vide',
  emptyText: 'Ce que vous et les agents enregistrez ici apparaît dans cette liste.',
  truncated: 'Seuls les {count} premiers éléments sont affichés. Utilisez la recherche pour les autres.',
  failed: 'Le dossier n’a pas pu être lu',
  noMatches: 'Aucun nom ne contient « {query} »',
  searchFailed: 'La recherche dans le dossier a échoué',
  searchTruncated: 'La recherche s’est arrêtée avant la fin. Il peut y avoir d’autres résultats.',
  openFolder: 'Ouvrir le dossier',
  openOutside: 'Ouvrir dans une autre application',
  reveal: 'Afficher dans le dossier',
  copyPath: 'Copier le chemin',
  pathCopied: 'Le chemin est copié.',
  folder: 'Dossier',
  choose: 'Choisir un dossier',
  chooseOther: 'En choisir un autre',
  folderMissing: 'Choisissez un dossier pour le projet.',
  find: 'Trouver le dossier',
  link: {
    text: 'Indiquez quel dossier de cet ordinateur appartient au projet.',
    ownerOnly:
      'Le dossier n’est pas encore partagé. Il pourra être trouvé ici quand son propriétaire aura ouvert Ostrel sur l’ordinateur qui le contient.',
    use: 'Utiliser « {name} »',
  },
  create: {
    title: 'Nouveau projet',
    action: 'Créer le projet',
    folderNote:
      'Les discussions et les tâches du projet travaillent dans ce dossier. Pour travailler à plusieurs sur les mêmes fichiers, choisissez-en un dans un espace en ligne que vous partagez.',
  },
  move: {
    title: 'Déplacer vers un nouveau projet',
    setting: 'Donne un projet à part à certains fichiers, modèles et automatisations.',
    open: 'Déplacer…',
    action: 'Déplacer',
    text: 'Les fichiers sont d’abord copiés ; vous décidez ensuite du sort des originaux. Les modèles et automatisations quittent ce projet. Les tâches et discussions restent.',
    name: 'Nom du nouveau projet',
    entries: 'Fichiers et dossiers',
    withPeople: 'Ajouter les personnes de ce projet, avec leurs rôles',
    owners:
      'Les propriétaires de ce qui est déplacé rejoignent le nouveau projet et peuvent y faire des modifications : {names}.',
    nothing: 'Ce projet n’a encore rien à déplacer.',
    nothingChosen: 'Choisissez ce qu’il faut déplacer.',
    emptyFolder: 'Le dossier est vide.',
    existing: {
      one: 'Le dossier contient déjà {count} élément, qui reste tel quel.',
      other: 'Le dossier contient déjà {count} éléments, qui restent tels quels.',
    },
    clashes: {
      one: '{count} élément est déjà dans ce dossier : {names}. Rien n’est écrasé ; retirez-le ou choisissez un autre dossier.',
      other:
        '{count} éléments sont déjà dans ce dossier : {names}. Rien n’est écrasé ; retirez-les ou choisissez un autre dossier.',
    },
    preparing: 'Examen des fichiers…',
    copying: 'Copie des fichiers : {copied} sur {total}',
    creating: 'Création du projet…',
    cancelled: 'Le déplacement a été annulé. Les originaux sont intacts.',
    unanswered:
      'Le déplacement n’est pas terminé. Les originaux sont intacts, et un nouvel essai reprend là où il s’est arrêté.',
    done: '« {name} » est prêt',
    originals:
      'Les fichiers sont copiés. Les originaux sont encore dans « {name} » ; vous pouvez les garder ou les mettre à la corbeille.',
    forEverybody:
      'Dans un dossier synchronisé, ils disparaissent alors aussi pour les autres personnes du projet.',
    keep: 'Garder les originaux',
    trash: 'Mettre à la corbeille',
  },
  fact: {
    saved: 'Enregistré dans la mémoire du projet',
    updated: 'Modifié dans la mémoire du projet',
    forget: 'Oublier',
    forgotten: 'Oublié',
    question: 'Oublier cela ?',
    text: '« {fact} » quitte la mémoire du projet pour tout le monde.',
  },
  refusals: {
    notHere: 'Le dossier de ce projet n’est pas sur cet ordinateur. Liez-le depuis la page Fichiers.',
    noPrivateFolder: 'Le dossier privé n’a pas pu être créé. Vérifiez l’accès à votre dossier personnel.',
    isPrivate: 'Le dossier privé ne peut pas être celui d’un projet partagé. Choisissez-en un autre.',
    holdsPrivate:
      'Ce dossier contient votre dossier privé et ne peut donc pas être celui d’un projet partagé. Choisissez-en un autre.',
    isCopy:
      'Une copie de dossier cloud créée par Ostrel ne peut pas servir de dossier de projet. Choisissez le dossier d’origine.',
    taken: 'Ce dossier est déjà celui d’un autre projet. Choisissez-en un autre.',
    gone: 'Cet élément n’est plus dans le dossier du projet.',
    outside: 'Cet élément pointe hors du dossier du projet.',
    program:
      'Ostrel n’ouvre ni applications, ni scripts, ni raccourcis. Ouvrez le dossier du projet pour l’utiliser.',
    notDownloaded: 'Ce fichier n’a pas pu être téléchargé depuis le cloud. Réessayez dans un instant.',
    notOpened: 'Cet élément n’a pas pu être ouvert.',
    notShown: 'Cet élément n’a pas pu être affiché.',
    pathNotCopied: 'Le chemin n’a pas pu être copié.',
    unreachable: 'Le dossier choisi est inaccessible. Choisissez-le à nouveau.',
    overlaps: 'Choisissez un dossier en dehors de celui du projet.',
    unreadableName:
      'Le nom d’un fichier ou d’un dossier contient des caractères illisibles. Renommez-le, puis réessayez.',
    tooMany: 'Ce dossier contient trop de fichiers pour être déplacé.',
    clash: 'Certains fichiers existent déjà dans le dossier choisi. Vérifiez-le à nouveau.',
    notCopied: 'Les fichiers n’ont pas pu être copiés. Rien n’a été modifié. Réessayez.',
    changedSinceCopy:
      'Certains originaux ont été conservés, car eux ou leurs copies ont changé depuis le déplacement. Comparez les deux dossiers.',
    notTrashed: 'Certains originaux n’ont pas pu être mis à la corbeille.',
    unusable: 'Ce dossier est inutilisable. Vérifiez que vous pouvez y écrire, ou choisissez-en un autre.',
    unreadable: 'Vérifiez qu’Ostrel peut le lire, puis réessayez.',
  },
};
