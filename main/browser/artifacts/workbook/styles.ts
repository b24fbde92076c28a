import { showsDate } from '../../../contracts/values/number-formats.ts';
import { attributeNumber, attributeValue, children, decodeXmlEntities } from './xml-scan.ts';

const MAX_CELL_STYLES = 65_536;
const MAX_FORMAT_CHARS = 255;
const BOLD = /<b(?:\s+val\s*=\s*(["'])(?:1|true)\1)?\s*\/>/;

/** The formats that a style may name without defining them (ECMA-376, "numFmt"). */
const BUILTIN_NUMBER_FORMATS: Readonly<Record<number, string>> = {
  1: '0',
  2: '0.00',
  3: '#,##0',
  4: '#,##0.00',
  9: '0%',
  10: '0.00%',
  11: '0.00E+00',
  12: '# ?/?',
  13: '# ??/??',
  14: 'mm-dd-yy',
  15: 'd-mmm-yy',
  16: 'd-mmm',
  17: 'mmm-yy',
  18: 'h:mm AM/PM',
  19: 'h:mm:ss AM/PM',
  20: 'h:mm',
  21: 'h:mm:ss',
  22: 'm/d/yy h:mm',
  37: '#,##0 ;(#,##0)',
  38: '#,##0 ;[Red](#,##0)',
  39: '#,##0.00;(#,##0.00)',
  40: '#,##0.00;[Red](#,##0.00)',
  45: 'mm:ss',
  46: '[h]:mm:ss',
  47: 'mmss.0',
  48: '##0.0E+0',
  49: '@',
};

export interface CellStyle {
  readonly bold: boolean;
  readonly numberFormat: string | null;
  readonly isDate: boolean;
}

/** Cells name a style by its place in this list. */
export function extractCellStyles(xml: string): CellStyle[] {
  const custom = new Map<number, string>();
  for (const format of children(xml, 'numFmts', 'numFmt')) {
    const code = attributeValue(format, 'formatCode');
    if (code !== undefined) custom.set(attributeNumber(format, 'numFmtId'), decodeXmlEntities(code));
  }
  const boldFonts = Array.from(children(xml, 'fonts', 'font'), ({ body }) => BOLD.test(body ?? ''));
  return Array.from(children(xml, 'cellXfs', 'xf').take(MAX_CELL_STYLES), (style) => {
    const id = attributeNumber(style, 'numFmtId');
    const code = custom.get(id) ?? BUILTIN_NUMBER_FORMATS[id] ?? '';
    const isShown = code.length <= MAX_FORMAT_CHARS && !/^(?:general)?$/i.test(code);
    return {
      bold: boldFonts[attributeNumber(style, 'fontId')] ?? false,
      numberFormat: isShown ? code : null,
      isDate: isShown && showsDate(code),
    };
  });
}
