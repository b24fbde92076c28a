/*
 * Runs links through their queue and window requests through their coordinator, with fakes for the
 * application and the window. The receiver is missing at first and set later by `signedIn`, which
 * is what makes the links wait. Of the records only the codes are kept, in order, and they tell
 * what became of the links.
 */
import { expect, test, vi } from 'vitest';
import { DesktopLinks, type LinkReceiver } from './deep-links.ts';
import { ProductWindowOpenCoordinator } from './window-opening.ts';

const organization = '0190aaaa-bbbb-7ccc-8ddd-eeeeffff0001';
/**
 * Only the letter differs. Repeated 16 times it is the code, so the code's first character tells
 * the links apart.
 */
const signIn = (letter: string) =>
  `ostrel://auth/callback?code=${letter.repeat(16)}&organization_id=${organization}&state=${'s'.repeat(32)}`;
const confirmation = 'ostrel://auth/email-verified?code=x&state=y';

function setUp() {
  const codes: string[] = [];
  const openWindow = vi.fn();
  let receiver: LinkReceiver | null = null;
  const links = new DesktopLinks({
    scheme: 'ostrel',
    callbackUrl: 'ostrel://auth/callback',
    checkConfirmation: (link, expected) => {
      if (!link.startsWith(`${expected}?`)) throw new Error('Invalid verification callback');
    },
    openWindow,
    receiver: () => receiver,
    record: ({ code }) => codes.push(code),
  });
  return { links, codes, openWindow, signedIn: (value: LinkReceiver) => (receiver = value) };
}

test('sign-ins wait for the application, four at most, and are handed on in their order', async () => {
  const { links, codes, openWindow, signedIn } = setUp();
  expect(links.enqueueRuntimeUrls(['--flag', 'https://example.com'])).toBe(false);
  // Five links meet a limit of four, so "e" is dropped. True still comes back, as it does for the
  // invalid ones below.
  expect(links.enqueueRuntimeUrls(['a', 'b', 'c', 'd', 'e'].map(signIn))).toBe(true);
  expect(links.enqueueRuntimeUrls(['ostrel://app/open?x', 'ostrel://other/email-verified?'])).toBe(true);
  expect(codes).toEqual(['callback-queue-full', 'invalid-desktop-url', 'invalid-desktop-url']);
  expect(openWindow).not.toHaveBeenCalled();
  const taken: string[] = [];
  signedIn({
    finishSignIn: async (link) => {
      taken.push(link.charAt('ostrel://auth/callback?code='.length));
      if (taken.length === 1) {
        // Comes in while "a" is in hand: with "b", "c" and "d" waiting there is room for one more,
        // and the running drain takes it last.
        links.enqueueRuntimeUrls([confirmation]);
        throw new Error('refused');
      }
    },
    confirmSignup: async () => taken.push('confirmed'),
  });
  await links.drainDesktopAuthCallbackUrls();
  expect(taken).toEqual(['a', 'b', 'c', 'd', 'confirmed']);
  expect(openWindow).toHaveBeenCalledTimes(1);
  // Past the first three codes: "a" was refused, then "b", "c", "d" and the confirmation went
  // through.
  expect(codes.slice(3)).toEqual(['callback-rejected', ...Array(4).fill('callback-completed')]);
});

test('the window opens once for all who asked before the end of start-up, and again after a failure', async () => {
  const openProductWindow = vi.fn(() => Promise.reject(new Error('not ready')));
  const onOpenError = vi.fn();
  const opening = new ProductWindowOpenCoordinator({ openProductWindow, onOpenError });
  opening.request();
  opening.request();
  expect(openProductWindow).not.toHaveBeenCalled();
  // The two early requests count as one, and the third falls within the attempt under way, hence a
  // single call.
  opening.markReady();
  opening.request();
  await expect.poll(() => onOpenError).toHaveBeenCalledTimes(1);
  expect(openProductWindow).toHaveBeenCalledTimes(1);
  await Promise.resolve();
  opening.request();
  expect(openProductWindow).toHaveBeenCalledTimes(2);
  // The attempt under way still reports its failure, but a request after this opens nothing.
  opening.dispose();
  await expect.poll(() => onOpenError).toHaveBeenCalledTimes(2);
  opening.request();
  expect(openProductWindow).toHaveBeenCalledTimes(2);
});
