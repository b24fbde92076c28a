import type { ProtocolSession } from '../chromium/protocol.ts';

/** The path behind a file that the page's bridge holds for the moment; empty for one that is no file of the disk. */
export async function locateFile(
  session: ProtocolSession,
  bridgeContext: string,
  id: number,
): Promise<string> {
  const { result } = await session.send('Runtime.evaluate', {
    expression: `heldFile(${id})`,
    uniqueContextId: bridgeContext,
  });
  const { objectId } = result;
  if (objectId === undefined) return '';
  try {
    return (await session.send('DOM.getFileInfo', { objectId })).path;
  } finally {
    session.post('Runtime.releaseObject', { objectId });
  }
}
