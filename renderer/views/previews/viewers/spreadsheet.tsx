/*
 * Shows a workbook with a tab for each sheet and the chosen sheet as a table. The viewer remembers
 * the chosen tab, and the grid takes its text cells and column widths from layOutSheet. From those
 * widths and a fixed row height it works out the pixel offsets at which frozen columns and rows
 * are held while the rest scrolls.
 */
import { File } from 'lucide-react';
import { Tab, TabList, TabPanel, TabProvider } from '@ariakit/react';
import { useId, useMemo, useState } from 'react';
import type { ArtifactPreviewContent } from '../../../../main/contracts/ipc/artifact-preview.ts';
import type { ArtifactPreviewSheet } from '../../../../main/contracts/ipc/spreadsheet-preview.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { classes } from '../../../parts/classes.ts';
import { Empty } from '../../../parts/states.tsx';
import { Notice } from '../parts.tsx';
import { layOutSheet } from './sheet-layout.ts';
import css from './spreadsheet.module.css';

/**
 * Offsets of held rows are multiples of this, with the header counted as one row. Rows drawn at
 * another height would overlap or leave gaps when held.
 */
const ROW_HEIGHT = 26;
const NUMBER_COLUMN_WIDTH = 48;
/** More than this, held still, would leave no room to scroll in. */
const MAX_FROZEN = { height: 8 * ROW_HEIGHT, width: 320 };

type Spreadsheet = Extract<ArtifactPreviewContent, { kind: 'spreadsheet' }>;

export default function SpreadsheetViewer({ content }: { readonly content: Spreadsheet }) {
  const { t } = useTexts();
  const { sheets, truncated } = content;
  // Keeps the tab ids unique on the page. The tabs below build theirs from the same prefix and
  // position, so the two must change together.
  const prefix = useId();
  const [chosen, choose] = useState<string | null>();
  const ids = sheets.map((_, index) => prefix + index);
  // No choice yet, or an id that is no longer there, gives -1, which is raised to 0 and selects
  // the first sheet. This covers new content with fewer sheets.
  const index = Math.max(0, ids.indexOf(chosen ?? ''));
  const sheet = sheets[index];
  // Reached when the workbook has no sheets at all.
  if (!sheet) return null;
  return (
    <TabProvider selectedId={ids[index] ?? null} setSelectedId={choose}>
      {truncated && <Notice>{t('previews.truncated')}</Notice>}
      <TabPanel key={index} tabId={ids[index] ?? null} tabIndex={0} className={css.sheet}>
        {sheet.rows.length > 0 ? (
          <Grid sheet={sheet} />
        ) : (
          <Empty
            small
            icon={File}
            title={t(sheet.truncated ? 'previews.sheetLeftOut' : 'previews.sheetEmpty')}
          />
        )}
      </TabPanel>
      <TabList aria-label={t('previews.sheets')} className={css.tabs}>
        {sheets.map(({ name }, at) => (
          <Tab key={at} id={prefix + at}>
            {name}
          </Tab>
        ))}
      </TabList>
    </TabProvider>
  );
}

function Grid({ sheet }: { readonly sheet: ArtifactPreviewSheet }) {
  const { t, region } = useTexts();
  const { columns, rows } = useMemo(() => layOutSheet(sheet, region), [sheet, region]);
  // The left edge of a column, after the row numbers. With widths 63 and 100 the edges are 48 and
  // 111, and asking for column 2 gives 211, the width of the whole table.
  const leftOf = (column: number) =>
    columns.slice(0, column).reduce((sum, { width }) => sum + width, NUMBER_COLUMN_WIDTH);
  // All or nothing: four frozen columns of 63 end at 300 and are held, while five end at 363, past
  // the limit of 320, and none is.
  const frozenColumns = leftOf(sheet.frozen.columns) <= MAX_FROZEN.width ? sheet.frozen.columns : 0;
  // Counts the rows present, since empty ones are left out but numbers stay those of the sheet.
  // With rows 1, 3 and 4 and three frozen, two are held.
  const frozenRows = rows.filter(({ number }) => number <= sheet.frozen.rows).length;
  // Serves as both the style and the test for the held class, so the two cannot disagree.
  const held = (column: number) => (column < frozenColumns ? { left: leftOf(column) } : undefined);
  return (
    <table className={css.grid} style={{ width: leftOf(columns.length) }}>
      <thead>
        <tr className={css.held} style={{ top: 0 }}>
          <th scope="col" className={css.held} style={{ left: 0, width: NUMBER_COLUMN_WIDTH }}>
            <span className="visually-hidden">{t('previews.row')}</span>
          </th>
          {columns.map(({ name, width }, column) => (
            <th
              key={name}
              scope="col"
              className={held(column) && css.held}
              style={{ width, ...held(column) }}
            >
              {name}
            </th>
          ))}
        </tr>
      </thead>
      <tbody>
        {rows.map(({ number, cells }, index) => {
          // Eight frozen rows take 208 pixels and are held; nine take 234 and all of them scroll.
          // The first sits at 26, just below the header.
          const isHeld = index < frozenRows && frozenRows * ROW_HEIGHT <= MAX_FROZEN.height;
          return (
            <tr
              key={number}
              {...(isHeld && { className: css.held, style: { top: (index + 1) * ROW_HEIGHT } })}
            >
              <th scope="row" className={css.held} style={{ left: 0 }}>
                {number}
              </th>
              {cells.map(({ column, text, format, columnSpan, rowSpan }) => (
                <td
                  key={column}
                  colSpan={columnSpan}
                  rowSpan={rowSpan}
                  title={text || undefined}
                  data-kind={format?.kind}
                  className={classes(format?.bold && css.bold, held(column) && css.held)}
                  style={held(column)}
                >
                  {text}
                </td>
              ))}
            </tr>
          );
        })}
      </tbody>
    </table>
  );
}
