/*
 * Lays out what an approval request would do: cautions on top, then a scrolling box with the
 * literal action and a list of labelled facts. The facts come from four helpers, each of which
 * returns no rows when its part of the request is absent. They depend on each other: what one
 * helper shows by name, presentedFacts leaves out as a raw argument, and targets that the literal
 * text already holds are not listed again. A change to one helper's conditions therefore needs a
 * look at the filters in presentedFacts and namedArguments.
 */
import { TriangleAlert } from 'lucide-react';
import { useCallback, useState, type ReactNode } from 'react';
import type {
  ApprovalFileChange,
  ApprovalSemanticDetail,
} from '../../../../main/contracts/agents/approval-card.ts';
import { PRODUCT_TOOLS } from '../../../../main/contracts/agents/product-tools.ts';
import {
  MAX_APPROVAL_PATTERNS,
  TOOL_APPROVAL_PREFIX,
  type HarnessApprovalRequest,
} from '../../../../main/contracts/harness/approvals.ts';
import type { ProjectRole } from '../../../../main/contracts/product-api/projects/values.ts';
import { CREDENTIAL_REDACTION } from '../../../../main/contracts/safety/credentials.ts';
import { useTexts } from '../../../i18n/context.tsx';
import type { PlainTextKey, Texts, Translate } from '../../../i18n/texts.ts';
import { checkReach } from '../../../rules/automations.ts';
import { fileSizeText } from '../../../rules/files.ts';
import { revealHidden } from './approval-texts.ts';
import { AutomationName } from './automation-name.tsx';
import { automationSettings } from './automation-settings.ts';
import css from './dock.module.css';

/**
 * The label may be raw, as ApprovalFacts passes it through revealHidden when it draws the row. The
 * value is drawn as it is, so a helper has to reveal it first, through lines, Literal or a
 * component.
 */
type Fact = readonly [label: string, value: ReactNode];

/** The runtime labels in English. These labels are its own; a connector's arguments keep theirs. */
const OWN_LABELS: ReadonlyMap<string, PlainTextKey> = new Map([
  ['Create', 'chats.approval.labels.create'],
  ['Edit', 'chats.approval.labels.edit'],
  ['Delete', 'chats.approval.labels.delete'],
  ['Move to', 'chats.approval.labels.move'],
  ['Reason', 'chats.approval.labels.reason'],
  ['Brief', 'chats.approval.labels.brief'],
]);

/**
 * Arguments that hold an id, each with the label under which automationNames shows a name. The
 * keys must match the runtime's labels exactly; namedArguments uses the same keys to drop the raw
 * rows.
 */
const AUTOMATION_IDS: ReadonlyMap<string, PlainTextKey> = new Map([
  ['Automation ID', 'automations.name'],
  ['Template branch ID', 'automations.template'],
]);

const changesAutomation = ({ display }: HarnessApprovalRequest) =>
  display?.toolName === PRODUCT_TOOLS['automations.update'].runtimeName ||
  display?.toolName === PRODUCT_TOOLS['automations.create'].runtimeName;

const lines = (texts: readonly string[]) => revealHidden(texts.join('\n'));

