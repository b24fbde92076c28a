/** Titles, buttons and filter names of the system's file dialogs, in one language. */
export type FileDialogTexts = Readonly<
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
    | 'skillFolder'
    | 'recoverWorkspaceTitle'
    | 'sharedWorkspacesTitle'
    | 'findSharedFolderTitle'
    | 'findSharedFolderMessage',
    string
  >
>;
