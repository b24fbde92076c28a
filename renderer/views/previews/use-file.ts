import { useCallback, useEffect, useState } from 'react';
import type { OpaqueAttachmentHandleId } from '../../../main/contracts/harness/identifiers.ts';
import type { ArtifactPreviewHandle } from '../../../main/contracts/ipc/artifact-preview.ts';
import { useRuntime } from '../../data/context.tsx';
import { useChats } from '../chats/state/context.tsx';
import { resultOf } from '../chats/state/relay.ts';
import { resolveSource, type FileSource } from './source.ts';

export interface OpenFile extends ArtifactPreviewHandle {
  readonly attachmentHandleId: OpaqueAttachmentHandleId;
  /** Counts the looks at the disk, whether or not they found a change. */
  readonly look: number;
}

type FileFault = 'missing' | 'notDownloaded' | 'refused' | 'failed';

const faultOf = (code: string) =>
  code === 'not-found' ? 'missing' : code === 'not-authorized' ? 'refused' : 'failed';

/**
 * Holds a file open, and looks at it again when an agent has finished or the member comes back to the window. When a
 * later look fails the file stays as it was last seen: the member may be editing it.
 */
export function useFile(source: FileSource) {
  const { artifacts, engine, files } = useRuntime().desktop;
  const { organizationId } = useChats().relay;
  const [file, setFile] = useState<OpenFile | null>(null);
  const [fault, setFault] = useState<FileFault | null>(null);
  const [look, setLook] = useState(0);
  const reload = useCallback(() => setLook((count) => count + 1), []);

  useEffect(() => {
    let isWanted = true;
    const open = async (): Promise<OpenFile | FileFault> => {
      const found = await resolveSource(files, organizationId, source);
      if (!found.ok)
        return source.kind === 'project' && found.code === 'not-ready'
          ? 'notDownloaded'
          : faultOf(found.code);
      const prepared = await resultOf(artifacts.prepare(found.value));
      return prepared.ok
        ? { ...prepared.value, attachmentHandleId: found.value, look }
        : faultOf(prepared.code);
    };
    void open().then((opened) => {
      if (isWanted) setFault(typeof opened === 'string' ? opened : null);
      if (typeof opened === 'string') return;
      if (isWanted) setFile(opened);
      else void resultOf(artifacts.close(opened.previewHandleId));
    });
    return () => void (isWanted = false);
  }, [artifacts, files, organizationId, source, look]);

  useEffect(() => {
    if (!file) return undefined;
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

  return { file, fault, reload };
}
