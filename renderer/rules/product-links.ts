import type { Route, ViewId } from '../app/route.tsx';

const PAGES: Readonly<Record<string, ViewId>> = {
  home: 'home',
  pending: 'pending',
  tracking: 'monitor',
  map: 'map',
  library: 'library',
  calendar: 'calendar',
  email: 'email',
};

/** Where a link to something in Ostrel leads, as agents are told to write them; null for any other address. */
export function productRoute(href: string): Route | null {
  const [, kind, id = ''] = /^ostrel:([a-z_]+)\/([\w-]{1,128})$/.exec(href) ?? [];
  switch (kind) {
    case 'task':
      return { view: 'tasks', taskId: id };
    case 'item':
      return { view: 'workflows', workflowId: id };
    case 'project':
      return { view: 'projects', projectId: id };
    case 'skill':
    case 'task_template':
    case 'workflow_template':
      return { view: 'library', libraryItem: { id, componentType: kind } };
    case 'workflow':
      return { view: 'map' };
    case 'meeting':
      return { view: 'meetings' };
    case 'learn':
      return { view: 'learning' };
    case 'page':
      return Object.hasOwn(PAGES, id) ? { view: PAGES[id]! } : null;
    default:
      return null;
  }
}

const SETTINGS =
  /^ostrel:settings\/(look|language|chats|models|plans|voice|connectors|meetings|copies|permissions)$/;

/** The section of the settings that a link names. */
export function settingsSection(href: string): string | undefined {
  return SETTINGS.exec(href)?.[1];
}
