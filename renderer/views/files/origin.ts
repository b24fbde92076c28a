/*
 * Words the origin of a project's folder: the cloud service for a copy, otherwise the folder's
 * label with whether it is here.
 */
import type { ProjectFilesView } from '../../../main/contracts/product-api/projects/files.ts';
import type { Translate } from '../../i18n/texts.ts';

const SERVICE_NAMES = { onedrive: 'OneDrive', sharepoint: 'SharePoint', 'google-drive': 'Google Drive' };

/** Where a project's folder comes from. */
export function originText(t: Translate, { available, copy, folderLabel: name }: ProjectFilesView): string {
  // A copy names its service whether or not it is available.
  if (copy) return t('files.copiedFrom', { service: SERVICE_NAMES[copy.service] });
  return t(available ? 'files.here' : 'files.notHere', { name });
}
