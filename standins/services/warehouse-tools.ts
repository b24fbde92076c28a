/*
 * Declares each warehouse tool's description, risk and input schema under its name; warehouse.ts
 * registers them from here and adds the handlers.
 */
import { z } from 'zod';

export const WAREHOUSE_TOOLS = {
  stock_level: {
    description: 'How many of an article are in stock.',
    risk: 'read',
    input: { article: z.string() },
  },
  stock_report: { description: 'The stock of all articles, as a CSV file.', risk: 'read', input: {} },
  reserve_stock: {
    description: 'Takes a number of an article out of the stock.',
    risk: 'write',
    input: { article: z.string(), count: z.int().min(1) },
  },
};
