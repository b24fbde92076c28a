/*
 * Turns an unknown backend reply into a typed usage report, or refuses it with one sentence about
 * the first fault. Small bounded schemas are joined into one report schema, which evens out the
 * accepted forms of library and cost data, then checks figures against each other and the daily
 * list against the range. The mapper runs that schema and passes the first issue to a function
 * that chooses the wording. The labels given to objects and rules here therefore end up in error
 * messages.
 */
import { z } from 'zod';
import { hasDuplicates } from '../../contracts/values/distinct.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import { BRANCH_KINDS, LIBRARY_COMPONENT_TYPES } from '../../contracts/work-items/library.ts';
import { timestamp } from '../shared/edge-operations.ts';
import { wholeCount } from '../shared/row-schemas.ts';
import { invalidRow } from '../shared/row-values.ts';

const DAY = 86_400_000;
const MAX_ENTRIES = 100;
/**
 * One more than 366, because a range of 366 days that starts at midday touches 367 dates.
 */
const MAX_DAYS = 367;

/** Amounts travel as text, so that no sum is rounded on the way. */
export const decimal = z.string().regex(/^\d+(?:\.\d{1,12})?$/);
/**
 * Accepts lower-case hex only, with a version digit from 1 to 5 and a variant digit of 8, 9, a or
 * b. The same id in capitals is refused.
 */
const identifier = z
  .string()
  .regex(/^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/);
const text = (longest = 240) => z.string().min(1).max(longest);
const names = z.array(text(120)).max(MAX_ENTRIES);

/** An object whose absence has a sentence of its own. Other faults are named by their key, or by the label of a rule. */
function reportObject<Shape extends z.ZodRawShape>(label: string, shape: Shape) {
  // This message is for a value that is not an object at all; faults inside it raise issues of
  // their own. `describe` passes the text on unchanged, so it has to be a full sentence.
  return z.object(shape, {
    error: ({ input }) =>
      input === undefined ? `${label} is not valid JSON.` : `${label} must be a JSON object.`,
  });
}

const entries = <Entry extends z.ZodType>(entry: Entry) => z.array(entry).max(MAX_ENTRIES);

/**
 * Each row is brought to one form, checked, then flattened, and only after that are the rows
 * checked together. The list may be partial: with `modelCount` 3 and `totalRuns` 10, two rows of 6
 * and 3 runs pass, while 6 and 5 fail because they add up to 11. `withRecordedCosts` is used
 * before its place in the file, which works because function declarations are hoisted; as a
 * `const` it would throw on load.
 */
const modelCosts = reportObject('model costs', {
  totalRuns: wholeCount,
  modelCount: wholeCount,
  rows: entries(
    z
      .preprocess(
        withRecordedCosts,
        reportObject('model cost row', {
          modelId: identifier,
          displayName: text(),
          providerName: text(),
          providerKey: text(),
          runs: wholeCount,
          unpricedRuns: wholeCount,
          isRecorded: z.boolean(),
          recordedCosts: reportObject('Usage report recordedCosts', {
            totalCostUsd: decimal.nullable(),
            costPerRunUsd: decimal.nullable(),
          }),
          breakdown: reportObject('Usage report breakdown', {
            input: decimal,
            output: decimal,
            cacheRead: decimal,
            cacheWrite: decimal,
            unallocated: decimal,
          }),
        }),
      )
      .refine(({ runs, unpricedRuns }) => runs >= 1 && unpricedRuns <= runs, 'model runs')
      .refine(({ runs, unpricedRuns, isRecorded, recordedCosts: { totalCostUsd, costPerRunUsd } }) => {
        // Decides when both costs must be null. Take 10 runs of which 4 have no price: a row with
        // `recordedCosts` must state both costs, since only 10 unpriced runs would leave nothing
        // to add up. A row in the older form must have null for both, since one unpriced run is
        // enough there.
        const isUnavailable = isRecorded ? unpricedRuns === runs : unpricedRuns > 0;
        return (totalCostUsd === null) === isUnavailable && (costPerRunUsd === null) === isUnavailable;
      }, 'model pricing coverage')
      .transform((row) => {
        // The flag has served its purpose in the pricing rule and is dropped. The two costs move
        // up into the row, so callers see one shape whichever form arrived.
        const { isRecorded: _, recordedCosts, ...costs } = row;
        return { ...costs, ...recordedCosts };
      }),
  ),
})
  .refine(({ rows, totalRuns }) => rows.every(({ runs }) => runs <= totalRuns), 'model runs')
  .refine(
    ({ rows, modelCount, totalRuns }) =>
      rows.length <= modelCount &&
      !hasDuplicates(rows.map(({ modelId }) => modelId)) &&
      rows.reduce((sum, { runs }) => sum + runs, 0) <= totalRuns,
    'model cost population',
  );

