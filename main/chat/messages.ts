/** Messages that reach a chat from another chat, or from the app itself. */
export { ChatMessageDelivery, type ChatPost } from './messages/delivery.ts';
export { ItemChatWake, type TaskTurnReport } from './messages/item-wake.ts';
