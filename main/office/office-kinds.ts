export { OfficeTextError } from './text/error.ts';

export const MAX_OFFICE_SOURCE_BYTES = 64 * 1024 * 1024;

export type OfficeTextKind = 'document' | 'spreadsheet' | 'presentation';

const KINDS = new Map<string, OfficeTextKind>([
  ['.docx', 'document'],
  ['.docm', 'document'],
  ['.xlsx', 'spreadsheet'],
  ['.xlsm', 'spreadsheet'],
  ['.pptx', 'presentation'],
  ['.pptm', 'presentation'],
]);

/** The extension comes with its dot, in any case. */
export function officeTextKind(extension: string): OfficeTextKind | undefined {
  return KINDS.get(extension.toLowerCase());
}
