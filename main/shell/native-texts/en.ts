/** What the runtime says outside its window: in dialogs of the system, the tray and the update helper. */
export interface NativeTexts {
  readonly updateHelper: Readonly<
    Record<
      | 'title'
      | 'preparing'
      | 'reopen'
      | 'installing'
      | 'unpacking'
      | 'extracting'
      | 'copying'
      | 'checking'
      | 'finishing'
      | 'shutdownReason'
      | 'expiredTitle'
      | 'expiredDetail'
      | 'close',
      string
    >
  >;
  readonly fileDialogs: Readonly<
    Record<
      | 'allFiles'
      | 'attachTitle'
      | 'attachButton'
      | 'workspaceTitle'
      | 'workspaceButton'
      | 'exportChatTitle'
      | 'exportChatButton'
      | 'findSkillsTitle'
      | 'findSkillsButton'
      | 'importSkillTitle'
      | 'importSkillButton'
      | 'skillPackageFilter'
      | 'recoverWorkspaceTitle'
      | 'sharedWorkspacesTitle'
      | 'findSharedFolderTitle'
      | 'findSharedFolderMessage',
      string
    >
  >;
}

export const en: NativeTexts = {
  updateHelper: {
    title: 'Ostrel update',
    preparing: 'Preparing the update',
    reopen: 'Ostrel opens again by itself.',
    installing: 'Installing',
    unpacking: 'Unpacking the update',
    extracting: 'Extracting files',
    copying: 'Copying files',
    checking: 'Checking files',
    finishing: 'Finishing the installation',
    shutdownReason: 'Ostrel is installing an update. Please wait a moment.',
    expiredTitle: 'The update was not completed',
    expiredDetail: 'Close this window and open Ostrel again to retry.',
    close: 'Close',
  },
  fileDialogs: {
    allFiles: 'All files',
    attachTitle: 'Attach files for the local agent',
    attachButton: 'Attach',
    workspaceTitle: 'Choose a workspace folder',
    workspaceButton: 'Choose',
    exportChatTitle: 'Export chat',
    exportChatButton: 'Save',
    findSkillsTitle: 'Find skills in a folder',
    findSkillsButton: 'Search',
    importSkillTitle: 'Import a skill package',
    importSkillButton: 'Import',
    skillPackageFilter: 'Skill packages',
    recoverWorkspaceTitle: "Choose this workspace's folder again",
    sharedWorkspacesTitle: 'Choose the company folder to search for shared workspaces',
    findSharedFolderTitle: 'Find the folder',
    findSharedFolderMessage: 'Choose this folder, or one that contains it, such as a shared drive:',
  },
};
