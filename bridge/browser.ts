import {
  BrowserPreviewRequestSchema,
  BrowserStateSchema,
  BrowserUiRequestSchema,
  type BrowserState,
  type BrowserUiRequest,
} from '../main/contracts/ipc/browser.ts';
import { BROWSER_CHANNELS } from '../main/contracts/ipc/channels.ts';
import { subscribe, type Messaging } from './ipc.ts';

const PICTURE = 'data:image/png;base64,';

/** The browser that agents use in chats. A refused request or answer fails the call. */
export function browserApi(messaging: Messaging) {
  const parseState = (value: unknown) => BrowserStateSchema.parse(value);
  return {
    /** A still picture of the tab that is shown, as a data address; null when there is none. */
    async capturePreview(sessionId: string, tabId: string): Promise<string | null> {
      const request = BrowserPreviewRequestSchema.parse({ sessionId, tabId });
      const picture = await messaging.ask(BROWSER_CHANNELS.preview, request);
      return typeof picture === 'string' && picture.startsWith(PICTURE) ? picture : null;
    },
    async request(request: BrowserUiRequest): Promise<BrowserState> {
      return parseState(await messaging.ask(BROWSER_CHANNELS.request, BrowserUiRequestSchema.parse(request)));
    },
    subscribe: (listener: (state: BrowserState) => void) =>
      subscribe(messaging, BROWSER_CHANNELS.changed, parseState, listener),
  };
}