/** The action itself, whole and as the runtime gives it. Nothing here was written by a model about it. */
export function ApprovalFacts({ approval }: { readonly approval: HarnessApprovalRequest }) {
  const texts = useTexts();
  const [overflows, setOverflows] = useState(false);
  // The empty dependency list keeps this ref the same function between renders. With a new one
  // each time, React would detach and observe the box again on every render. The returned function
  // ends the observer when the box goes.
  const watchOverflow = useCallback((box: HTMLElement | null) => {
    if (!box) return undefined;
    // The observer also reports once when it starts, which gives the first measurement. One pixel
    // of difference is let pass as rounding: content of 201 in a box of 200 does not overflow, 202
    // does.
    const observer = new ResizeObserver(() => setOverflows(box.scrollHeight > box.clientHeight + 1));
    observer.observe(box);
    return () => observer.disconnect();
  }, []);
  const literal = literalOf(approval);
  // Names come before the remaining arguments, and the text of a file change comes last because it
  // can be long.
  const facts = [
    ...automationNames(approval, texts),
    ...productFacts(approval, texts),
    ...presentedFacts(approval, texts),
    ...changeFacts(approval.fileChange, texts.t),
  ];
  // The cautions stand outside the scrolling box, so they stay in view wherever it is scrolled to.
  return (
    <>
      {cautions(approval, overflows).map((caution) => (
        <p key={caution} className={css.caution}>
          <TriangleAlert size={14} strokeWidth={1.75} aria-hidden="true" />
          {texts.t(`chats.approval.${caution}`)}
        </p>
      ))}
      <div
        ref={watchOverflow}
        className={css.scrolls}
        tabIndex={0}
        role="group"
        aria-label={texts.t('chats.approval.action')}
      >
        {literal && <Literal text={literal} />}
        {facts.length > 0 && (
          <dl className={css.facts}>
            {facts.map(([label, value], index) => (
              <div key={index}>
                <dt>{revealHidden(label)}</dt>
                <dd>{value}</dd>
              </div>
            ))}
          </dl>
        )}
      </div>
    </>
  );
}

function Literal({ text }: { readonly text: string }) {
  return <pre className={css.literal}>{revealHidden(text)}</pre>;
}

/** The patterns hold a command line whole, where the presentation lists only its first commands. */
function literalOf({ approvalId, presentation, patterns }: HarnessApprovalRequest): string {
  // A pattern that equals a field's value would appear twice, so only the others are kept. With
  // patterns 'a' and 'b' and a field of value 'a', the literal text is 'b'. If nothing is left,
  // the empty string keeps the block from being drawn.
  if (presentation?.type === 'structured') {
    const listed = presentation.details.map((detail) => detail.type === 'field' && detail.value);
    return patterns.filter((pattern) => !listed.includes(pattern)).join('\n');
  }
  if (presentation?.type !== 'shell') return patterns.join('\n');
  // Without patterns, the commands that the presentation lists are all there is to show.
  if (patterns.length === 0) return presentation.items.map(({ command }) => command).join('\n');
  // The policy asks about one command line, which is cut into patterns inside its words.
  return patterns.join(approvalId.startsWith(TOOL_APPROVAL_PREFIX) ? '' : '\n');
}

/**
 * Gives at most two cautions. 'truncated' rules out 'long', since a notice to scroll would suggest
 * that the whole action is there; 'redacted' can join either.
 */
function cautions({ presentation, patterns, fileChange }: HarnessApprovalRequest, overflows: boolean) {
  // Redaction can lengthen a command until its pieces no longer fit.
  const isWholeCommand =
    presentation?.type === 'shell' && patterns.length > 0 && patterns.length < MAX_APPROVAL_PATTERNS;
  // A shell presentation that was cut does no harm while the patterns hold the whole command. A
  // pattern count at the maximum may itself be cut, so only a lower one counts as whole. A
  // truncated file change is reported in any case.
  const isCut = fileChange?.truncated || (presentation?.truncated && !isWholeCommand);
  // Turning both into one string searches every nested text at once. A missing file change becomes
  // null in the array and needs no case of its own.
  const hidesText = JSON.stringify([patterns, fileChange]).includes(CREDENTIAL_REDACTION);
  return [
    ...(isCut ? (['truncated'] as const) : overflows ? (['long'] as const) : []),
    ...(hidesText ? (['redacted'] as const) : []),
  ];
}

