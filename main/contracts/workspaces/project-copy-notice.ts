import { boundedText, listOf, strictRecord } from '../values/strict-records.ts';

export const MAX_PROJECT_COPY_NOTICE_PATHS = 20;
const MAX_PATH_LENGTH = 4096;
const NOTICE = 'project copy notice';

function paths(which: string) {
  const what = `${NOTICE} ${which}`;
  return listOf(what, MAX_PROJECT_COPY_NOTICE_PATHS, boundedText(what, MAX_PATH_LENGTH, 1));
}

const readNotice = strictRecord(
  NOTICE,
  {
    organizationId: boundedText(`${NOTICE} organization`, 128, 1),
    userId: boundedText(`${NOTICE} user`, 128, 1),
    projectId: boundedText(`${NOTICE} project`, 128, 1),
    projectName: boundedText(`${NOTICE} project name`, 512, 1),
    /** Changed on both sides: the local version was kept under a new name. */
    sideBySide: paths('side-by-side paths'),
    /** Deleted here and still in the cloud. A folder that was set aside is named in full. */
    notSent: paths('unsent paths'),
    failed: paths('failed paths'),
  },
  `${NOTICE} keys`,
);

/** Says which files of a copied cloud folder need the member's attention. */
export type ProjectCopyNotice = ReturnType<typeof readNotice>;

/** Paths inside a copy are relative, and "/" joins their names on every system. */
export const isSetAsideFolder = (path: string) => /^\/|\\/.test(path);

export const MAX_MISSED_COPY_NOTICES = 20;

export function parseProjectCopyNotice(value: unknown): ProjectCopyNotice {
  const notice = readNotice(value);
  const { sideBySide, notSent, failed } = notice;
  if (sideBySide.length + notSent.length + failed.length === 0) {
    throw new TypeError('An empty project copy notice');
  }
  return notice;
}

/** Those that came while no window was open. */
export const parseMissedCopyNotices = listOf(
  'missed project copy notices',
  MAX_MISSED_COPY_NOTICES,
  parseProjectCopyNotice,
);
