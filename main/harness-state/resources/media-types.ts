import path from 'node:path';

export const UNKNOWN_MIME_TYPE = 'application/octet-stream';
export const FOLDER_MIME_TYPE = 'inode/directory';

const COMMON = {
  '.csv': 'text/csv',
  '.gif': 'image/gif',
  '.jpeg': 'image/jpeg',
  '.jpg': 'image/jpeg',
  '.json': 'application/json',
  '.md': 'text/markdown',
  '.pdf': 'application/pdf',
  '.png': 'image/png',
  '.txt': 'text/plain',
  '.webp': 'image/webp',
  '.yaml': 'application/yaml',
  '.yml': 'application/yaml',
};
const WEB = { '.html': 'text/html', '.svg': 'image/svg+xml' };
export const OFFICE_MIME_TYPES = {
  '.docx': 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  '.pptx': 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
  '.xlsx': 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
};

function byExtension(types: Readonly<Record<string, string>>): (name: string) => string {
  return (name) => types[path.extname(name).toLowerCase()] ?? UNKNOWN_MIME_TYPE;
}

/** For a file that an agent or a link names. */
export const outputMimeType = byExtension({ ...COMMON, ...OFFICE_MIME_TYPES });

/** For a file that a prompt mentions with "@". */
export const referenceMimeType = byExtension({ ...COMMON, ...WEB });

/** For a file that the member chose in the dialog. */
export const pickedMimeType = byExtension({
  ...COMMON,
  ...OFFICE_MIME_TYPES,
  ...WEB,
  '.avif': 'image/avif',
  '.bmp': 'image/bmp',
  '.htm': 'text/html',
  '.zip': 'application/zip',
});
