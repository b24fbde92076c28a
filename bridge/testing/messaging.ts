/*
 * Builds an in-memory `FileMessaging` for tests, with handles to inspect and drive it. Asked and
 * told messages share one `sent` list in call order, while `push` reaches the listeners that
 * `hear` registered for that channel.
 */
import type { FileMessaging } from '../attachments.ts';

interface Sent {
  readonly channel: string;
  readonly request: any;
}

/** Stands for the main process: answers what a test says, and pushes on its word. */
export function fakeMessaging(
  answer: (request: any, channel: string) => unknown = () => null,
  paths: Readonly<Record<string, string>> = {},
) {
  const sent: Sent[] = [];
  const heard = new Map<string, Set<(value: unknown) => void>>();
  const messaging: FileMessaging = {
    ask: async (channel, request) => {
      // Recorded before `answer` runs, so a request is listed even when its answer throws and the
      // promise rejects.
      sent.push({ channel, request });
      return answer(request, channel);
    },
    tell: (channel, request) => void sent.push({ channel, request }),
    hear: (channel, listener) => {
      const listeners = heard.get(channel) ?? new Set();
      heard.set(channel, listeners.add(listener));
      return () => void listeners.delete(listener);
    },
    locationOf: async (file) => paths[file.name] ?? '',
  };
  return {
    messaging,
    sent,
    push: (channel: string, value: unknown) => heard.get(channel)?.forEach((listener) => listener(value)),
    listening: (channel: string) => heard.get(channel)?.size ?? 0,
  };
}
