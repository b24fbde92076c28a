/** The rules that tie chats to projects. */
export { ProjectFolderAdoption } from './chats/adoption.ts';
export { ProjectChatError, ProjectChatSessions } from './chats/project-chats.ts';
