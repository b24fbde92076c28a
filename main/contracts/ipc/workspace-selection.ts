import { OpaqueWorkspaceHandleIdSchema } from '../harness/identifiers.ts';
import { desktopRecord, harnessField, parseBoundedNativeLabel } from './fields.ts';

const readSelection = desktopRecord({
  workspaceHandleId: harnessField(OpaqueWorkspaceHandleIdSchema),
  displayName: (value) => parseBoundedNativeLabel(value, 'workspace display name', 255),
});
export type NativeWorkspaceSelection = ReturnType<typeof readSelection>;

/** The folder that a member chose; null when they closed the dialog. */
export function parseNativeWorkspaceSelection(value: unknown): NativeWorkspaceSelection | null {
  return value === null ? null : readSelection(value);
}
