/*
 * Holds the German wording for the update helper and the file dialogs, under the same keys as the
 * English texts. The import is of a type only, so loading this module does not load the English
 * one.
 */
import type { NativeTexts } from './en.ts';

/**
 * Only the values are translated; the keys are what code looks up. The member is addressed with
 * the formal "Sie", and the product's name and "Skills" stay as they are. The last message ends in
 * a colon, as in English, so keep it when rewording.
 */
export const de: NativeTexts = {
  updateHelper: {
    title: 'Ostrel-Update',
    preparing: 'Das Update wird vorbereitet',
    reopen: 'Ostrel öffnet sich danach von selbst wieder.',
    installing: 'Wird installiert',
    unpacking: 'Das Update wird entpackt',
    extracting: 'Dateien werden extrahiert',
    copying: 'Dateien werden kopiert',
    checking: 'Dateien werden geprüft',
    finishing: 'Die Installation wird abgeschlossen',
    shutdownReason: 'Ostrel installiert ein Update. Bitte einen Moment Geduld.',
    expiredTitle: 'Das Update wurde nicht abgeschlossen',
    expiredDetail:
      'Schließen Sie dieses Fenster und öffnen Sie Ostrel erneut, um es noch einmal zu versuchen.',
    close: 'Schließen',
  },
  fileDialogs: {
    allFiles: 'Alle Dateien',
    attachTitle: 'Dateien für den lokalen Agenten anhängen',
    attachButton: 'Anhängen',
    workspaceTitle: 'Arbeitsordner auswählen',
    workspaceButton: 'Auswählen',
    exportChatTitle: 'Chat exportieren',
    exportChatButton: 'Sichern',
    findSkillsTitle: 'Skills in einem Ordner suchen',
    findSkillsButton: 'Suchen',
    importSkillTitle: 'Skill-Paket importieren',
    importSkillButton: 'Importieren',
    skillPackageFilter: 'Skill-Pakete',
    recoverWorkspaceTitle: 'Ordner dieses Arbeitsbereichs erneut auswählen',
    sharedWorkspacesTitle: 'Firmenordner auswählen, in dem nach geteilten Arbeitsbereichen gesucht wird',
    findSharedFolderTitle: 'Ordner suchen',
    findSharedFolderMessage: 'Wählen Sie diesen Ordner oder einen übergeordneten, etwa eine geteilte Ablage:',
  },
};
