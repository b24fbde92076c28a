/** The files of comments. */
export const attachments = {
  attach: 'Attach files',
  remove: 'Remove {name}',
  adding: 'Adding {name}',
  save: 'Save {name}',
  saving: 'Saving {name}',
  saved: '“{name}” was saved.',
  open: 'Show {name}',
  loading: 'Loading the picture',
  tooLarge: '“{name}” is larger than 50 MB and can’t be attached.',
  tooMany: 'A comment takes up to 20 files.',
  addFailed: 'The files could not be added. Try again.',
  saveFailed: '“{name}” could not be saved. Try again.',
  showFailed: 'The picture could not be loaded. Try again.',
  changed: 'A file has changed since you chose it, or can’t be read any more. Remove it and choose it again.',
} as const;
