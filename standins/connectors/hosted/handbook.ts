/*
 * Serves a fixed handbook held in memory through two tools, one listing the page names and the
 * other returning a named page as an embedded text resource.
 */
import { z } from 'zod';
import { errorResult, jsonResult, tool, type HostedConnector } from '../connector.ts';

/**
 * The keys are the names that list_pages returns, the exact input get_page needs, and the file
 * names in the resource URIs.
 */
const PAGES: ReadonlyMap<string, string> = new Map([
  ['holidays', 'Ask for holidays four weeks ahead. Two people of one café are never away together.'],
  ['expenses', 'Hand in receipts within a month. Anything above 200 euros needs a yes beforehand.'],
]);

export const HANDBOOK: HostedConnector = {
  key: 'handbook',
  name: 'Handbook',
  description: 'Look things up in the staff handbook. This practice service accepts any key.',
  signIn: 'key',
  remote: true,
  tools: [
    tool(
      { name: 'list_pages', description: 'Lists the pages of the handbook.', risk: 'read', input: {} },
      () => jsonResult({ pages: [...PAGES.keys()] }),
    ),
    tool(
      {
        name: 'get_page',
        description: 'Fetches one page as a file.',
        risk: 'read',
        input: { page: z.string() },
      },
      (_call, { page }) => {
        const text = PAGES.get(page);
        // An unknown name is answered with an error result, not an exception.
        if (text === undefined) return errorResult('There is no such page.');
        const resource = { uri: `handbook://pages/${page}.txt`, mimeType: 'text/plain', text };
        return { content: [{ type: 'resource', resource }] };
      },
    ),
  ],
};
