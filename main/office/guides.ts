// The texts that join a chat's system prompt while it has the toolset loaded.
import {
  COMPUTER_CAPABILITY_ID,
  EXCEL_ADVANCED_CAPABILITY_ID,
  EXCEL_CAPABILITY_ID,
  type ProductCapabilityId,
} from '../contracts/agents/toolsets.ts';
import { embeddedText } from '../support/embedded-text.ts';

export const EXCEL_GUIDE = {
  name: 'ostrel-excel',
  description: 'Read, create and edit Excel workbooks: cells, formulas, formats, tables and pivot tables.',
  body: embeddedText(import.meta.url, './guides/excel.md'),
};

export const COMPUTER_GUIDE = {
  name: 'ostrel-computer',
  description:
    "Use desktop apps on this computer: see their windows, click, type, press keys and read what they show. For apps that no connector, file tool or Ostrel's browser can reach; the user approves it for the run or the chat first.",
  body: embeddedText(import.meta.url, './guides/computer.md'),
};

export function hasExcelCapability(loaded: readonly ProductCapabilityId[] = []): boolean {
  return loaded.includes(EXCEL_CAPABILITY_ID) || loaded.includes(EXCEL_ADVANCED_CAPABILITY_ID);
}

export function hasComputerCapability(loaded: readonly ProductCapabilityId[] = []): boolean {
  return loaded.includes(COMPUTER_CAPABILITY_ID);
}
