/** In the order in which Learning lists them. */
export const articles = {
  start: {
    title: 'Finding your way',
    text: `Ostrel is where you plan work with your colleagues and hand parts of it to agents. The navigation has three groups: what is yours, the current project, and your organization.

- {shell.home} shows today’s meetings and what is due.
- {shell.pending} collects what waits for you: questions, approvals, reviews and failures. The yellow number says how many.
- {shell.settings} and {shell.signOut} are in the menu under your name.

Closing the window leaves Ostrel running, so agents go on working. If the connection drops, you still see what was saved last.`,
  },
  chats: {
    title: 'Chatting with an agent',
    text: `A chat is for work that you want to follow as it happens.

1. Open {chats.title} and choose {chats.newChat}.
2. Say what you need and what a good result looks like.
3. Attach files, type @ to mention a file in the chat’s folder, or type / to choose a skill.

You can write while the agent works: your message waits in the queue. {chats.composer.stop} ends the answer. Chats stay on this computer, and your colleagues do not see them. Only in a task’s chat, the agent’s answers are also saved as comments on the task.`,
  },
  tasks: {
    title: 'Tasks for people and agents',
    text: `A task is one piece of work with an owner. Unlike a chat, it shows the people you work with how far it is.

1. Open {tasks.title} and choose {tasks.newTask}.
2. Under {tasks.doneBy}, say whether you or an agent does it.
3. Give an agent {tasks.instructions} as you would give them to a new colleague.

An agent works on its owner’s computer, while Ostrel runs there. If it has a question, or its result needs a review, the task appears under {shell.pending}.`,
  },
  projects: {
    title: 'Projects, roles and memory',
    text: `A project holds the tasks, workflows and files that belong together. Your private project is yours alone. In a shared one, everybody has a role, which you find under {people.title}:

- {people.roles.manager}: changes everything, also the people and the settings.
- {people.roles.editor}: changes all tasks and gives them to others.
- {people.roles.collaborator}: adds tasks and works on the ones they own.
- {people.roles.viewer}: looks, and changes nothing.

With {projects.settings.memory} switched on under {projects.settings.title}, agents remember what they learn in the project. Switching it off deletes what they have learned.`,
  },
  workflows: {
    title: 'Workflows, Map and Monitor',
    text: `A workflow is a process that you repeat, such as taking on a supplier. Each supplier is an item that passes through its stages, and each stage has its tasks.

- {navigation.map} shows all workflows of the project, with the number of items in each stage.
- {navigation.monitor} shows one workflow as a board. Open a card to see its tasks, or use {boards.moveTo} in its menu.
- {workflows.title} lists what is running and how far it is.

The line at the lower edge opens a chat about what you see. An item has a chat of its own too: open the item and choose {chats.area.item}.`,
  },
  automations: {
    title: 'Automations',
    text: `An automation starts a template by itself, for example a report every Monday at nine.

1. Open {projects.part.automations} and choose {automations.new}.
2. Choose the {automations.template} and its {automations.schedule}.

It runs on a member’s computer, so Ostrel has to be running there. If a colleague sets one up for your computer, you are asked first and see what it reads and what it may change. One that could not start is shown above the list, with the reason.`,
  },
  library: {
    title: 'Templates and skills',
    text: `The {library.title} keeps what you want to use again.

- {library.kinds.task_template} describe one piece of work.
- {library.kinds.workflow_template} describe a process of several tasks.
- {library.kinds.skill} teach agents how something is done here, such as how an offer is written.

A template says what is to be done; a skill says how. Choose {library.share} to offer one of yours to a colleague. To change somebody else’s, choose {library.fork} first.`,
  },
  connectors: {
    title: 'Connectors, email and calendar',
    text: `A connector lets agents work with another system of your organization. An administrator decides which ones you may use.

1. Open {shell.settings}, then {connectors.title}.
2. Choose {connectors.connect} and sign in.

Once your mailbox and calendar are connected, you can use them under {navigation.email} and {navigation.calendar}. Never type a password into a chat: when a connector needs one, Ostrel asks in a dialog of its own.`,
  },
  safety: {
    title: 'What agents may do',
    text: `An agent never has more rights than you. Your organization decides what it may do by itself, what it must ask for, and what it may never do.

When it asks, a card above the message box shows exactly what would happen. Read it before you answer: allowing it once covers only that action.

You can take back lasting permissions in {shell.settings}, under {chats.settings.permissions}. Agents can be wrong, so check what matters before you pass it on.`,
  },
};
