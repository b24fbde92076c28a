/** Why a skill was not taken, for the member. "{path}" stands for the file at fault. */
export const SKILL_PACKAGE_FAILURE_MESSAGES = {
  tooLarge: 'This skill is too large. It may hold up to 500 files and folders, and 25 MB in all.',
  zipLayout:
    'The ZIP file must hold exactly one folder, named like the ZIP file, with the skill’s files inside it.',
  zipUnreadable:
    'This ZIP file is damaged or packed in a way that can’t be imported. Unpack it and choose the folder instead.',
  zipName:
    'Name the ZIP file after the skill: lower-case letters, digits and single hyphens, at most 64 characters, ending in .zip.',
  linkedFolder: 'This folder or ZIP file lies behind a link. Choose it in the place where it really is.',
  readFailed: 'The skill’s files are incomplete or changed while they were being read. Try again.',
  invalid: 'This isn’t a valid skill package.',
  selection: 'Choose one .zip file or one skill folder.',
  searchAgain: 'Search for skills again before adding this one.',
  noSkillFile: 'The skill needs a file named SKILL.md at its top level.',
  textEncoding: 'Save SKILL.md as UTF-8 text without a byte-order mark and with plain line ends.',
  headerInvalid:
    'SKILL.md must begin with a valid YAML header between two lines of “---”, of at most 64 KB and without aliases.',
  folderName:
    'Name the skill’s folder with lower-case letters, digits and single hyphens, at most 64 characters.',
  instructionsMissing: 'SKILL.md has no instructions. Write them below its header.',
  nameInvalid:
    'The “name” in SKILL.md must be the name of the skill’s folder: lower-case letters, digits and single hyphens.',
  descriptionTooLong: 'Shorten the “description” in SKILL.md to 1,024 characters.',
  fieldEmpty: 'A field in the header of SKILL.md is empty. Fill it in.',
  unsupportedField:
    'The header of SKILL.md may hold only name, description, license, compatibility and metadata.',
  metadataInvalid: 'The “metadata” in SKILL.md must be at most 64 pairs of a name and a text.',
  uploadFailed: 'The uploaded skill failed the check by Ostrel’s service. Try again.',
  secretName: 'A file of this skill seems to contain a password or key. Remove it and try again.',
  secret: '“{path}” seems to contain a password or key. Remove it and try again.',
  fileName: 'Rename “{path}”: its name doesn’t work on every computer.',
  nameClash: 'Rename “{path}”: another file or folder has the same name, apart from letter case at most.',
  linkedFile: '“{path}” is a link or a special file. Replace it with an ordinary file.',
  archive: '“{path}” is an archive. Unpack it or remove it.',
  program: '“{path}” is a program. A skill may hold scripts, but no programs.',
  credentialFile: '“{path}” is a file for passwords or keys. Remove it.',
  officeInvalid: 'The Office document “{path}” is damaged. Replace it or remove it.',
  officeTooLarge: 'The Office document “{path}” is too large.',
  officeProgram: 'The Office document “{path}” has a program embedded in it. Remove the program.',
  officeArchive: 'The Office document “{path}” has an archive embedded in it. Remove the archive.',
} as const;

export type SkillFailureKey = keyof typeof SKILL_PACKAGE_FAILURE_MESSAGES;

export const SKILL_IMPORT_CANCELLED = 'Skill import was cancelled.';
