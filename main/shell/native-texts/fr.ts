/*
 * Holds the French wording for the update helper and the file dialogs, under the same keys as the
 * English texts. It is plain data without logic, and the type import leaves nothing behind at run
 * time.
 */
import type { NativeTexts } from './en.ts';

/**
 * The member is addressed with "vous". Apostrophes are the typographic ones: a straight one would
 * end the single-quoted string unless escaped. The space before the last colon is French
 * typography and not a slip, and "skill" is left untranslated.
 */
export const fr: NativeTexts = {
  updateHelper: {
    title: 'Mise à jour d’Ostrel',
    preparing: 'Préparation de la mise à jour',
    reopen: 'Ostrel se rouvrira tout seul.',
    installing: 'Installation',
    unpacking: 'Décompression de la mise à jour',
    extracting: 'Extraction des fichiers',
    copying: 'Copie des fichiers',
    checking: 'Vérification des fichiers',
    finishing: 'Fin de l’installation',
    shutdownReason: 'Ostrel installe une mise à jour. Veuillez patienter un instant.',
    expiredTitle: 'La mise à jour n’a pas abouti',
    expiredDetail: 'Fermez cette fenêtre et rouvrez Ostrel pour réessayer.',
    close: 'Fermer',
  },
  fileDialogs: {
    allFiles: 'Tous les fichiers',
    attachTitle: 'Joindre des fichiers pour l’agent local',
    attachButton: 'Joindre',
    workspaceTitle: 'Choisir un dossier de travail',
    workspaceButton: 'Choisir',
    exportChatTitle: 'Exporter la discussion',
    exportChatButton: 'Enregistrer',
    findSkillsTitle: 'Rechercher des skills dans un dossier',
    findSkillsButton: 'Rechercher',
    importSkillTitle: 'Importer un paquet de skill',
    importSkillButton: 'Importer',
    skillPackageFilter: 'Paquets de skill',
    recoverWorkspaceTitle: 'Choisir de nouveau le dossier de cet espace de travail',
    sharedWorkspacesTitle: 'Choisir le dossier de l’entreprise où chercher les espaces de travail partagés',
    findSharedFolderTitle: 'Retrouver le dossier',
    findSharedFolderMessage:
      'Choisissez ce dossier, ou un dossier qui le contient, comme un lecteur partagé :',
  },
};
