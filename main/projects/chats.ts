/** The rules that tie chats to projects. */
export { ProjectFolderAdoption } from './chats/adoption.ts';
export {
  ProjectChatError,
  ProjectChatSessions,
  type ProjectContext,
  type ProductToolScope,
} from './chats/project-chats.ts';