/** Older backends state a row's costs in the row itself, and only when every run has a price. */
function withRecordedCosts(row: unknown): unknown {
  // Anything that is not a record goes on untouched, so that the row schema reports it in its own
  // words.
  if (!isPlainRecord(row)) return row;
  const { recordedCosts, totalCostUsd, costPerRunUsd } = row;
  // The added keys come after the spread, so an `isRecorded` sent by the backend cannot override
  // the one worked out here. Only undefined counts as absent: a null `recordedCosts` is kept and
  // then fails the object schema.
  return {
    ...row,
    isRecorded: recordedCosts !== undefined,
    recordedCosts: recordedCosts === undefined ? { totalCostUsd, costPerRunUsd } : recordedCosts,
  };
}

/**
 * The date is held only to a length here; the report schema later compares it with the exact day
 * expected at its position. `completedTasks` may be left out, but a key that is present with the
 * value undefined is refused.
 */
const day = reportObject('Usage report day', {
  date: text(10),
  totalTokens: wholeCount,
  finalCostUsd: decimal,
  completedTasks: wholeCount.exactOptional(),
});

/**
 * The library list must have as many entries as there are component types, with no type twice. As
 * the enum admits no other types, each one appears exactly once, in any order.
 */
const summaries = reportObject('Usage summaries', {
  connectors: reportObject('Usage report connectors', {
    activePeople: wholeCount,
    connectorsUsed: wholeCount,
    callCount: wholeCount,
    completedCount: wholeCount,
  }),
  library: entries(
    reportObject('Library summary', {
      componentType: z.enum(LIBRARY_COMPONENT_TYPES),
      branchesUsed: wholeCount,
      eventCount: wholeCount,
      completions: wholeCount,
      activeInstances: wholeCount,
      reviewCount: wholeCount,
      averageReviewScore: decimal.nullable(),
    }),
  ).refine(
    (library) =>
      library.length === LIBRARY_COMPONENT_TYPES.length &&
      !hasDuplicates(library.map(({ componentType }) => componentType)),
    'library summaries',
  ),
  workflowAgentCompletions: wholeCount,
});

/**
 * A key is made of lower-case words and digits joined by single separators: `first.task-done_2`
 * passes, while `first..task` and `task-` fail.
 */
const achievement = reportObject('Usage report achievement', {
  achievementKey: text(120).regex(/^[a-z0-9]+(?:[._-][a-z0-9]+)*$/),
  latestUnlockedAt: timestamp,
  unlockCount: wholeCount,
});

const connector = reportObject('Usage report connector', {
  activePeople: wholeCount,
  callCount: wholeCount,
  completedCount: wholeCount,
  deniedCount: wholeCount,
  displayName: text(160),
  mcpServerId: identifier,
  unsuccessfulCount: wholeCount,
});

const component = reportObject('Usage report library component', {
  activations: wholeCount,
  activeInstances: wholeCount,
  activePeople: wholeCount,
  averageReviewScore: decimal.nullable(),
  branchKind: z.enum(BRANCH_KINDS),
  completions: wholeCount,
  componentType: z.enum(LIBRARY_COMPONENT_TYPES),
  eventCount: wholeCount,
  instantiations: wholeCount,
  libraryBranchId: identifier,
  lineageRootId: identifier,
  reviewCount: wholeCount,
  starts: wholeCount,
  title: text(),
});
const components = entries(component);

/**
 * Narrows the common list to one type, so a skill sent under `workflow_template` is refused. An
 * empty list passes.
 */
const componentsOf = (type: (typeof LIBRARY_COMPONENT_TYPES)[number]) =>
  components.refine(
    (list) => list.every(({ componentType }) => componentType === type),
    'library component type',
  );

/**
 * Joins the lists in the order of `LIBRARY_COMPONENT_TYPES`, whatever order the keys arrived in.
 * The limit on entries applies to each list before joining, so the joined list may be longer than
 * that limit.
 */
const libraryByType = reportObject('Usage report libraryByType', {
  skill: componentsOf('skill'),
  task_template: componentsOf('task_template'),
  workflow_template: componentsOf('workflow_template'),
}).transform((library) => LIBRARY_COMPONENT_TYPES.flatMap((type) => library[type]));

const overview = reportObject('Usage report overview', {
  tasks: reportObject('Usage report tasks', {
    active: wholeCount,
    cancelled: wholeCount,
    completed: wholeCount,
    needsReview: wholeCount,
    total: wholeCount,
  }),
  workflows: reportObject('Usage report workflows', {
    active: wholeCount,
    archived: wholeCount,
    total: wholeCount,
  }),
  reviews: reportObject('Usage report reviews', { averageScore: decimal.nullable(), count: wholeCount }),
  agentTemplateCompletions: reportObject('Usage report agentTemplateCompletions', {
    supervised: wholeCount,
    unsupervised: wholeCount,
  }),
  achievementUnlocks: wholeCount,
  activePeople: wholeCount,
  inactivePeople: wholeCount.exactOptional(),
  llmCalls: wholeCount,
  llmCompletedCalls: wholeCount,
  llmFinalCostUsd: decimal,
  llmTotalTokens: wholeCount,
  mcpCalls: wholeCount,
  mcpCompletedCalls: wholeCount,
  skillInvocations: wholeCount,
  taskTemplateCompletions: wholeCount,
  workflowTemplateCompletions: wholeCount,
});

