import { expect, test } from 'vitest';
import { after, showPage } from '../testing/page.tsx';
import { useToast } from './toasts.tsx';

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
  expect(region?.textContent).toBe('ThirdFourthSaved');
});
