import { TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import type { ApprovalSemanticDetail } from '../../../../main/contracts/agents/approval-card.ts';
import type { HarnessApprovalRequest } from '../../../../main/contracts/harness/approvals.ts';
import { useTexts } from '../../../i18n/context.tsx';
import type { Texts } from '../../../i18n/texts.ts';
import { fileSizeText } from '../../../rules/files.ts';
import { revealHidden } from './approval-texts.ts';
import css from './dock.module.css';

type Fact = readonly [label: string, value: ReactNode];

const lines = (texts: readonly string[]) => revealHidden(texts.join('\n'));

/** The action itself, whole and as the runtime gives it. Nothing here was written by a model about it. */
export function ApprovalFacts({ approval }: { readonly approval: HarnessApprovalRequest }) {
  const texts = useTexts();
  const { presentation, patterns } = approval;
  const shell = presentation?.type === 'shell' ? presentation : null;
  // The patterns hold a command line whole, where the presentation lists only its first commands.
  const literal = patterns.length > 0 ? patterns : (shell?.items.map(({ command }) => command) ?? []);
  const facts = [...presentedFacts(approval, texts), ...productFacts(approval, texts)];
  return (
    <>
      {literal.length > 0 && <pre className={css.literal}>{lines(literal)}</pre>}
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
      {presentation?.truncated && (
        <p className={css.caution}>
          <TriangleAlert size={14} strokeWidth={1.75} aria-hidden="true" />
          {texts.t(shell && patterns.length > 0 ? 'chats.approval.longCommand' : 'chats.approval.truncated')}
        </p>
      )}
    </>
  );
}

function presentedFacts(
  { presentation, patterns, display }: HarnessApprovalRequest,
  { t }: Texts,
): readonly Fact[] {
  const places = (targets: readonly string[] = []): readonly Fact[] => {
    const others = targets.filter((target) => !patterns.includes(target));
    return others.length > 0 ? [[t('chats.approval.where'), lines(others)]] : [];
  };
  switch (presentation?.type) {
    case 'structured':
      return presentation.details.map((detail) => [
        detail.group ? `${detail.group} · ${detail.label}` : detail.label,
        <Detail key={detail.label} detail={detail} />,
      ]);
    case 'external_directory':
      return places(presentation.targets);
    case 'unredacted_file':
      return [
        [t('chats.approval.file'), lines([presentation.filename])],
        ...places(presentation.target ? [presentation.target] : []),
      ];
    default:
      return places(display?.targets);
  }
}

function productFacts(
  { browserDownload, project, automation }: HarnessApprovalRequest,
  { t, region }: Texts,
): Fact[] {
  const facts: Fact[] = [];
  if (browserDownload) {
    const { filename, totalBytes } = browserDownload;
    facts.push([t('chats.approval.file'), lines([`${filename} (${fileSizeText(totalBytes, region)})`])]);
  }
  if (project) {
    const people =
      project.kind === 'create' ? project.members : [{ name: project.personName, role: project.role }];
    facts.push([
      t('chats.approval.project'),
      lines([project.kind === 'create' ? project.name : project.projectName]),
    ]);
    if (project.kind === 'create') facts.push([t('chats.approval.where'), lines([project.folder])]);
    if (people.length > 0) {
      facts.push([
        t('chats.approval.people'),
        lines(people.map(({ name, role }) => `${name} (${t(`people.roles.${role}`)})`)),
      ]);
    }
  }
  const runner = automation?.runner;
  if (runner) {
    const name =
      runner.kind === 'member'
        ? runner.name
        : t(runner.kind === 'you' ? 'chats.you' : 'chats.approval.eachMember');
    facts.push([t('chats.approval.runner'), lines([name])]);
  }
  return facts;
}

function Detail({ detail }: { readonly detail: ApprovalSemanticDetail }) {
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
