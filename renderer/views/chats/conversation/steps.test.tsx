/*
 * Renders the step list with French texts into a detached element and compares its plain text with
 * what a member should read. The table covers how single steps are named, and the last test covers
 * the folded line. Both go through one helper that fills in the fields a case leaves out.
 */
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { BROWSER_OPERATION_LABELS } from '../../../../main/contracts/agents/browser.ts';
import { CAPABILITY_FAILURES } from '../../../../main/contracts/agents/capability-failure-table.ts';
import { COMPUTER_NOT_APPROVED } from '../../../../main/contracts/agents/computer-access.ts';
import { TextsProvider } from '../../../i18n/context.tsx';
import { fr } from '../../../i18n/fr/index.ts';
import { createTexts } from '../../../i18n/texts.ts';
import { Steps } from './steps.tsx';
import type { Step } from './turns.ts';

// React's act logs warnings unless the environment declares itself as a test environment through
// this flag.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const attached = { title: '../../chat-attachments/1/tool-source.docx', inputSummary: 'tool-source.docx' };
const UNANSWERED = { label: null, status: 'failed', failureCode: 'connector_execution_failed' };
const gmail = { source: 'external_mcp', connectorBranding: { label: 'Gmail' } };

// textContent joins label, detail and outcome without spaces, hence "Clic" and "refusé" as
// "Clicrefusé". "Run your command" disappears because each of its words is in the tool's name or
// is a filler word.
test.each([
  ['browser', { inputSummary: BROWSER_OPERATION_LABELS.open }, 'Page ouverte'],
  ['skill', { inputSummary: 'Clicking' }, 'Compétence lueClicking'],
  ['bash', { displayName: 'Run command', title: 'Run your command' }, 'Commande exécutée'],
  ['bash', { state: 'failed', title: 'List the files' }, 'Exécution d’une commandeList the filesen échec'],
  ['computer_click', { error: COMPUTER_NOT_APPROVED }, 'Clicrefusé'],
  ['xlsx_read_range', { inputSummary: 'tool-source.xlsx · Prices' }, 'Cellules luesPrices'],
  ['browser', { error: CAPABILITY_FAILURES.cancelled.message }, 'Navigateurarrêté'],
  ['gmail_send', { ...gmail, displayName: 'google-gmail: gmail_send_email' }, 'Send emailGmail'],
  [
    'gmail_send',
    { ...gmail, displayName: 'gmail_send_email', issues: [UNANSWERED] },
    'Send emailGmailsans réponse',
  ],
  ['read', { ...attached, attachments: [{ displayName: 'Offer.docx' }] }, 'LuOffer.docx'],
])('a %s step is named in the member’s words', (nativeTool, part, shown) => {
  expect(textOf([{ nativeTool, ...part }])).toBe(shown);
});

test('folded steps do not name the file of what was remembered', () => {
  // The memory step still counts among the three, but its path must not join the two file names.
  const memory = { title: '.ostrel/memory/867c36d4/facts.md', memoryFact: {} };
  const parts = [{ title: 'offer.csv' }, { title: 'prices.csv' }, memory];
  expect(textOf(parts)).toBe('3 étapes terminéesoffer.csv, prices.csv');
});

function textOf(parts: readonly object[]): string | null {
  // The defaults come before the spread, so a case can override them, as the failed bash row does
  // with its state.
  const steps = parts.map((part, index) => ({
    id: `step-${index}`,
    kind: 'tool',
    state: 'completed',
    attachments: [],
    displayName: '',
    ...part,
  }));
  const page = document.createElement('div');
  const root = createRoot(page);
  act(() =>
    root.render(
      <TextsProvider initial={createTexts('fr', fr)} onChoose={() => undefined}>
        <Steps steps={steps as unknown as readonly Step[]} live={false} />
      </TextsProvider>,
    ),
  );
  // The text has to be read before unmounting, which empties the container.
  const { textContent } = page;
  act(() => root.unmount());
  return textContent;
}
