/*
 * Holds the people, projects, tasks, suppliers and openings of the sample organization as
 * constants, without any ids or dates of its own. Records refer to each other by the keys of
 * `PEOPLE` and `PROJECTS`, and the types made from those keys let the compiler reject a wrong
 * reference. Dates are given as days from today. The seeding code replaces keys with ids and day
 * counts with dates when it writes the rows.
 */
import type { Priority, TaskRow } from '../store/collections.ts';
import type { Opening } from './cafe-openings.ts';
import type { BoardItem } from './board.ts';

interface SeededPerson {
  readonly name: string;
  readonly job: string;
  readonly role: 'owner' | 'administrator' | 'member';
}

/**
 * `as const satisfies` checks the shape of each entry but keeps the literal keys. With a plain
 * `Record<string, ...>` annotation, `Person` would widen to string. A key is also the local part
 * of the person's address, so renaming one changes the address.
 */
export const PEOPLE = {
  mara: { name: 'Mara Lindqvist', job: 'Head of sourcing', role: 'owner' },
  jonas: { name: 'Jonas Okafor', job: 'Marketing', role: 'administrator' },
  elif: { name: 'Elif Demir', job: 'Food safety', role: 'member' },
  henrik: { name: 'Henrik Sand', job: 'Roastery', role: 'member' },
  priya: { name: 'Priya Raman', job: 'Purchasing', role: 'member' },
  tomas: { name: 'Tomás Vidal', job: 'Cafés', role: 'member' },
} as const satisfies Readonly<Record<string, SeededPerson>>;

/**
 * Grows with `PEOPLE`: a new entry there is a valid owner, lead or author at once.
 */
export type Person = keyof typeof PEOPLE;

interface SeededProject {
  readonly name: string;
  readonly icon: string;
  /**
   * Also has to appear in `members`, because only listed people get a membership. The lead then
   * becomes the manager, the rest editors.
   */
  readonly lead: Person;
  readonly members: readonly Person[];
  readonly brief: string;
}

/**
 * The member order has an effect for `cafes`: the steps of an opening are dealt out in that order,
 * so "mara" gets the first and third step and "tomas" the second.
 */
export const PROJECTS = {
  suppliers: {
    name: 'Supplier onboarding',
    icon: 'users',
    lead: 'mara',
    members: ['mara', 'jonas', 'elif', 'henrik', 'priya', 'tomas'],
    brief: 'Find growers we can work with for years, and bring them in without loose ends.',
  },
  launch: {
    name: 'Autumn launch',
    icon: 'rocket',
    lead: 'jonas',
    members: ['mara', 'jonas', 'elif', 'henrik'],
    brief: 'The autumn blend is in the shops and cafés on the first Monday of the season.',
  },
  cafes: {
    name: 'Café openings',
    icon: 'building-2',
    lead: 'tomas',
    members: ['mara', 'tomas'],
    brief: 'Two new cafés a year, each open on the day we announced.',
  },
} as const satisfies Readonly<Record<string, SeededProject>>;

/**
 * The seeding code names "suppliers" and "cafes" directly, so these two keys cannot be removed
 * without changing it.
 */
export type Project = keyof typeof PROJECTS;

/**
 * Only project, title and owner are required. What is left out gets a default or null when the row
 * is written.
 */
interface SeededTask {
  /**
   * "private" stands for the private project of the task's owner, which is looked up by its
   * creator and not through the map of shared projects.
   */
  readonly project: Project | 'private';
  readonly title: string;
  readonly owner: Person;
  /**
   * Becomes "not_started" when left out. "completed" and "waiting" also fill further columns: the
   * outcome for the first, a retry time for the second.
   */
  readonly status?: TaskRow['status'];
  /**
   * Becomes "medium" when left out.
   */
  readonly priority?: Priority;
  /** Days from today. */
  readonly due?: number;
  /**
   * Extra columns, passed through as they are. Those that the seeding code sets itself, such as
   * title or status, would be overridden, so they belong in the fields above. A `result_text`
   * given here is also hashed into `output_hash`.
   */
  readonly more?: Partial<TaskRow>;
  readonly reviewer?: Person;
  /**
   * Adds a pending assignment from the owner to this person. It does not touch the status, so a
   * shared task sets "sharing" itself.
   */
  readonly recipient?: Person;
  /**
   * Puts the archive time at noon UTC yesterday, whatever the status is.
   */
  readonly archived?: boolean;
  /**
   * Stored in this order. The author "agent" makes the comment an automated one without a user.
   */
  readonly comments?: readonly (readonly [author: Person | 'agent', body: string])[];
}

/**
 * Between them the tasks show many states, and the due dates move along with the day of seeding:
 * -1 is overdue by a day, 0 is due today, and a missing `due` leaves the date empty.
 */