function changeFacts(change: ApprovalFileChange | undefined, t: Translate): Fact[] {
  // Empty text is put into words, as an empty block would look like a fault in the card. Otherwise
  // one closing line break is dropped if it follows a visible character: 'a\n' becomes 'a', while
  // 'a\n\n' keeps both, so that added blank lines still show.
  const fact = (label: PlainTextKey, text: string): Fact => [
    t(label),
    text === '' ? (
      t('chats.approval.change.nothing')
    ) : (
      <Literal key={label} text={text.replace(/(?<=\S)\n$/, '')} />
    ),
  ];
  if (!change) return [];
  // Changes other than an edit carry a single text, and their type doubles as the key of the
  // label.
  if (change.type !== 'edit') return [fact(`chats.approval.change.${change.type}`, change.text)];
  return [
    fact(`chats.approval.change.${change.everywhere ? 'everywhere' : 'before'}`, change.before),
    fact('chats.approval.change.after', change.after),
  ];
}

/** The labels of the arguments for which the card has names in place of ids. */
function namedArguments(approval: HarnessApprovalRequest): readonly string[] {
  // The order matches changesAutomation first, then task, then project; the first that applies
  // decides alone. Expected revisions are dropped without a replacement.
  const { task, project } = approval;
  if (changesAutomation(approval))
    return [...AUTOMATION_IDS.keys(), 'Expected revision', 'Expected template revision'];
  // 'Output ID' is left out only when taskFacts has an output to name. Without one the raw id
  // stays visible.
  if (task) return ['Task ID', 'Expected revision', ...(task.output ? ['Output ID'] : [])];
  return project ? ['Name', 'Folder', 'Members', 'Project ID', 'User ID', 'Role'] : [];
}

function automationNames(approval: HarnessApprovalRequest, { t }: Texts): readonly Fact[] {
  if (!changesAutomation(approval) || approval.presentation?.type !== 'structured') return [];
  return approval.presentation.details.flatMap((detail): Fact[] => {
    // Only a label outside any group is taken for an id. One with the same words inside a group is
    // left to presentedFacts.
    const label = detail.group === null && AUTOMATION_IDS.get(detail.label);
    return label && detail.type === 'field'
      ? [[t(label), <AutomationName key={label} id={detail.value} />]]
      : [];
  });
}

/**
 * Turns the presentation into rows, minus what other helpers or the literal text already show.
 */
function presentedFacts(approval: HarnessApprovalRequest, texts: Texts): readonly Fact[] {
  const { t } = texts;
  const { presentation, patterns, display, task, project, fileChange } = approval;
  const places = (targets: readonly string[] = []): readonly Fact[] => {
    // literalOf prints the patterns for the kinds that use this helper, so a target among them
    // would be a repeat. No row is made when none remain.
    const others = targets.filter((target) => !patterns.includes(target));
    return others.length > 0 ? [[t('chats.approval.where'), lines(others)]] : [];
  };
  const labelOf = ({ group, label }: ApprovalSemanticDetail) => {
    // Labels are translated only for requests about a task, a project or a file change. For
    // others, a label such as 'Reason' may be an argument's own name and is kept.
    const own = (task ?? project ?? fileChange) && OWN_LABELS.get(label);
    return group ? `${group} · ${label}` : own ? t(own) : label;
  };
  switch (presentation?.type) {
    case 'structured': {
      const { details } = presentation;
      // Two filters avoid repeats. The first drops ungrouped arguments that are shown by name. The
      // second drops the 'Who runs' group, but only if a runner is known, because automationFacts
      // gives no runner row otherwise.
      return (changesAutomation(approval) ? automationSettings(details, texts) : details)
        .filter(({ group, label }) => group !== null || !namedArguments(approval).includes(label))
        .filter(({ group }) => !(group === 'Who runs' && approval.automation?.runner))
        .map((detail) => [labelOf(detail), <Detail key={detail.label} detail={detail} />]);
    }
    case 'external_directory':
      return places(presentation.targets);
    case 'unredacted_file':
      return [
        [t('chats.approval.file'), lines([presentation.filename])],
        ...places(presentation.target ? [presentation.target] : []),
      ];
    // Covers shell presentations and requests without any presentation; their action is in the
    // literal text, which leaves just the places.
    default:
      return places(display?.targets);
  }
}

