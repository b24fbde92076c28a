import { raceSignal } from '../../main/support/wait.ts';
import type { BrowserProcess } from '../chromium/browser-process.ts';
import type { DebugSession } from '../ports.ts';

/** Opens a session of the caller's own on a page or frame. `ended` aborts when the page's process ends. */
export async function openDebugSession(
  process: BrowserProcess,
  targetId: string,
  ended: () => AbortSignal,
): Promise<DebugSession> {
  const { protocol } = process;
  const { sessionId } = await protocol.send('Target.attachToTarget', { targetId, flatten: true });
  const session = process.session(sessionId);
  const frames = new Map<string, Promise<DebugSession>>();
  return {
    mainFrameId: targetId,
    send: (command, ...parameters) => raceSignal(session.send(command, ...parameters), ended()),
    on: (event, listener) => session.on(event, listener),
    frame(frameId) {
      const known = frames.get(frameId);
      if (known) return known;
      const frame = openDebugSession(process, frameId, ended);
      frames.set(frameId, frame);
      const forget = () => void frames.delete(frameId);
      // A frame that went to another site and back has a new session.
      frame.then((opened) => opened.on('Inspector.detached', forget), forget);
      return frame;
    },
    detach() {
      for (const frame of frames.values()) frame.then((opened) => opened.detach()).catch(() => undefined);
      protocol.post('Target.detachFromTarget', { sessionId });
      process.forget(sessionId);
    },
  };
}
