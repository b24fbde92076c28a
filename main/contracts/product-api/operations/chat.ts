/*
 * Defines the chat rows: the catalogue, the approvals pending in a session and the text that
 * describes one approval in a given locale.
 */
import { productOk } from '../../product/result.ts';
import { parseApprovalText, parsePendingApprovals } from '../chat/approvals.ts';
import { parseChatCatalog } from '../chat/catalogue.ts';
import {
  ProductContractError,
  boundedString,
  parseEmptyPayload,
  parseId,
  record,
} from '../primitives/index.ts';
import { operation, optionalOperation } from './operation.ts';

/**
 * Two or three lowercase letters, then at most two hyphenated parts of 2 to 8 letters or digits:
 * 'en', 'pt-BR' and 'zh-Hant-TW' match, 'EN' and 'en_US' do not.
 */
const LOCALE_PATTERN = /^[a-z]{2,3}(?:-[A-Za-z0-9]{2,8}){0,2}$/;

function parseLocale(value: unknown, label: string): string {
  const locale = boundedString(value, label, 35);
  if (!LOCALE_PATTERN.test(locale)) throw new ProductContractError(`${label} is invalid`);
  return locale;
}

export const chatOperations = {
  'chat.catalog': operation(parseEmptyPayload, {
    method: 'loadChatCatalog',
    value: parseChatCatalog,
  }),
  'chat.pendingApprovals': operation(record({ sessionId: parseId }), {
    method: 'listPendingApprovals',
    args: ({ sessionId }) => [sessionId],
    value: parsePendingApprovals,
  }),
  'chat.approvalText': optionalOperation(
    record({ locale: parseLocale, sessionId: parseId, approvalId: parseId }),
    {
      method: 'describeApproval',
      args: (approval) => [approval],
      value: parseApprovalText,
      // A missing description is no failure: the answer is a success that holds null.
      unserved: () => productOk(null),
      unservedWhenNull: true,
    },
  ),
};
