import { act, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { onTestFinished } from 'vitest';
import type { DesktopApi } from '../../bridge/desktop-api.ts';
import { productOperations } from '../../main/contracts/product-api/operations/index.ts';
import { parseProductOperation } from '../../main/contracts/product-api/requests.ts';
import { AccountProvider, accountOf, useAccountAccess } from '../app/account.tsx';
import { RuntimeProvider } from '../data/context.tsx';
import { KeptProvider } from '../data/kept.tsx';
import { SidePanelProvider } from '../parts/side-panel.tsx';
import { ToastProvider } from '../parts/toasts.tsx';

// React warns about updates wrapped in `act` unless this global flag is set.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/**
 * The `never` payload lets a test declare whatever parameter type its operation takes. Besides
 * operation names, the keys may be `mail.` plus a method, or `plans.load`.
 */
type Answers = Readonly<Record<string, (payload: never, commandId?: string) => unknown>>;

const MEMBER = {
  kind: 'ready',
  organizationId: 'o1',
  organizationName: 'Acme',
  userId: 'me',
  userName: 'Mara',
  userInitials: 'M',
};

export const value = (content: unknown) => ({ ok: true, value: content });
/**
 * A product answer is wrapped in a successful reply once more, so a refusal returned there arrives
 * as that reply's value.
 */
export const refusal = (issue: string) => ({ ok: false, issue, message: '', retryable: false });

const INVALID_REQUEST = { ok: false, error: { code: 'invalid-request', message: '' } };

/** Holds a request to its contract as the bridge does, except that tests may give their items short ids. */
function isValidRequest(operation: string, payload: unknown): boolean {
  // The given id is ignored and only the position counts: index 2 ends in 000000000002. Items of
  // one array therefore stay distinct, while single ids all become number 0.
  const longId = (_short: unknown, index = 0) => `6f1c2a9e-1d6b-4c53-9a57-${String(index).padStart(12, '0')}`;
  const withLongIds = (key: string, value: unknown) => {
    if (/(?:Ids|Families)$/.test(key) && Array.isArray(value)) return value.map(longId);
    // An id that is not a string passes unchanged, so the contract still judges null or a number.
    // The match is case-sensitive: a plain `id` is left alone.
    return key.endsWith('Id') && typeof value === 'string' ? longId(value) : value;
  };
  try {
    const request = { schemaVersion: 1, operation, payload };
    // The round trip through JSON drops undefined members, so the parser judges what would survive
    // serialising. A parser that throws means an invalid request.
    parseProductOperation(JSON.parse(JSON.stringify(request), withLongIds));
    return true;
  } catch {
    return false;
  }
}

/**
 * Shows a part of the window to a signed-in member. What the test gives no answer for stays unanswered; `others` are the
 * parts of the runtime that answer in a way of their own.
 */
export async function showPage(part: ReactNode, answers: Answers, others: Partial<DesktopApi> = {}) {
  const methods = Object.keys(productOperations).map((name) => {
    // Looked up once, when the page is shown; mail and plans look up their answers at each call.
    const given = answers[name];
    const reply = async (payload: never, commandId?: string) => {
      if (!isValidRequest(name, payload)) return INVALID_REQUEST;
      // A promise that never settles keeps the page in its waiting state, which a test can then
      // examine.
      return given ? { ok: true, value: await given(payload, commandId) } : new Promise(() => undefined);
    };
    return [name, reply];
  });
  // Placed last, so it wins over a test's own answer; without a ready account nothing would be
  // drawn.
  const product = { ...Object.fromEntries(methods), 'auth.loadState': async () => value(MEMBER) };
  const mail = {
    // Mail calls are checked as the input of one product operation. A method without an answer
    // resolves at once with undefined.
    invoke: async (method: string, input: never) =>
      isValidRequest('mailCalendar.invoke', { method, input })
        ? value(await answers[`mail.${method}`]?.(input))
        : INVALID_REQUEST,
  };
  const plans = {
    async request() {
      const load = answers['plans.load'] ?? (() => new Promise(() => undefined));
      return value(await load(undefined as never));
    },
    onChanged: () => () => undefined,
  };
  // `others` replaces whole members: a `product` given there also takes away the sign-in answer
  // above.
  const desktop = {
    product,
    mail,
    plans,
    onRuntimeChanged: () => () => undefined,
    ...others,
  } as unknown as DesktopApi;
  const page = document.createElement('div');
  document.body.append(page);
  const root = createRoot(page);
  // Rendering into the same root again updates the page, so a second `show` keeps the state of
  // what stays mounted.
  const show = (shown: ReactNode) =>
    act(async () =>
      root.render(
        <RuntimeProvider desktop={desktop}>
          <AccountProvider>
            <ToastProvider>
              <KeptProvider>
                <SidePanelProvider>
                  <SignedIn>{shown}</SignedIn>
                </SidePanelProvider>
              </KeptProvider>
            </ToastProvider>
          </AccountProvider>
        </RuntimeProvider>,
      ),
    );
  // Registered before the first render, so the page is also removed when that render throws.
  onTestFinished(async () => {
    await act(async () => root.unmount());
    page.remove();
  });
  await show(part);
  return { show };
}

/**
 * Holds the part back until the account has loaded, so it never renders without a member.
 */
function SignedIn({ children }: { readonly children: ReactNode }) {
  return accountOf(useAccountAccess().state) && children;
}

/** A field or button by its label, wherever it shows. */
export function control<Kind extends HTMLElement = HTMLElement>(label: string): Kind {
  const byName = Array.from(document.querySelectorAll<Kind>('button, input, textarea')).find((element) => {
    const names = [
      element.getAttribute('aria-label'),
      ...Array.from((element as unknown as HTMLInputElement).labels ?? [], ({ textContent }) => textContent),
      element.localName === 'button' ? element.textContent : null,
    ];
    // The whole trimmed name must match: "Save" does not find "Save all". The first match in
    // document order wins.
    return names.some((name) => name?.trim() === label);
  });
  if (!byName) throw new Error(`Nothing here is called "${label}".`);
  return byName;
}

/** Does something that the page reacts to, and waits until it has. */
export const after = (cause: () => void) =>
  act(async () => {
    cause();
    // A timer runs after the promise callbacks already queued, so answers that resolve at once
    // have reached the page by then.
    await new Promise((resolve) => setTimeout(resolve));
  });

export const click = (label: string) => after(() => control(label).click());

/**
 * Replaces the field's whole content with a single input event, rather than adding key by key.
 */
export async function type(label: string, text: string): Promise<void> {
  const field = control<HTMLInputElement>(label);
  await after(() => {
    // The element's own setter is React's, which would take the change for one of its own.
    Reflect.set(Object.getPrototypeOf(field) as object, 'value', text, field);
    field.dispatchEvent(new Event('input', { bubbles: true }));
  });
}
