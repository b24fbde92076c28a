import { common } from './common.ts';

/** The English texts, one module for each area of the window. Every other language follows their shape. */
export const en = { common } as const;
