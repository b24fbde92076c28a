/*
 * Shows a sample form or a set of sample blocks through `show_ui`, and reads back the form once it
 * is sent. The sent form arrives as an ordinary message that begins with the form's title, which
 * is how the last command recognizes it.
 */
import type { InlineBlock } from '../../../../main/contracts/chat/inline-ui.ts';
import type { PracticeCommand } from '../command.ts';
import { list } from '../product-command.ts';

/**
 * This also goes into a regular expression as it is, so keep it free of characters with a special
 * meaning there.
 */
const FORM_TITLE = 'Sample order';

const FORM: InlineBlock = {
  type: 'form',
  title: FORM_TITLE,
  fields: [
    { type: 'text', label: 'Supplier', required: true },
    { type: 'number', label: 'Bags' },
    { type: 'choice', label: 'Process', options: ['Washed', 'Natural', 'Honey'] },
    { type: 'date', label: 'Needed by' },
    { type: 'long_text', label: 'Remarks' },
    { type: 'checkbox', label: 'Urgent' },
  ],
};

/**
 * The totals in the chart are written by hand and have to follow these rows: 80 + 45 + 120 = 245
 * bags from 3 origins.
 */
const ORIGINS = [
  ['Peru', 80, 'Washed'],
  ['Kenya', 45, 'Washed'],
  ['Brazil', 120, 'Natural'],
] as const;

/**
 * A button sends its label as a message, so a label has to match a command's pattern, as “Show a
 * form” does.
 */
const CHART: readonly InlineBlock[] = [
  { type: 'text', title: 'Green coffee in stock', text: 'These figures are made up for practice.' },
  {
    type: 'numbers',
    items: [
      { label: 'Bags', value: 245 },
      { label: 'Origins', value: 3 },
      { label: 'Lasts', value: '14 weeks' },
    ],
  },
  {
    type: 'bars',
    title: 'By origin',
    unit: 'bags',
    items: ORIGINS.map(([label, value]) => ({ label, value })),
  },
  { type: 'table', columns: ['Origin', 'Bags', 'Process'], rows: ORIGINS.map((row) => [...row]) },
  {
    type: 'cards',
    items: [
      { title: 'Order soon', text: 'Kenya runs out first.' },
      { title: 'Plenty', text: 'Brazil lasts into spring.' },
    ],
  },
  { type: 'buttons', labels: ['Show a form', 'Find templates'] },
  {
    type: 'follow_ups',
    items: [{ label: 'What else can you do?', steps: [{ type: 'continue_conversation', message: 'help' }] }],
  },
];

function show(
  usage: string,
  pattern: RegExp,
  blocks: readonly InlineBlock[],
  comment: string,
): PracticeCommand {
  return {
    usage,
    pattern,
    calls: () => [{ tool: 'show_ui', input: { ui: JSON.stringify(blocks) } }],
    // Output that does not start with “Shown” is a refusal, and is passed on instead of the
    // comment.
    report: (_words, [result = '']) => (result.startsWith('Shown') ? comment : result),
  };
}

export const INLINE_UI_COMMANDS: readonly PracticeCommand[] = [
  show('show a form', /^show (?:me )?a form\.?$/i, [FORM], 'Fill it in, and I will read it back.'),
  show('show a chart', /^show (?:me )?a chart\.?$/i, CHART, 'A button sends its label as your message.'),
  {
    usage: `${FORM_TITLE} (as the form sends it)`,
    pattern: new RegExp(String.raw`^${FORM_TITLE}(?:\n(.*))?$`, 's'),
    // With no calls to make, the report alone is the reply.
    calls: () => [],
    // The lines after the title are the answers; blank ones are dropped, and a title alone counts
    // as an empty form.
    report: ([lines = '']) =>
      `I received your form:\n\n${list(lines.split('\n').filter(Boolean), 'It was empty.')}`,
  },
];
