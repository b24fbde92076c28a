import { act } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { after, showPage } from '../testing/page.tsx';
import { ScreenToasts, useToast } from './toasts.tsx';

test('notices that stay are all seen, however many pass by', async () => {
  let toast: ReturnType<typeof useToast> = () => undefined;
  const Speaker = () => {
    toast = useToast();
    return null;
  };
  await showPage(<Speaker />, {});
  await after(() => {
    for (const text of ['First', 'Second', 'Third', 'Fourth']) toast({ tone: 'critical', text });
    for (const text of ['one', 'two', 'three']) toast({ tone: 'info', text: `Passing ${text}` });
  });
  const region = document.querySelector('[role=region]');
  expect(region?.textContent).toBe('Passing onePassing twoPassing three');
  for (const _passing of ['three', 'two', 'one']) {
    await after(() =>
      Array.from(region?.querySelectorAll('button') ?? [])
        .at(-1)
        ?.click(),
    );
  }
  expect(region?.textContent).toBe('SecondThirdFourth');

  await after(() => toast({ tone: 'critical', text: 'Not saved', topic: 'file' }));
  await after(() => toast({ tone: 'success', text: 'Saved', topic: 'file' }));
  await after(() => toast({ tone: 'info', text: 'Withdrawn before it showed', until: AbortSignal.abort() }));
  expect(region?.textContent).toBe('ThirdFourthSaved');
});

test('a warning stays as long as its screen, and one of no screen until it is dismissed', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const say: Record<string, ReturnType<typeof useToast>> = {};
  const Speaker = ({ name }: { readonly name: string }) => {
    say[name] = useToast();
    return null;
  };
  const { show } = await showPage(
    <>
      <Speaker name="window" />
      <ScreenToasts>
        <Speaker name="screen" />
      </ScreenToasts>
    </>,
    {},
  );
  const warn = (name: string, text: string) => act(async () => say[name]?.({ tone: 'warning', text }));
  const afterSeconds = async (seconds: number) => {
    await act(async () => void vi.advanceTimersByTime(seconds * 1000));
    return document.querySelector('[role=region]')?.textContent;
  };
  await warn('window', 'Not sent.');
  await warn('screen', 'Not archived.');
  expect(await afterSeconds(7)).toBe('Not sent.Not archived.');
  await show(<Speaker name="window" />);
  expect(await afterSeconds(5)).toBe('Not sent.Not archived.');
  expect(await afterSeconds(2)).toBe('Not sent.');
  await warn('screen', 'Not saved.');
  expect(await afterSeconds(7)).toBe('Not sent.Not saved.');
});
