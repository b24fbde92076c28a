/**
 * Supplies the English wording for project folders on this computer: linking a shared folder,
 * finding a lost one, handing a task to a new owner and keeping cloud copies. The keys missing,
 * permission_denied and unavailable occur in both recovery and refusals, but recovery gives a
 * title and text about a linked folder, while refusals gives a single sentence about a folder just
 * chosen. Callers fill in {name}, {folder}, {project}, {path} and {count}; checked also needs a
 * choice between one and other. With as const the strings keep their literal types and are
 * readonly to the compiler, though nothing is frozen at run time.
 */
export const folders = {
  notHere: '“{name}” isn’t on this computer',
  notHereText: 'Link the shared folder to see its files and let agents work in it.',
  link: 'Link folder',
  useSynced: 'Use my synced folder',
  searchAgain: 'Search again',
  linking: {
    title: 'Link “{name}”',
    searching: 'Looking in your synced drives and where your colleagues keep it…',
    found: '“{folder}” was found on this computer.',
    stepsRun: 'Once it is linked, tasks that colleagues give your agent run on this computer by themselves.',
    notFound: 'It wasn’t found automatically. Choose the folder, or one that contains it.',
    notInChosen: 'The folder you chose doesn’t hold this project’s shared folder. It may still be syncing.',
    cloudCopy:
      'If you don’t sync this folder, connect SharePoint or Google Drive in Settings. Ostrel then keeps a copy for you.',
    use: 'Use this folder',
    choose: 'Choose folder…',
    done: '“{name}” is linked.',
  },
  recovery: {
    missing: {
      title: '“{name}” was moved or renamed',
      text: 'Attach its drive, or show where it is now.',
    },
    permission_denied: {
      title: 'Ostrel has no access to “{name}”',
      text: 'Allow access to the folder, then search again.',
    },
    unavailable: {
      title: '“{name}” can’t be reached',
      text: 'Check its drive or network connection, then search again.',
    },
    searching: 'Searching this computer for it…',
    checked: {
      one: '{count} folder checked',
      other: '{count} folders checked',
    },
    lastPlace: 'It was last at {path}.',
    find: 'Find the folder',
    permissions: 'Open system settings',
    found: '“{name}” was found again.',
  },
  send: {
    title: 'The new owner doesn’t have “{name}” yet',
    text: 'The task’s agent works in this folder. Share it with them in your drive, so that the task can run on their computer.',
    action: 'Send anyway',
  },
  refusals: {
    missing: 'That isn’t this project’s shared folder, or it hasn’t finished syncing.',
    permission_denied: 'Ostrel cannot read and write that folder. Allow access to it, or choose another one.',
    invalid_marker: 'That folder belongs to another project or organization.',
    unavailable: 'That folder can’t be used right now.',
    conflict: 'That folder is already in use here, or something has just changed. Try again.',
  },
  copy: {
    notice: 'Some files of “{project}” need a look.',
    show: 'Show files',
    title: 'Your copy of “{project}”',
    setAside: {
      title: 'From an earlier copy',
      text: 'The files in this folder are no longer synced. Copy what you still need into the project, then delete the folder.',
    },
    sideBySide: {
      title: 'Changed here and in the cloud',
      text: 'Nothing was overwritten. Your versions now have these names.',
    },
    notSent: {
      title: 'Deleted only on this computer',
      text: 'They are still in the cloud. Delete them there to remove them for everybody.',
    },
    noNewFolders:
      'Ostrel can’t create folders in Google Drive. Files in a new folder, the project’s memory too, stay on this computer until that folder exists there.',
    failed: {
      title: 'Not synced',
      text: 'Ostrel tries again every few minutes.',
    },
  },
  settings: {
    title: 'Cloud copies',
    text: 'Ostrel keeps its own copy of project folders that this computer doesn’t sync.',
    whole: 'Download whole projects',
    wholeText: 'Up to this size. Files of larger projects are downloaded when you open them.',
    never: 'Never',
    space: 'Space for all copies',
    spaceText: 'Beyond it, the oldest unchanged files stay only in the cloud.',
  },
} as const;
