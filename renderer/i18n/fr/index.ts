import type { en } from '../en/index.ts';
import type { Translation } from '../message.ts';
import { common } from './common.ts';

export const fr: Translation<typeof en> = { common };