export const TASKS: readonly SeededTask[] = [
  {
    project: 'launch',
    title: 'Approve the label copy for the autumn blend',
    owner: 'mara',
    reviewer: 'mara',
    status: 'needs_review',
    priority: 'high',
    due: -1,
    more: {
      execution_type: 'agent_review',
      instructions:
        'Write the back label for the 250 g bag: origin, taste, roast date, allergens. Friendly, no superlatives.',
      result_text:
        'Three versions of the label, each under 240 characters. The allergen line follows the new wording.',
    },
    comments: [
      ['agent', 'Version B keeps the word “cocoa” from the tasting.'],
      ['elif', 'B reads best. Could the roast date come first?'],
    ],
  },
  {
    project: 'suppliers',
    title: 'Choose the pickup day for lot 26-118',
    owner: 'mara',
    status: 'needs_input',
    due: 0,
    more: { execution_type: 'agent', instructions: 'Ask the forwarder for two slots and book one.' },
    comments: [['agent', 'Thursday or Friday? Friday costs 40 less, but the roastery closes at noon.']],
  },
  {
    project: 'suppliers',
    title: 'Pay the import duty for lot 26-118',
    owner: 'mara',
    status: 'in_progress',
    due: 0,
    comments: [['priya', 'The notice came this morning. Reference 118/26.']],
  },
  { project: 'launch', title: 'Photograph the new cups', owner: 'henrik', status: 'in_progress', due: 3 },
  {
    project: 'cafes',
    title: 'Sign the extension of the Lindholm lease',
    owner: 'mara',
    priority: 'critical',
    due: 0,
    comments: [['tomas', 'The landlord agrees to five years. The rent stays as it is for the first two.']],
  },
  { project: 'cafes', title: 'Plan the barista training in November', owner: 'tomas', due: 6 },
  { project: 'launch', title: 'Write the launch letter to subscribers', owner: 'jonas', due: 7 },
  { project: 'launch', title: 'Order sample bags, 250 g', owner: 'henrik', priority: 'low' },
  {
    project: 'private',
    title: 'Send the allergen sheet to Brightwater Hotels',
    owner: 'mara',
    status: 'waiting',
    due: 0,
    more: {
      execution_type: 'agent',
      retry_reason: 'Brightwater answers after the weekend.',
      agent_configuration: { retry_limit: 3 },
    },
  },
  { project: 'private', title: 'Book the train to Gothenburg', owner: 'mara', priority: 'low', due: 12 },
  {
    project: 'launch',
    title: 'Print the shelf cards',
    owner: 'henrik',
    status: 'blocked',
    due: 8,
  },
  {
    project: 'suppliers',
    title: 'Compare the freight offers for spring',
    owner: 'mara',
    status: 'error',
    more: {
      execution_type: 'agent',
      execution_error: 'model_unavailable',
      instructions: 'Three forwarders, door to door, with the usual insurance.',
    },
  },
  {
    project: 'launch',
    title: 'Check the allergen wording',
    owner: 'elif',
    status: 'completed',
    due: -4,
    comments: [
      ['elif', 'Checked against the new regulation. “May contain traces of nuts” is no longer enough.'],
    ],
  },
  { project: 'launch', title: 'Collect the tasting notes', owner: 'mara', status: 'completed', due: -6 },
  { project: 'cafes', title: 'Ask for a quote for the second grinder', owner: 'tomas', status: 'cancelled' },
  {
    project: 'cafes',
    title: 'Visit the corner shop in Majorna',
    owner: 'tomas',
    recipient: 'mara',
    status: 'sharing',
    due: 4,
  },
  {
    project: 'cafes',
    title: 'Close the old supplier account',
    owner: 'mara',
    status: 'completed',
    archived: true,
  },
];

/**
 * Owners are keys here, where a board item takes ids, hence the changed type. The seeding code
 * translates them. `stage` counts from 0 in the supplier board, so 3 is "Contract", and no
 * supplier has reached "Approved". The position in this list sets the due date, so a new order
 * also changes the dates.
 */
export const SUPPLIERS: readonly (Omit<BoardItem, 'owners'> & { readonly owners: readonly Person[] })[] = [
  {
    name: 'Finca La Palma',
    values: ['Colombia', 40],
    stage: 0,
    status: 'not_started',
    owners: ['tomas', 'mara'],
  },
  {
    name: 'Altura',
    values: ['Colombia', 40],
    stage: 1,
    status: 'needs_review',
    owners: ['priya', 'mara'],
  },
  {
    name: 'Santa Rosalía',
    values: ['Guatemala', 35],
    stage: 2,
    status: 'in_progress',
    owners: ['henrik'],
  },
  {
    name: 'Hacienda Lorena',
    values: ['Peru', 80],
    stage: 3,
    status: 'not_started',
    owners: ['priya', 'mara'],
  },
];

/** Workflows from before there were boards: their steps wait for each other directly. */
export const OPENINGS: readonly Opening[] = [
  { title: 'Open the café in Majorna', done: 1, state: 'open' },
  { title: 'Open the café at the university', done: 2, state: 'open' },
  { title: 'Open the café at the harbour', done: 3, state: 'completed' },
  { title: 'Open a kiosk at the station', done: 0, state: 'archived' },
];