function productFacts(approval: HarnessApprovalRequest, texts: Texts): readonly Fact[] {
  const { browserDownload, task, project, automation } = approval;
  return [
    ...(browserDownload ? downloadFacts(browserDownload, texts) : []),
    ...(task ? taskFacts(task, texts) : []),
    ...(project ? projectFacts(project, texts) : []),
    ...(automation ? automationFacts(automation, texts) : []),
  ];
}

/**
 * The type of one optional part of the request once productFacts has checked that it is there.
 */
type Facts<Key extends keyof HarnessApprovalRequest> = NonNullable<HarnessApprovalRequest[Key]>;

function downloadFacts({ filename, totalBytes }: Facts<'browserDownload'>, { t, region }: Texts): Fact[] {
  // A total of 0 or below is taken as not known, not as an empty file.
  const size = totalBytes > 0 ? fileSizeText(totalBytes, region) : t('chats.approval.unknownSize');
  return [[t('chats.approval.file'), lines([`${filename} (${size})`])]];
}

function taskFacts({ title, item, output }: Facts<'task'>, { t }: Texts): Fact[] {
  const name = lines([item ? `${title} · ${item}` : title]);
  const task: Fact = [t('chats.approval.labels.task'), name];
  return output ? [task, [t('chats.approval.labels.output'), lines([output])]] : [task];
}

function projectFacts(project: Facts<'project'>, { t }: Texts): Fact[] {
  const peopleFact = (people: readonly { readonly name: string; readonly role: ProjectRole }[]): Fact => [
    t('chats.approval.people'),
    lines(people.map(({ name, role }) => `${name} (${t(`people.roles.${role}`)})`)),
  ];
  // Every kind but 'create' concerns one person in an existing project, who goes through the same
  // formatter as a list of one.
  if (project.kind !== 'create') {
    const { projectName, personName: name, role } = project;
    return [[t('chats.approval.project'), lines([projectName])], peopleFact([{ name, role }])];
  }
  const { name, folder, members } = project;
  return [
    [t('chats.approval.project'), lines([name])],
    [t('chats.approval.where'), lines([folder])],
    ...(members.length > 0 ? [peopleFact(members)] : []),
  ];
}

function automationFacts(automation: Facts<'automation'>, { t }: Texts): Fact[] {
  const { runner, runnerAsked, checkConnectors } = automation;
  // Each pair of label and text from checkReach becomes a row. They are kept even when no runner
  // is known.
  const reach = checkConnectors ? checkReach(checkConnectors, t) : [];
  const reachFacts = Array.from(reach, ([label, text]): Fact => [label, lines([text])]);
  if (!runner) return reachFacts;
  const name =
    runner.kind === 'member'
      ? runner.name
      : t(runner.kind === 'you' ? 'chats.you' : 'chats.approval.eachMember');
  // The line about being asked is added for a named member or for each member, not when the runner
  // is 'you'.
  const isAsked = runnerAsked && runner.kind !== 'you';
  const names = isAsked ? [name, t('automations.runner.asked')] : [name];
  return [[t('chats.approval.runner'), lines(names)], ...reachFacts];
}

function Detail({ detail }: { readonly detail: ApprovalSemanticDetail }) {
  // An empty value gets a dash, so that the row does not look as if its value had failed to load.
  if (detail.type === 'field') return detail.value === '' ? '–' : lines([detail.value]);
  if (detail.type === 'list') return lines(detail.values);
  return (
    <table>
      <thead>
        <tr>
          {detail.columns.map((column, index) => (
            <th key={index}>{revealHidden(column)}</th>
          ))}
        </tr>
      </thead>
      <tbody>
        {detail.rows.map((cells, row) => (
          <tr key={row}>
            {cells.map((cell, index) => (
              <td key={index}>{revealHidden(cell)}</td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  );
}
