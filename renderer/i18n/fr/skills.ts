/*
 * Holds the French wording for importing, finding, editing and picking skills, and for the reasons
 * why a skill is refused. Nested groups become dotted keys such as `refusals.zipLayout`, which
 * findMessage walks one name at a time. The texts state limits and file rules but enforce none of
 * them, so the code that checks a skill and the sentence that explains the check have to be
 * changed together. Translation demands the same keys and kinds of message as in English; whether
 * the places match is compared by the i18n test.
 */
import type { skills as source } from '../en/skills.ts';
import type { Translation } from '../message.ts';

/**
 * Limits such as 500 files, 25 Mo, 64 Ko or 1 024 characters are typed into the sentences and
 * already formatted for French; no value is filled in. SKILL.md, `name`, `description`, `license`,
 * `compatibility` and `metadata` stay untranslated because users must type them exactly so. Some
 * outcomes come in two wordings: `imported` and `secret` need `{title}` or `{path}`, while
 * `importedUnseen` and `secretName` do without, for when that value cannot be given. "Ajoutée" is
 * feminine to agree with "compétence". No group here may gain a text under the key `other`, or
 * findMessage would take the group for a plural message.
 */
export const skills: Translation<typeof source> = {
  new: 'Nouvelle compétence',
  import: 'Importer un dossier ou un fichier ZIP…',
  imported: '« {title} » est dans votre Bibliothèque',
  importedUnseen: 'La compétence est dans votre Bibliothèque',
  importFailed: 'La compétence n’a pas été importée',
  importing: 'Importation de la compétence…',
  chooseAgain: 'Choisir à nouveau',
  deleteText:
    'Les agents ne pourront plus l’utiliser, y compris ceux des personnes avec qui vous l’avez partagée.',
  form: {
    name: 'Nom',
    nameNote: 'Minuscules, chiffres et traits d’union, comme liste-prix',
    nameTaken: 'Vous avez déjà une compétence de ce nom. Un autre nom sera plus facile à distinguer.',
    description: 'Quand un agent doit-il l’utiliser ?',
    instructions: 'Instructions',
  },
  find: {
    open: 'Chercher des compétences sur cet ordinateur…',
    title: 'Compétences sur cet ordinateur',
    none: 'Aucune compétence trouvée',
    noneText: 'Une compétence est un dossier contenant un fichier nommé SKILL.md.',
    failed: 'La recherche a échoué',
    truncated: 'Tout n’a pas été parcouru. Choisissez un dossier plus petit pour voir le reste.',
    choose: 'Chercher dans un dossier…',
    add: 'Ajouter',
    added: 'Ajoutée',
  },
  editor: {
    files: 'Fichiers',
    loadFailed: 'Les fichiers de la compétence n’ont pas pu être chargés',
    notText: 'Ce fichier est trop grand pour être affiché, ou n’est pas du texte.',
    readOnly: 'Vous pouvez lire cette compétence. Pour la modifier, faites-en votre propre copie.',
    publish: 'Publier ce fichier',
    published: 'Publié. Les agents l’utilisent dès le prochain message.',
    unpublished: 'Pas encore publié',
    discard: 'Abandonner les modifications',
    discardTitle: 'Abandonner vos modifications dans {path} ?',
    discardText: 'Le fichier retrouve son texte publié.',
    overtaken:
      'Ce fichier a été modifié ailleurs pendant que vous écriviez. Sa version plus récente figure ci-dessous. Publier la remplace par votre texte.',
    newer: 'Version plus récente',
    findings: 'À corriger avant de publier',
  },
  picker: {
    button: 'Utiliser une compétence',
    none: 'Vous n’avez pas encore de compétences. Ajoutez-en dans la Bibliothèque.',
    unavailable: 'Vos compétences ne sont pas disponibles pour le moment.',
  },
  refusals: {
    tooLarge:
      'Cette compétence est trop volumineuse. Elle peut contenir jusqu’à 500 fichiers et dossiers, et 25 Mo en tout.',
    zipLayout:
      'Le fichier ZIP doit contenir un seul dossier, du même nom, avec les fichiers de la compétence.',
    zipUnreadable:
      'Ce fichier ZIP est endommagé ou dans un format non importable. Décompressez-le et choisissez le dossier.',
    zipName:
      'Donnez au fichier ZIP le nom de la compétence : minuscules, chiffres et traits d’union simples, 64 caractères au plus, terminé par .zip.',
    linkedFolder: 'Ce dossier ou fichier ZIP a été choisi via un lien. Choisissez-le à son emplacement réel.',
    readFailed: 'Les fichiers de la compétence sont incomplets ou ont changé pendant la lecture. Réessayez.',
    invalid: 'Ce n’est pas un paquet de compétence valide.',
    selection: 'Choisissez un fichier .zip ou un dossier de compétence.',
    searchAgain: 'Relancez la recherche avant d’ajouter celle-ci.',
    noSkillFile: 'La compétence doit avoir un fichier nommé SKILL.md à sa racine.',
    textEncoding:
      'Enregistrez SKILL.md en UTF-8, sans marque d’ordre des octets et avec des fins de ligne ordinaires.',
    headerInvalid:
      'SKILL.md doit commencer par un en-tête YAML valide entre deux lignes « --- », de 64 Ko au plus et sans alias.',
    folderName:
      'Nommez le dossier de la compétence avec des minuscules, des chiffres et des traits d’union simples, 64 caractères au plus.',
    instructionsMissing: 'SKILL.md ne contient pas d’instructions. Écrivez-les sous l’en-tête.',
    nameInvalid:
      '« name » dans SKILL.md doit être le nom du dossier de la compétence : minuscules, chiffres et traits d’union simples.',
    descriptionTooLong: 'Raccourcissez « description » dans SKILL.md à 1 024 caractères.',
    fieldEmpty: 'Un champ de l’en-tête de SKILL.md est vide. Remplissez-le.',
    unsupportedField:
      'L’en-tête de SKILL.md ne peut contenir que name, description, license, compatibility et metadata.',
    metadataInvalid: '« metadata » dans SKILL.md admet au plus 64 paires d’un nom et d’un texte.',
    uploadFailed: 'La compétence envoyée n’a pas passé le contrôle du service d’Ostrel. Réessayez.',
    secretName:
      'Un fichier de cette compétence semble contenir un mot de passe ou une clé. Retirez-le et réessayez.',
    secret: '« {path} » semble contenir un mot de passe ou une clé. Retirez-le et réessayez.',
    fileName: 'Renommez « {path} » : ce nom ne fonctionne pas sur tous les ordinateurs.',
    nameClash: 'Renommez « {path} » : un autre fichier ou dossier porte le même nom, à la casse près.',
    linkedFile: '« {path} » est un lien ou un fichier spécial. Remplacez-le par un fichier ordinaire.',
    archive: '« {path} » est une archive. Décompressez-la ou retirez-la.',
    program: '« {path} » est un programme. Une compétence peut contenir des scripts, mais pas de programmes.',
    credentialFile: '« {path} » est un fichier de mots de passe ou de clés. Retirez-le.',
    officeInvalid: 'Le document Office « {path} » est endommagé. Remplacez-le ou retirez-le.',
    officeTooLarge: 'Le document Office « {path} » est trop volumineux.',
    officeProgram: 'Le document Office « {path} » contient un programme. Retirez le programme.',
    officeArchive: 'Le document Office « {path} » contient une archive. Retirez l’archive.',
  },
};
