// Runs in the page's world right after the bootstrap and before any script of the page: the page's end of what a bridge
// publishes, and the questions to the main process that must come before the browser's own permission checks.
import { WorldPort } from './world-port.ts';

declare const settings: { readonly handshake: string };

type Method = (this: unknown, ...values: unknown[]) => Promise<unknown>;

function deepFreeze(value: unknown): void {
  if ((typeof value !== 'object' && typeof value !== 'function') || value === null) return;
  // The browser refuses to freeze bytes; they are the page's own copy anyway.
  if (ArrayBuffer.isView(value) || Object.isFrozen(value)) return;
  Object.freeze(value);
  for (const part of Object.values(value)) deepFreeze(part);
}

function start(): void {
  const node = document.createElement('i');
  const port = new WorldPort(node, 'page', 'bridge', (name: string, api: unknown) => {
    deepFreeze(api);
    Object.defineProperty(globalThis, name, { value: api, enumerable: true });
  });
  dispatchEvent(new MouseEvent(settings.handshake, { relatedTarget: node }));

  /** The browser itself refuses whatever was not allowed, so a page gains nothing by going around this. */
  const askFirst = (owner: object | undefined, name: string, describe: (values: unknown[]) => unknown[]) => {
    const original = owner && (owner as Record<string, Method | undefined>)[name];
    if (!original) return;
    const asking: Method = async function (...values) {
      const refusal = (await port.callRoot(...describe(values))) as string | null;
      if (refusal !== null) throw new DOMException('The application does not allow this.', refusal);
      return Reflect.apply(original, this, values);
    };
    Object.defineProperty(owner, name, { value: asking, writable: true, configurable: true });
  };
  const media = globalThis.MediaDevices?.prototype;
  askFirst(media, 'getUserMedia', ([wish]) => {
    const constraints = (wish ?? {}) as MediaStreamConstraints;
    return ['media', (['audio', 'video'] as const).filter((type) => Boolean(constraints[type]))];
  });
  askFirst(media, 'getDisplayMedia', ([wish]) => {
    return ['display-capture', (wish as DisplayMediaStreamOptions | undefined)?.audio ? ['audio'] : []];
  });
  askFirst(globalThis.Notification, 'requestPermission', () => ['notifications', []]);
  askFirst(globalThis.Clipboard?.prototype, 'readText', () => ['clipboard-read', []]);
}

if (window === window.top) start();