const person = reportObject('Usage report person', {
  achievementCount: wholeCount,
  displayName: text(120),
  finalCostUsd: decimal,
  groupNames: names,
  lastActivityAt: timestamp.nullable(),
  llmCalls: wholeCount,
  mcpCalls: wholeCount,
  mcpServersUsed: wholeCount,
  skillInvocations: wholeCount,
  skillsUsed: wholeCount,
  templateTaskCompletions: wholeCount,
  totalTokens: wholeCount,
  userId: identifier,
});

const policyGroup = reportObject('Usage report policy group', {
  activePeople: wholeCount,
  currentMemberAchievementUnlocks: wholeCount,
  finalCostUsd: decimal,
  groupId: identifier,
  kind: z.enum(['custom', 'everyone']),
  llmCalls: wholeCount,
  mcpCalls: wholeCount,
  memberCount: wholeCount,
  name: text(120),
  skillInvocations: wholeCount,
  templateTaskCompletions: wholeCount,
  totalTokens: wholeCount,
});

/**
 * The object schema requires `library`, so the empty list has to be put in before validation; the
 * last step then takes the lists by type instead. The rules on days come after the object has
 * passed, when `from` and `to` are known to be valid timestamps. Length and dates are separate
 * rules so that each fault has its own label.
 */
const UsageReportSchema = z
  .preprocess(
    // The lists by type have taken the place of the one list.
    (report) => (isPlainRecord(report) && 'libraryByType' in report ? { ...report, library: [] } : report),
    reportObject('Usage report', {
      schemaVersion: z.literal(1),
      from: timestamp,
      to: timestamp,
      modelCosts: modelCosts.exactOptional(),
      daily: z.array(day).max(MAX_DAYS).exactOptional(),
      summaries: summaries.exactOptional(),
      achievements: entries(achievement),
      connectors: entries(connector),
      library: components,
      libraryByType: libraryByType.exactOptional(),
      overview,
      people: entries(person),
      policyGroups: entries(policyGroup),
    }),
  )
  .refine(({ daily, from, to }) => !daily || daily.length === daysOf(from, to).length, 'daily')
  .refine(({ daily = [], from, to }) => {
    // Position counts as well as content: the right days in another order fail. A report without
    // daily figures passes through the empty default.
    const days = daysOf(from, to);
    return daily.every(({ date }, index) => date === days[index]);
  }, 'daily date')
  .transform((report) => {
    // The version has been checked and is of no more use to callers. `??` keeps an empty list by
    // type, because only an absent one falls back to `library`.
    const { schemaVersion: _, libraryByType: byType, library, ...rest } = report;
    return { ...rest, library: byType ?? library };
  });
export type UsageReport = z.output<typeof UsageReportSchema>;

/** Every UTC day that the range touches. A range that ends at midnight does not touch the day that begins. */
function daysOf(from: string, to: string): readonly string[] {
  // One millisecond is taken off the end before its date is read. From `2025-03-01T12:00:00Z` to
  // `2025-03-03T00:00:00Z`, the last day is therefore March 2, and the result is March 1 and 2.
  const first = Date.parse(from.slice(0, 10));
  const last = Date.parse(new Date(Date.parse(to) - 1).toISOString().slice(0, 10));
  // The cap of 368 is one above what the daily list can hold, so an overlong range matches no
  // accepted list and still builds only a small array. A last day before the first gives an empty
  // list.
  const length = Math.min(MAX_DAYS + 1, Math.max(0, Math.round((last - first) / DAY) + 1));
  return Array.from({ length }, (_, index) => new Date(first + index * DAY).toISOString().slice(0, 10));
}

/**
 * Validation may find several issues, but only the first is reported. `invalidRow` takes the place
 * of a result, so a caller never receives a partly valid report.
 */
export function mapUsageReport(reply: unknown): UsageReport {
  const { success, data, error } = UsageReportSchema.safeParse(reply);
  return success ? data : invalidRow(describe(error.issues[0]));
}

function describe(issue: z.core.$ZodIssue | undefined): string {
  // A missing or wrong object already has a full sentence from `reportObject`, so it is returned
  // as it is.
  const isMissingObject = issue?.code === 'invalid_type' && issue.expected === 'object';
  if (isMissingObject) return issue.message;
  // Array positions are numbers and are skipped: the path `people`, 3, `userId` gives `userId`.
  const key = issue?.path.findLast((part) => typeof part === 'string');
  // A rule written with a label is named by it, which the rules on the whole report need because
  // their path is empty. Other faults, including custom ones that carry only the library's default
  // message, are named by the key.
  const label = issue?.code === 'custom' && issue.message !== 'Invalid input' ? issue.message : key;
  return `Usage report contains an invalid ${String(label)}.`;
}
