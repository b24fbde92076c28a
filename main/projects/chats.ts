/** The rules that tie chats to projects. */
export {
  ProjectChatError,
  ProjectChatSessions,
  type ProjectContext,
  type ProductToolScope,
} from './chats/project-chats.ts';
