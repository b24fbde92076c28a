import { useCallback, useEffect, useState } from 'react';
import type { OpaqueAttachmentHandleId } from '../../../main/contracts/harness/identifiers.ts';
import type { ArtifactPreviewHandle } from '../../../main/contracts/ipc/artifact-preview.ts';
import { useAccount } from '../../app/account.tsx';
import { useRuntime } from '../../data/context.tsx';
import { resultOf } from '../chats/state/relay.ts';
import { resolveSource, type FileSource } from './source.ts';

export interface OpenFile extends ArtifactPreviewHandle {
  readonly attachmentHandleId: OpaqueAttachmentHandleId;
  /** Counts the looks at the disk, whether or not they found a change. */
  readonly look: number;
}

type FileState = OpenFile | 'loading' | 'missing' | 'refused' | 'failed';

const faultOf = (code: string) =>
  code === 'not-found' ? 'missing' : code === 'not-authorized' ? 'refused' : 'failed';

/** Holds a file open, and looks at it again when an agent has finished or the member comes back to the window. */
export function useFile(source: FileSource): { readonly file: FileState; readonly reload: () => void } {
  const { artifacts, engine, files } = useRuntime().desktop;
  const { organizationId } = useAccount();
  const [file, setFile] = useState<FileState>('loading');
  const [look, setLook] = useState(0);
  const reload = useCallback(() => setLook((count) => count + 1), []);

  useEffect(() => {
    let isWanted = true;
    const open = async (): Promise<FileState> => {
      const found = await resolveSource(files, organizationId, source);
      if (!found.ok) return faultOf(found.code);
      const prepared = await resultOf(artifacts.prepare(found.value));
      return prepared.ok ? { ...prepared.value, attachmentHandleId: found.value, look } : faultOf(prepared.code);
    };
    void open().then((opened) => {
      if (isWanted) setFile(opened);
      else if (typeof opened === 'object') void resultOf(artifacts.close(opened.previewHandleId));
    });
    return () => void (isWanted = false);
  }, [artifacts, files, organizationId, source, look]);

  useEffect(() => {
    if (typeof file !== 'object') return undefined;
    return () => void resultOf(artifacts.close(file.previewHandleId));
  }, [artifacts, file]);

  useEffect(() => {
    const unsubscribe = engine.onEvent(({ kind }) => kind === 'execution.finished' && reload());
    addEventListener('focus', reload);
    return () => {
      unsubscribe();
      removeEventListener('focus', reload);
    };
  }, [engine, reload]);

  return { file, reload };
}
