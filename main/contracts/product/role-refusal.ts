interface RoleRefusalCatalogue {
  readonly sentence: string;
  readonly action: Readonly<Record<RoleRefusalAction, string>>;
  readonly role: Readonly<Record<ProjectRole, string>>;
  readonly ask: Readonly<Record<AskKey, string>>;
}

type ProjectRole = 'manager' | 'editor' | 'collaborator' | 'viewer';
type ContactKind = 'manager' | 'administrator';
type AskKey = ContactKind | `${ContactKind}${'s' | 'sMore' | 'Nobody'}`;

/** The English words for a refusal by the member's role in a project. */
export const roleRefusal = {
  sentence: "You can't {{action}} in {{project}} because you're {{role}}. {{ask}}",
  action: {
    members: 'change members or roles',
    settings: "change the project's settings",
    archive: 'archive the project',
    move: "move the project's setup to a new project",
    map: 'change the Process map',
    templates: 'create or change templates',
    automations: 'create or change automations',
    automation_runner: 'choose who runs an automation',
    assign_others: 'give work to other people',
    others_items: 'move or edit items you have no task in',
    edit_tasks: "change other people's tasks",
    add_work: 'add tasks or items',
    chat_changes: 'change project data from a chat',
  },
  role: {
    manager: 'a Manager',
    editor: 'an Editor',
    collaborator: 'a Collaborator',
    viewer: 'a Viewer',
  },
  ask: {
    manager: 'Ask {{name}} (a Manager) for access.',
    managers: 'Ask {{first}} or {{second}} (Managers) for access.',
    managersMore: 'Ask {{first}}, {{second}} or another Manager for access.',
    managerNobody: "Ask one of the project's Managers for access.",
    administrator: 'Ask {{name}} (an organization admin) for access.',
    administrators: 'Ask {{first}} or {{second}} (organization admins) for access.',
    administratorsMore: 'Ask {{first}}, {{second}} or another organization admin for access.',
    administratorNobody: 'Ask an organization admin for access.',
  },
} as const;
export type RoleRefusalAction = keyof typeof roleRefusal.action;

interface RefusalRecord<Contact> {
  readonly action: RoleRefusalAction;
  readonly projectName: string;
  readonly role: ProjectRole;
  /** Whom to ask: the project's Managers or the organization's admins. */
  readonly contactKind: ContactKind;
  /** At most two, in order. */
  readonly contacts: readonly Contact[];
  readonly moreContacts: boolean;
}
export type ProjectRoleRefusal = RefusalRecord<{ readonly userId: string; readonly name: string }>;
type NamedRoleRefusal = RefusalRecord<string>;

export function roleRefusalSentence(refusal: ProjectRoleRefusal): string {
  return englishRoleRefusal({ ...refusal, contacts: refusal.contacts.map(({ name }) => name) });
}

export function englishRoleRefusal(refusal: NamedRoleRefusal): string {
  return roleRefusalText(refusal, roleRefusal);
}

export function roleRefusalText(refusal: NamedRoleRefusal, catalogue: RoleRefusalCatalogue): string {
  const { ask, names } = roleRefusalParts(refusal);
  return fill(catalogue.sentence, {
    action: catalogue.action[refusal.action],
    project: refusal.projectName,
    role: catalogue.role[refusal.role],
    ask: fill(catalogue.ask[ask], names),
  });
}

export function roleRefusalParts(refusal: NamedRoleRefusal): {
  readonly ask: AskKey;
  readonly names: Readonly<Record<string, string>>;
} {
  const { contactKind, contacts, moreContacts } = refusal;
  const [first = '', second = ''] = contacts;
  if (contacts.length === 0) return { ask: `${contactKind}Nobody`, names: { first, second } };
  if (contacts.length === 1) return { ask: contactKind, names: { name: first } };
  return { ask: `${contactKind}${moreContacts ? 'sMore' : 's'}`, names: { first, second } };
}

/** One pass: braces in a name that is filled in stay as they are. */
function fill(template: string, values: Readonly<Record<string, string>>): string {
  return template.replaceAll(/\{\{\s*(\w+)\s*\}\}/g, (placeholder, name: string) =>
    Object.hasOwn(values, name) ? (values[name] as string) : placeholder,
  );
}
